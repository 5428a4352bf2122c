import { createContext } from 'react'

/** Identifies a pane of a docked layout. The same session can have a different reading position in each pane. */
export interface PaneIdentity {
  viewId: string
  itemId: string
}

/** Null where nothing is remembered, as in a preview that the next click replaces. */
export const PaneIdentityContext = createContext<PaneIdentity | null>(null)

type PaneValues = Map<string, unknown>

/** What panes remember of their views, such as reading positions, until they are closed or the page ends. */
export interface PaneStateStore {
  read(pane: PaneIdentity, key: string): unknown
  /** Stores a value; undefined removes it. */
  write(pane: PaneIdentity, key: string, value: unknown): void
  forget(pane: PaneIdentity): void
}

export function createPaneStateStore(): PaneStateStore {
  const panes = new Map<string, PaneValues>()
  const keyOf = ({ viewId, itemId }: PaneIdentity) => JSON.stringify([viewId, itemId])
  return {
    read: (pane, key) => panes.get(keyOf(pane))?.get(key),
    write(pane, key, value) {
      const values = panes.getOrInsertComputed(keyOf(pane), () => new Map())
      if (value === undefined) values.delete(key)
      else values.set(key, value)
    },
    forget: (pane) => void panes.delete(keyOf(pane)),
  }
}

export const paneStates = createPaneStateStore()
