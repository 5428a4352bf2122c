/*
 * Binds the GitLab operations to one client frame, so that a caller passes a call followed by the
 * operation's own arguments. Each bound operation gets a fresh `GitLabRequests` for its call,
 * while the frame and the project id lookups are shared by every call of the client. Operations
 * that need the numeric id resolve it through `ProjectIds` first and answer undefined when there
 * is none.
 */
import { createClientFrame } from '#backend/providers/clients/frame/client-frame.ts'
import type { ApiClientContext } from '#backend/providers/clients/frame/context.ts'
import { getIssuesEtagFields, getMergeRequestsEtagFields } from './etag-reads.ts'
import {
  findMergeRequestOfCommit,
  getPullRequest,
  getPullRequestForBranch,
  getPullRequestNumbersForBranch,
  searchMergeRequests,
} from './merge-requests.ts'
import { ProjectIds, type ProjectLookupOptions } from './project-ids.ts'
import { getDefaultBranch, hasIssue, readRepositoryMetadata } from './projects.ts'
import { createRequests, type GitLabCall, type GitLabRequests, type ProjectName } from './requests.ts'
import { readSearchList } from './search-lists.ts'
import { findCommitAuthor, findUser, getUserSigningKeys } from './users.ts'

/**
 * The client of GitLab and its self-managed installations. Every operation takes the call first: who asks, with which
 * token, at which installation. A read of what doesn't exist answers nothing; every other failure is a typed error.
 */
export type GitLabApi = ReturnType<typeof createGitLabApi>

export function createGitLabApi(context: ApiClientContext) {
  const frame = createClientFrame(context, 'gitlab')
  const projectIds = new ProjectIds(frame)
  // Puts the call in the place of the `gitlab` parameter and keeps the other parameters with their
  // types: `(gitlab, project, iid)` becomes `(call, project, iid)`.
  const bind =
    <Args extends unknown[], Answer>(operation: (gitlab: GitLabRequests, ...args: Args) => Promise<Answer>) =>
    (call: GitLabCall, ...args: Args) =>
      operation(createRequests(frame, call), ...args)

  return {
    getProjectId: (call: GitLabCall, project: ProjectName, options?: ProjectLookupOptions) =>
      projectIds.getProjectId(call, project, options),
    // The arrow keeps `projectIds` as the receiver, without which its private fields couldn't be
    // reached.
    resetCaches: () => projectIds.resetCaches(),

    getAccountForCommit: bind(async (gitlab, project: ProjectName, sha: string) => {
      // This lookup isn't strict, so a failed one also ends as an unknown author and not as an
      // error.
      const id = await projectIds.getProjectId(gitlab.call, project)
      return id === undefined ? undefined : findCommitAuthor(gitlab, id, sha)
    }),
    getRepositoryMetadata: bind(async (gitlab, project: ProjectName, { backoff }: { backoff?: boolean } = {}) => {
      // Strict, so undefined means that GitLab gave no id, never that the lookup failed.
      const id = await projectIds.getProjectId(gitlab.call, project, { strict: true, backoff })
      return id === undefined ? undefined : readRepositoryMetadata(gitlab, id)
    }),
    getPullRequestForCommit: bind(
      async (gitlab, project: ProjectName, sha: string, options: { backoff?: boolean } = {}) => {
        // A call that defers its failure ignores an earlier failed lookup unless the option says
        // otherwise: `deferFailure: true` gives `backoff = false`.
        const { backoff = !gitlab.call.deferFailure } = options
        const id = await projectIds.getProjectId(gitlab.call, project, { strict: true, backoff })
        return id === undefined ? undefined : findMergeRequestOfCommit(gitlab, id, project, sha)
      },
    ),

    getDefaultBranch: bind(getDefaultBranch),
    hasIssue: bind(hasIssue),
    getPullRequest: bind(getPullRequest),
    getPullRequestForBranch: bind(getPullRequestForBranch),
    getPullRequestNumbersForBranch: bind(getPullRequestNumbersForBranch),
    getMergeRequestsEtagFields: bind(getMergeRequestsEtagFields),
    getIssuesEtagFields: bind(getIssuesEtagFields),
    findUser: bind(findUser),
    getUserSigningKeys: bind(getUserSigningKeys),
    searchMergeRequests: bind(searchMergeRequests),
    readSearchList: bind(readSearchList),
  }
}
