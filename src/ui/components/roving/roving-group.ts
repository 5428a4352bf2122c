export interface RovingHandle {
  root: HTMLElement
  sync: () => void
}

/** The rows of one list. Only the one that holds the group has tab stops, so Tab never walks the whole list. */
export interface RovingGroup {
  register(handle: RovingHandle): () => void
  claim(handle: RovingHandle): void
  holds(handle: RovingHandle): boolean
}

const canHold = ({ root }: RovingHandle) => root.isConnected && root.querySelector('[data-roving-item]') !== null

const comesBefore = (a: RovingHandle, b: RovingHandle) =>
  (a.root.compareDocumentPosition(b.root) & Node.DOCUMENT_POSITION_FOLLOWING) !== 0

export function createRovingGroup(): RovingGroup {
  const handles = new Set<RovingHandle>()
  let claimed: RovingHandle | undefined
  /** Known for one round of syncing: every row asks, and finding it takes a look at every row. */
  let round: { holder: RovingHandle | undefined } | undefined
  let isSyncQueued = false

  function findHolder() {
    if (claimed && handles.has(claimed) && canHold(claimed)) return claimed
    let first: RovingHandle | undefined
    for (const handle of handles) if ((!first || comesBefore(handle, first)) && canHold(handle)) first = handle
    return first
  }

  function syncAll() {
    const outer = round
    round = { holder: findHolder() }
    for (const handle of handles) handle.sync()
    round = outer && { holder: findHolder() }
  }

  /** The rows of a list come and go together, and are synced once. */
  function syncAllSoon() {
    if (isSyncQueued) return
    isSyncQueued = true
    queueMicrotask(() => {
      isSyncQueued = false
      syncAll()
    })
  }

  return {
    register(handle) {
      handles.add(handle)
      syncAllSoon()
      return () => {
        handles.delete(handle)
        if (claimed === handle) claimed = undefined
        syncAllSoon()
      }
    },
    claim(handle) {
      if (claimed === handle) return handle.sync()
      claimed = handle
      syncAll()
    },
    holds: (handle) => (round ? round.holder : findHolder()) === handle,
  }
}
