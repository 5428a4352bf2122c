import { createContext, memo, use, type ComponentType } from 'react'
import type { EntryOf, ListEntry } from './entries/list-entries.ts'

export interface RowProps<Kind extends ListEntry['type']> {
  entry: EntryOf<Kind>
  /** The row stands inside of a subagent's or a cluster's row. */
  nested?: boolean
}

/** Which component draws which kind of entry. The table itself is in `row-components.ts`. */
export type RowComponents = { readonly [Kind in ListEntry['type']]: ComponentType<RowProps<Kind>> }

/**
 * The table of row components. Rows that contain other rows get it from here, because importing it would make a circle.
 */
export const RowComponentsContext = createContext<RowComponents | null>(null)

/** Draws an entry of any kind: `<EntryRow entry={entry} />`. */
export const EntryRow = memo(function EntryRow({ entry, nested = false }: { entry: ListEntry; nested?: boolean }) {
  const components = use(RowComponentsContext)
  if (!components) throw new Error('An EntryRow stands in a Transcript')
  // The table has the component for the kind; the compiler can't follow that through a union.
  const Row = components[entry.type] as ComponentType<{ entry: ListEntry; nested: boolean }>
  return <Row entry={entry} nested={nested} />
})
