/*
 * Answers token service requests so that tokens on this device look like those of the account
 * cloud. The catalog is a merged view of cloud rows and registrations. For a single token, the
 * form of its id decides: a local id is served from the owner's pending list, and any other
 * request goes to the cloud. Changes to known tokens are queued by provider, and deletions leave
 * the receipts needed for later clean-up.
 */
import { isRecord } from '#common/json/read.ts'
import { flattenCloudRows } from '#common/providers/cloud-connection-rows.ts'
import type { ProviderId } from '#common/providers/provider-ids.ts'
import { readData, tokenCatalogPath } from '../frame/cloud-integrations.ts'
import type { OwnerContext } from './owner-context.ts'
import type { OwnerStore } from './owner-store.ts'
import type { RegistrationReconciler } from './reconciler.ts'
import { isLocalId } from './records.ts'
import { toCloudToken } from './token-check.ts'
import type { RegistrationUploadReceipts } from './upload-receipts.ts'
import { projectCloudRows } from './views.ts'

interface Neighbours {
  store: OwnerStore
  receipts: RegistrationUploadReceipts
  reconciler: RegistrationReconciler
}

const answer = (data: unknown) => Response.json({ data })
const failure = (status: number, message: string) => Response.json({ error: { message } }, { status })

/** Answers requests to the token service for tokens on this device, and passes all others on to the account cloud. */
export async function serveTokenRequest(
  { store, receipts, reconciler }: Neighbours,
  context: OwnerContext,
  givenPath: string,
  init: RequestInit = {},
): Promise<Response> {
  const { owner } = context
  const { method = 'GET' } = init
  // Slashes at both ends are removed, because the comparisons below expect the bare path.
  const path = givenPath.replace(/^\/+|\/+$/g, '')
  if (path === tokenCatalogPath && method === 'GET') {
    // While the cloud is away its last known rows stand, and the tokens on this device stay usable.
    await context.discover().catch((err: unknown) => {
      context.assertCurrent()
      if (!owner.cloudKnown) throw err
    })
    return answer(projectCloudRows(owner).rows)
  }
  const [, encodedId, suffix] = /^v1\/provider-tokens\/tokens\/([^/]+)(?:\/(primary|refresh))?$/.exec(path) ?? []
  // Marks requests whose answer may contain a token, so that the response is reduced before it is
  // passed on.
  const readsCredential = path.startsWith(`${tokenCatalogPath}/`) && (method === 'GET' || path.endsWith('/refresh'))
  const tokenId = decodeURIComponent(encodedId ?? '')

  if (!isLocalId(tokenId)) {
    const row = flattenCloudRows(owner.cloud).find((each) => each.tokenId === tokenId)
    // Deleting a known row goes through the reconciler, in turn with other work on the provider. A
    // row that is not in the last known list is left to the cloud to judge.
    if (method === 'DELETE' && row) {
      return context.serialize(row.provider, () =>
        reconciler.removeCloudRow(context, row.provider as ProviderId, tokenId, 'explicit-disconnect'),
      )
    }
    const response = await context.request(path, init)
    // The recovery is given up only after the cloud has accepted the choice; a failed request
    // leaves it in place.
    if (suffix === 'primary' && response.ok && row) forgoPrimaryRecovery(store, context, row.provider)
    return readsCredential ? reduceCredentialResponse(response) : response
  }

  const registration = owner.pending.find(({ id }) => id === tokenId)
  if (!registration) return failure(404, 'Provider credential request failed')
  // Needs no request, as the stored token is converted on the spot, for a refresh too.
  if (readsCredential) return answer(toCloudToken(registration))
  return context.serialize(registration.providerId, () => {
    // The registration may have been withdrawn or replaced while this waited its turn. From here
    // on, deleting withdraws it. Making it primary moves it to the front of the pending list,
    // which is refused with 409 while the cloud has a row of the same provider.
    if (!owner.pending.includes(registration)) return failure(404, 'Provider credential request failed')
    if (method === 'DELETE') receipts.withdraw(owner, registration)
    else if (suffix !== 'primary') return failure(405, 'A token on this device is replaced by registering a new one')
    else if (owner.cloud.some(({ provider }) => provider === registration.providerId))
      return failure(409, 'The primary connection is held by the account')
    else
      store.change(
        owner,
        () => (owner.pending = [registration, ...owner.pending.filter((each) => each !== registration)]),
      )
    return answer(null)
  })
}

/** Notes that the person has chosen a primary connection, which no later retry may change. */
function forgoPrimaryRecovery(store: OwnerStore, { owner }: OwnerContext, providerId: string): void {
  // Other parts of the removal stay, so the replaced row is still deleted, but without changing
  // the primary afterwards.
  const waiting = owner.pending.filter((each) => each.providerId === providerId && each.removal?.restorePrimary)
  for (const { removal } of waiting) store.change(owner, () => delete removal!.restorePrimary)
}

/**
 * Reduces a response to the credential. Nothing else is passed on, because the text of an error may contain a token.
 */
async function reduceCredentialResponse(response: Response): Promise<Response> {
  // The body is read before the status is looked at, and for a failed response its text is
  // replaced by a fixed message with the same status.
  const data = await readData(response)
  if (!response.ok) return failure(response.status, 'Provider credential request failed')
  // Null passes as an answer without a credential. Any other data must have a text accessToken, or
  // the caller gets a 502.
  const isCredential = data === null || (isRecord(data) && typeof data.accessToken === 'string')
  return isCredential ? answer(data) : failure(502, 'Provider credential response unavailable')
}
