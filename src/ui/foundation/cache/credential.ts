import type { QueryClient } from '@tanstack/react-query'
import { ListenerSet } from '../client/event-hub.ts'

interface CredentialState {
  /** Another object whenever somebody else may have signed in. */
  current: object
  changes: ListenerSet<void>
}

const states = new WeakMap<QueryClient, CredentialState>()

const stateOf = (queryClient: QueryClient): CredentialState =>
  states.getOrInsertComputed(queryClient, () => ({ current: {}, changes: new ListenerSet() }))

/** Stands for whoever the page reads for: what was read for another is not this one's to see. */
export const credentialOf = (queryClient: QueryClient): object => stateOf(queryClient).current

export const onCredentialChange = (queryClient: QueryClient, listener: () => void): (() => void) =>
  stateOf(queryClient).changes.add(listener)

export function changeCredential(queryClient: QueryClient): void {
  const state = stateOf(queryClient)
  state.current = {}
  state.changes.call()
}
