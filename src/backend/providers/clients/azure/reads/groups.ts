/*
 * Turns a user's identity ids into the ids of the groups that the user is a member of, in two
 * steps within one Azure call. The first request reads the expanded membership as a list of
 * descriptors, and further requests resolve these descriptors in batches. An answer of the wrong
 * shape or length fails the whole read, so that a shortened list isn't mistaken for the full
 * membership.
 */
import { ChunkIterator } from '#common/collections/iterators.ts'
import { isText } from '#common/json/checks.ts'
import { path, withQuery } from '#backend/providers/clients/core/addresses.ts'
import type { CallOptions, TokenRecord } from '#backend/providers/clients/facade/operation-runner.ts'
import type { ProvidersApi } from '#backend/providers/clients/facade/providers-api.ts'
import { azureIdentityUrl } from '../model/addresses.ts'
import type { AzureList } from '../model/wire.ts'
import { withAzureCall } from './facade-call.ts'

const identityBatchSize = 100

type Identities = Partial<AzureList<{ id?: unknown; memberOf?: unknown } | null>> | null

/** The teams and groups that the user belongs to, directly or not. A review can be asked of any of them. */
export function getAzureGroupIdsForUser(
  api: ProvidersApi,
  token: TokenRecord,
  organization: string,
  identityIds: readonly string[],
  options: CallOptions,
): Promise<string[]> {
  return withAzureCall(api, token, options, async ({ rest }) => {
    const base = (rest.isCloud ? azureIdentityUrl : rest.baseUrl) + path`/${organization}/_apis`
    const identities = await rest.requireResource(organization, 'identities')
    const query = {
      identityIds: identityIds.join(','),
      queryMembership: 'Expanded',
      'api-version': identities.apiVersion,
    }
    const memberOf = (await rest.get<Identities>(withQuery(`${base}/identities`, query)))?.value?.[0]?.memberOf
    // An empty array passes this check, so a user without groups is no error, while a missing list
    // or an entry that isn't text is one.
    if (!Array.isArray(memberOf) || !memberOf.every(isText)) {
      throw new Error('Azure DevOps returned no group membership for the current user')
    }

    const groupIds: string[] = []
    for (const descriptors of new ChunkIterator(memberOf, identityBatchSize)) {
      const { apiVersion } = await rest.requireResource(organization, 'identityBatch')
      const url = `${base}/identitybatch?api-version=${apiVersion}`
      const groups = (await rest.send<Identities>('POST', url, { descriptors, queryMembership: 'None' }))?.value
      // With 250 descriptors the batches hold 100, 100 and 50, and each answer must be as long as
      // its batch. A group that comes back as null still counts here and is skipped below.
      if (!Array.isArray(groups) || groups.length !== descriptors.length) {
        throw new Error('Azure DevOps did not resolve every group of the current user')
      }
      for (const group of groups) {
        if (group === null) continue
        if (!isText(group.id)) throw new Error('Azure DevOps returned a group without its id')
        groupIds.push(group.id)
      }
    }
    return groupIds
  })
}
