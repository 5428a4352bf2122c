import type { CloudConnectionRow } from '#common/providers/cloud-connection-rows.ts'
import type { ProviderId } from '#common/providers/provider-ids.ts'
import { RegistrationCloudError } from './errors.ts'
import type { OwnerStore } from './owner-store.ts'
import { credentialDigest, distinct, hasCurrentReceipt, idsOf, intentIdOf, needsCleanup } from './records.ts'
import type { CancelledAttempt, Owner, PendingRegistration, UploadFacts } from './records.ts'
import { findMutationRow, findRow, findTargetRow } from './target-rows.ts'

/** An upload whose credential may still be in the cloud although it must not stay there. */
export interface ReceiptEntry {
  id: string
  providerId: ProviderId
  receipt: UploadFacts
  digest: string
  registration?: PendingRegistration
}

export function receiptEntries({ pending, cancelledAttempts = [] }: Owner): ReceiptEntry[] {
  return [
    ...pending.filter(needsCleanup).map((registration) => {
      const { providerId, uploadedCredential } = registration
      const digest = credentialDigest(uploadedCredential!.pat)
      return { id: intentIdOf(registration), providerId, receipt: uploadedCredential!, digest, registration }
    }),
    ...cancelledAttempts.map((receipt) => {
      return { id: receipt.intentId, providerId: receipt.providerId, receipt, digest: receipt.credentialDigest }
    }),
  ]
}

export function heldCleanupTarget(receipt: UploadFacts) {
  const { cleanupRequired, cleanupTokenId, mutationTarget: target, logicalTargetRemoved } = receipt
  if (!target) return undefined
  if (
    cleanupRequired &&
    cleanupTokenId &&
    (logicalTargetRemoved || (target.tokenId ?? cleanupTokenId) === cleanupTokenId)
  ) {
    return { kind: 'observed-upload', domain: target.domain, tokenId: cleanupTokenId } as const
  }
  const tokenId = receipt.logicalRemovalTarget?.tokenId ?? target.tokenId
  const isKnown = receipt.outcome === 'acknowledged' && tokenId && !logicalTargetRemoved
  return isKnown ? ({ kind: 'completed-request', domain: target.domain, tokenId } as const) : undefined
}

function toCancelledAttempt(registration: PendingRegistration): CancelledAttempt | undefined {
  if (!registration.uploadAttempted || !registration.uploadedCredential) return undefined
  const { pat, attemptId: _attemptId, ...facts } = structuredClone(registration.uploadedCredential)
  return {
    ...facts,
    intentId: intentIdOf(registration),
    providerId: registration.providerId,
    credentialDigest: credentialDigest(pat),
    cleanupRequired: needsCleanup(registration) || undefined,
    knownTokenIds: idsOf(registration),
  }
}

function clearReceipt(registration: PendingRegistration) {
  delete registration.uploadAttempted
  delete registration.uploadedCredential
}

const dropAttempts = (owner: Owner, isDropped: (attempt: CancelledAttempt) => boolean) =>
  void (owner.cancelledAttempts = owner.cancelledAttempts?.filter((attempt) => !isDropped(attempt)))

const targetsRow = (owner: Owner, { providerId, receipt }: ReceiptEntry, tokenId: string) => {
  const { mutationTarget: target, cleanupTokenId } = receipt
  const named = target && { ...target, tokenId: cleanupTokenId ?? target.tokenId }
  return findTargetRow(owner.cloud, providerId, named).row?.tokenId === tokenId
}

/** Keeps receipts of uploads to the account cloud. Every change is saved at once, or undone. */
export class RegistrationUploadReceipts {
  readonly #store: OwnerStore

  constructor(store: OwnerStore) {
    this.#store = store
  }

  /** Stores the receipt. The upload may be sent only after this has returned. */
  begin(owner: Owner, registration: PendingRegistration, facts: Pick<UploadFacts, 'expectedPrior' | 'mutationTarget'>) {
    const { providerId, domain, pat, uploadAttempted, uploadedCredential } = registration
    const hasLiveAttempt = owner.cancelledAttempts?.some(
      (attempt) => attempt.providerId === providerId && attempt.domain === domain && !attempt.logicalTargetRemoved,
    )
    if (hasLiveAttempt || (uploadAttempted && !hasCurrentReceipt(registration))) {
      throw new RegistrationCloudError('unreachable')
    }
    const attemptId = crypto.randomUUID()
    this.#store.change(owner, () => {
      registration.uploadedCredential = { domain, pat, attemptId, ...structuredClone(facts) }
      registration.uploadAttempted = true
    })

    // The registration may be withdrawn or replaced before the outcome arrives, so it is looked up by the attempt.
    const holder = () => owner.pending.find((pending) => pending.uploadedCredential?.attemptId === attemptId)
    const isThisAttempt = ({ intentId }: CancelledAttempt) => intentId === attemptId
    return {
      acknowledged: () =>
        this.#store.change(owner, () => {
          const receipts = distinct<UploadFacts>(
            holder()?.uploadedCredential,
            owner.cancelledAttempts?.find(isThisAttempt),
          )
          for (const receipt of receipts) receipt.outcome = 'acknowledged'
        }),
      rejected: () =>
        this.#store.change(owner, () => {
          Object.assign(holder() ?? {}, { uploadAttempted, uploadedCredential })
          if (!uploadAttempted) dropAttempts(owner, isThisAttempt)
        }),
    }
  }

  /**
   * Takes a new registration. If its token was uploaded before and cancelled, that upload is resumed, so that no second
   * row is created.
   */
  accept(owner: Owner, replaced: PendingRegistration | undefined, registration: PendingRegistration): void {
    const { providerId, domain, pat, uploadAttempted, localOnly } = registration
    const { row, conflict } = findMutationRow(owner.cloud, registration)
    const resumed = owner.cancelledAttempts?.find(
      ({ mutationTarget: target, ...attempt }) =>
        !(uploadAttempted || localOnly || conflict || attempt.logicalTargetRemoved) &&
        attempt.providerId === providerId &&
        attempt.domain === domain &&
        attempt.credentialDigest === credentialDigest(pat) &&
        (attempt.cleanupTokenId ?? row?.tokenId) === row?.tokenId &&
        target !== undefined &&
        (target.tokenId ?? row?.tokenId) === row?.tokenId,
    )
    this.#store.change(owner, () => {
      if (resumed) {
        const { intentId: attemptId, outcome, mutationTarget, expectedPrior, knownTokenIds } = resumed
        registration.uploadAttempted = true
        registration.uploadedCredential = { domain, pat, attemptId, outcome, mutationTarget, expectedPrior }
        registration.previousIds = distinct(...(registration.previousIds ?? []), ...knownTokenIds)
        dropAttempts(owner, (attempt) => attempt === resumed)
      }
      // A device-only successor takes no receipt over, so the upload stays on record as a cancelled one.
      if (replaced && localOnly) this.#cancel(owner, replaced)
      // A reconnect keeps its place: the first device-only registration of a provider is its primary.
      const place = replaced && localOnly ? owner.pending.indexOf(replaced) : -1
      owner.pending =
        place >= 0
          ? owner.pending.with(place, registration)
          : [...owner.pending.filter((each) => each !== replaced), registration]
    })
  }

  /** Withdraws a registration. Its receipt, if it has one, becomes a cancelled attempt. */
  withdraw(owner: Owner, registration: PendingRegistration): void {
    this.#store.change(owner, () => {
      this.#cancel(owner, registration)
      owner.pending = owner.pending.filter((each) => each !== registration)
    })
  }

  /** Drops the receipt, because the row with the upload's credential was adopted or deleted. */
  retire(owner: Owner, registration: PendingRegistration): void {
    if (registration.uploadedCredential) this.#store.change(owner, () => clearReceipt(registration))
  }

  /** Drops cancelled uploads of a token that is in the cloud rightly now. */
  retireAttemptsOf(owner: Owner, { providerId, pat }: PendingRegistration, row: CloudConnectionRow): void {
    const entries = receiptEntries(owner).filter(
      (entry) => !entry.registration && entry.providerId === providerId && entry.digest === credentialDigest(pat),
    )
    this.retireEntries(
      owner,
      entries.filter((entry) => entry.receipt.logicalTargetRemoved || targetsRow(owner, entry, row.tokenId)),
    )
  }

  /**
   * Drops cancelled uploads that never arrived. They have no row to clean up, and would block their address for ever.
   */
  retireLostAttempts(owner: Owner, { providerId, domain }: PendingRegistration, heldDigests: string[]): void {
    const isLost = (entry: ReceiptEntry) =>
      entry.providerId === providerId && entry.receipt.domain === domain && !heldDigests.includes(entry.digest)
    this.retireEntries(owner, receiptEntries(owner).filter(isLost))
  }

  holdsAutomaticRemoval(owner: Owner, providerId: string, tokenId: string): boolean {
    return receiptEntries(owner).some(
      (entry) =>
        entry.providerId === providerId &&
        (entry.registration !== undefined || entry.receipt.cleanupRequired) &&
        targetsRow(owner, entry, tokenId),
    )
  }

  prepareExplicitDeletion(owner: Owner, { tokenId }: CloudConnectionRow): void {
    const creates = receiptEntries(owner).filter((entry) => {
      const { outcome, cleanupTokenId, mutationTarget, logicalTargetRemoved } = entry.receipt
      const isOpenCreate = outcome && !cleanupTokenId && !mutationTarget?.tokenId && !logicalTargetRemoved
      return isOpenCreate && targetsRow(owner, entry, tokenId)
    })
    if (creates.length === 0) return
    this.#store.change(owner, () => {
      for (const { receipt } of creates)
        receipt.logicalRemovalTarget = { domain: receipt.mutationTarget!.domain, tokenId }
    })
  }

  /**
   * Drops the receipts of a row that the person deletes. `digest` is that of the credential which the row held just
   * before.
   */
  retireExplicitDeletion(owner: Owner, row: CloudConnectionRow, digest: string | undefined): void {
    const entries = receiptEntries(owner).filter(({ providerId }) => providerId === row.provider)
    const isGone = (entry: ReceiptEntry) =>
      entry.receipt.cleanupTokenId === row.tokenId || (entry.digest === digest && targetsRow(owner, entry, row.tokenId))
    const wroteRow = ({ receipt }: ReceiptEntry) => heldCleanupTarget(receipt)?.tokenId === row.tokenId
    this.completeRequests(
      owner,
      entries.filter((entry) => !isGone(entry) && wroteRow(entry)),
    )
    this.retireEntries(owner, entries.filter(isGone))
  }

  /**
   * Finds rows that cancelled uploads have written. Answers the providers for which there is something new to clean up.
   */
  async observeCleanupTargets(
    owner: Owner,
    readDigest: (tokenId: string) => Promise<string | undefined>,
  ): Promise<ProviderId[]> {
    const rowOf = ({ providerId, mutationTarget: target, logicalTargetRemoved, cleanupTokenId }: CancelledAttempt) =>
      cleanupTokenId || !target
        ? undefined
        : findTargetRow(owner.cloud, providerId, logicalTargetRemoved ? { domain: target.domain } : target).row?.tokenId
    const candidates = new Map<CancelledAttempt, string>()
    for (const attempt of owner.cancelledAttempts ?? []) {
      const tokenId = rowOf(attempt)
      if (tokenId && (await readDigest(tokenId)) === attempt.credentialDigest) candidates.set(attempt, tokenId)
    }
    const found = [...candidates].filter(
      ([attempt, id]) => owner.cancelledAttempts?.includes(attempt) && rowOf(attempt) === id,
    )
    if (found.length === 0) return []
    this.#store.change(owner, () => {
      for (const [attempt, cleanupTokenId] of found) {
        Object.assign(attempt, { cleanupTokenId, cleanupRequired: true })
        if (attempt.logicalTargetRemoved) attempt.mutationTarget = { domain: attempt.mutationTarget!.domain }
      }
    })
    return distinct(...found.map(([attempt]) => attempt.providerId))
  }

  /** Drops a clean-up whose row is no longer in the cloud. Answers whether the entry had one. */
  retireMissingCleanup(owner: Owner, entry: ReceiptEntry): boolean {
    const target = heldCleanupTarget(entry.receipt)
    if (!target || findRow(owner.cloud, entry.providerId, target.tokenId)) return false
    const alike = receiptEntries(owner).filter(({ receipt }) => heldCleanupTarget(receipt)?.tokenId === target.tokenId)
    if (target.kind === 'completed-request') this.completeRequests(owner, alike)
    else this.retireEntries(owner, alike)
    return true
  }

  /** Notes that the rows of these uploads are gone. Their credentials may still appear in other rows. */
  completeRequests(owner: Owner, entries: ReceiptEntry[]): void {
    if (entries.length === 0) return
    this.#store.change(owner, () => {
      for (const { registration, receipt } of entries) {
        const attempt = registration ? this.#cancel(owner, registration) : receipt
        Object.assign(attempt ?? {}, { logicalTargetRemoved: true, cleanupRequired: true })
        if (registration) clearReceipt(registration)
      }
    })
  }

  retireEntries(owner: Owner, entries: ReceiptEntry[]): void {
    if (entries.length === 0) return
    this.#store.change(owner, () => {
      for (const { registration } of entries) if (registration) clearReceipt(registration)
      dropAttempts(owner, (attempt) => entries.some(({ receipt }) => receipt === attempt))
    })
  }

  #cancel(owner: Owner, registration: PendingRegistration): CancelledAttempt | undefined {
    const attempt = toCancelledAttempt(registration)
    if (attempt) owner.cancelledAttempts = [...(owner.cancelledAttempts ?? []), attempt]
    return attempt
  }
}
