import type { ProviderId } from '#common/providers/provider-ids.ts'
import type { ProviderConnection, ProviderSummary } from '#common/providers/provider-summary.ts'
import { connectionsOf, readKeyOf } from './read-connections.ts'

/** A connection whose place, and role for reading, the next new connection of its account will take over. */
export interface Handover {
  providerId: ProviderId
  old: ProviderConnection
  /**
   * Why it is replaced. `reconnect`: the person signs in again. `removal`: they removed the connection that was used
   * for reading.
   */
  cause: 'reconnect' | 'removal'
  wasReading: boolean
}

const handoverLifetimeMs = 15 * 60_000

export const isSameAccount = (providerId: ProviderId, a: ProviderConnection, b: ProviderConnection): boolean =>
  a.accountName !== undefined &&
  a.accountName.toLowerCase() === b.accountName?.toLowerCase() &&
  readKeyOf(providerId, a) === readKeyOf(providerId, b)

export function createReconnectTracker() {
  const armed = new Map<string, Handover & { knownTokenIds: string[]; until: number }>()
  const list = (cause: Handover['cause']) =>
    [...armed.values()].filter((each) => each.cause === cause && each.until > Date.now())

  return {
    list,

    /** Waits for a successor. False while the same account is already handed over because of a removal. */
    arm(handover: Handover, knownTokenIds: string[]): boolean {
      const { providerId, old } = handover
      if (list('removal').some((other) => other.providerId === providerId && isSameAccount(providerId, other.old, old)))
        return false
      armed.set(old.tokenId, { ...handover, knownTokenIds, until: Date.now() + handoverLifetimeMs })
      return true
    },

    disarm: (tokenId: string): void => void armed.delete(tokenId),

    /** Takes the handovers that have exactly one successor by now. */
    takeMatches(cause: Handover['cause'], providers: readonly ProviderSummary[]) {
      return list(cause).flatMap(({ providerId, old, wasReading, knownTokenIds }) => {
        const successors = connectionsOf(providers, providerId).filter(
          (connection) => !knownTokenIds.includes(connection.tokenId) && isSameAccount(providerId, old, connection),
        )
        if (successors.length !== 1) return []
        armed.delete(old.tokenId)
        return [{ providerId, old, wasReading, successor: successors[0]! }]
      })
    },

    clear: (): void => armed.clear(),
  }
}
