import { useCallback, useSyncExternalStore } from 'react'

/** Remembers which sections are open, by a key of the section's own, such as the id of its tool call. */
export interface OpenStates {
  isOpen(key: string): boolean | undefined
  subscribe(key: string, listener: () => void): () => void
  set(key: string, open: boolean): void
}

export function createOpenStates(): OpenStates {
  const states = new Map<string, boolean>()
  const listeners = new Map<string, Set<() => void>>()
  return {
    isOpen: (key) => states.get(key),
    subscribe(key, listener) {
      const ofKey = listeners.get(key) ?? new Set()
      listeners.set(key, ofKey.add(listener))
      return () => {
        ofKey.delete(listener)
        if (ofKey.size === 0) listeners.delete(key)
      }
    },
    set(key, open) {
      if (states.get(key) === open) return
      states.set(key, open)
      listeners.get(key)?.forEach((listener) => listener())
    },
  }
}

/** `const [isOpen, setOpen] = useOpenState(openStates, entry.id)` */
export function useOpenState(states: OpenStates, key: string, defaultOpen = false): [boolean, (open: boolean) => void] {
  const subscribe = useCallback((listener: () => void) => states.subscribe(key, listener), [states, key])
  const isOpen = useSyncExternalStore(subscribe, () => states.isOpen(key)) ?? defaultOpen
  return [isOpen, useCallback((open: boolean) => states.set(key, open), [states, key])]
}
