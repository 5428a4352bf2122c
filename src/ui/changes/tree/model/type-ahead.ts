/**
 * Collects letters typed in quick succession and moves to the next row whose name begins with
 * them. The letters, the time of the last one and the timer that reports the end of typing live in
 * the closure, so a list has to keep one instance across renders. The rows come in with each key,
 * as they may have changed in between.
 */
const pauseMs = 500

interface TypedKey {
  key: string
  altKey: boolean
  ctrlKey: boolean
  metaKey: boolean
  preventDefault: () => void
}

export interface TypeAheadRows {
  current: number
  count: number
  nameOf: (index: number) => string
  moveTo: (index: number) => void
}

interface TypeAheadOptions {
  /** Keys that run a command, also while somebody types a name. */
  isHotkey: (event: TypedKey) => boolean
  onTyping: (isTyping: boolean) => void
  now?: () => number
}

/** Typed letters lead to the next row whose name begins with them. */
export function createTypeAhead({ isHotkey, onTyping, now = Date.now }: TypeAheadOptions) {
  let typed = ''
  let lastKeyAt = -Infinity
  let end: ReturnType<typeof setTimeout> | undefined

  return {
    /** Answers whether the key was meant for it. */
    handle(event: TypedKey, { current, count, nameOf, moveTo }: TypeAheadRows): boolean {
      const { key } = event
      if (event.altKey) return false
      if (isHotkey(event)) return true
      if (count === 0 || key.length !== 1 || key === '*' || event.ctrlKey || event.metaKey) return false
      const at = now()
      const continues = at - lastKeyAt <= pauseMs && typed !== ''
      // A blank can be part of a name, but not its start, so that the list can use Space for
      // something else.
      if (!continues && key === ' ') return false

      event.preventDefault()
      typed = (continues ? typed : '') + key.toLowerCase()
      lastKeyAt = at
      clearTimeout(end)
      onTyping(true)
      end = setTimeout(() => onTyping(false), pauseMs)

      // With `b` typed twice the search wants `b` from the next row on, and so steps through the
      // names. With `ba` it starts at the current row, which may still match. The remainder wraps
      // past the last row.
      const isRepeated = typed.replaceAll(typed[0]!, '') === ''
      const wanted = isRepeated ? typed[0]! : typed
      const start = isRepeated ? current + 1 : Math.max(0, current)
      for (let step = 0; step < count; step++) {
        const index = (start + step) % count
        if (!nameOf(index).toLowerCase().startsWith(wanted)) continue
        if (index !== current) moveTo(index)
        break
      }
      return true
    },
    // Without this the timer could still call `onTyping` after the list is gone.
    dispose: () => clearTimeout(end),
  }
}
