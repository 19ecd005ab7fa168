// Texts of our own for Qt's controls, which read "&" as the mark of the access key.
#pragma once

#include <QString>

#include "common/text.h"

QString fxToQtLabel(Common::WStringView text);
