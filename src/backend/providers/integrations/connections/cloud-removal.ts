import type { ProviderId } from '#common/providers/provider-ids.ts'
import { tokenPath } from '../frame/cloud-integrations.ts'
import { readDigest } from './confirmed-credentials.ts'
import { PendingRegistrationStorageError } from './errors.ts'
import type { OwnerContext } from './owner-context.ts'
import type { OwnerStore } from './owner-store.ts'
import type { PendingRegistration } from './records.ts'
import { findRow } from './target-rows.ts'
import type { RegistrationUploadReceipts } from './upload-receipts.ts'

interface Neighbours {
  store: OwnerStore
  receipts: RegistrationUploadReceipts
  /** Called for a registration that was waiting for a token to be removed. */
  onUnblocked: (registration: PendingRegistration) => void
}

/** Deletes tokens in the account cloud, and updates the owner record. */
export function createCloudRemoval({ store, receipts, onUnblocked }: Neighbours) {
  function confirmRemoval(context: OwnerContext, providerId: ProviderId, tokenId: string): void {
    context.rememberRemoved(tokenId)
    for (const registration of context.owner.pending) {
      const awaited = [registration.removal?.targetTokenId, registration.unresolvedSourceTokenId]
      if (registration.providerId === providerId && awaited.includes(tokenId)) onUnblocked(registration)
    }
  }

  /** Deletes a row in the cloud. A row that an upload may have written can only be deleted by the person. */
  async function removeCloudRow(
    context: OwnerContext,
    providerId: ProviderId,
    tokenId: string,
    mode?: 'explicit-disconnect',
  ): Promise<Response> {
    const { owner } = context
    if (!mode && receipts.holdsAutomaticRemoval(owner, providerId, tokenId)) return new Response(null, { status: 409 })
    const row = mode && findRow(owner.cloud, providerId, tokenId)
    const digest = row && (await readDigest(context, tokenId))
    if (row) receipts.prepareExplicitDeletion(owner, row)
    const response = await context.request(tokenPath(tokenId), { method: 'DELETE' })
    if (!response.ok) return response
    if (row) {
      receipts.retireExplicitDeletion(owner, row, digest)
      // An adoption that was not finished would keep the token of a connection that the person has removed.
      const adopted = owner.pending.find(({ adoptedTokenId }) => adoptedTokenId === tokenId)
      if (adopted) receipts.withdraw(owner, adopted)
    }
    confirmRemoval(context, providerId, tokenId)
    return response
  }

  /** Removes the token that a registration replaces, as was planned. */
  async function removePrevious(
    context: OwnerContext,
    { providerId, removal }: PendingRegistration,
  ): Promise<'removed' | 'refused' | 'uncertain'> {
    if (!removal || removal.done) return 'removed'
    const isListed = () => findRow(context.owner.cloud, providerId, removal.targetTokenId) !== undefined
    if (isListed()) {
      const response = await removeCloudRow(context, providerId, removal.targetTokenId).catch((err: unknown) => {
        if (err instanceof PendingRegistrationStorageError) throw err
      })
      if (response && response.status >= 400 && response.status < 500) return 'refused'
      // The answer may have been lost after the deletion, so the list decides.
      if (!response?.ok) await context.discover().catch(() => undefined)
      context.assertCurrent()
      if (isListed()) return 'uncertain'
    }
    store.change(context.owner, () => (removal.done = true))
    return 'removed'
  }

  return { removeCloudRow, removePrevious }
}
