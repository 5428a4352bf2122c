/** What the stand-in for GitLab keeps. Every record is plain and may be changed by a test; people go by their username. */
import { createHash } from 'node:crypto'

export interface GitLabUser {
  id: number
  username: string
  name: string
  publicEmail: string
  keys: { key: string; usage_type: 'auth' | 'signing' | 'auth_and_signing' }[]
}

export interface GitLabProject {
  id: number
  fullPath: string
  defaultBranch: string
  archived: boolean
  /** The path of the project that this one is a fork of. */
  forkedFrom: string | null
  /** Who can see the project; everybody when null. */
  members: string[] | null
  labels: string[]
  commits: { sha: string; authorName: string; authorEmail: string }[]
  /** The files' contents, by path. */
  files: Record<string, string>
  issues: GitLabIssue[]
  mergeRequests: GitLabMergeRequest[]
}

interface GitLabItem {
  id: number
  iid: number
  project: GitLabProject
  title: string
  description: string
  author: string
  assignees: string[]
  labels: string[]
  milestone: string | null
  upvotes: number
  createdAt: string
  updatedAt: string
  notes: { id: number; author: string; body: string; createdAt: string; system?: boolean; position?: object }[]
}

export interface GitLabIssue extends GitLabItem {
  kind: 'issue'
  state: 'opened' | 'closed'
}

export interface GitLabMergeRequest extends GitLabItem {
  kind: 'mergeRequest'
  state: 'opened' | 'closed' | 'merged'
  draft: boolean
  sourceBranch: string
  targetBranch: string
  /** The path of the source project; null for a fork that was deleted. */
  sourceProject: string | null
  headSha: string
  hasConflicts: boolean
  /** GitLab's detailed merge status, where nothing conflicts. */
  mergeStatus: string
  wasSquashed: boolean
  /** How each reviewer has reviewed, by username. */
  reviews: Record<string, 'UNREVIEWED' | 'REVIEWED' | 'APPROVED' | 'REQUESTED_CHANGES'>
  /** Who has approved it without being a reviewer. */
  unaskedApprovals: string[]
  jobs: { name: string; status: 'SUCCESS' | 'FAILED' | 'RUNNING' | 'MANUAL'; allowFailure?: boolean }[]
}

export type AnyItem = GitLabIssue | GitLabMergeRequest
type Seed<Item> = Partial<Omit<Item, 'project' | 'kind'>>

/** Users, projects and their items. Whatever a seed names and nobody added yet comes into being by itself. */
export class GitLabState {
  readonly users = new Map<string, GitLabUser>()
  readonly projects = new Map<string, GitLabProject>()
  /** The username by token. */
  readonly tokens = new Map<string, string>()
  /** Fields and mutations that an older installation doesn't know. */
  readonly lackedFields = new Set<string>()
  /** The most rows on a page, however many were asked for: a few rows then fill several pages. */
  pageLimit = 100
  /** Every page after the first names itself as the next. */
  repeatsCursors = false

  #lastId = 100
  /** A time with milliseconds, which GitLab's REST API answers and its GraphQL API leaves out. */
  #seedTimeMs = Math.floor(Date.now() / 1000 - 24 * 3600) * 1000 + 250

  /** The installation's web address, with its context path. */
  readonly url: string
  constructor(url: string) {
    this.url = url
  }

  addUser(username: string, seed: Partial<GitLabUser> = {}): GitLabUser {
    const create = () => ({ id: ++this.#lastId, username, name: username, publicEmail: '', keys: [] })
    return Object.assign(this.users.getOrInsertComputed(username, create), seed)
  }

  /** Answers the token. */
  addToken(token: string, username: string): string {
    this.tokens.set(token, this.addUser(username).username)
    return token
  }

  addProject(fullPath: string, seed: Partial<GitLabProject> = {}): GitLabProject {
    const create = (): GitLabProject => ({
      id: ++this.#lastId,
      fullPath,
      defaultBranch: 'main',
      archived: false,
      forkedFrom: null,
      members: null,
      labels: [],
      commits: [],
      files: {},
      issues: [],
      mergeRequests: [],
    })
    return Object.assign(this.projects.getOrInsertComputed(fullPath, create), seed)
  }

  /** Adds an issue. Each item is one second newer than the one before, and all lie in the past day. */
  addIssue(fullPath: string, seed: Seed<GitLabIssue> = {}): GitLabIssue {
    const { issues } = this.addProject(fullPath)
    const item = this.#newItem(fullPath, issues, seed)
    const issue: GitLabIssue = { ...item, kind: 'issue', title: `Issue ${item.iid}`, state: 'opened', ...seed }
    issues.push(issue)
    return issue
  }

  addMergeRequest(fullPath: string, seed: Seed<GitLabMergeRequest> = {}): GitLabMergeRequest {
    const { mergeRequests, defaultBranch } = this.addProject(fullPath)
    const item = this.#newItem(fullPath, mergeRequests, seed)
    const mergeRequest: GitLabMergeRequest = {
      ...item,
      kind: 'mergeRequest',
      title: `Merge request ${item.iid}`,
      state: 'opened',
      draft: false,
      sourceBranch: `topic-${item.iid}`,
      targetBranch: defaultBranch,
      sourceProject: fullPath,
      headSha: this.#newSha(),
      hasConflicts: false,
      mergeStatus: 'MERGEABLE',
      wasSquashed: false,
      reviews: {},
      unaskedApprovals: [],
      jobs: [],
      ...seed,
    }
    mergeRequests.push(mergeRequest)
    return mergeRequest
  }

  addNote(item: AnyItem, seed: Partial<AnyItem['notes'][number]> = {}) {
    const note = { id: ++this.#lastId, author: item.author, body: '', createdAt: new Date().toISOString(), ...seed }
    item.notes.push(note)
    return note
  }

  /** Changes an item as a person would: its update time moves to now. */
  update<Item extends AnyItem>(item: Item, change: Partial<Item> = {}): Item {
    item.updatedAt = new Date(Math.max(Date.now(), Date.parse(item.updatedAt) + 1000)).toISOString()
    return Object.assign(item, change)
  }

  /** A new commit arrives on the merge request's branch. Answers its id. */
  push(mergeRequest: GitLabMergeRequest): string {
    return this.update(mergeRequest, { headSha: this.#newSha() }).headSha
  }

  visibleProjects(viewer: string): GitLabProject[] {
    return [...this.projects.values()].filter(({ members }) => members?.includes(viewer) ?? true)
  }

  #newItem(fullPath: string, siblings: readonly AnyItem[], seed: { iid?: number; createdAt?: string }) {
    const createdAt = seed.createdAt ?? new Date((this.#seedTimeMs += 1000)).toISOString()
    return {
      id: ++this.#lastId,
      iid: seed.iid ?? (siblings.at(-1)?.iid ?? 0) + 1,
      project: this.addProject(fullPath),
      description: '',
      author: this.tokens.values().next().value ?? 'root',
      assignees: [],
      labels: [],
      milestone: null,
      upvotes: 0,
      createdAt,
      updatedAt: createdAt,
      notes: [],
    }
  }

  #newSha(): string {
    return createHash('sha1')
      .update(`${this.url} ${++this.#lastId}`)
      .digest('hex')
  }
}

/** What both of GitLab's APIs filter a list by. `Any` and `None` are GitLab's own words for an assignee. */
export interface ItemFilter {
  state?: string
  author?: string
  assignees?: string[]
  reviewer?: string
  labels?: string[]
  milestone?: string
  draft?: boolean
  search?: string
  updatedAfter?: string
  updatedBefore?: string
  createdAfter?: string
  /** `updated_desc`, and the like. */
  sort?: string
}

const sortValues: Record<string, (item: AnyItem) => string | number> = {
  created: (item) => item.createdAt,
  updated: (item) => item.updatedAt,
  title: (item) => item.title,
  popularity: (item) => item.upvotes,
}

export function filterItems<Item extends AnyItem>(items: readonly Item[], filter: ItemFilter): Item[] {
  const { state = 'all', assignees = [], labels = [], reviewer, draft, search = '' } = filter
  const isAfter = (time: string, bound: string | undefined) => !bound || Date.parse(time) >= Date.parse(bound)
  const isAssigned = (item: Item, name: string) =>
    name === 'Any' || name === 'None' ? item.assignees.length > 0 === (name === 'Any') : item.assignees.includes(name)
  const [field = '', direction] = (filter.sort ?? 'created_desc').toLowerCase().split('_')
  const valueOf = sortValues[field]
  if (!valueOf) throw new Error(`The stand-in doesn't know the sort ${filter.sort}`)
  return items
    .filter((item) => (state === 'all' || item.state === state) && item.author === (filter.author ?? item.author))
    .filter(
      (item) => assignees.every((name) => isAssigned(item, name)) && labels.every((name) => item.labels.includes(name)),
    )
    .filter(
      (item) =>
        item.milestone === (filter.milestone ?? item.milestone) && `${item.title} ${item.description}`.includes(search),
    )
    .filter((item) => isAfter(item.updatedAt, filter.updatedAfter) && isAfter(item.createdAt, filter.createdAfter))
    .filter((item) => !filter.updatedBefore || !isAfter(item.updatedAt, filter.updatedBefore))
    .filter(
      (item) =>
        item.kind === 'issue' || ((!reviewer || reviewer in item.reviews) && item.draft === (draft ?? item.draft)),
    )
    .sort(
      (a, b) =>
        (Number(valueOf(a) > valueOf(b)) - Number(valueOf(a) < valueOf(b)) || a.id - b.id) *
        (direction === 'asc' ? 1 : -1),
    )
}

export const webUrlOf = ({ url }: GitLabState, { project, kind, iid }: AnyItem) =>
  `${url}/${project.fullPath}/-/${kind === 'issue' ? 'issues' : 'merge_requests'}/${iid}`
