import { useSyncExternalStore } from 'react'
import { ListenerSet } from './client/event-hub.ts'

/** A value of the whole page, which code outside components may set and components follow. */
export interface PageValue<Value> {
  read: () => Value
  set: (value: Value) => void
  subscribe: (listener: () => void) => () => void
}

export function createPageValue<Value>(value: Value): PageValue<Value> {
  const changes = new ListenerSet<void>((err) => reportError(err))
  return {
    read: () => value,
    set(next) {
      if (Object.is(next, value)) return
      value = next
      changes.call()
    },
    subscribe: changes.add,
  }
}

export const usePageValue = <Value>({ subscribe, read }: Omit<PageValue<Value>, 'set'>): Value =>
  useSyncExternalStore(subscribe, read)
