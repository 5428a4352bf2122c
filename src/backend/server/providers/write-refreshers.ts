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
  /** The node id that was known before the write. */
  expectedNodeId?: string
}

export interface IssueScope {
  /** The host of a GitHub Enterprise installation; absent for github.com. */
  domain?: string
}

/** The stored copies of pull requests and issues to which tasks are linked. */
export interface LinkSnapshots {
  /** Updates the copies after a write. Answers the ids of the links that became merged. */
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

/** Cached reads of the providers, as far as writes drop them. */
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

/** Creates a function that updates everything about a GitHub pull request after Orvane has written to it. */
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

/** Creates a function that updates everything about a GitHub issue after Orvane has written to it. */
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

/**
 * Runs all steps even if some fail, because pages must hear of the write in any case. The first failure is thrown
 * afterwards.
 */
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
