import type { CloudConnectionRow } from '#common/providers/cloud-connection-rows.ts'
import type { RegistrationReason } from '#common/providers/provider-summary.ts'
import { tokenCatalogPath, tokenPath } from '../frame/cloud-integrations.ts'
import { createCloudRemoval } from './cloud-removal.ts'
import { confirmedCredentials, readDigest, type ConfirmedCloudState } from './confirmed-credentials.ts'
import { PendingRegistrationStorageError, registrationFailureReason, toCloudError } from './errors.ts'
import type { OwnerContext } from './owner-context.ts'
import type { OwnerStore } from './owner-store.ts'
import { credentialDigest, hasCurrentReceipt, needsCleanup, type Owner, type PendingRegistration } from './records.ts'
import * as targets from './target-rows.ts'
import type { TokenCheck } from './token-check.ts'
import type { RegistrationUploadReceipts } from './upload-receipts.ts'
import { buildRegistrationChange, cleanupConnectionId, type RegistrationChange } from './views.ts'

interface Neighbours {
  store: OwnerStore
  receipts: RegistrationUploadReceipts
  checkToken: TokenCheck
  /** Called with every change that the provider list must show. */
  emit: (context: OwnerContext, change: RegistrationChange) => void
}

/** Why a registration can't continue for now. */
interface Obstacle {
  reason: RegistrationReason
  cleanupTokenId?: string
}

const retryIntervalMs = 30_000
/** Reasons that only the person can remove. */
const finalReasons: unknown[] = ['cloud-conflict', 'domain-taken-by-oauth'] satisfies RegistrationReason[]
/** Reasons that concern the account cloud and not the registration, so that repeating it at once would not help. */
const accountLevelReasons: unknown[] = [
  'unreachable',
  'account-rejected',
  'cloud-refused',
] satisfies RegistrationReason[]
const fieldsOfCloudIntent = [
  'fromDevice',
  'remoteConflict',
  'reason',
  'replacesTokenId',
  'expectedExistingTokenId',
  'authorizedPrior',
  'unresolvedSourceTokenId',
  'removal',
] as const

/** Whether a device-only connection is on its way to the cloud, but nothing of it was sent. */
function isStillOnDevice(owner: Owner, registration: PendingRegistration): boolean {
  const { providerId, fromDevice, uploadAttempted, uploadedCredential, adoptedTokenId, pat } = registration
  const wasCancelled = owner.cancelledAttempts?.some(
    (attempt) => attempt.providerId === providerId && attempt.credentialDigest === credentialDigest(pat),
  )
  return !!fromDevice && !(uploadAttempted ?? uploadedCredential ?? adoptedTokenId ?? wasCancelled)
}

/** Continues a pending registration until the account cloud holds its token, or until it has ended with a reason. */
export function createRegistrationReconciler({ store, receipts, checkToken, emit }: Neighbours) {
  const attemptedAt = new WeakMap<PendingRegistration, number>()
  const settleCounts = new WeakMap<PendingRegistration, number>()
  const passes = new WeakMap<OwnerContext, Promise<void>>()
  const { removeCloudRow, removePrevious } = createCloudRemoval({
    store,
    receipts,
    onUnblocked: (registration) => attemptedAt.delete(registration),
  })

  const announce = (context: OwnerContext, registration: Parameters<typeof buildRegistrationChange>[1]) =>
    emit(
      context,
      buildRegistrationChange(context.owner, registration, registration.adoptedTokenId ?? registration.id, false),
    )

  function settle(context: OwnerContext, registration: PendingRegistration, { reason, cleanupTokenId }: Obstacle) {
    const { owner } = context
    if (!owner.pending.includes(registration)) return
    store.change(owner, () => {
      const receipt = registration.uploadedCredential
      registration.reason = reason
      if (reason === 'cleanup-required' && receipt) {
        receipt.cleanupRequired = true
        // A receipt that names another row than its target could not be read back.
        if (receipt.mutationTarget && (receipt.mutationTarget.tokenId ?? cleanupTokenId) === cleanupTokenId)
          receipt.cleanupTokenId ??= cleanupTokenId
      }
      if (reason !== 'cloud-conflict') return
      if (isStillOnDevice(owner, registration)) {
        registration.localOnly = true
        for (const field of fieldsOfCloudIntent) delete registration[field]
      } else {
        registration.remoteConflict = true
        // No row stands for it any more, so it is listed by itself and can be removed.
        delete registration.adoptedTokenId
      }
    })
    settleCounts.set(registration, (settleCounts.get(registration) ?? 0) + 1)
    announce(context, registration)
  }

  /**
   * Finds the row that a registration replaces. The person may have reconnected it while the cloud was away, and only
   * now it is known on which installation that row lies.
   */
  function resolveSource({ owner }: OwnerContext, registration: PendingRegistration) {
    const { providerId, replacesTokenId, unresolvedSourceTokenId, removal } = registration
    if (removal || !unresolvedSourceTokenId || !targets.findRow(owner.cloud, providerId, unresolvedSourceTokenId))
      return
    store.change(owner, () => {
      delete registration.unresolvedSourceTokenId
      targets.planReplacedTokenRemoval(owner.cloud, registration, replacesTokenId)
    })
  }

  /**
   * Handles a receipt for an earlier token or address. When its row is the one to write, the new token replaces that.
   */
  function supersedeUpload({ owner }: OwnerContext, registration: PendingRegistration, state: ConfirmedCloudState) {
    const { rows, observed, adopted, uploaded } = state
    if (!uploaded) return receipts.retire(owner, registration)
    if (adopted || !targets.rowsOnInstallation(rows, registration).includes(uploaded)) return
    store.change(owner, () => {
      const { tokenId } = uploaded
      registration.authorizedPrior = { tokenId, credentialDigest: observed.get(tokenId)! }
      if (!registration.removal || registration.removal.done) registration.replacesTokenId = tokenId
    })
    receipts.retire(owner, registration)
  }

  async function upload(context: OwnerContext, registration: PendingRegistration, row: CloudConnectionRow | undefined) {
    const { providerId: provider, domain, pat: accessToken, accountName, authorizedPrior } = registration
    context.assertCurrent()
    const outcome = receipts.begin(context.owner, registration, {
      expectedPrior: authorizedPrior ?? undefined,
      mutationTarget: { domain: row?.domain ?? domain, tokenId: row?.tokenId },
    })
    const response = await context.request(row ? tokenPath(row.tokenId) : tokenCatalogPath, {
      method: row ? 'PUT' : 'POST',
      headers: { 'content-type': 'application/json' },
      body: JSON.stringify({ provider, domain, type: 'pat', accessToken, accountName }),
    })
    if (response.ok) return outcome.acknowledged()
    // After a 5xx the upload may still have happened, so its receipt stays.
    if (response.status < 500) outcome.rejected()
    throw await toCloudError(response)
  }

  async function uploadOrAdopt(
    context: OwnerContext,
    registration: PendingRegistration,
    foreground: boolean,
  ): Promise<Obstacle | undefined> {
    const { owner } = context
    let state = await confirmedCredentials(context, registration)
    resolveSource(context, registration)
    if (registration.uploadedCredential && !hasCurrentReceipt(registration))
      supersedeUpload(context, registration, state)
    if (state.adopted) return finishAdoption(context, registration, state.adopted, state.uploaded)
    if (needsCleanup(registration)) return { reason: 'cleanup-required', cleanupTokenId: state.uploaded?.tokenId }

    if (registration.uploadedCredential?.outcome || registration.adoptedTokenId) {
      // The cloud took the token once, so somebody has replaced or deleted it since. Only the person may undo that.
      if (!foreground) return { reason: 'cloud-conflict' }
      receipts.retire(owner, registration)
    }
    // Checked before the previous token goes as well: a conflict must not cost the connection that works.
    const conflict = targets.checkBeforeUpload(registration, state, foreground)
    if (conflict) return conflict
    const { providerId, removal, verification } = registration
    if (removal && !removal.done) {
      if (receipts.holdsAutomaticRemoval(owner, providerId, removal.targetTokenId))
        return { reason: 'cleanup-required' }
      if (verification !== 'verified') return { reason: 'unreachable' }
      if ((await removePrevious(context, registration)) !== 'removed') return { reason: 'previous-removal-pending' }
      return uploadOrAdopt(context, registration, foreground)
    }

    if (foreground) receipts.retireLostAttempts(owner, registration, [...state.observed.values()])
    await upload(context, registration, targets.findMutationRow(state.rows, registration).row)
    state = await confirmedCredentials(context, registration)
    return state.adopted ? finishAdoption(context, registration, state.adopted) : { reason: 'unreachable' }
  }

  async function finishAdoption(
    context: OwnerContext,
    registration: PendingRegistration,
    adopted: CloudConnectionRow,
    uploaded?: CloudConnectionRow,
  ): Promise<Obstacle | undefined> {
    const { owner } = context
    store.change(owner, () => {
      registration.adoptedTokenId = adopted.tokenId
      delete registration.reason
      delete registration.remoteConflict
    })
    if (hasCurrentReceipt(registration)) receipts.retire(owner, registration)
    receipts.retireAttemptsOf(owner, registration, adopted)
    if (needsCleanup(registration)) return { reason: 'cleanup-required', cleanupTokenId: uploaded?.tokenId }
    if ((await removePrevious(context, registration)) !== 'removed') return { reason: 'previous-removal-pending' }

    const isPrimary = () =>
      owner.cloud.some(({ tokenId, primaryKnown }) => tokenId === adopted.tokenId && primaryKnown !== false)
    if (registration.removal?.restorePrimary && !isPrimary()) {
      await context
        .request(tokenPath(adopted.tokenId, '/primary'), { method: 'POST' })
        .then(context.discover)
        .catch(() => undefined)
      context.assertCurrent()
      if (!isPrimary()) return { reason: 'primary-not-restored' }
    }
    store.change(owner, () => (owner.pending = owner.pending.filter((each) => each !== registration)))
    emit(context, buildRegistrationChange(owner, registration, adopted.tokenId, true))
    return undefined
  }

  /**
   * Synchronises a registration, in the provider's turn. A failure of the cloud is never thrown, but becomes the
   * registration's reason.
   */
  async function synchronize(context: OwnerContext, registration: PendingRegistration, foreground: boolean) {
    if (registration.localOnly || !context.owner.pending.includes(registration)) return
    const obstacle = await uploadOrAdopt(context, registration, foreground).catch((err: unknown): Obstacle => {
      context.assertCurrent()
      if (err instanceof PendingRegistrationStorageError) throw err
      return { reason: registrationFailureReason(err) }
    })
    if (!obstacle) return
    settle(context, registration, obstacle)
    if (foreground && accountLevelReasons.includes(obstacle.reason)) attemptedAt.set(registration, Date.now())
  }

  const isConflictedOnDevice = (owner: Owner, registration: PendingRegistration) =>
    (registration.remoteConflict ?? registration.reason === 'cloud-conflict') && isStillOnDevice(owner, registration)

  /**
   * Tries a registration again, in the provider's turn. `settleCount` is the count from before the wait for that turn.
   */
  async function retry(context: OwnerContext, registration: PendingRegistration, settleCount: number | undefined) {
    const { owner } = context
    context.assertCurrent()
    if (!owner.pending.includes(registration)) return
    if (isConflictedOnDevice(owner, registration)) return settle(context, registration, { reason: 'cloud-conflict' })
    const { reason, adoptedTokenId } = registration
    const hasJustFailed = settleCounts.get(registration) !== settleCount && accountLevelReasons.includes(reason)
    if (finalReasons.includes(reason) || hasJustFailed) return
    if (!adoptedTokenId && registration.verification !== 'verified') {
      const { verification, accountName, scopes } = await checkToken(registration)
      context.assertCurrent()
      if (verification !== registration.verification) {
        store.change(owner, () => Object.assign(registration, { verification, accountName, scopes }))
        announce(context, registration)
      }
      if (verification === 'rejected' || verification === 'unexpected-response') return
    }
    await synchronize(context, registration, false)
  }

  async function runPass(context: OwnerContext, force: boolean): Promise<void> {
    const { owner } = context
    const isUnplaced = owner.cancelledAttempts?.some(({ cleanupTokenId }) => !cleanupTokenId)
    if (isUnplaced && (await context.discover().catch(() => undefined))) {
      const providerIds = await receipts.observeCleanupTargets(owner, (tokenId) => readDigest(context, tokenId))
      for (const providerId of providerIds)
        announce(context, { providerId, id: cleanupConnectionId({ id: providerId }) })
    }
    for (const registration of owner.pending) {
      if (registration.localOnly) continue
      const isDue = force || Date.now() - (attemptedAt.get(registration) ?? 0) >= retryIntervalMs
      if (!isConflictedOnDevice(owner, registration) && (finalReasons.includes(registration.reason) || !isDue)) continue
      attemptedAt.set(registration, Date.now())
      const settleCount = settleCounts.get(registration)
      await context.serialize(registration.providerId, () => retry(context, registration, settleCount))
    }
  }

  /**
   * Tries all pending registrations again. Callers share a pass that is running, unless `force` is set, or it belongs
   * to an account that is gone.
   */
  function retryPending(context: OwnerContext, force: boolean): Promise<void> {
    const running = passes.get(context)
    if (running && !force) return running
    const pass: Promise<void> = runPass(context, force).finally(() => {
      if (passes.get(context) === pass) passes.delete(context)
    })
    passes.set(context, pass)
    return pass
  }

  return { synchronize, removeCloudRow, retryPending }
}

export type RegistrationReconciler = ReturnType<typeof createRegistrationReconciler>
