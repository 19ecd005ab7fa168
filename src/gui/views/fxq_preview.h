// Shows more of a browser's current item, beside the view in which it is chosen.
#pragma once

#include "gui/views/fxq_browser.h"
#include "platform/toolkit/fx_app.h"
#include "platform/toolkit/fx_packer.h"

class FXLabel;
class FXQTextView;

/// What a panel shows of items of one kind.
class FXQPreview : public FXPacker {
  FXDECLARE(FXQPreview)

 public:
  FXQPreview() = default;
  FXQPreview(FXComposite* parent, FXQBrowser* browser, std::uint32_t options);

  /// Null hides it.
  virtual void setItem(const FXQBrowserItem* item) = 0;

 protected:
  Processor::CountedPtr<FXQBrowser> browser_;
};

/// Icon, name and description. The target hears of links in the description.
class FXQSimplePreview : public FXQPreview {
  FXDECLARE(FXQSimplePreview)

 public:
  enum { ID_LINK = 63 };

  FXQSimplePreview() = default;
  static FXQPreview* createSimplePreview(FXComposite* parent, FXQBrowser* browser);

  virtual void createContent();
  void setItem(const FXQBrowserItem* item) override;

  long onCmdLink(FXObject*, FXSelector, void*);

 protected:
  using FXQPreview::FXQPreview;

 private:
  FXLabel* icon_ = nullptr;
  FXLabel* name_ = nullptr;
  FXQTextView* description_ = nullptr;
};

inline constexpr std::uint32_t PREVIEW_HIDES_PARENT = 0x10000;  // while there is nothing to show

/// Follows the browser's current item with a pane of the kind that the browser names for it.
class FXQPreviewPanel : public FXComposite {
  FXDECLARE(FXQPreviewPanel)

 public:
  enum { ID_DELAYED = 63 };

  FXQPreviewPanel() = default;
  /// With a delay, in milliseconds, a user who walks through the items doesn't wait for each of them.
  FXQPreviewPanel(FXComposite* parent, Processor::CountedPtr<FXQBrowser> browser, std::uint32_t options,
                  unsigned delay = 0);
  ~FXQPreviewPanel() override;

  FXQPreview* getPane() const { return pane_; }

  void create() override;
  void destroy() override;
  void refresh(std::uint32_t updates) override;
  void layout() override;
  int getDefaultWidth() override { return pane_ ? pane_->getDefaultWidth() : 0; }
  int getDefaultHeight(int width = 0) override { return pane_ ? pane_->getDefaultHeight(width) : 0; }

  long onDelayed(FXObject*, FXSelector, void*);
  long onParentShown(FXObject*, FXSelector, void*);
  long onDocumentChanged(FXObject*, FXSelector, void*);

 protected:
  virtual FXQBrowser::PreviewFactory getPreviewFactory(const FXQBrowserItem* item) const;

 private:
  bool hidesParent() const { return getOptions() & PREVIEW_HIDES_PARENT; }
  void showParent(bool isShown);
  void expectPreview();
  void setPane(FXQBrowser::PreviewFactory factory);

  Processor::CountedPtr<FXQBrowser> browser_;
  FXQPreview* pane_ = nullptr;
  FXQBrowser::PreviewFactory factory_ = nullptr;
  FXTimeout timer_ = 0;
  unsigned delay_ = 0;
};
