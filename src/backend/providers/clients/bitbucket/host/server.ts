/** Reads of Bitbucket Server and Data Center that look up a single thing. */
import { path, withQuery } from '#backend/providers/clients/core/addresses.ts'
import { toServerPullRequest } from '../model/server-records.ts'
import type { ServerCommit, ServerPage, ServerPullRequest } from '../model/server-wire.ts'
import { readAt } from './read.ts'
import { type RepositoryName, serverRepositoryRoute } from './routes.ts'

/**
 * Partial and nullable because an answer may come without its list. Both readers of this type
 * check `values` before they map anything.
 */
type Listed = Partial<ServerPage<ServerPullRequest>> | null

const nameOf = ({ owner, repo }: RepositoryName) => `${owner}/${repo}`

export const oneServerPullRequest = (repository: RepositoryName, number: number | string) =>
  readAt(serverRepositoryRoute(repository) + path`/pull-requests/${number}`, (raw: ServerPullRequest | null) => {
    // Fails with the repository and number in the message, such as `PRJ/my-app#7`, so that null
    // never reaches the mapper.
    if (raw === null) throw new Error(`Bitbucket returned no pull request for ${nameOf(repository)}#${number}`)
    return toServerPullRequest(raw)
  })

/** The pull requests from a branch in every state, the newest first. */
export function serverPullRequestsOfBranch(repository: RepositoryName, branch: string, limit: number) {
  // `at` takes the full name of the ref, so `branch` must come without its prefix: `main` becomes
  // `refs/heads/main`. OUTGOING makes that branch the source of the pull requests, not their
  // target.
  const query = { at: `refs/heads/${branch}`, direction: 'OUTGOING', state: 'ALL', order: 'NEWEST', limit }
  return readAt(withQuery(`${serverRepositoryRoute(repository)}/pull-requests`, query), (answer: Listed) => {
    if (!answer?.values) throw new Error(`Bitbucket returned no pull requests for ${nameOf(repository)}:${branch}`)
    // Only an explicit true ends the list. An answer without `isLastPage` counts as having more.
    return { values: answer.values.map(toServerPullRequest), hasMore: answer.isLastPage !== true }
  })
}

/** The pull request of a commit that changed last. */
export const serverPullRequestOfCommit = (repository: RepositoryName, sha: string) =>
  readAt(serverRepositoryRoute(repository) + path`/commits/${sha}/pull-requests`, (answer: Listed) => {
    if (!answer?.values) throw new Error(`Bitbucket returned no pull requests for ${nameOf(repository)}@${sha}`)
    // Subtracting a from b puts the largest time first: 100, 300, 200 becomes 300, 200, 100. An
    // empty list leaves `latest` undefined, which is returned as it is, not thrown.
    const [latest] = answer.values.toSorted((a, b) => b.updatedDate - a.updatedDate)
    return latest && toServerPullRequest(latest)
  })

/**
 * Gives undefined both for a null answer and for a commit without an author.
 */
export const serverAuthorOfCommit = (repository: RepositoryName, sha: string) =>
  readAt(serverRepositoryRoute(repository) + path`/commits/${sha}`, (commit: ServerCommit | null) => commit?.author)

/**
 * A null answer gives undefined here instead of an error, unlike the pull request reads above.
 */
export const serverDefaultBranch = (repository: RepositoryName) =>
  readAt(`${serverRepositoryRoute(repository)}/default-branch`, (ref: { displayId: string } | null) => ref?.displayId)
