// Templates: their headers, and the declarations behind them.
#pragma once

namespace fe {

void template_declaration();           // template <class T> ..., template <> ..., template class S<int>;

} // namespace fe
