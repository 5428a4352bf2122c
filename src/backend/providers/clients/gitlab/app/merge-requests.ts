/*
 * Reads merge requests by number, branch, commit or search. The reads by number and by branch send
 * GraphQL queries with the project's path; those by commit and by search use REST, and the one by
 * commit needs the numeric id. Where one merge request is chosen among several, an open one wins,
 * and then the one updated last. `interleave` sends nothing and only merges lists that were
 * already read.
 */
import type { ProviderPullRequestRecord, ProviderPullRequestState } from '#common/providers/provider-records.ts'
import { path } from '#backend/providers/clients/core/addresses.ts'
import { namesEqual, selectBranchPullRequests } from '#backend/providers/clients/core/select-branch-pull-requests.ts'
import { orWhenNotFound } from '#backend/providers/clients/frame/client-frame.ts'
import { mapGitLabState, mergeRequestOf, splitFullPath, toGitLabState, toPullRequestRecord } from '../model/records.ts'
import { fromRestMergeRequest, type RestMergeRequest } from '../model/rest-records.ts'
import {
  listedMergeRequestFields,
  mergeRequestQuery,
  nodesOf,
  projectFields,
  type Connection,
  type MergeRequestAnswer,
  type MergeRequestNode,
  type ProjectNode,
} from '../model/selections.ts'
import { fullPathOf, type GitLabRequests, type ProjectName } from './requests.ts'

/** The most rows that a search answers, and the size of its pages. */
export const searchLimit = 20
/**
 * Bounds the requests of one search by several states, since rows of unwanted states also use up
 * pages.
 */
const mostSearchPages = 20

/** Reads a merge request. With `strict`, it counts as missing only when GitLab says so; any other failure is thrown. */
export async function getPullRequest(
  gitlab: GitLabRequests,
  project: ProjectName,
  iid: number,
  { strict = false } = {},
) {
  const variables = { fullPath: fullPathOf(project), iid: String(iid) }
  const read = gitlab.graphql<MergeRequestAnswer>(mergeRequestQuery, variables)
  const data = await (strict ? read : orWhenNotFound(read, undefined))
  // An answer without data says nothing about the merge request, so a strict read can't pass it
  // off as missing. Data whose project or merge request is null does count as missing.
  if (!data && strict) throw new Error('GitLab returned no data for the merge request')
  return data ? mergeRequestOf(data) : undefined
}

/**
 * The merge request of a branch: the open one, or else the latest. A branch with the same name in somebody's fork
 * doesn't count.
 */
export async function getPullRequestForBranch(
  gitlab: GitLabRequests,
  project: ProjectName & { branch: string },
  include?: readonly ProviderPullRequestState[],
): Promise<ProviderPullRequestRecord | undefined> {
  const read = gitlab.graphql<{
    project: (ProjectNode & { mergeRequests: Connection<MergeRequestNode> | null }) | null
  }>(
    `query getMergeRequestForBranch($fullPath: ID!, $branches: [String!], $state: MergeRequestState) {
      project(fullPath: $fullPath) {
        ${projectFields}
        mergeRequests(sourceBranches: $branches, state: $state, sort: UPDATED_DESC, first: 20) {
          nodes { ${listedMergeRequestFields} }
        }
      }
    }`,
    {
      fullPath: fullPathOf(project),
      branches: [project.branch],
      state: include?.[0] && include.length === 1 ? toGitLabState(include[0]) : 'all',
    },
  )
  const found = (await orWhenNotFound(read, undefined))?.project
  // GitLab matches the branch by name alone, so rows from forks are dropped by comparing project
  // ids; a row without a source project goes too. States are checked again because the query names
  // a state only when exactly one is wanted: for `['OPEN', 'MERGED']` it asks for `all`, and
  // closed rows fall out here. An empty `include` keeps nothing.
  const own = nodesOf(found?.mergeRequests).filter(
    ({ sourceProject, state }) => sourceProject?.id === found?.id && (include?.includes(mapGitLabState(state)) ?? true),
  )
  // The rows arrive with the latest update first, so `own[0]` is the latest.
  const best = own.find(({ state }) => state === 'opened') ?? own[0]
  return best && found ? toPullRequestRecord(best, found) : undefined
}

/**
 * Finds the merge request that a commit belongs to. It is undefined when the commit isn't found or
 * has none.
 */
export async function findMergeRequestOfCommit(
  gitlab: GitLabRequests,
  projectId: string,
  project: ProjectName,
  sha: string,
) {
  const read = gitlab.request<RestMergeRequest[]>(
    path`v4/projects/${projectId}/repository/commits/${sha}/merge_requests`,
  )
  // Open ones come first, and the time decides only between equals. An open `b` against a merged
  // `a` gives 1 - 0 = 1, which puts `b` first however old it is.
  const [best] = ((await orWhenNotFound(read, undefined))?.body ?? []).toSorted(
    (a, b) =>
      Number(b.state === 'opened') - Number(a.state === 'opened') ||
      Date.parse(b.updated_at) - Date.parse(a.updated_at),
  )
  // The merge request can belong to another project than the one asked about, and then `project`
  // isn't its path. REST gives the id as a number, hence the conversion before comparing.
  return best && fromRestMergeRequest(best, String(best.project_id) === projectId ? fullPathOf(project) : undefined)
}

interface BranchNode {
  iid: string
  updatedAt: string
  sourceBranch: string
  project: { id: string }
  sourceProject: { id: string; fullPath: string } | null
}

/**
 * Lists the numbers of a branch's merge requests, from the project itself or, with `headOwner`,
 * from that owner's fork. A project that is null gives an empty list; an answer without data or
 * without rows throws, so that a gap isn't read as "none".
 */
export async function getPullRequestNumbersForBranch(
  gitlab: GitLabRequests,
  { branch, headOwner, ...project }: ProjectName & { branch: string; headOwner?: string },
  limit: number,
): Promise<{ numbers: number[]; truncated: boolean }> {
  const data = await gitlab.graphql<{
    project: { mergeRequests: (Connection<BranchNode> & { count: number }) | null } | null
  }>(
    `query getMergeRequestsForBranch($fullPath: ID!, $branches: [String!], $limit: Int!) {
      project(fullPath: $fullPath) {
        mergeRequests(sourceBranches: $branches, state: all, sort: UPDATED_DESC, first: $limit) {
          count pageInfo { hasNextPage } nodes { iid updatedAt sourceBranch project { id } sourceProject { id fullPath } }
        }
      }
    }`,
    { fullPath: fullPathOf(project), branches: [branch], limit },
  )
  if (!data) throw new Error('GitLab returned no data for the merge requests by branch')
  if (!data.project) return { numbers: [], truncated: false }
  const list = data.project.mergeRequests
  if (!list?.nodes) throw new Error(`GitLab returned no merge requests for ${fullPathOf(project)}:${branch}`)

  // Either sign of further rows is enough: the page flag, or a count above the rows received, such
  // as 30 against 20.
  const { pullRequests: numbers, truncated } = selectBranchPullRequests(nodesOf(list), {
    matchesHead({ sourceBranch, sourceProject, project: target }) {
      if (sourceBranch !== branch || !sourceProject) return false
      if (headOwner === undefined) return sourceProject.id === target.id
      // With an owner given, the project's own branch doesn't count, even if the owner is the
      // same.
      return sourceProject.id !== target.id && namesEqual(splitFullPath(sourceProject.fullPath).namespace, headOwner)
    },
    updatedAt: ({ updatedAt }) => Date.parse(updatedAt),
    map({ iid }) {
      // The digits are checked first because `Number` also accepts an empty string, as 0, and
      // `1e3`, as 1000. Numbers too large to be held exactly are refused as well.
      if (!/^\d+$/.test(iid) || !Number.isSafeInteger(Number(iid)))
        throw new Error(`GitLab returned a merge request iid '${iid}'`)
      return Number(iid)
    },
    limit,
    hasMore: list.pageInfo?.hasNextPage === true || list.count > list.nodes.length,
  })
  return { numbers, truncated }
}

/**
 * Searches merge requests. `address` is a list with its query. GitLab filters by one state only, so several are
 * filtered here.
 */
export async function searchMergeRequests(
  gitlab: GitLabRequests,
  address: string,
  states?: readonly ProviderPullRequestState[],
): Promise<RestMergeRequest[]> {
  // Without states, the address is read once as it stands, and its rows aren't cut to
  // `searchLimit`.
  if (!states?.length) return (await gitlab.request<RestMergeRequest[]>(address)).body
  const state = states[0] && states.length === 1 ? toGitLabState(states[0]) : undefined
  const kept: RestMergeRequest[] = []
  for (let page = 1; page <= mostSearchPages && kept.length < searchLimit; page++) {
    const { body } = await gitlab.request<RestMergeRequest[]>(address, { state, page })
    kept.push(...body.filter((found) => states.includes(mapGitLabState(found.state))))
    // A page with fewer than 20 rows is taken as the last one, so the address must not ask for
    // smaller pages.
    if (body.length < searchLimit) break
  }
  // The last page can overshoot: 15 rows kept and 10 more make 25, of which 20 are answered.
  return kept.slice(0, searchLimit)
}

/**
 * Joins lists by taking the best row of each, then the second best, and so on, so that no list crowds out the others.
 */
export function interleave<Row extends { id: number }>(lists: readonly (readonly Row[])[], limit: number): Row[] {
  // The 0 covers a call without lists, for which `Math.max` would give -Infinity.
  const longest = Math.max(0, ...lists.map(({ length }) => length))
  // Lists `[a1, a2, a3]` and `[b1]` give a1, b1, a2, a3; a list that has run out adds an empty
  // array, which `flatMap` removes.
  const rows = Array.from({ length: longest }, (_, position) => lists.flatMap((list) => list[position] ?? [])).flat()
  const distinct = new Map<number, Row>()
  // An item found by several lists keeps its first and best place, since a later row doesn't
  // replace it.
  for (const row of rows) distinct.getOrInsert(row.id, row)
  return [...distinct.values()].slice(0, limit)
}
