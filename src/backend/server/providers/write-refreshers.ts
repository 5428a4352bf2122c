import type { BackendEventEmitter } from '#backend/foundation/events/backend-events.ts'

interface Coordinate {
  owner: string
  repo: string
  number: number
}

export interface PullRequestWrite {
  pullRequest?: Coordinate
  status: unknown
}

export interface WrittenIssue extends Coordinate {
  nodeId: string
}

export interface PreviousIssue extends Coordinate {
  /** The node that was known before the write. */
  expectedNodeId?: string
}

export interface IssueScope {
  /** The host of a GitHub Enterprise installation. */
  domain?: string
}

/** The snapshots of pull requests and issues that tasks are linked to. */
export interface LinkSnapshots {
  /** Answers the ids of the links that the write has merged. */
  applyGitHubPullRequestWrite(pullRequest: Coordinate, status: unknown, context: unknown): readonly string[]
  afterLinksMerged(linkIds: readonly string[]): void
  applyGitHubIssueWrite(
    issue: WrittenIssue,
    previous: PreviousIssue | undefined,
    deleted: boolean,
    scope: IssueScope,
  ): void
  applyGitHubIssueIdentityDeletion(nodeId: string, expectedNodeId: string | undefined, scope: IssueScope): void
}

/** Cached reads of the providers. */
export interface DroppableReads {
  dropPullRequestReadsAfterWrite(): void
  dropIssueReadsAfterWrite(
    issue: WrittenIssue | undefined,
    previous: PreviousIssue | undefined,
    scope: IssueScope,
  ): void
}

interface RefresherOptions {
  reads: DroppableReads
  links: LinkSnapshots
  events: BackendEventEmitter
}

/** Brings everything that shows a GitHub pull request up to date after Orvane wrote it. */
export const createPullRequestWriteRefresher = ({ reads, links, events }: RefresherOptions) => ({
  refresh({ pullRequest, status }: PullRequestWrite, context: unknown): void {
    runAll([
      () => reads.dropPullRequestReadsAfterWrite(),
      () => {
        const merged = pullRequest ? links.applyGitHubPullRequestWrite(pullRequest, status, context) : []
        if (merged.length > 0) links.afterLinksMerged(merged)
      },
      () => events.emit('github-pull-request-written', pullRequest ? { coordinate: coordinateOf(pullRequest) } : {}),
    ])
  },
})

/** The same for an issue. */
export const createIssueWriteRefresher = ({ reads, links, events }: RefresherOptions) => ({
  refresh(
    issue: WrittenIssue,
    previous: PreviousIssue | undefined,
    deleted: boolean,
    identityDeleted: boolean,
    scope: IssueScope,
  ): void {
    const { nodeId } = issue
    const { domain } = scope
    const expectedNodeId = previous?.expectedNodeId
    const base = { nodeId, ...(expectedNodeId && expectedNodeId !== nodeId && { expectedNodeId }) }
    const announce = (change: object) => {
      const payload = { ...base, ...change }
      if (domain) events.emit('github-enterprise-issues-changed', { domain, issue: payload })
      else events.emit('github-issue-written', payload)
    }
    if (identityDeleted && previous) {
      runAll([
        () => links.applyGitHubIssueIdentityDeletion(nodeId, expectedNodeId, scope),
        () => reads.dropIssueReadsAfterWrite(undefined, undefined, scope),
        () => announce({ deleted: true }),
      ])
      return
    }
    const [current, before] = [coordinateOf(issue), previous && coordinateOf(previous)]
    const hasMoved = before && JSON.stringify(before) !== JSON.stringify(current)
    runAll([
      () => links.applyGitHubIssueWrite(issue, previous, deleted, scope),
      () => reads.dropIssueReadsAfterWrite(issue, previous, scope),
      () => announce({ ...current, deleted, ...(hasMoved && { previous: before }) }),
    ])
  },
})

const coordinateOf = ({ owner, repo, number }: Coordinate): Coordinate => ({ owner, repo, number })

/** Whatever fails, pages must still hear of the write; the first failure is raised afterwards. */
function runAll(steps: readonly (() => unknown)[]): void {
  const failures = steps.flatMap((step) => {
    try {
      step()
      return []
    } catch (err) {
      return [err]
    }
  })
  if (failures.length > 0) throw failures[0]
}
