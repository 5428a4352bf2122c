import type {
  PendingRegistrationEntry,
  ProviderConnection,
  RegistrationState,
} from '#common/providers/provider-summary.ts'

/** Several entries may stand for one copy that is to be cleaned up. */
const keyOf = (registration: RegistrationState | undefined, id: string): string => {
  const { cleanup } = registration ?? {}
  return cleanup ? JSON.stringify(['cleanup', cleanup.domain, cleanup.tokenId]) : id
}

/** How many of a provider's connections somebody has to look at. */
export const countAttention = (
  connections: readonly ProviderConnection[],
  pending: readonly PendingRegistrationEntry[],
  needsAttention: (connection: ProviderConnection, index: number) => boolean,
): number =>
  new Set([
    ...connections.filter(needsAttention).map(({ registration, tokenId }) => keyOf(registration, tokenId)),
    ...pending.map(({ connectionId, registration }) => keyOf(registration, connectionId)),
  ]).size
