// Rows with rows below them. Qt shows them.
#pragma once

#include <memory>
#include <vector>

#include "platform/toolkit/fx_frame.h"
#include "platform/toolkit/fx_image.h"
#include "platform/toolkit/fx_wstring.h"

class FXTreeItem {
 public:
  /// An icon that is handed over belongs to the item.
  explicit FXTreeItem(const FXWString& text, std::unique_ptr<FXIcon> icon = nullptr)
      : text_(text), icon_(std::move(icon)) {}

  const FXWString& getText() const { return text_; }
  const FXIcon* getIcon() const { return icon_.get(); }
  const std::vector<std::unique_ptr<FXTreeItem>>& children() const { return children_; }

 private:
  friend class FXTreeList;
  FXWString text_;
  std::unique_ptr<FXIcon> icon_;
  std::vector<std::unique_ptr<FXTreeItem>> children_;
};

class FXTreeList : public FXFrame {
  FXDECLARE(FXTreeList)

 public:
  FXTreeList() = default;
  FXTreeList(FXComposite* parent, int visibleItems, FXObject* target = nullptr, unsigned selector = 0,
             std::uint32_t options = 0, const FXRectangle& place = {});

  /// Below another item, or at the top.
  FXTreeItem* appendItem(FXTreeItem* parent, std::unique_ptr<FXTreeItem> item);
  void clearItems();
  /// By their texts, as the user's language orders them.
  void sortItems();
  const std::vector<std::unique_ptr<FXTreeItem>>& items() const { return items_; }

  bool canFocus() const override { return true; }
  void create() override;
  int getDefaultWidth() override;
  int getDefaultHeight(int width = 0) override;
  int getMinimalWidth() override { return 100; }
  int getMinimalHeight(int = 0) override { return 60; }

  long onKeyPress(FXObject*, FXSelector, void*);
  long onKeyRelease(FXObject*, FXSelector, void*);

 protected:
  std::unique_ptr<QWidget> makeWidget() override;

 private:
  void fill();

  std::vector<std::unique_ptr<FXTreeItem>> items_;
  int visibleItems_ = 10;
};
