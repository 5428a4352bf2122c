import { createClientFrame } from '#backend/providers/clients/frame/client-frame.ts'
import type { ApiClientContext } from '#backend/providers/clients/frame/context.ts'
import type { Get } from './call.ts'
import { cloudCommitLookups } from './cloud-commits.ts'
import { cloudIssueLookups } from './cloud-issues.ts'
import { cloudPullRequestLookups } from './cloud-pull-requests.ts'
import { cloudRepositoryLookups } from './cloud-repositories.ts'
import { serverLookups } from './server.ts'

export type BitbucketApi = ReturnType<typeof createBitbucketApi>

/** The reads of Bitbucket Cloud and Data Center that end in Orvane's own models. Only their integrations call it. */
export function createBitbucketApi(context: ApiClientContext) {
  const frame = createClientFrame(context, 'bitbucket')
  const get: Get = (call, route) => frame.request(call, call.baseUrl + route)
  const pullRequests = cloudPullRequestLookups(get)

  return {
    ...pullRequests,
    ...cloudIssueLookups(get, pullRequests.getPullRequest),
    ...cloudCommitLookups(get, context.hooks.ui),
    ...cloudRepositoryLookups(get),
    ...serverLookups(get),
  }
}
