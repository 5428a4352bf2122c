/*
 * Assembles the Bitbucket client from groups of lookups that share one `ask`, which sends a
 * request through the client frame and lets the read interpret the answer.
 */
import { mapProviderError } from '#backend/providers/clients/core/map-provider-error.ts'
import { createClientFrame } from '#backend/providers/clients/frame/client-frame.ts'
import type { ApiClientContext } from '#backend/providers/clients/frame/context.ts'
import type { Ask } from './call.ts'
import { cloudCommitLookups } from './cloud-commits.ts'
import { cloudIssueLookups } from './cloud-issues.ts'
import { cloudPullRequestLookups } from './cloud-pull-requests.ts'
import { cloudRepositoryLookups } from './cloud-repositories.ts'
import { serverLookups } from './server.ts'

export type BitbucketApi = ReturnType<typeof createBitbucketApi>

/** Reads Bitbucket Cloud and Data Center for their integrations, and answers Orvane's own models. */
export function createBitbucketApi(context: ApiClientContext) {
  const frame = createClientFrame(context, 'bitbucket')
  const ask: Ask = async (call, { route, read }) => {
    const answer = await frame.request(call, call.baseUrl + route)
    // Only errors from interpreting the answer are mapped here; those of the request itself pass
    // through unchanged.
    try {
      return read(answer)
    } catch (err) {
      return mapProviderError(call.session, err)
    }
  }
  // Created first, because the issue lookups need `getPullRequest`.
  const pullRequests = cloudPullRequestLookups(ask)

  // A method of a later group would replace one of the same name from an earlier group, so names
  // must differ between groups.
  return {
    ...pullRequests,
    ...cloudIssueLookups(ask, pullRequests.getPullRequest),
    ...cloudCommitLookups(ask, context.hooks.ui),
    ...cloudRepositoryLookups(ask),
    ...serverLookups(ask),
  }
}
