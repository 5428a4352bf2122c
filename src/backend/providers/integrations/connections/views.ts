/** Shows an owner record to the token service and the provider list, without any token. */
import { normalizeBaseUrl } from '#common/providers/addresses/base-urls.ts'
import { normalizeDomain } from '#common/providers/addresses/hosts.ts'
import { flattenCloudRows, type CloudConnectionRow } from '#common/providers/cloud-connection-rows.ts'
import { isSelfHostedProvider, type ProviderId } from '#common/providers/provider-ids.ts'
import type * as Summary from '#common/providers/provider-summary.ts'
import { distinct, idsOf, localIdPrefix, needsCleanup } from './records.ts'
import type { Owner, PendingRegistration, RegistrationIds, UploadFacts } from './records.ts'
import { findRow, rowsOnInstallation } from './target-rows.ts'
import { heldCleanupTarget, receiptEntries } from './upload-receipts.ts'

/** A change of a registration that the provider list must show. */
export interface RegistrationChange {
  providerId: ProviderId
  /**
   * Only the ids are copied from the registration, so nothing else from its record travels with
   * the change.
   */
  candidate: RegistrationIds
  connections: Summary.ProviderConnection[]
  pendingRegistrations: Summary.PendingRegistrationEntry[]
  /**
   * Absent while `cloudKnown` is unset or when the provider has no row, so a missing value doesn't
   * say that the primary is gone.
   */
  primaryTokenId?: string
  /** The token id of a new credential; absent when the credential is the same. */
  credentialId?: string
  fromIds: string[]
  /** The token id that the connection has now. */
  toId: string
}

/** The cloud's rows together with the registrations that can be used already. The other registrations are `hidden`. */
export function projectCloudRows(owner: Owner): { rows: CloudConnectionRow[]; hidden: PendingRegistration[] } {
  // The loop below overwrites rows and appends to `secondaries`. Without the clone, a mere listing
  // would change the owner record.
  const rows = structuredClone(owner.cloud)
  const hidden: PendingRegistration[] = []
  for (const registration of owner.pending) {
    const { id, providerId, domain, accountName, resource, replacesTokenId, adoptedTokenId } = registration
    // An adopted registration gets no row here and isn't hidden either: later lookups match it to
    // a cloud row by `adoptedTokenId`.
    if (adoptedTokenId) continue
    const replaced = findRow(rows, providerId, replacesTokenId)
    // `findRow` sees the rows as this loop has changed them so far, while `rowsOnInstallation`
    // reads the untouched `owner.cloud`. A registration placed earlier in the loop is therefore no
    // rival on the installation.
    const hasRival = replaced !== undefined || rowsOnInstallation(owner.cloud, registration).length > 0
    // A connection that worked on this device goes on working when the cloud won't have it.
    const isConflicted =
      !registration.fromDevice && (registration.remoteConflict ?? registration.reason === 'domain-taken-by-oauth')
    // An unverified registration may fill a gap but not push out a working row. If it replaces
    // `t1` and `t1` has a row, it stays hidden and `t1` stays listed; once verified, it takes that
    // row over. Without a rival it is shown even when unverified.
    if (isConflicted || (hasRival && registration.verification !== 'verified') || replaced?.domainInherited) {
      hidden.push(registration)
      continue
    }
    const row: CloudConnectionRow = {
      tokenId: id,
      provider: providerId,
      domain: isSelfHostedProvider(providerId) ? domain : '',
      type: 'pat',
      accountName,
      resource,
    }
    const top = rows.find(({ provider }) => provider === providerId)
    // Assigning in place keeps the row's position and its `secondaries`, so the replacement of a
    // leading row leads too. Undefined values are copied as well, so the old account name can't
    // linger on the new token. A registration that replaces nothing goes below the provider's
    // first row, or becomes that row.
    if (replaced) Object.assign(replaced, row)
    else if (top) (top.secondaries ??= []).push(row)
    else rows.push(row)
  }
  return { rows, hidden }
}

/**
 * Filters the projected rows by provider and token id, so the ids of hidden registrations without
 * a row are passed over without an error. A row that no registration matches came from the cloud
 * and counts as synced and verified.
 */
export function listRegisteredConnections(owner: Owner, providerId: ProviderId, tokenIds: readonly string[]) {
  const { rows } = projectCloudRows(owner)
  return flattenCloudRows(rows)
    .filter(({ provider, tokenId }) => provider === providerId && tokenIds.includes(tokenId))
    .map((row): Summary.ProviderConnection => {
      const { tokenId, domain, accountName, resource } = row
      // The default makes one effective id: a registration `r1` adopted as `t9` matches the row
      // `t9`, and one not yet adopted matches `r1`.
      const registration = owner.pending.find(({ id, adoptedTokenId = id }) => adoptedTokenId === tokenId)
      // `primary` compares object identity with the top-level rows, so it relies on
      // `flattenCloudRows` handing those on uncopied. A secondary isn't in `rows` and gets false.
      return {
        tokenId,
        ...(domain && { domain: normalizeDomain(domain), baseUrl: normalizeBaseUrl(domain) }),
        type: row.type === 'pat' ? 'pat' : 'oauth',
        primary: owner.cloudKnown === true && rows.includes(row),
        ...(accountName && { accountName }),
        ...(resource && { resourceId: resource.id, resourceName: resource.name }),
        registration: registration
          ? registrationState(registration, owner)
          : { sync: 'synced', verification: 'verified' },
      }
    })
}

/**
 * Derives the state from the record's flags, in order of precedence: `localOnly` wins over an
 * adopted id, and a due cleanup hides any other reason, including `primary-not-restored`. The
 * assertion on `uploadedCredential` holds only while `needsCleanup` is true just for registrations
 * that have one.
 */
export function registrationState(registration: PendingRegistration, owner: Owner): Summary.RegistrationState {
  const { providerId, localOnly, adoptedTokenId, verification, removal, uploadedCredential } = registration
  const reason = adoptedTokenId && removal?.restorePrimary ? 'primary-not-restored' : registration.reason
  return {
    sync: localOnly ? 'local' : adoptedTokenId ? 'synced' : 'pending',
    verification,
    ...(needsCleanup(registration)
      ? { reason: 'cleanup-required', cleanup: cleanupStatus(owner, providerId, uploadedCredential!) }
      : reason && { reason }),
    ...(removal?.done && { previousRemoved: true }),
  }
}

/**
 * Names the token that a cleanup concerns. A held target comes first; the mutation target is used
 * only while `logicalTargetRemoved` is unset. If the held token `t1` has no row in `owner.cloud`,
 * `available` is false and `canResolveMissing` true; without a held target the latter stays false.
 */
export function cleanupStatus(owner: Owner, providerId: ProviderId, receipt: UploadFacts): Summary.CleanupStatus {
  const held = heldCleanupTarget(receipt)
  const tokenId = held?.tokenId ?? (receipt.logicalTargetRemoved ? undefined : receipt.mutationTarget?.tokenId)
  const available = findRow(owner.cloud, providerId, tokenId) !== undefined
  const domain = receipt.mutationTarget?.domain ?? receipt.domain
  return { domain, ...(tokenId && { tokenId }), available, canResolveMissing: held !== undefined && !available }
}

/**
 * The added prefix keeps a cleanup entry's id different from the id of the registration it belongs
 * to, as both can be in one list.
 */
export const cleanupConnectionId = ({ id }: { id: string }): string => `${localIdPrefix}cleanup-${id}`

/**
 * Joins the registrations that `projectCloudRows` hides with one entry for each distinct cleanup
 * target of this provider.
 */
export function listPendingRegistrations(owner: Owner, providerId: ProviderId): Summary.PendingRegistrationEntry[] {
  const waiting = projectCloudRows(owner)
    .hidden.filter((registration) => registration.providerId === providerId)
    .map((registration) => ({
      connectionId: registration.id,
      domain: registration.domain,
      ...(registration.replacesTokenId && { replacesConnectionId: registration.replacesTokenId }),
      ...(registration.accountName && { accountName: registration.accountName }),
      registration: registrationState(registration, owner),
    }))
  const cleanups = new Map<string, Summary.PendingRegistrationEntry>()
  for (const entry of receiptEntries(owner)) {
    const cleanup = cleanupStatus(owner, providerId, entry.receipt)
    // Receipts for the same domain and token share one entry, and the first one gives it its id.
    // JSON writes an undefined token id as null, so receipts without a token on one domain fall
    // together too.
    const key = JSON.stringify([cleanup.domain, cleanup.tokenId])
    if (entry.providerId !== providerId || cleanups.has(key)) continue
    cleanups.set(key, {
      connectionId: cleanupConnectionId(entry),
      domain: cleanup.domain,
      cleanupOnly: true,
      registration: { sync: 'pending', verification: 'verified', reason: 'cleanup-required', cleanup },
    })
  }
  return [...waiting, ...cleanups.values()]
}

/**
 * Reads everything from `owner` as it stands at the call, so the change must already be in the
 * record. `toId` may be among `fromIds`, hence `distinct`.
 */
export function buildRegistrationChange(
  owner: Owner,
  registration: RegistrationIds & { providerId: ProviderId },
  toId: string,
  carriesCredential: boolean,
): RegistrationChange {
  const { providerId, id, previousIds, replacesTokenId, adoptedTokenId } = registration
  const fromIds = idsOf(registration)
  const primary = projectCloudRows(owner).rows.find(({ provider }) => provider === providerId)
  return {
    providerId,
    candidate: { id, previousIds, replacesTokenId, adoptedTokenId },
    connections: listRegisteredConnections(owner, providerId, distinct(...fromIds, toId)),
    pendingRegistrations: listPendingRegistrations(owner, providerId),
    ...(owner.cloudKnown && primary && { primaryTokenId: primary.tokenId }),
    ...(carriesCredential && { credentialId: toId }),
    fromIds,
    toId,
  }
}

/** Adds what only the owner record knows: the state of registrations, and those that no integration lists yet. */
export function decorateWithRegistrations(owner: Owner, providers: readonly Summary.ProviderSummary[]) {
  const { rows } = projectCloudRows(owner)
  return providers.map(({ pendingRegistrations: _stale, ...provider }): Summary.ProviderSummary => {
    // Each host of a self-hosted provider has a primary record; the provider's is the one that leads the rows.
    const top = rows.find((row) => row.provider === provider.id && row.primaryKnown !== false)
    // These ids span all providers; `listRegisteredConnections` narrows them to the one at hand.
    const ids = owner.pending.map(({ id, adoptedTokenId = id }) => adoptedTokenId)
    const registered = new Map(listRegisteredConnections(owner, provider.id, ids).map((each) => [each.tokenId, each]))
    const listed = provider.connections.map(({ registration: _old, ...connection }) => {
      const registration = registered.get(connection.tokenId)?.registration
      // What is left in the map after this pass is what the provider didn't list, and it is
      // appended below. Without the deletion, a listed connection would appear twice.
      registered.delete(connection.tokenId)
      // The leading row decides when there is one, which also clears the flag on the others.
      // Otherwise the connection keeps the flag it came with.
      const primary = top ? top.tokenId === connection.tokenId : connection.primary
      return { ...connection, primary, ...(registration && { registration }) }
    })
    const connections = [...listed, ...registered.values()]
    const pendingRegistrations = listPendingRegistrations(owner, provider.id)
    return {
      ...provider,
      connected: connections.length > 0,
      connections,
      ...(pendingRegistrations.length > 0 && { pendingRegistrations }),
    }
  })
}
