import { createContext } from 'react'

/** Which pane of which docked layout shows a transcript. The same session in two panes keeps two reading positions. */
export interface PaneIdentity {
  viewId: string
  itemId: string
}

/** Null where nothing is kept, as in a preview that goes with the next click. */
export const PaneIdentityContext = createContext<PaneIdentity | null>(null)

type PaneValues = Map<string, unknown>

/** What panes remember of their views while the page is open, such as reading positions. It goes when the pane closes. */
export interface PaneStateStore {
  read(pane: PaneIdentity, key: string): unknown
  /** `undefined` forgets the value. */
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
