import { createHash } from 'node:crypto'
import type {
  GitHubCheck,
  GitHubComment,
  GitHubCommit,
  GitHubIssue,
  GitHubPullRequest,
  GitHubRepository,
  GitHubReview,
  GitHubReviewComment,
  GitHubStack,
  GitHubUser,
} from './github-records.ts'

export interface GitHubViewer {
  login: string
  /** Null for a fine-grained token, whose answers name no scopes. */
  scopes: string[] | null
}

/** `older`: as an Enterprise Server of 2023 has it. */
export type GitHubSchema = 'current' | 'older'

type Seed<Record> = Partial<Omit<Record, 'repository' | 'kind'>>

const wholeSecond = (ms: number) => new Date(Math.floor(ms / 1000) * 1000).toISOString().replace('.000Z', 'Z')

/** Users, repositories and their items. Whatever a seed names and nobody added yet comes into being by itself. */
export class GitHubState {
  readonly users = new Map<string, GitHubUser>()
  readonly repositories = new Map<string, GitHubRepository>()
  /** The present path of each renamed repository, by its old one in lower case. */
  readonly renamed = new Map<string, string>()
  readonly tokens = new Map<string, GitHubViewer>()
  /** Fields that an older installation doesn't know, as `PullRequest.isDraft`. */
  readonly lackedFields = new Set<string>()
  /** Fields for which no token has the scope. */
  readonly forbiddenFields = new Set<string>()
  /** The most results that one search serves, however many match. */
  searchLimit = 1000
  /** Lets an item lie in all repositories and owners that a query names, as the newer search does. */
  narrowsByScope = false
  /** The most nodes on a page, however many were asked for: a few rows then fill several pages. */
  pageLimit = 100
  /** Every page after the first names the cursor that it was asked with. */
  repeatsCursors = false
  /** The storage of job logs answers a range with the whole file. */
  storageIgnoresRange = false
  /** How often an asynchronous merge is still pending when asked. */
  pendingMergePolls = 0
  installedVersion: string | undefined
  schema: GitHubSchema = 'current'
  /** Answers null for every detail that the schema doesn't promise. */
  withholdsDetails = false

  #lastId = 100
  #seedTimeMs = Date.now() - 24 * 3_600_000

  /** `origin` is the installation's web address. */
  readonly origin: string
  constructor(origin: string) {
    this.origin = origin
  }

  addUser(login: string, seed: Partial<GitHubUser> = {}): GitHubUser {
    const user = this.users.get(login.toLowerCase()) ?? {
      ...this.#newIds('U'),
      login,
      name: null,
      email: '',
      kind: 'User' as const,
      members: [],
      signingKeys: [],
    }
    this.users.set(login.toLowerCase(), user)
    return Object.assign(user, seed)
  }

  addOrganization(login: string, members: string[]): GitHubUser {
    return this.addUser(login, { kind: 'Organization', members })
  }

  /** Answers the token. */
  addToken(token: string, login: string, scopes: string[] | null = ['repo', 'read:org', 'read:user']): string {
    this.addUser(login)
    this.tokens.set(token, { login, scopes })
    return token
  }

  findRepository(path: string): GitHubRepository | undefined {
    return this.repositories.get(path.toLowerCase())
  }

  addRepository(path: string, seed: Partial<GitHubRepository> = {}): GitHubRepository {
    const known = this.findRepository(path)
    if (known) return Object.assign(known, seed)
    const [owner = '', name = ''] = path.split('/')
    this.addUser(owner)
    const repository: GitHubRepository = {
      ...this.#newIds('R'),
      owner,
      name,
      defaultBranch: 'main',
      visibility: 'PRIVATE',
      parent: null,
      isArchived: false,
      permission: 'ADMIN',
      permissions: {},
      mergeMethods: ['MERGE', 'SQUASH', 'REBASE'],
      hasMergeQueue: false,
      requiresLinearHistory: false,
      rules: [],
      branches: {},
      tags: {},
      commits: [],
      labels: [],
      milestones: [],
      issues: [],
      pullRequests: [],
      stacks: [],
      lastNumber: 0,
      ...seed,
    }
    this.repositories.set(path.toLowerCase(), repository)
    if (repository.defaultBranch) repository.branches[repository.defaultBranch] ??= this.#newSha()
    return repository
  }

  /** Puts a commit on top of a branch, `main` unless the seed names another. */
  addCommit(path: string, { branch = 'main', ...seed }: Partial<GitHubCommit> & { branch?: string } = {}) {
    const repository = this.addRepository(path)
    const parent = repository.commits.find(
      ({ oid }) => oid === (repository.branches[branch] ?? repository.branches.main),
    )
    const commit: GitHubCommit = {
      oid: this.#newSha(),
      message: 'Change something',
      parents: parent ? [parent.oid] : [],
      date: this.#nextSeedTime(),
      author: { name: 'Ada Lovelace', email: 'ada@example.com' },
      files: {},
      ...seed,
    }
    repository.commits.push(commit)
    repository.branches[branch] = commit.oid
    return commit
  }

  /** Adds an issue. Each item is one second newer than the one before, and all lie in the past day. */
  addIssue(path: string, seed: Seed<GitHubIssue> = {}): GitHubIssue {
    const item = this.#newItem(path, 'I', seed)
    const issue: GitHubIssue = {
      ...item,
      kind: 'Issue',
      title: `Issue ${item.number}`,
      state: 'OPEN',
      stateReason: seed.state === 'CLOSED' ? 'COMPLETED' : null,
      hasLinkedPullRequest: false,
      ...seed,
    }
    item.repository.issues.push(issue)
    return issue
  }

  addPullRequest(path: string, seed: Seed<GitHubPullRequest> = {}): GitHubPullRequest {
    const item = this.#newItem(path, 'PR', seed)
    const { repository } = item
    const headRef = seed.headRef ?? `topic-${item.number}`
    const baseRef = seed.baseRef ?? repository.defaultBranch ?? 'main'
    const head = seed.headRepository ? this.addRepository(seed.headRepository) : repository
    if (head !== repository) head.parent ??= path
    const pullRequest: GitHubPullRequest = {
      ...item,
      kind: 'PullRequest',
      title: `Pull request ${item.number}`,
      state: 'OPEN',
      mergedAt: seed.state === 'MERGED' ? item.closedAt : null,
      mergedWith: null,
      isDraft: false,
      headRef,
      headSha: head.branches[headRef] ?? this.#newSha(),
      headRepository: path,
      baseRef,
      baseSha: (repository.branches[baseRef] ??= this.#newSha()),
      commits: [],
      mergeable: 'MERGEABLE',
      reviewRequests: [],
      teamReviewRequests: [],
      reviews: [],
      checks: [],
      queueEntry: null,
      queueRemovals: [],
      ...seed,
    }
    head.branches[headRef] = pullRequest.headSha
    repository.pullRequests.push(pullRequest)
    return pullRequest
  }

  addComment(item: GitHubIssue | GitHubPullRequest, seed: Partial<GitHubComment> = {}): GitHubComment {
    const comment = this.#newComment('IC', item, seed)
    item.comments.push(comment)
    return comment
  }

  addReview(
    pullRequest: GitHubPullRequest,
    { comments = [], ...seed }: Partial<Omit<GitHubReview, 'comments'>> & { comments?: Partial<GitHubReviewComment>[] },
  ): GitHubReview {
    const comment = this.#newComment('PRR', pullRequest, seed)
    const review: GitHubReview = {
      ...comment,
      state: 'COMMENTED',
      submittedAt: seed.state === 'PENDING' ? null : comment.createdAt,
      commitSha: pullRequest.headSha,
      ...seed,
      comments: comments.map((inline) => ({
        ...this.#newComment('PRRC', pullRequest, { author: comment.author, createdAt: comment.createdAt, ...inline }),
        path: 'README.md',
        line: 1,
        replyTo: null,
        ...inline,
      })),
    }
    pullRequest.reviews.push(review)
    pullRequest.reviewRequests = pullRequest.reviewRequests.filter((login) => login !== review.author)
    return review
  }

  addCheck(pullRequest: GitHubPullRequest, seed: Partial<GitHubCheck> = {}): GitHubCheck {
    const check: GitHubCheck = {
      ...this.#newIds('CR'),
      kind: 'job',
      name: `check-${pullRequest.checks.length + 1}`,
      conclusion: 'SUCCESS',
      required: false,
      workflowName: 'CI',
      log: null,
      ...seed,
    }
    pullRequest.checks.push(check)
    return check
  }

  addStack(path: string, pullRequests: number[], baseRef = 'main'): GitHubStack {
    const repository = this.addRepository(path)
    const stack = { id: ++this.#lastId, number: ++repository.lastNumber, baseRef, pullRequests }
    repository.stacks.push(stack)
    return stack
  }

  /** Changes an item as a person would: its update time moves to now. */
  update<Item extends GitHubIssue | GitHubPullRequest>(item: Item, change: Partial<Item> = {}): Item {
    item.updatedAt = wholeSecond(Math.max(Date.now(), Date.parse(item.updatedAt) + 1000))
    if (change.state) item.closedAt = change.state === 'OPEN' ? null : item.updatedAt
    if (change.state && item.kind === 'PullRequest') {
      item.mergedAt = change.state === 'MERGED' ? item.updatedAt : null
      item.queueEntry = null
    }
    return Object.assign(item, change)
  }

  /** A new commit arrives on the pull request's branch. Answers its id. */
  push(pullRequest: GitHubPullRequest): string {
    const headSha = this.#newSha()
    pullRequest.commits.push(pullRequest.headSha)
    const head = pullRequest.headRepository ? this.findRepository(pullRequest.headRepository) : undefined
    if (head) head.branches[pullRequest.headRef] = headSha
    return this.update(pullRequest, { headSha }).headSha
  }

  deleteIssue(issue: GitHubIssue): void {
    issue.repository.issues = issue.repository.issues.filter((other) => other !== issue)
  }

  items(): (GitHubIssue | GitHubPullRequest)[] {
    return [...this.repositories.values()].flatMap(({ issues, pullRequests }) => [...issues, ...pullRequests])
  }

  #newItem(path: string, prefix: string, seed: { number?: number; createdAt?: string; state?: string }) {
    const repository = this.addRepository(path)
    const number = seed.number ?? repository.lastNumber + 1
    repository.lastNumber = Math.max(repository.lastNumber, number)
    const createdAt = seed.createdAt ?? this.#nextSeedTime()
    return {
      ...this.#newIds(prefix),
      repository,
      number,
      body: '',
      author: this.#firstViewer(),
      assignees: [],
      labels: [],
      milestone: null,
      thumbsUp: 0,
      createdAt,
      updatedAt: createdAt,
      closedAt: (seed.state ?? 'OPEN') === 'OPEN' ? null : createdAt,
      comments: [],
    }
  }

  #newComment(prefix: string, item: GitHubIssue | GitHubPullRequest, seed: Partial<GitHubComment>): GitHubComment {
    const createdAt = seed.createdAt ?? wholeSecond(Date.now())
    if (Date.parse(createdAt) > Date.parse(item.updatedAt)) item.updatedAt = createdAt
    const author = this.#firstViewer()
    return { ...this.#newIds(prefix), author, body: '', createdAt, updatedAt: createdAt, isMinimized: false, ...seed }
  }

  /** The author of whatever names none. */
  #firstViewer(): string {
    return this.tokens.values().next().value?.login ?? 'octocat'
  }

  #newIds(prefix: string) {
    const databaseId = ++this.#lastId
    return { id: `${prefix}_kwDO${databaseId}`, databaseId }
  }

  #newSha(): string {
    return createHash('sha1')
      .update(`${this.origin} ${++this.#lastId}`)
      .digest('hex')
  }

  #nextSeedTime(): string {
    return wholeSecond((this.#seedTimeMs += 1000))
  }
}

export const pathOf = ({ owner, name }: GitHubRepository) => `${owner}/${name}`

export function permissionOf(repository: GitHubRepository, viewer: GitHubViewer) {
  return repository.permissions[viewer.login] ?? repository.permission
}

export function canSee(repository: GitHubRepository, viewer: GitHubViewer): boolean {
  const permission = permissionOf(repository, viewer)
  return permission !== 'hidden' && permission !== 'forbidden'
}

export function canPush(repository: GitHubRepository, viewer: GitHubViewer): boolean {
  return ['ADMIN', 'MAINTAIN', 'WRITE'].includes(permissionOf(repository, viewer) ?? '')
}

/** The commit and its ancestors, newest first. */
export function historyOf(repository: GitHubRepository, oid: string): GitHubCommit[] {
  const wanted = new Set([oid])
  return repository.commits.toReversed().filter((commit) => {
    if (!wanted.has(commit.oid)) return false
    for (const parent of commit.parents) wanted.add(parent)
    return true
  })
}

export function resolveRevision(repository: GitHubRepository, revision: string): string | undefined {
  const name = (revision === 'HEAD' ? (repository.defaultBranch ?? '') : revision).replace(/^refs\/(heads|tags)\//, '')
  const known = [
    ...repository.commits.map(({ oid }) => oid),
    ...repository.pullRequests.flatMap(({ headSha, commits }) => [headSha, ...commits]),
  ]
  return repository.branches[name] ?? repository.tags[name] ?? known.find((oid) => oid === revision)
}

export function fileAt(repository: GitHubRepository, oid: string, path: string): string | undefined {
  return historyOf(repository, oid).find(({ files }) => path in files)?.files[path]
}
