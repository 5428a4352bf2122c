/** Decides which row of the account cloud a registration may write, and when that would be a conflict. */
import { flattenCloudRows, type CloudConnectionRow } from '#common/providers/cloud-connection-rows.ts'
import type { RegistrationReason } from '#common/providers/provider-summary.ts'
import type { RegistrationRequest } from '#common/providers/registration.ts'
import {
  distinct,
  hasCurrentReceipt,
  isLocalId,
  isSameInstallation,
  type PendingRegistration,
  type UploadFacts,
} from './records.ts'

type Rows = readonly CloudConnectionRow[]
type Place = Pick<PendingRegistration, 'providerId' | 'domain'>

/**
 * Inherited rows are included here, so a caller that means to write must check domainInherited
 * itself. An undefined tokenId finds no row that has an id.
 */
export const findRow = (rows: Rows, providerId: string, tokenId: string | undefined) =>
  flattenCloudRows(rows).find((row) => row.provider === providerId && row.tokenId === tokenId)

/**
 * Compares installations and not raw domain strings, and leaves out rows whose domain is
 * inherited. Anything with a providerId and a domain can be passed, so requests and stored
 * registrations both fit.
 */
export const rowsOnInstallation = (rows: Rows, { providerId, domain }: Place) =>
  flattenCloudRows(rows).filter(
    (row) => row.provider === providerId && !row.domainInherited && isSameInstallation(providerId, row.domain, domain),
  )

export interface MutationRow {
  /** The row to write; absent when the upload creates one. */
  row?: CloudConnectionRow
  conflict: boolean
}

/**
 * Without a tokenId a single candidate is accepted as it is, and no candidate means that the
 * upload creates a row. With candidates a and b, undefined is a conflict because the choice is
 * open, a yields row a, and c is a conflict because the expected row is gone.
 */
const onlyRow = (candidates: Rows, tokenId: string | undefined): MutationRow => {
  const fitting = candidates.filter((row) => tokenId === undefined || row.tokenId === tokenId)
  if (fitting.length > 1 || (tokenId !== undefined && fitting.length === 0)) return { conflict: true }
  return { row: fitting[0], conflict: false }
}

/**
 * A target without a tokenId stands for an upload that was to create a row, so a single row found
 * on that installation is taken as its result.
 */
export const findTargetRow = (rows: Rows, providerId: Place['providerId'], target: UploadFacts['mutationTarget']) =>
  target
    ? onlyRow(rowsOnInstallation(rows, { providerId, domain: target.domain }), target.tokenId)
    : { conflict: false }

export function findMutationRow(rows: Rows, registration: PendingRegistration): MutationRow {
  const { providerId, replacesTokenId, removal, authorizedPrior, expectedExistingTokenId } = registration
  const replaced = findRow(rows, providerId, replacesTokenId)
  // A token to be replaced must still have a row of its own. The exception is a token whose
  // removal is already noted: its row may be missing because that removal succeeded, which must
  // not count as a conflict.
  if (replacesTokenId && replacesTokenId !== removal?.targetTokenId && (!replaced || replaced.domainInherited)) {
    return { conflict: true }
  }
  const receipt = hasCurrentReceipt(registration) ? registration.uploadedCredential : undefined
  // Once an upload was aimed at a target, that target decides alone. Working it out again from the
  // current fields could pick another row than the one the upload wrote.
  if (receipt?.mutationTarget) return findTargetRow(rows, providerId, receipt.mutationTarget)

  const candidates = rowsOnInstallation(rows, registration)
  // The first known id wins. A replaced row on another installation gives no id, since the upload
  // does not write there. A null in authorizedPrior or expectedExistingTokenId falls through to
  // the next source, so by itself it causes no conflict in this method.
  const expected =
    (replaced && candidates.includes(replaced) ? replaced.tokenId : undefined) ??
    authorizedPrior?.tokenId ??
    expectedExistingTokenId ??
    receipt?.expectedPrior?.tokenId
  return onlyRow(candidates, expected)
}

/** Whether the cloud has a connection on the installation of which the person did not know. */
export function collidesWithCloud(rows: Rows, registration: PendingRegistration): boolean {
  const { expectedExistingTokenId, replacesTokenId, authorizedPrior, unresolvedSourceTokenId } = registration
  const candidates = rowsOnInstallation(rows, registration)
  const known = [expectedExistingTokenId, replacesTokenId, authorizedPrior?.tokenId]
  // Null counts as a stated expectation, namely that no row exists. With row a on the
  // installation, null leads to a collision, the id a does not, and undefined without an
  // unresolved source makes no claim at all.
  const statedExpectation = expectedExistingTokenId !== undefined || unresolvedSourceTokenId !== undefined
  return statedExpectation && candidates.length > 0 && !candidates.some(({ tokenId }) => known.includes(tokenId))
}

/**
 * Updates registration.removal in place, so that the row of the replaced token is deleted when the
 * new token goes to a different installation.
 */
export function planReplacedTokenRemoval(rows: Rows, registration: PendingRegistration, tokenId: string | undefined) {
  const row = findRow(rows, registration.providerId, tokenId)
  // The row is already gone and the note is about this very token. The note stays, as it may carry
  // the done mark or the wish to restore the primary.
  if (!row && registration.removal?.targetTokenId === tokenId) return
  // On the same installation the upload overwrites the row, so a separate deletion would remove
  // the new token.
  if (!row || row.domainInherited || isSameInstallation(row.provider, row.domain, registration.domain)) {
    delete registration.removal
    return
  }
  // Progress carries over only for the same target; a removal of another row starts from the
  // beginning.
  const done = registration.removal?.targetTokenId === row.tokenId && registration.removal.done
  // The includes test compares objects, so a row that flattening took from inside another one does
  // not count as primary.
  const wasPrimary = rows.includes(row) && row.primaryKnown !== false
  registration.removal = {
    targetTokenId: row.tokenId,
    ...(done && { done }),
    ...(wasPrimary && { restorePrimary: true }),
  }
}

export function authorizePriorCredential(
  registration: PendingRegistration,
  rows: Rows,
  observed: ReadonlyMap<string, string>,
  foreground: boolean,
): Pick<PendingRegistration, 'authorizedPrior'> & { conflict: boolean } {
  // The digest is that of the credential seen in the row just now. It stays undefined when there
  // is no row or when its credential was not observed.
  const { row, conflict } = findMutationRow(rows, registration)
  const digest = row && observed.get(row.tokenId)
  const receipt = registration.uploadedCredential
  let { authorizedPrior } = registration
  // Undefined means that nothing was decided yet, while null records that there was no row. A
  // decision made earlier is kept, so a retry in the background cannot widen what the person
  // agreed to overwrite.
  if (authorizedPrior === undefined) {
    if (receipt?.expectedPrior && receipt.domain === registration.domain) authorizedPrior = receipt.expectedPrior
    else if (foreground && row && digest) authorizedPrior = { tokenId: row.tokenId, credentialDigest: digest }
    else if (!row) authorizedPrior = null
  }
  // Both the id and the digest must match. If the prior is row a with digest d1 and the row now
  // holds d2, somebody has changed the token since, and the upload is a conflict. The same holds
  // for a row that appears after null was recorded.
  const isAuthorized = !row || (authorizedPrior?.tokenId === row.tokenId && authorizedPrior.credentialDigest === digest)
  return { authorizedPrior, conflict: conflict || !isAuthorized }
}

/** Checks what the upload would overwrite, and stores in the registration what it may. */
export function checkBeforeUpload(
  registration: PendingRegistration,
  { rows, observed, uploaded }: { rows: Rows; observed: ReadonlyMap<string, string>; uploaded?: CloudConnectionRow },
  foreground: boolean,
): { reason: RegistrationReason; conflict: boolean } | undefined {
  const conflicting = { reason: 'cloud-conflict', conflict: true } as const
  // After an attempt the row on the installation may be the registration's own upload, so the
  // collision test applies only before the first one.
  if (!registration.uploadAttempted && !uploaded && collidesWithCloud(rows, registration)) return conflicting
  // A token that was not verified may create a row but must not overwrite one that may still work.
  if (registration.verification !== 'verified' && findMutationRow(rows, registration).row) {
    return { reason: 'unreachable', conflict: false }
  }
  const { authorizedPrior, conflict } = authorizePriorCredential(registration, rows, observed, foreground)
  // The authorization is stored even when the answer is a conflict, so that later calls judge by
  // the same prior credential.
  if (authorizedPrior !== undefined) registration.authorizedPrior = authorizedPrior
  return conflict ? conflicting : undefined
}

export interface RegistrationDraft extends Pick<
  PendingRegistration,
  'id' | 'revision' | 'verification' | 'accountId' | 'accountName' | 'scopes' | 'resource'
> {
  previous?: PendingRegistration
  /** The cloud token that the request means. */
  sourceTokenId?: string
  /**
   * Absent while the cloud's rows are unknown. With isFresh false the rows are the last known
   * ones, which are too old to prove that a row is gone.
   */
  cloud?: { rows: Rows; isFresh: boolean }
}

export function buildPendingRegistration(request: RegistrationRequest, draft: RegistrationDraft): PendingRegistration {
  const { providerId, domain, pat, reconnectTokenId, expectedExistingTokenId } = request
  const { previous, sourceTokenId, cloud, accountName, id, ...checked } = draft
  // The same domain and token keep the id, so references to the connection stay valid. Otherwise
  // the new id is used, and the old one is found in previousIds.
  const keepsId = previous?.domain === domain && previous.pat === pat
  const reconnected = reconnectTokenId && !isLocalId(reconnectTokenId) ? reconnectTokenId : undefined
  // Without cloud rows the reconnected id can't be looked up, so it is remembered until a fresh
  // list contains it.
  const unresolved = previous?.unresolvedSourceTokenId ?? (cloud ? undefined : reconnected)
  // For a token such as key:secret both the whole text and the part after the colon are looked
  // for; without a colon both are the whole text. Empty parts are dropped, because every string
  // includes the empty one and each account name would be discarded.
  const secrets = [pat, pat.slice(pat.indexOf(':') + 1)].filter(Boolean)
  // An expected id that is local becomes null, meaning that no cloud row is expected, while
  // undefined stays undefined. The receipt and the removal are cloned, so changes to the new
  // registration don't reach the previous one.
  const registration: PendingRegistration = {
    ...checked,
    id: keepsId ? previous.id : id,
    previousIds: previous && distinct(previous.id, ...(previous.previousIds ?? [])),
    providerId,
    domain,
    pat,
    accountName: secrets.some((secret) => accountName?.includes(secret)) ? undefined : accountName,
    replacesTokenId: sourceTokenId ?? reconnected ?? previous?.replacesTokenId,
    expectedExistingTokenId:
      expectedExistingTokenId && !isLocalId(expectedExistingTokenId)
        ? expectedExistingTokenId
        : expectedExistingTokenId === undefined
          ? undefined
          : null,
    uploadAttempted: previous?.uploadAttempted,
    uploadedCredential: structuredClone(previous?.uploadedCredential),
    unresolvedSourceTokenId: cloud?.isFresh && findRow(cloud.rows, providerId, unresolved) ? undefined : unresolved,
    fromDevice: previous?.localOnly ?? (keepsId && !previous.adoptedTokenId ? previous.fromDevice : undefined),
    removal: sourceTokenId ? undefined : structuredClone(previous?.removal),
  }
  if (!cloud) return registration

  const { removal } = registration
  if (cloud.isFresh && removal) {
    // Only a fresh list can show that the row has disappeared. If it is still there, the note is
    // dropped here and planned anew below.
    const isGone = removal.done ?? !findRow(cloud.rows, providerId, removal.targetTokenId)
    registration.removal = isGone ? { ...removal, done: true } : undefined
  } else if (!cloud.isFresh && previous && isSameInstallation(providerId, previous.domain, domain)) {
    registration.authorizedPrior = previous.authorizedPrior
  }
  // Must follow the step above: for a missing row the plan keeps an existing note about the same
  // token, including its done mark.
  planReplacedTokenRemoval(cloud.rows, registration, registration.replacesTokenId)
  if (cloud.isFresh && findMutationRow(cloud.rows, registration).conflict) registration.remoteConflict = true
  return registration
}
