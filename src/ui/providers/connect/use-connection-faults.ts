/*
 * Joins two sources into one status per connection: the sign-in state that the to-do health holds
 * for its token, and the faults that reads met last. The hook returns a function, so one call
 * serves a whole list of connections.
 */
import type { ProviderId } from '#common/providers/provider-ids.ts'
import type { ProviderConnection } from '#common/providers/provider-summary.ts'
import { useTodoReadHealth } from '../data/todo-read-health.ts'
import { useProviderReadFaults } from '../data/warnings/read-faults.ts'
import { connectionStatusOf, type ConnectionStatus } from './connection-status.ts'

/** Answers how a connection fares, by its sign-in and by what reads with it met last. */
export function useConnectionFaults(): (providerId: ProviderId, connection: ProviderConnection) => ConnectionStatus {
  const { data: health } = useTodoReadHealth()
  const { connections = [], unreachable, unexpectedResponse } = useProviderReadFaults()
  return (providerId, connection) => {
    const { tokenId } = connection
    const signIn = health?.connectionSignIn?.find((each) => each.providerId === providerId && each.tokenId === tokenId)
    // A fault without a token id matches whichever connection of that provider is asked about.
    const own = connections.find((each) => each.providerId === providerId && (each.tokenId ?? tokenId) === tokenId)
    const ofProvider = unreachable.includes(providerId)
      ? 'unreachable'
      : unexpectedResponse.includes(providerId)
        ? 'unexpectedResponse'
        : undefined
    // A provider-wide fault counts only while no fault of a single connection is listed, for
    // whatever provider.
    return connectionStatusOf(
      connection,
      signIn?.state,
      own ? own.fault : connections.length === 0 ? ofProvider : undefined,
    )
  }
}
