/*
 * Requests pull requests from a repository's REST address and checks that the answer holds
 * something before returning it. The read by number negotiates its api-version first, while the
 * read by branch sends none.
 */
import type { RepositoryInput } from '#common/providers/search-criteria.ts'
import { path, withQuery } from '#backend/providers/clients/core/addresses.ts'
import type { AzureList, AzurePullRequest } from '../model/wire.ts'
import { getRepoApiUrl } from './repository-address.ts'
import type { AzureRestContext } from './rest-context.ts'

export async function readPullRequest(
  rest: AzureRestContext,
  repo: RepositoryInput,
  number: number,
): Promise<AzurePullRequest> {
  const url = getRepoApiUrl(rest, repo) + path`/pullrequests/${number}`
  const { apiVersion } = await rest.requireResource(repo.namespace, 'pullRequests')
  const raw = await rest.get<AzurePullRequest | null>(`${url}?api-version=${apiVersion}`)
  if (!raw) throw new Error(`Azure DevOps returned no pull request ${number}`)
  return raw
}

/** The pull requests of a branch, in every state. Those of forks with a branch of the same name are among them. */
export async function readBranchPullRequests(
  rest: AzureRestContext,
  repo: RepositoryInput,
  branch: string,
  top?: number,
): Promise<AzurePullRequest[]> {
  // The prefix is added here, so `branch` must be the short name: 'main' becomes
  // 'refs/heads/main'. The status is given because Azure otherwise lists only active pull
  // requests.
  const query = { 'searchCriteria.sourceRefName': `refs/heads/${branch}`, 'searchCriteria.status': 'all', $top: top }
  const answer = await rest.get<AzureList<AzurePullRequest> | null>(
    withQuery(`${getRepoApiUrl(rest, repo)}/pullrequests`, query),
  )
  // An empty list is a valid answer, but a missing one is an error, so that it doesn't pass for a
  // branch without pull requests.
  if (!Array.isArray(answer?.value)) throw new Error('Azure DevOps returned no pull requests')
  return answer.value
}
