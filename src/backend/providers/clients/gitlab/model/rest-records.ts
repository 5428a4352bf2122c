/** Makes the records that the API classes of all hosts share from the items of GitLab's REST API. */
import { carryReadProvenance } from '#common/providers/models/read-provenance.ts'
import type {
  ProviderAccountRecord,
  ProviderIssueRecord,
  ProviderPageInfo,
  ProviderPullRequestRecord,
} from '#common/providers/provider-records.ts'
import type { IssueSort } from '#common/providers/search-criteria.ts'
import {
  closingOf,
  globalId,
  mapGitLabState,
  splitFullPath,
  toAccountRecord,
  toDate,
  toDateOrNull,
  toMergeableState,
} from './records.ts'

/**
 * A user as the REST API embeds it in an item. It has no email field, and its `id` is a plain
 * number, whereas `UserNode` of the GraphQL API holds its id as a string.
 */
export interface RestUser {
  id: number
  name: string
  username: string
  avatar_url: string | null
  web_url: string
}

/**
 * What issues and merge requests have in common in REST answers. `id` and `iid` must not be mixed
 * up: `id` becomes the record's `id` and goes into its `graphQLId`, while `iid` becomes the
 * `number` that also ends the reference, the 7 in `acme/app#7`.
 */
interface RestItem {
  id: number
  iid: number
  project_id: number
  state: string
  title: string
  description: string | null
  web_url: string
  created_at: string
  updated_at: string
  closed_at: string | null
  author: RestUser | null
  assignees?: RestUser[] | null
  labels?: string[]
  milestone?: { id: number; iid: number; title: string; state: string; due_date: string | null; web_url: string } | null
  upvotes: number
  user_notes_count: number
  /** References to the item. `full` is the project's path with the item's number, such as `acme/app#7`. */
  references?: { full?: string }
}

export type RestIssue = RestItem

export interface RestMergeRequest extends RestItem {
  draft: boolean
  merged_at: string | null
  source_branch: string
  target_branch: string
  /** The project of the source branch; null when the fork is gone. */
  source_project_id: number | null
  sha: string | null
  merge_status: string
  detailed_merge_status?: string
}

/** GitLab's `order_by` and `sort` for each sort of issues. */
export const restIssueSorts: Partial<Record<IssueSort, [string, string]>> = {
  'updated:desc': ['updated_at', 'desc'],
  'updated:asc': ['updated_at', 'asc'],
  'created:desc': ['created_at', 'desc'],
  'created:asc': ['created_at', 'asc'],
  'title:desc': ['title', 'desc'],
  'title:asc': ['title', 'asc'],
  'reactions:desc': ['popularity', 'desc'],
  'reactions:asc': ['popularity', 'asc'],
}

/**
 * Reads the paging headers of a REST list. Without a next page, `nextPage` is null, while the
 * other numbers are undefined when their header is missing.
 */
export function pageInfoOfHeaders(headers: Record<string, string>): ProviderPageInfo {
  // Header values are strings and may be empty. The test for digits is needed because `Number('')`
  // is 0, which would pass for a real page or count; '3' gives 3, and '' gives undefined.
  const number = (name: string) => (/^\d+$/.test(headers[name] ?? '') ? Number(headers[name]) : undefined)
  const nextPage = number('x-next-page') ?? null
  return {
    hasNextPage: Boolean(headers['x-next-page']),
    nextPage,
    currentPage: number('x-page'),
    totalPages: number('x-total-pages'),
    totalCount: number('x-total'),
  }
}

/**
 * Brings a REST user into the shape that `toAccountRecord` also gets from GraphQL nodes, so
 * accounts from both APIs end up as the same kind of record. The email is null because `RestUser`
 * carries none.
 */
export const fromRestUser = ({ id, name, username, avatar_url, web_url }: RestUser): ProviderAccountRecord =>
  toAccountRecord({
    id: globalId('User', id),
    name,
    username,
    publicEmail: null,
    avatarUrl: avatar_url,
    webUrl: web_url,
  })

/**
 * The fields that all items have. The project's path is taken from the reference, because the address would also hold
 * an installation's context path.
 */
function toItemFields(
  item: RestItem,
  type: 'Issue' | 'MergeRequest',
  fullPath = item.references?.full?.replace(/[#!]\d+$/, ''),
) {
  const { milestone } = item
  // A reference of `acme/tools/app!12` has lost its `!12` here, so `acme/tools/app` is split. With
  // neither a reference nor a given path, an empty string is split instead.
  const { namespace, name } = splitFullPath(fullPath ?? '')
  return {
    id: String(item.id),
    graphQLId: globalId(type, item.id),
    title: item.title,
    url: item.web_url,
    description: item.description,
    createdDate: toDate(item.created_at),
    updatedDate: toDate(item.updated_at),
    author: item.author && fromRestUser(item.author),
    assignees: item.assignees?.map(fromRestUser) ?? [],
    labels: item.labels?.map((label) => ({ name: label, color: null, description: null, id: null })) ?? [],
    milestone: milestone && {
      id: String(milestone.id),
      graphQLId: globalId('Milestone', milestone.id),
      number: milestone.iid,
      title: milestone.title,
      isOpen: milestone.state === 'active',
      url: milestone.web_url,
      dueDate: toDateOrNull(milestone.due_date),
    },
    commentCount: item.user_notes_count,
    upvoteCount: item.upvotes,
    repository: {
      id: String(item.project_id),
      graphQLId: globalId('Project', item.project_id),
      name,
      owner: { login: namespace },
    },
  }
}

/**
 * Makes an issue's record from the shared fields. The number becomes a string here, unlike that of
 * a pull request, and an empty namespace becomes a null owner, so a missing path isn't shown as an
 * owner without a name.
 */
export function fromRestIssue(issue: RestIssue): ProviderIssueRecord {
  const fields = toItemFields(issue, 'Issue')
  const record = {
    ...fields,
    number: String(issue.iid),
    closedDate: closingOf(issue.state, issue.closed_at, issue.updated_at),
    state: { name: issue.state, color: null },
    type: null,
    repository: { ...fields.repository, owner: { login: fields.repository.owner.login || null } },
  }
  return carryReadProvenance(record, issue)
}

/**
 * Makes a pull request's record. A list of the REST API contains neither reviews nor checks, nor the name of a fork.
 */
export function fromRestMergeRequest(found: RestMergeRequest, fullPath?: string): ProviderPullRequestRecord {
  // A given `fullPath` takes precedence over the item's reference; undefined lets the default of
  // `toItemFields` apply.
  const fields = toItemFields(found, 'MergeRequest', fullPath)
  // Derives the clone address from the page's address, which keeps an installation's context path:
  // `/acme/app/-/merge_requests/12` ends up as `/acme/app.git`. The `/-` is optional in the
  // pattern, so addresses without it work too.
  const cloneUrlHTTPS = found.web_url.replace(/(\/-)?\/merge_requests\/\d+$/, '.git')
  const repository = { ...fields.repository, remoteInfo: { cloneUrlHTTPS, cloneUrlSSH: null } }
  // When the fork is gone, `source_project_id` is null and differs from `project_id`, so the
  // request still counts as coming from another repository. `headRepository` is then null, as for
  // any fork.
  const isCrossRepository = found.source_project_id !== found.project_id
  // The mapped state decides on `closedDate` below: an open request has none, and otherwise the
  // date of the merge comes before that of the closing, with the last update as the final resort.
  const state = mapGitLabState(found.state)
  // Null in fields such as `reviews`, `additions` or `fileCount` means that the value wasn't read.
  // It must not be taken for zero or for an empty list.
  const record: ProviderPullRequestRecord = {
    ...fields,
    number: found.iid,
    state,
    isDraft: found.draft,
    closedDate: state === 'OPEN' ? null : toDate(found.merged_at ?? found.closed_at ?? found.updated_at),
    mergedDate: toDateOrNull(found.merged_at),
    repository,
    headRepository: isCrossRepository ? null : repository,
    isCrossRepository,
    baseRef: { name: found.target_branch, oid: null },
    headRef: { name: found.source_branch, oid: found.sha },
    headCommit: null,
    reviews: null,
    reviewDecision: null,
    additions: null,
    deletions: null,
    fileCount: null,
    commitCount: null,
    mergeableState: toMergeableState(found.merge_status, found.detailed_merge_status),
    permissions: null,
  }
  return carryReadProvenance(record, found)
}
