import { ListenerSet } from '#ui/foundation/client/event-hub.ts'
import { logFailure } from '#ui/foundation/diagnostics/page-log.ts'

interface Source<Value> {
  /** Nothing where the desktop has no such value. */
  open: () => { read: () => Promise<Value>; listen: (listener: (value: Value) => void) => () => void } | undefined
  initial: Value
  label: string
}

/** A value of the desktop, shared by all of the page that show it. `read` answers the first value until it came. */
export interface NoticedValue<Value> {
  subscribe: (listener: () => void) => () => void
  read: () => Value
}

/**
 * Creates a value that is read when the first listener comes, and forgotten with the last. What the desktop tells
 * meanwhile counts more.
 */
export function createNoticedValue<Value>({ open, initial, label }: Source<Value>): NoticedValue<Value> {
  const listeners = new ListenerSet<void>()
  let value = initial
  let isLoaded = false
  let stop: (() => void) | undefined
  const take = (next: Value) => {
    value = next
    isLoaded = true
    listeners.call()
  }

  function start(): void {
    const source = open()
    if (!source) return
    let isCurrent = true
    const unlisten = source.listen(take)
    stop = () => {
      isCurrent = false
      unlisten()
    }
    const takeFirst = (first: Value) => {
      if (isCurrent && !isLoaded) take(first)
    }
    logFailure(
      label,
      source.read().then(takeFirst, (err: unknown) => {
        takeFirst(initial)
        throw err
      }),
    )
  }

  return {
    subscribe(listener) {
      const remove = listeners.add(listener)
      if (listeners.size === 1) start()
      return () => {
        remove()
        if (listeners.size > 0) return
        stop?.()
        stop = undefined
        value = initial
        isLoaded = false
      }
    },
    read: () => value,
  }
}
