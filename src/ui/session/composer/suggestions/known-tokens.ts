import { useSyncExternalStore } from 'react'
import { ListenerSet } from '#ui/foundation/client/event-hub.ts'

let tokens: ReadonlySet<string> = new Set()
const changed = new ListenerSet<void>()

/** Composers show as a chip or command only what was taken from a list, wherever in the page that was. */
export function rememberToken(token: string): void {
  if (tokens.has(token)) return
  tokens = new Set([...tokens, token])
  changed.call()
}

export const useKnownTokens = (): ReadonlySet<string> => useSyncExternalStore(changed.add, () => tokens)
