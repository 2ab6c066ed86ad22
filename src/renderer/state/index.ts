/** How controllers hold state, and how components follow it. */
export { isSessionOver, openFlow } from './flow.ts'
export { follow } from './follow.ts'
export { latest } from './load-state.ts'
export { createPagedSearch } from './paged-search.ts'
export { observeProductQuery } from './product-query.ts'
export { createStore, type Store, useStore } from './store.ts'
export { useController } from './use-controller.ts'
