// A counted pointer to a volume handler, for headers that need no more of it.
#pragma once

#include <boost/smart_ptr/intrusive_ptr.hpp>

class vol_handler;
void intrusive_ptr_add_ref(const vol_handler* handler) noexcept;
void intrusive_ptr_release(const vol_handler* handler) noexcept;

using VolHandlerPtr = boost::intrusive_ptr<vol_handler>;
