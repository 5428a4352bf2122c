/*
 * Holds the provider list of the signed-in account, together with the stored choice of which
 * connection is used for reading, and announces the list when it changes. Everything runs through
 * `read`: it syncs with the cloud, replaces the shared `state`, mends the stored choice and
 * publishes. Registrations, removals and sign-ins change something first, then read again, and
 * then tell the data services what to drop. A handover remembers a connection that goes away, so
 * that its successor can take over its role. Work that spans several requests checks that the
 * account is still the same before it changes anything further.
 */
import { isCancellation } from '#common/async/cancellation.ts'
import { integrationIdOf } from '#common/providers/integration-ids.ts'
import { isSelfHostedProvider, type ProviderId } from '#common/providers/provider-ids.ts'
import type { ProviderConnection, ProviderSummary } from '#common/providers/provider-summary.ts'
import { CodedError } from '#common/server/coded-error.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { IntegrationStorage } from '../frame/context.ts'
import { createGate } from '../frame/gate.ts'
import type { IntegrationService } from '../frame/integration-service.ts'
import { buildProviderSummaries } from './provider-list.ts'
import * as reads from './read-connections.ts'
import { createReconnectTracker, isSameAccount } from './reconnect-tracker.ts'
import { distinct, idsOf, type Owner } from './records.ts'
import type { ProviderTokenAccount } from './token-account.ts'
import type { RegistrationChange } from './views.ts'

/** Names the providers and connections of which the data services must drop what they have read. */
export interface InvalidationRequest {
  providerIds: ProviderId[]
  clearCorrelationSnapshot: boolean
  connectionMoved?: true
  internal?: true
  authTargets?: { providerId: ProviderId; tokenId?: string }[]
}

export interface CatalogueNeighbours {
  service: IntegrationService
  tokens: ProviderTokenAccount
  storage: IntegrationStorage
  logger: ScopedLogger
  /** Answers a check that fails once another account has signed in. */
  guardEpoch: (operation: string) => () => void
  /** Drops what was read, and answers the token by which pages drop their copies. */
  invalidateProviderList: (request: InvalidationRequest) => unknown
  announce: (providers: ProviderSummary[]) => void
}

/**
 * An unforced call within 60,000 ms of the last reading is answered from `state`, without a
 * request.
 */
const listLifetimeMs = 60_000

/** Keeps the provider list, and the choice of connections for reading, consistent while connections come and go. */
export function createProviderCatalogue({
  service,
  tokens,
  storage,
  logger,
  guardEpoch,
  invalidateProviderList,
  announce,
}: CatalogueNeighbours) {
  // Handovers have two causes. Those of a removal are matched at each reading of the list, those
  // of a reconnect only in `resolveReturn`.
  const handovers = createReconnectTracker()
  const gate = createGate()
  const failedSignIns = new Set<string>()
  // Registrations whose list is being read right now. Their old token ids are spared when entries
  // of vanished connections are dropped.
  const committing = new Set<RegistrationChange>()
  // Undefined until the first list has been read, and again after `forgetAccount`. The account's
  // id is kept beside its list, so that the stored choice and the list can not come from different
  // accounts.
  let state: { owner: Owner | undefined; ownerId: string; providers: ProviderSummary[]; readAt: number } | undefined
  // Rises whenever the account is forgotten. It is handed to the gate with `force`, so that a call
  // from before the change and one from after it are told apart.
  let generation = 0
  let announced = ''

  const readMap = (): reads.ReadConnections => (state && storage.get(`read-connections:${state.ownerId}`)) ?? {}
  // Needs a list to have been read, since the account's id is taken from `state`.
  const saveMap = (map: reads.ReadConnections) => storage.store(`read-connections:${state!.ownerId}`, map)
  const connectionsOf = (providerId: ProviderId) => reads.connectionsOf(state?.providers ?? [], providerId)
  const tokenIdsOf = (providerId: ProviderId) => connectionsOf(providerId).map(({ tokenId }) => tokenId)

  function isReading(providerId: ProviderId, connection: ProviderConnection): boolean {
    // Connections compete for the reading role only if they share a read key, so a provider can
    // have several readers. Those with another key are left out of the choice.
    const key = reads.readKeyOf(providerId, connection)
    const neighbours = connectionsOf(providerId).filter((each) => reads.readKeyOf(providerId, each) === key)
    return reads.chooseReadConnection(readMap(), providerId, neighbours)?.tokenId === connection.tokenId
  }

  function invalidate(
    providerId: ProviderId,
    tokenIds: string[],
    marks: Pick<InvalidationRequest, 'connectionMoved' | 'internal'> = {},
  ) {
    // Self-hosted connections are named one by one. For other providers a single target without a
    // token id stands for the whole provider.
    const authTargets = isSelfHostedProvider(providerId)
      ? tokenIds.map((tokenId) => ({ providerId, tokenId }))
      : [{ providerId }]
    return invalidateProviderList({ providerIds: [providerId], clearCorrelationSnapshot: true, ...marks, authTargets })
  }

  /** Answers the complete list, and announces it when it differs from the last one. */
  function publish(): ProviderSummary[] {
    // Decorated anew at each call, because the stored choice and the refused tokens can change
    // without a new reading of the list.
    const map = readMap()
    const providers = (state?.providers ?? []).map((provider) =>
      reads.decorateWithMcpIdentity(
        reads.decorateWithReadConnections(provider, map, (id) => failedSignIns.has(id)),
        state?.owner?.cloud ?? [],
      ),
    )
    const text = JSON.stringify(providers)
    // The comparison is by text, so an unchanged list is not sent out twice. Without a `state`
    // there is nothing to announce.
    if (state && text !== announced) announce(providers)
    announced = text
    return providers
  }

  /**
   * Reads the list again. `carry` moves the choice of connections for reading before that of vanished connections is
   * dropped.
   */
  async function read(
    force: boolean,
    carry?: (map: reads.ReadConnections, before: ProviderSummary[], after: ProviderSummary[]) => reads.ReadConnections,
  ) {
    // Taken before the first await, so that a change of account at any point of the reading is
    // noticed before `state` is replaced.
    const assertCurrent = guardEpoch('provider snapshot')
    const owner = await tokens.getAccount()
    // A failed sync throws before `state` is touched, so the last good list remains.
    if (!(await service.syncCloudIntegrations(force)))
      throw new CodedError('providers_unavailable', 'The provider connections could not be read.', {
        kind: 'unavailable',
      })
    const providers = await tokens.decorate(buildProviderSummaries(service.getConfigured()))
    assertCurrent()
    // Stays undefined at the first reading and when the list belonged to another account. Two
    // accounts are thus never compared with each other.
    const before = state?.ownerId === owner?.id ? state?.providers : undefined
    state = { owner, ownerId: owner?.id ?? '', providers, readAt: Date.now() }

    const stored = readMap()
    let map = carry?.(stored, before ?? [], providers) ?? stored
    // Comes before the cleaning below, so the role of a removed connection goes to its successor
    // in the same reading that finds it.
    for (const { providerId, successor } of handovers.takeMatches('removal', providers)) {
      map = { ...map, [reads.readKeyOf(providerId, successor)]: successor.tokenId }
    }
    // The role of a token that is being replaced waits for the registration to carry it over.
    const inFlight = [...(owner?.pending.flatMap(idsOf) ?? []), ...[...committing].flatMap(({ fromIds }) => fromIds)]
    // With only `t2` listed, an entry for `t1` is dropped, but it stays while a registration is
    // replacing `t1`. The new list is already in `state` here, so `tokenIdsOf` answers from it.
    map = reads.withoutEntries(
      map,
      (key, tokenId) => !inFlight.includes(tokenId) && !tokenIdsOf(reads.providerOfReadKey(key)).includes(tokenId),
    )
    // Most readings change nothing, and storage is then left alone.
    if (JSON.stringify(map) !== JSON.stringify(stored)) await saveMap(map)
    // Without an earlier list nothing counts as moved, so the first reading invalidates nothing.
    for (const { id } of before ? providers : []) {
      const [was, is] = [reads.connectionsOf(before!, id).map(({ tokenId }) => tokenId), tokenIdsOf(id)]
      // Keeps the ids that are in just one of the lists: from 1, 2 to 2, 3 it finds 1 and 3. A
      // connection that stays in place costs the data services nothing.
      const moved = [...new Set(was).symmetricDifference(new Set(is))]
      if (moved.length > 0) invalidate(id, moved, { connectionMoved: true, internal: true })
    }
    return publish()
  }

  async function listProviders({ force = false } = {}): Promise<ProviderSummary[]> {
    if (!force && state && Date.now() - state.readAt < listLifetimeMs) return publish()
    // Not awaited, so a slow or failing retry does not hold up the list. Its failure is only
    // logged.
    tokens
      .retryPending(force)
      .catch((err: unknown) => logger.warn('Pending provider synchronization unavailable', { err }))
    return gate('listProviders', [force, generation], () => read(force))
  }

  async function removeConnection(providerId: ProviderId, tokenId: string): Promise<boolean> {
    // Asked first, because a withdrawn or waiting registration may not be among the listed
    // connections, and the check below would then refuse it.
    const hidden = await tokens.disconnectHidden(providerId, tokenId)
    if (hidden.handled) return !!hidden.remoteCleanupPending
    if (!tokenIdsOf(providerId).includes(tokenId)) {
      throw new CodedError(
        'provider_not_connected',
        `Connection '${tokenId}' is not configured for provider '${providerId}'`,
        { kind: 'not-found' },
      )
    }
    // Captured before the deletion and called after it, so that the answer covers what the
    // deletion left behind.
    const isCleanupPending = await tokens.captureCancellationStatus(providerId, tokenId)
    await service.deleteConnection(integrationIdOf(providerId)!, tokenId).catch(async (err: unknown) => {
      // The answer may have been lost after the deletion, so the list decides.
      if (!isCancellation(err)) await read(false)
      // If the new list no longer has the token, the deletion did happen and the error is
      // swallowed. After a cancellation nothing was read again, so the list as last known decides.
      if (tokenIdsOf(providerId).includes(tokenId)) throw err
    })
    return isCleanupPending()
  }

  return {
    listProviders,
    /** The connections of the list as it was last read, without a request. */
    listedConnections: connectionsOf,
    readConnectionFor: <Candidate extends reads.ReadCandidate>(
      providerId: ProviderId,
      candidates: readonly Candidate[],
    ) => reads.chooseReadConnection(readMap(), providerId, candidates),

    /**
     * Notes whether a provider has refused a connection's token. The connection stays, and the list shows it as
     * `auth-failed` until its token is accepted again.
     */
    noteCredential(tokenId: string, refused: boolean): void {
      // Publishing is skipped when nothing changes, as this may be called after each request to a
      // provider.
      if (failedSignIns.has(tokenId) === refused) return
      if (refused) failedSignIns.add(tokenId)
      else failedSignIns.delete(tokenId)
      publish()
    },

    /** Forgets the list, because another account has signed in, or nobody is any more. */
    forgetAccount(): void {
      // The stored choice of read connections is left in place. It is kept by account, so it
      // applies again when the same person returns.
      state = undefined
      generation++
      handovers.clear()
      failedSignIns.clear()
    },

    async commitRegistration(change: RegistrationChange & { isCurrent(): boolean }): Promise<unknown> {
      const { providerId, fromIds, toId, credentialId } = change
      // A registration that has been overtaken must not move the read role or cause another
      // reading.
      if (!change.isCurrent()) return undefined
      failedSignIns.delete(credentialId ?? '')
      // Entered before the reading starts, so that any other reading in the meantime also spares
      // the role of the old tokens.
      committing.add(change)
      try {
        // Forced, since the cloud may keep a token's id when the token changes.
        await read(credentialId !== undefined, (...lists) => reads.carryReadConnection(...lists, change))
      } catch (err) {
        // The registration itself stands, so a list that can not be read does not make it fail.
        // Setting the time to 0 makes the next call read again.
        state &&= { ...state, readAt: 0 }
        logger.warn('the provider list could not follow a registration', { providerId, err })
      } finally {
        committing.delete(change)
      }
      // Asked once more, because the registration may have been overtaken during the reading.
      // Without a credential id there is no new token, and nothing is dropped.
      return credentialId && change.isCurrent()
        ? invalidate(providerId, distinct(...fromIds, toId), { connectionMoved: true })
        : undefined
    },

    async setReadConnection(providerId: ProviderId, tokenId: string | null): Promise<unknown> {
      await listProviders()
      const connection = connectionsOf(providerId).find((each) => each.tokenId === tokenId)
      if (tokenId !== null && !connection) {
        throw new CodedError(
          'provider_not_connected',
          'Choose a current provider connection before changing its read account.',
          { kind: 'not-found' },
        )
      }
      // A choice is stored under the read key of its connection. Null clears the one stored under
      // the provider itself, and if there is none, the call ends here without a change.
      const key = connection ? reads.readKeyOf(providerId, connection) : providerId
      if (!connection && readMap()[key] === undefined) return undefined
      // The person's choice outranks an earlier removal. A handover left armed would overwrite it
      // as soon as a successor turned up.
      for (const { old, ...handover } of handovers.list('removal')) {
        if (reads.readKeyOf(handover.providerId, old) === key) handovers.disarm(old.tokenId)
      }
      // The entry under the provider's own id is dropped first. If that is also the key of the
      // chosen connection, the spread after it puts the new value in.
      await saveMap({
        ...reads.withoutEntries(readMap(), (other) => other === providerId),
        ...(tokenId && { [key]: tokenId }),
      })
      publish()
      return invalidate(providerId, tokenIdsOf(providerId))
    },

    /** Removes a connection. Without a token id, it must be the provider's only one. */
    async disconnect(providerId: ProviderId, givenTokenId?: string) {
      const assertCurrent = guardEpoch('disconnect')
      await listProviders()
      const listed = tokenIdsOf(providerId)
      if (givenTokenId === undefined && listed.length > 1) return { ok: false, reason: 'ambiguous-connection' } as const
      // A given id of blanks becomes empty and is refused below. It does not fall back to the only
      // connection, since `??` replaces just null and undefined.
      const tokenId = givenTokenId?.trim() ?? listed[0]
      if (!tokenId)
        throw new CodedError('provider_not_connected', `No connection to remove for provider '${providerId}'`, {
          kind: 'not-found',
        })
      // Looked up before the removal, after which the list no longer has it. Only a stored choice
      // counts as reading here, not a connection that reads by default.
      const old = connectionsOf(providerId).find((each) => each.tokenId === tokenId)
      const wasReading = old && readMap()[reads.readKeyOf(providerId, old)] === tokenId
      const remoteCleanupPending = await removeConnection(providerId, tokenId)
      assertCurrent()
      // Armed before the reading below, which drops the stored entry. The ids listed before the
      // removal go along with it.
      if (wasReading) handovers.arm({ providerId, old, cause: 'removal', wasReading }, listed)
      failedSignIns.delete(tokenId)
      await read(false)
      return {
        ok: true,
        tokenId,
        remoteCleanupPending,
        allVisibleDropToken: invalidate(providerId, [tokenId]),
      } as const
    },

    /** Prepares for the person to sign in to a provider again: the new connection will replace this one. */
    async armReconnect(providerId: ProviderId, tokenId: string): Promise<boolean> {
      await listProviders({ force: true })
      const connections = connectionsOf(providerId)
      const old = connections.find((each) => each.tokenId === tokenId)
      // Unlike in `disconnect`, a connection that reads merely by default counts as reading too.
      // The outcome is a text for the log, and just `armed` makes the answer true.
      const outcome = !old
        ? 'not armed: the connection is not listed'
        : connections.some((other) => other !== old && isSameAccount(providerId, old, other))
          ? 'not armed: another connection of the account is listed'
          : handovers.arm(
                { providerId, old, cause: 'reconnect', wasReading: isReading(providerId, old) },
                tokenIdsOf(providerId),
              )
            ? 'armed'
            : 'not armed: a removal still hands over its read account'
      logger.child('reconnect').info(outcome, { providerId, tokenId })
      return outcome === 'armed'
    },

    disarmReconnect: handovers.disarm,

    /**
     * Completes such sign-ins after the provider's page has returned. Answers the providers that were waiting for one.
     */
    async resolveReturn(endReconnects: boolean): Promise<ProviderId[]> {
      const assertCurrent = guardEpoch('reconnect')
      const armed = handovers.list('reconnect')
      const matches: ReturnType<typeof handovers.takeMatches> = []
      try {
        // Reads at most twice, as the new connection may be missing from the first list. It stops
        // as soon as there are as many matches as waiting sign-ins, and with none waiting it reads
        // nothing.
        for (let reading = 0; reading < 2 && matches.length < armed.length; reading++) {
          matches.push(...handovers.takeMatches('reconnect', await read(true)))
        }
      } catch (err) {
        if (isCancellation(err)) throw err
        // Matches from an earlier round are still completed below, so a failure of the second
        // reading does not undo the first.
        logger.child('reconnect').warn('return: the list for the Reconnect failed', { err })
      }
      for (const { providerId, old, successor, wasReading } of matches) {
        // Checked for each match, because the round before it has waited for several requests in
        // which the account may have changed.
        assertCurrent()
        const [integrationId, key] = [integrationIdOf(providerId)!, reads.readKeyOf(providerId, successor)]
        // The cloud may have dropped the old connection already, and its role with it.
        const isListed = tokenIdsOf(providerId).includes(old.tokenId)
        // With no entry left, what was noted when arming decides. With an entry, the successor
        // takes the role only if the old connection is still listed and still the reader, so a
        // choice made in the meantime is kept.
        const takesRole = readMap()[key] === undefined ? wasReading : isListed && isReading(providerId, old)
        if (takesRole) await saveMap({ ...readMap(), [key]: successor.tokenId })
        // The successor becomes primary before the old connection is deleted, so the place does
        // not fall to another connection in between.
        if (old.primary) await service.setPrimaryConnection(integrationId, successor.tokenId)
        if (isListed) await service.deleteConnection(integrationId, old.tokenId)
        // Read again before the next match, whose checks use the list and the stored choice.
        await read(false)
        invalidate(providerId, [old.tokenId, successor.tokenId], { connectionMoved: true })
      }
      // If the reconnects are not to end, those without a match stay armed for a later return.
      if (endReconnects) for (const { old } of armed) handovers.disarm(old.tokenId)
      return distinct(...armed.map(({ providerId }) => providerId))
    },
  }
}

export type ProviderCatalogue = ReturnType<typeof createProviderCatalogue>
