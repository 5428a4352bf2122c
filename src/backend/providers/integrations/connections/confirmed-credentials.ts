import type { CloudConnectionRow } from '#common/providers/cloud-connection-rows.ts'
import type { OwnerContext } from './owner-context.ts'
import { credentialDigest, type PendingRegistration } from './records.ts'
import { rowsOnInstallation } from './target-rows.ts'

/**
 * The credentials in the account cloud that concern a registration. They were read themselves, and not only their list.
 */
export interface ConfirmedCloudState {
  rows: CloudConnectionRow[]
  /** Digests of the credentials that were read, by token id. */
  observed: Map<string, string>
  /** The row that holds the registration's token. */
  adopted?: CloudConnectionRow
  /** The row that holds the token of the registration's receipt. */
  uploaded?: CloudConnectionRow
}

/** Reads the credentials, and begins again when a change of ours overtakes the reads. */
export async function confirmedCredentials(
  context: OwnerContext,
  registration: PendingRegistration,
): Promise<ConfirmedCloudState> {
  const { providerId, domain, pat, uploadedCredential: receipt } = registration
  const rows = await context.discover()
  const version = context.version()
  const observed = new Map<string, string>()

  async function findHolder(domain: string, token: string) {
    for (const row of rowsOnInstallation(rows, { providerId, domain })) {
      const { tokenId } = row
      if (!observed.has(tokenId)) observed.set(tokenId, credentialDigest(await context.readCredential(tokenId)))
      if (observed.get(tokenId) === credentialDigest(token)) return row
    }
    return undefined
  }

  const adopted = await findHolder(domain, pat)
  const uploaded = receipt && (await findHolder(receipt.mutationTarget?.domain ?? receipt.domain, receipt.pat))
  return version === context.version()
    ? { rows, observed, adopted, uploaded }
    : confirmedCredentials(context, registration)
}

/** The digest of a credential; undefined when it can't be read. */
export const readDigest = (context: OwnerContext, tokenId: string): Promise<string | undefined> =>
  context.readCredential(tokenId).then(credentialDigest, () => {
    context.assertCurrent()
    return undefined
  })
