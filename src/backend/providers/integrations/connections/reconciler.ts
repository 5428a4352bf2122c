import type { CloudConnectionRow } from '#common/providers/cloud-connection-rows.ts'
import type { ProviderId } from '#common/providers/provider-ids.ts'
import type { RegistrationReason } from '#common/providers/provider-summary.ts'
import { tokenCatalogPath, tokenPath } from '../frame/cloud-integrations.ts'
import { PendingRegistrationStorageError, registrationFailureReason, toCloudError } from './errors.ts'
import type { OwnerContext } from './owner-context.ts'
import type { OwnerStore } from './owner-store.ts'
import { credentialDigest, hasCurrentReceipt, needsCleanup, type PendingRegistration } from './records.ts'
import { checkBeforeUpload, findMutationRow, findRow, findTargetRow, rowsOnInstallation } from './target-rows.ts'
import type { TokenCheck } from './token-check.ts'
import type { RegistrationUploadReceipts } from './upload-receipts.ts'
import { buildRegistrationChange, type RegistrationChange } from './views.ts'

interface Neighbours {
  store: OwnerStore
  receipts: RegistrationUploadReceipts
  checkToken: TokenCheck
  /** Hears of a registration that was settled or adopted. */
  emit: (context: OwnerContext, change: RegistrationChange) => void
}

const retryIntervalMs = 30_000
/** Nothing but the person can change these. */
const finalReasons: unknown[] = ['cloud-conflict', 'domain-taken-by-oauth'] satisfies RegistrationReason[]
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

/** Drives a pending registration until the account cloud holds its token, or until it is settled with a reason. */
export function createRegistrationReconciler({ store, receipts, checkToken, emit }: Neighbours) {
  const attemptedAt = new WeakMap<PendingRegistration, number>()

  /** `adopted` holds the registration's token; `uploaded` holds that of its receipt. */
  async function confirmedCredentials(context: OwnerContext, registration: PendingRegistration) {
    const { providerId, pat, uploadedCredential: receipt } = registration
    const rows = await context.discover()
    const observed = new Map<string, string>()
    const findHolder = async (domain: string, token: string) => {
      for (const row of rowsOnInstallation(rows, { providerId, domain })) {
        if (!observed.has(row.tokenId))
          observed.set(row.tokenId, credentialDigest(await context.readCredential(row.tokenId)))
        if (observed.get(row.tokenId) === credentialDigest(token)) return row
      }
      return undefined
    }
    const adopted = await findHolder(registration.domain, pat)
    const uploaded = receipt && (await findHolder(receipt.mutationTarget?.domain ?? receipt.domain, receipt.pat))
    return { rows, observed, adopted, uploaded }
  }

  function settle(
    context: OwnerContext,
    registration: PendingRegistration,
    reason: RegistrationReason,
    cleanupTokenId?: string,
  ) {
    const { owner } = context
    if (!owner.pending.includes(registration)) return
    store.change(owner, () => {
      const { uploadedCredential: receipt, fromDevice, uploadAttempted, adoptedTokenId, pat } = registration
      registration.reason = reason
      if (reason === 'cleanup-required' && receipt)
        Object.assign(receipt, { cleanupRequired: true, cleanupTokenId: receipt.cleanupTokenId ?? cleanupTokenId })
      if (reason !== 'cloud-conflict') return
      registration.remoteConflict = true
      const wasCancelled = owner.cancelledAttempts?.some(
        (attempt) => attempt.credentialDigest === credentialDigest(pat),
      )
      if (!fromDevice || uploadAttempted || adoptedTokenId || wasCancelled) return
      registration.localOnly = true
      for (const field of fieldsOfCloudIntent) delete registration[field]
    })
    emit(context, buildRegistrationChange(owner, registration, registration.adoptedTokenId ?? registration.id, false))
  }

  async function removeCloudRow(
    context: OwnerContext,
    providerId: ProviderId,
    tokenId: string,
    mode?: 'explicit-disconnect',
  ): Promise<Response> {
    const { owner } = context
    if (!mode && receipts.holdsAutomaticRemoval(owner, providerId, tokenId)) return new Response(null, { status: 409 })
    const row = mode && findRow(owner.cloud, providerId, tokenId)
    const digest = row && (await context.readCredential(tokenId).then(credentialDigest, () => undefined))
    if (row) receipts.prepareExplicitDeletion(owner, row)
    const response = await context.request(tokenPath(tokenId), { method: 'DELETE' })
    if (response.ok && row) receipts.retireExplicitDeletion(owner, row, digest)
    for (const registration of owner.pending) attemptedAt.delete(registration)
    return response
  }

  /** Whatever the deletion answered, it is the list that tells whether the token is gone. */
  async function removePrevious(context: OwnerContext, { providerId, removal }: PendingRegistration): Promise<boolean> {
    if (!removal || removal.done) return true
    if (findRow(context.owner.cloud, providerId, removal.targetTokenId)) {
      await removeCloudRow(context, providerId, removal.targetTokenId).catch(() => undefined)
      if (findRow(await context.discover(), providerId, removal.targetTokenId)) return false
    }
    store.change(context.owner, () => (removal.done = true))
    return true
  }

  async function upload(context: OwnerContext, registration: PendingRegistration, row: CloudConnectionRow | undefined) {
    const { providerId: provider, domain, pat: accessToken, accountName, authorizedPrior } = registration
    const mutationTarget = { domain: row?.domain ?? domain, tokenId: row?.tokenId }
    const outcome = receipts.begin(context.owner, registration, {
      expectedPrior: authorizedPrior ?? undefined,
      mutationTarget,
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
  ): Promise<void> {
    const { owner } = context
    const { providerId } = registration
    const stop = (reason: RegistrationReason, cleanupTokenId?: string) =>
      settle(context, registration, reason, cleanupTokenId)
    let state = await confirmedCredentials(context, registration)

    if (registration.uploadedCredential && !hasCurrentReceipt(registration)) {
      // The upload of an earlier token: where it lies on this installation, the new token overwrites it.
      const { uploaded } = state
      const { outcome, mutationTarget } = registration.uploadedCredential
      const isOverwritten =
        uploaded && !state.adopted && rowsOnInstallation(state.rows, registration).includes(uploaded)
      const isSuperseded =
        !uploaded && (outcome !== undefined || !findTargetRow(state.rows, providerId, mutationTarget).row)
      if (!isOverwritten && !isSuperseded) return stop('cleanup-required', uploaded?.tokenId)
      if (uploaded)
        registration.authorizedPrior = {
          tokenId: uploaded.tokenId,
          credentialDigest: state.observed.get(uploaded.tokenId)!,
        }
      receipts.retire(owner, registration)
    }

    if (!state.adopted) {
      // The cloud took the token once, so somebody has replaced or deleted it since.
      if (registration.uploadedCredential?.outcome || registration.adoptedTokenId) return stop('cloud-conflict')
      const obstacle = checkBeforeUpload(registration, state, foreground)
      if (obstacle) return stop(obstacle.reason)
      if (registration.removal && !registration.removal.done && registration.verification !== 'verified')
        return stop('unreachable')
      if (!(await removePrevious(context, registration))) return stop('previous-removal-pending')
      await upload(context, registration, findMutationRow(owner.cloud, registration).row)
      state = await confirmedCredentials(context, registration)
    }
    const { adopted } = state
    if (!adopted) return stop('unreachable')
    store.change(owner, () => Object.assign(registration, { adoptedTokenId: adopted.tokenId, reason: undefined }))
    if (hasCurrentReceipt(registration)) receipts.retire(owner, registration)
    receipts.retireAttemptsOf(owner, registration, adopted)
    if (needsCleanup(registration)) return stop('cleanup-required')
    if (!(await removePrevious(context, registration))) return stop('previous-removal-pending')

    const isPrimary = () =>
      owner.cloud.some(({ tokenId, primaryKnown }) => tokenId === adopted.tokenId && primaryKnown !== false)
    if (registration.removal?.restorePrimary && !isPrimary()) {
      await context
        .request(tokenPath(adopted.tokenId, '/primary'), { method: 'POST' })
        .then(context.discover)
        .catch(() => undefined)
      context.assertCurrent()
      if (!isPrimary()) return stop('primary-not-restored')
    }
    store.change(owner, () => (owner.pending = owner.pending.filter((each) => each !== registration)))
    emit(context, buildRegistrationChange(owner, registration, adopted.tokenId, true))
  }

  /** In the provider's turn. A failure of the cloud is never thrown: it becomes the registration's reason. */
  async function synchronize(
    context: OwnerContext,
    registration: PendingRegistration,
    foreground: boolean,
  ): Promise<void> {
    if (registration.localOnly || !context.owner.pending.includes(registration)) return
    attemptedAt.set(registration, Date.now())
    try {
      await uploadOrAdopt(context, registration, foreground)
    } catch (err) {
      context.assertCurrent()
      if (err instanceof PendingRegistrationStorageError) throw err
      settle(context, registration, registrationFailureReason(err))
    }
  }

  async function retry(context: OwnerContext, registration: PendingRegistration) {
    if (!context.owner.pending.includes(registration)) return
    if (registration.verification !== 'verified') {
      const { verification, accountName } = await checkToken(registration)
      context.assertCurrent()
      store.change(context.owner, () => Object.assign(registration, { verification }, accountName && { accountName }))
      if (verification === 'rejected' || verification === 'unexpected-response')
        return settle(context, registration, 'unreachable')
    }
    await synchronize(context, registration, false)
  }

  async function retryPending(context: OwnerContext, force: boolean): Promise<void> {
    const { owner } = context
    if (
      owner.cancelledAttempts?.some(({ cleanupTokenId }) => !cleanupTokenId) &&
      (await context.discover().catch(() => undefined))
    ) {
      await receipts.observeCleanupTargets(owner, (tokenId) =>
        context.readCredential(tokenId).then(credentialDigest, () => {
          context.assertCurrent()
          return undefined
        }),
      )
    }
    for (const registration of owner.pending) {
      const isDue = force || Date.now() - (attemptedAt.get(registration) ?? 0) >= retryIntervalMs
      if (registration.localOnly || finalReasons.includes(registration.reason) || !isDue) continue
      attemptedAt.set(registration, Date.now())
      await context.serialize(registration.providerId, () => retry(context, registration))
    }
  }

  return { synchronize, removeCloudRow, retryPending }
}

export type RegistrationReconciler = ReturnType<typeof createRegistrationReconciler>
