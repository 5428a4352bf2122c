/** Updates the links of a GitHub pull request or issue to which Orvane itself has written. */
import { withoutUndefined } from '#common/json/without-undefined.ts'
import { linkUrlKey, parseItemLink } from '#common/providers/addresses/link-keys.ts'
import type { IssueWriteRecord } from '#common/providers/issue-writes.ts'
import type { PullRequestWriteRecord } from '#common/providers/pull-request-writes.ts'
import { githubIssueCaptureKey, nodeFenceKey, qualifyNodeId } from '#backend/providers/issue-node-state.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import type { LinkedGitHubIssue } from '#backend/storage/tables/linked-issues.ts'
import type { LinkSnapshot } from '#backend/storage/tables/links.ts'
import type { LinkSnapshotService } from './link-snapshots.ts'

type Coordinate = Pick<IssueWriteRecord, 'owner' | 'repo' | 'number'>
type Scope = { domain?: string }

export function createWrittenItems({ db, snapshots }: { db: AppDatabase; snapshots: LinkSnapshotService }) {
  /** The linked issues of one installation, each with the key that keeps late reads out. */
  const listIssues = (domain: string) =>
    db.listLinkedGitHubIssues().flatMap((issue) => {
      const key = githubIssueCaptureKey('issue', issue.provider, issue.url)
      return key?.domain === domain ? [{ ...issue, linkKey: key.linkKey }] : []
    })

  function liesAt({ url }: LinkedGitHubIssue, { owner, repo, number }: Coordinate): boolean {
    const item = parseItemLink(url, 'github')
    const spell = (...names: unknown[]) => names.join('/').toLowerCase()
    return spell(item?.owner, item?.repo, item?.identifier) === spell(owner, repo, number)
  }

  /** Notes the present node id of an issue, which a write answers. It may differ from the stored one. */
  function recordNode(nodeId: string, expectedNodeId: string | undefined, domain: string): string {
    const node = qualifyNodeId(nodeId, domain)
    if (expectedNodeId) db.recordIssueNodeAlias(qualifyNodeId(expectedNodeId, domain), node)
    return node
  }

  function writeIssues(issues: ReturnType<typeof listIssues>, node: string, facts: LinkSnapshot): void {
    const generation = snapshots.nextIssueReadGeneration()
    const snapshot = { ...facts, capturedAt: Date.now(), githubIssueReadGeneration: generation }
    const taskIds = db.transaction(() => {
      const changed = issues.flatMap(({ url, provider }) => db.refreshLinkSnapshot('issue', url, provider, snapshot))
      db.raiseIssueFence(
        issues.map(({ linkKey }) => linkKey),
        generation,
      )
      db.raiseIssueFence([nodeFenceKey(node)], generation, facts.state === 'deleted')
      return changed
    })
    snapshots.announce(taskIds)
  }

  return {
    /** Updates the links of a pull request after a write. Answers the ids of the links that became merged. */
    applyGitHubPullRequestWrite(written: Coordinate & Partial<PullRequestWriteRecord>): string[] {
      const { url, title, state, closedAt, headSha, updatedAt: providerUpdatedAt } = written
      if (!url) return []
      const links = db
        .listLinks()
        .filter((link) => link.kind === 'pr' && linkUrlKey(link.url, 'pr') === linkUrlKey(url, 'pr'))
      const merged = state === 'merged'
      for (const link of links) {
        // A snapshot with a state says that the reviews it leaves out are gone, and a write tells of none.
        const reviews = { reviewsBy: link.reviewsBy ?? undefined, changesRequestedBy: link.changesRequestedBy }
        const facts = { title, state, merged, closedAt, headSha, providerUpdatedAt, ...reviews }
        snapshots.announce(snapshots.store(link, { capturedAt: Date.now(), ...withoutUndefined(facts) }))
      }
      return links.flatMap((link) => (merged && !link.merged ? [link.id] : []))
    },

    applyGitHubIssueWrite(
      issue: Coordinate & { nodeId: string } & Partial<IssueWriteRecord>,
      previous: (Coordinate & { expectedNodeId?: string }) | undefined,
      deleted: boolean,
      { domain = '' }: Scope,
    ): void {
      const node = recordNode(issue.nodeId, previous?.expectedNodeId, domain)
      const issues = listIssues(domain).filter(
        (link) => link.nodeId === node || liesAt(link, issue) || (previous && !link.nodeId && liesAt(link, previous)),
      )
      const { title, state, nodeId: githubIssueNodeId, updatedAt: providerUpdatedAt } = issue
      const facts = { title, state: deleted ? 'deleted' : state, githubIssueNodeId, providerUpdatedAt }
      writeIssues(issues, node, { ...withoutUndefined(facts), providerState: null })
    },

    applyGitHubIssueIdentityDeletion(nodeId: string, expectedNodeId: string | undefined, { domain = '' }: Scope): void {
      const node = recordNode(nodeId, expectedNodeId, domain)
      const issues = listIssues(domain).filter((link) => link.nodeId === node)
      writeIssues(issues, node, { state: 'deleted', providerState: null, githubIssueNodeId: nodeId })
    },
  }
}
