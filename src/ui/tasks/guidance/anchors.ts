/** What a callout points at. */
export interface CalloutAnchor {
  element: Element
  primaryActionRef?: { current: HTMLElement | null }
  /** The view keeps room for the callout. */
  holdsPlace: boolean
  container: Element | null
}

interface AnchorPresenceOptions {
  onChange: (present: ReadonlySet<string>, added: ReadonlySet<string>) => void
  onDuplicate: (id: string, count: number) => void
}

export interface AnchorPresence {
  /** Answers the release. */
  register: (id: string) => () => void
}

/** Counts the views that have an anchor. What changes within one task of the page is told once. */
export function createAnchorPresence({ onChange, onDuplicate }: AnchorPresenceOptions): AnchorPresence {
  // Holds only ids with a count of 1 or more, because `change` deletes an id that falls to zero.
  // The keys are therefore the set of present anchors.
  const counts = new Map<string, number>()
  let published: ReadonlySet<string> = new Set()
  let isQueued = false

  function flush(): void {
    isQueued = false
    const present = new Set(counts.keys())
    // An anchor that goes and comes back before the flush leaves the set as it was, so nothing is
    // told.
    if (present.symmetricDifference(published).size === 0) return
    const added = present.difference(published)
    // Stored before the callback runs, so a change made inside `onChange` is compared with what
    // was just told.
    published = present
    onChange(present, added)
  }
  function change(id: string, by: 1 | -1): number {
    const count = (counts.get(id) ?? 0) + by
    if (count > 0) counts.set(id, count)
    else counts.delete(id)
    // The first change queues the flush and later ones join it: two registrations and one release
    // of an id end in a single flush that sees a count of 1.
    if (!isQueued) queueMicrotask(flush)
    isQueued = true
    return count
  }
  return {
    register(id) {
      const count = change(id, 1)
      if (count > 1) onDuplicate(id, count)
      let isHeld = true
      return () => {
        // A second call of the same release must do nothing, or it would take away the count of
        // another view.
        if (isHeld) change(id, -1)
        isHeld = false
      }
    },
  }
}

export interface AnchorRegistry {
  attach: (
    id: string,
    element: Element,
    options?: Partial<Pick<CalloutAnchor, 'primaryActionRef' | 'holdsPlace' | 'container'>>,
  ) => () => void
  subscribe: (id: string, listener: () => void) => () => void
  /** The anchor that was attached last. */
  target: (id: string) => CalloutAnchor | undefined
}

export function createAnchorRegistry(): AnchorRegistry {
  const stacks = new Map<string, CalloutAnchor[]>()
  const listeners = new Map<string, Set<() => void>>()
  const target = (id: string) => stacks.get(id)?.at(-1)
  // A listener may leave while it is called.
  const tell = (id: string) => [...(listeners.get(id) ?? [])].forEach((listener) => listener())
  return {
    target,
    attach(id, element, options) {
      const anchor: CalloutAnchor = { element, holdsPlace: false, container: null, ...options }
      stacks.set(id, [...(stacks.get(id) ?? []), anchor])
      tell(id)
      return () => {
        const stack = stacks.get(id)
        // Each attach makes its own object, compared by identity, so a repeated detach finds
        // nothing and leaves the others alone.
        if (!stack?.includes(anchor)) return
        // Has to be read before the stack changes. Removing an anchor below the top leaves the
        // target as it was, so listeners aren't called.
        const wasTarget = target(id) === anchor
        const left = stack.filter((each) => each !== anchor)
        if (left.length > 0) stacks.set(id, left)
        else stacks.delete(id)
        if (wasTarget) tell(id)
      }
    },
    subscribe(id, listener) {
      const own = listeners.getOrInsertComputed(id, () => new Set())
      own.add(listener)
      return () => {
        own.delete(listener)
        if (own.size === 0) listeners.delete(id)
      }
    },
  }
}
