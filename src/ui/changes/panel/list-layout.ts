import { createStoredValue } from '#ui/foundation/stored-value.ts'
import type { ListLayout } from './panel-state.ts'

/** How every changes panel lays out its files. */
export const listLayout = createStoredValue<ListLayout>('changes.list-layout', (stored) =>
  stored === 'flat' ? 'flat' : 'tree',
)
