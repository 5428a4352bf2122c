/*
 * Registers, moves, lists and removes provider tokens that are kept on this device or are on their
 * way to the account cloud. Registrations and moves pass through runForAccount, which opens the
 * owner, compares the account, queues the work by provider and announces the outcome. Inside,
 * register checks the token, refreshes the cloud rows and builds a registration. It is stored
 * before the reconciler uploads it or deletes a cloud copy. The receipts, the reconciler and this
 * code share one owner object, so its rows and pending list must be read again after waiting.
 */
import { installationKey } from '#common/providers/addresses/base-urls.ts'
import { isSelfHostedProvider, type ProviderId } from '#common/providers/provider-ids.ts'
import type { ProviderSummary } from '#common/providers/provider-summary.ts'
import type {
  MoveRequest,
  RegistrationRefusal,
  RegistrationRequest,
  RegistrationResult,
} from '#common/providers/registration.ts'
import { readDigest } from './confirmed-credentials.ts'
import { PendingRegistrationStorageError } from './errors.ts'
import { createOwnerResolver, type AccountCloud, type OwnerContext } from './owner-context.ts'
import type { OwnerStore } from './owner-store.ts'
import { createRegistrationReconciler } from './reconciler.ts'
import {
  credentialDigest,
  distinct,
  idsOf,
  isLocalId,
  isSameInstallation,
  localIdPrefix,
  type PendingRegistration,
} from './records.ts'
import { refusal, validateSelfHostedMove, validateSelfHostedRegistration } from './requests.ts'
import { buildPendingRegistration, findRow, rowsOnInstallation } from './target-rows.ts'
import type { TokenCheck } from './token-check.ts'
import { serveTokenRequest } from './token-service.ts'
import { receiptEntries, RegistrationUploadReceipts } from './upload-receipts.ts'
import {
  buildRegistrationChange,
  cleanupConnectionId,
  decorateWithRegistrations,
  projectCloudRows,
  type RegistrationChange,
} from './views.ts'

interface Neighbours {
  store: OwnerStore
  /** Absent where no account service is set up. Every token then stays on this device. */
  cloud: AccountCloud | undefined
  checkToken: TokenCheck
  /** Announces a change. Never fails, and answers the drop token for the pages. */
  commitRegistration: (change: RegistrationChange & { isCurrent(): boolean }) => Promise<unknown>
}

/** The result of a registration. A refusal that comes with a registration was stored all the same. */
type Outcome = RegistrationRefusal | { registration: PendingRegistration; reason?: RegistrationRefusal['reason'] }

/** The provider tokens of the signed-in account, or of the local owner. */
export function createProviderTokenAccount({ store, cloud, checkToken, commitRegistration }: Neighbours) {
  const resolveOwner = createOwnerResolver(store, cloud)
  const receipts = new RegistrationUploadReceipts(store)
  const commit = ({ isCurrent }: OwnerContext, change: RegistrationChange) =>
    commitRegistration({ ...change, isCurrent })
  const reconciler = createRegistrationReconciler({
    store,
    receipts,
    checkToken,
    // The reconciler does not wait for the announcement, and the drop token it answers is
    // discarded.
    emit: (...change) => void commit(...change),
  })

  async function runForAccount(
    { providerId, expectedAccountId }: RegistrationRequest | MoveRequest,
    operation: (context: OwnerContext) => Promise<Outcome>,
  ): Promise<RegistrationResult> {
    // Declared outside the try block, so that the catch block can ask whether the account changed
    // during the work.
    let context: OwnerContext | undefined
    try {
      const opened = (context = await resolveOwner())
      if (!opened) return refusal('not-signed-in')
      // The request was made for a certain account. If another one is open by now, the token must
      // not be stored there.
      if (opened.owner.id !== expectedAccountId) return refusal('account-changed')
      const outcome = await opened.serialize(providerId, () => operation(opened))
      // Plain refusals carry ok and end here, as there is no registration to announce. An outcome
      // with a registration is announced even if it also has a reason.
      if ('ok' in outcome) return outcome
      const { registration, reason } = outcome
      const { id, adoptedTokenId, localOnly } = registration
      // A registration that took over a cloud row goes by that row's id; otherwise its own local
      // id stands.
      const connectionId = adoptedTokenId ?? id
      const allVisibleDropToken = await commit(
        opened,
        buildRegistrationChange(opened.owner, registration, connectionId, true),
      )
      if (reason) return { ok: false, reason, allVisibleDropToken }
      return {
        ok: true,
        connectionId,
        status: localOnly ? 'local' : adoptedTokenId ? 'synced' : 'pending',
        allVisibleDropToken,
      }
    } catch (err) {
      // An account change comes before the kind of error, since the failure may be a mere
      // consequence of it.
      if (context?.isCurrent() === false) return refusal('account-changed')
      return refusal(err instanceof PendingRegistrationStorageError ? 'storage-unavailable' : 'account-unavailable')
    }
  }

  /**
   * Registers a token. `movedToken` was read from the cloud row that is to be deleted. When the row holds another token
   * by then, it stays.
   */
  async function register(context: OwnerContext, request: RegistrationRequest, movedToken?: string): Promise<Outcome> {
    const { owner } = context
    const { providerId, domain, pat, reconnectTokenId, expectedExistingTokenId } = request
    // Without a cloud every token is device-only, whatever storage the request names.
    const localOnly = !cloud || request.storage === 'local'
    const checked = await checkToken(request)
    const { verification } = checked
    if (verification === 'rejected') return refusal('token-rejected')
    // Only a token on its way to the cloud is checked again later; any other must be known to work now.
    if (verification === 'unexpected-response' || (verification === 'unreachable' && localOnly))
      return refusal(verification)
    // A failed refresh does not stop the registration. The last known rows are used instead, and
    // isFresh keeps them from counting as proof that a row is gone.
    const isFresh = await context.discover().then(
      () => true,
      () => false,
    )
    // The token check and the refresh take time in which the account may change, so this must pass
    // before the owner's data is read and changed.
    context.assertCurrent()

    const own = owner.pending.filter((registration) => registration.providerId === providerId)
    // For the cloud, one registration per installation is assumed, so the installation is enough.
    // On the device several tokens may share it, so the token, the id or the account must match
    // too. An unknown account name matches nothing.
    const isSameConnection = (other: PendingRegistration) =>
      isSameInstallation(providerId, other.domain, domain) &&
      (!localOnly ||
        other.pat === pat ||
        other.id === expectedExistingTokenId ||
        (!!checked.accountName && other.accountName === checked.accountName && other.accountId === checked.accountId))
    // The connection that the person reconnects comes first, also when it is found by an earlier
    // id. A merely similar registration is the second choice.
    const previous =
      own.find((other) => reconnectTokenId && idsOf(other).includes(reconnectTokenId)) ?? own.find(isSameConnection)
    // Only a cloud-bound token can be unreachable at this point. It must not take the place of one
    // that is known to work.
    if (previous?.verification === 'verified' && verification !== 'verified') return refusal(verification)
    const inCloud = rowsOnInstallation(owner.cloud, request).filter(({ type }) => type === 'pat')
    const overwritten = localOnly ? inCloud.find(({ tokenId }) => tokenId === expectedExistingTokenId) : undefined
    // The cloud row that the new token stands in for: the reconnected one, else the one the
    // previous registration adopted, else the row a device-only token is meant to overwrite.
    const source = findRow(owner.cloud, providerId, reconnectTokenId ?? previous?.adoptedTokenId) ?? overwritten
    const expected = reconnectTokenId ?? expectedExistingTokenId
    // Suppose cloud token a is to be replaced by a device-only one, but the list now holds just b
    // on that installation. Then a was replaced elsewhere, and going on would leave b in the cloud
    // without the person knowing. With no such row left, registering is fine.
    const isCopyReplaced = expected && !isLocalId(expected) && !source && inCloud.length > 0
    if (localOnly && isCopyReplaced) return refusal('cloud-copy-replaced')
    const registration = buildPendingRegistration(request, {
      ...checked,
      id: `${localIdPrefix}${crypto.randomUUID()}`,
      revision: crypto.randomUUID(),
      previous,
      sourceTokenId: source?.tokenId,
      cloud: owner.cloudKnown ? { rows: owner.cloud, isFresh } : undefined,
    })
    // Storing comes first, so the token outlasts a failed upload. The localOnly flag is read after
    // synchronize, because the reconciler works on this same object and may set it aside on the
    // device.
    if (!localOnly) {
      receipts.accept(owner, previous, registration)
      await reconciler.synchronize(context, registration, true)
      return { registration, reason: registration.localOnly && 'cloud-conflict' }
    }

    const { id, revision, previousIds = [], accountId, accountName, scopes, resource } = registration
    // Fields are picked one by one, so that no upload receipt, planned removal or conflict mark
    // reaches a device-only registration.
    const onDevice = {
      id,
      revision,
      providerId,
      domain,
      pat,
      verification,
      accountId,
      accountName,
      scopes,
      resource,
      localOnly,
    } as const
    // The id of the cloud row joins the earlier ids, because the row is about to be deleted and
    // requests may still name it.
    const kept = { ...onDevice, previousIds: distinct(...previousIds, source?.tokenId) }
    // In a move, the row must still hold the token that was read from it. A different digest means
    // that someone replaced it; no digest means that it could not be compared. Both end before
    // anything is stored or deleted.
    if (source && movedToken !== undefined) {
      const digest = await readDigest(context, source.tokenId)
      if (digest !== credentialDigest(movedToken))
        return refusal(digest ? 'cloud-copy-replaced' : 'account-unavailable')
    }
    // The token is safe here before its copy in the cloud goes.
    receipts.accept(owner, previous, kept)
    if (!source) return { registration: kept }
    // An error is treated like an unsuccessful answer. The token is already stored, so the move
    // must not end as a plain refusal.
    const removal = await reconciler
      .removeCloudRow(context, providerId, source.tokenId, 'explicit-disconnect')
      .catch(() => undefined)
    // The answer may have been lost after the deletion, so the list decides.
    if (!removal?.ok) await context.discover().catch(() => undefined)
    // A row still listed makes the outcome carry a reason, although the registration itself is
    // kept and announced.
    const isLeft = findRow(owner.cloud, providerId, source.tokenId)
    return { registration: kept, reason: isLeft && 'cloud-removal-unconfirmed' }
  }

  async function move(context: OwnerContext, request: MoveRequest) {
    const { providerId, tokenId, storage, expectedAccountId } = request
    const target = { providerId, expectedAccountId, storage, reconnectTokenId: tokenId }
    // A local id is found among the pending registrations, which hold the token themselves, so no
    // cloud request is needed to read it.
    const onDevice = context.owner.pending.find(({ id }) => id === tokenId)
    if (onDevice)
      return register(context, { ...target, domain: onDevice.domain, pat: onDevice.pat, expectedExistingTokenId: null })
    // Deleting needs a current row, so a failed refresh is not caught here and reaches
    // runForAccount.
    const row = findRow(await context.discover(), providerId, tokenId)
    if (row?.type !== 'pat') return refusal('not-found')
    const pat = await context.readCredential(tokenId)
    // The token is passed twice: as the one to register, and as the one the row must still hold
    // when it is deleted.
    return register(context, { ...target, domain: row.domain, pat }, pat)
  }

  return {
    getAccount: async () => (await resolveOwner())?.owner,

    async qmApiFetch(this: void, path: string, init?: RequestInit): Promise<Response> {
      const context = await resolveOwner()
      // Without an open account the caller gets an ordinary 401 response and no exception.
      return context
        ? serveTokenRequest({ store, receipts, reconciler }, context, path, init)
        : Response.json({}, { status: 401 })
    },

    async registerSelfHosted(body: unknown): Promise<RegistrationResult> {
      const request = validateSelfHostedRegistration(body, !cloud)
      return request.ok ? runForAccount(request.value, (context) => register(context, request.value)) : request
    },

    async moveSelfHostedConnection(body: unknown): Promise<RegistrationResult> {
      const request = cloud ? validateSelfHostedMove(body) : refusal('not-offered')
      return request.ok ? runForAccount(request.value, (context) => move(context, request.value)) : request
    },

    async retryPending(force = false): Promise<void> {
      const context = await resolveOwner()
      if (context) await reconciler.retryPending(context, force)
    },

    async decorate(providers: readonly ProviderSummary[]): Promise<ProviderSummary[]> {
      const context = await resolveOwner()
      return context ? decorateWithRegistrations(context.owner, providers) : [...providers]
    },

    /**
     * Removes something that no integration lists: a registration that was set aside, or the note about a copy in the
     * cloud.
     */
    async disconnectHidden(
      providerId: ProviderId,
      connectionId: string,
    ): Promise<{ handled: boolean; remoteCleanupPending?: boolean }> {
      const context = await resolveOwner()
      if (!context) return { handled: false }
      const { owner } = context
      return context.serialize(providerId, () => {
        // Notes about copies in the cloud are tried before hidden registrations. A note is dropped
        // only when its row is missing from the last known list; otherwise clean-up is reported as
        // pending.
        const entry = receiptEntries(owner).find((each) => cleanupConnectionId(each) === connectionId)
        if (entry) return { handled: true, remoteCleanupPending: !receipts.retireMissingCleanup(owner, entry) }
        const registration = projectCloudRows(owner).hidden.find(({ id }) => id === connectionId)
        if (registration?.providerId !== providerId) return { handled: false }
        receipts.withdraw(owner, registration)
        // Withdrawing copies the receipt into a cancelled attempt and leaves this object as it
        // was, so uploadAttempted can still be read here.
        return { handled: true, remoteCleanupPending: registration.uploadAttempted }
      })
    },

    /** Answers a function that tells, after a deletion, whether the cloud may still hold a token of the connection. */
    async captureCancellationStatus(providerId: ProviderId, connectionId: string): Promise<() => boolean> {
      // Call this before the deletion, while the owner can be opened. The function it answers
      // reads cancelledAttempts at the time of its own call, and so sees an attempt that the
      // deletion has added.
      const owner = (await resolveOwner())?.owner
      return () =>
        !!owner?.cancelledAttempts?.some(
          (attempt) => attempt.providerId === providerId && attempt.knownTokenIds.includes(connectionId),
        )
    },

    /**
     * The keys of installations of which the account cloud must not know; none where there is no cloud. Those in
     * `outgoing` must be hidden also while the account can't be opened.
     */
    async deviceOnlyInstallations(
      providerId: ProviderId,
      direction: 'current' | 'outgoing' = 'current',
    ): Promise<string[]> {
      const credential = cloud?.getCredential()
      if (!credential || !isSelfHostedProvider(providerId)) return []
      // A storage error is passed on, because an empty answer would wrongly say that nothing has
      // to be hidden. Other failures leave the context undefined.
      const context = await resolveOwner().catch((err: unknown) => {
        if (err instanceof PendingRegistrationStorageError) throw err
      })
      // For outgoing data the owner stored under the credential's fingerprint is used when the
      // account can't be opened.
      const owner = context?.owner ?? (direction === 'outgoing' ? store.find(credential.fingerprint) : undefined)
      const own = owner?.pending.filter((registration) => registration.providerId === providerId) ?? []
      // An installation counts as shared once the cloud has a row for it or a registration is
      // bound for the cloud. The search includes the registration itself, so a cloud-bound one is
      // always shared.
      const isShared = (registration: PendingRegistration) =>
        rowsOnInstallation(owner?.cloud ?? [], registration).length > 0 ||
        own.some((other) => !other.localOnly && isSameInstallation(providerId, other.domain, registration.domain))
      // Two device-only tokens on one installation yield a single key.
      return distinct(
        ...own
          .filter((registration) => !isShared(registration))
          .map(({ domain }) => installationKey(providerId, domain)),
      )
    },
  }
}

export type ProviderTokenAccount = ReturnType<typeof createProviderTokenAccount>
