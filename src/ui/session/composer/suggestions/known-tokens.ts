import { useSyncExternalStore } from 'react'
import { ListenerSet } from '#ui/foundation/client/event-hub.ts'

let tokens: ReadonlySet<string> = new Set()
const changed = new ListenerSet<void>()

/**
 * Remembers a token that was chosen from a list. Composers draw only such tokens as chips, wherever in the page they
 * were chosen.
 */
export function rememberToken(token: string): void {
  if (tokens.has(token)) return
  tokens = new Set([...tokens, token])
  changed.call()
}

export const useKnownTokens = (): ReadonlySet<string> => useSyncExternalStore(changed.add, () => tokens)
