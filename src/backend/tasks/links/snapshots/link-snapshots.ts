import { issueIdentity } from '#common/providers/addresses/link-keys.ts'
import { isGitHubProvider, isGitLabProvider, type ProviderId } from '#common/providers/provider-ids.ts'
import { isOpenPullRequest } from '#common/tasks/link-status.ts'
import type { BackendEventEmitter } from '#backend/foundation/events/backend-events.ts'
import type { PointReadOptions } from '#backend/providers/data/reads/point-reads.ts'
import type { ProviderReads } from '#backend/providers/data/reads/provider-reads.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import type { LinkRecord, LinkSnapshot } from '#backend/storage/tables/links.ts'
import { toIssueSnapshot, toPullRequestSnapshot } from './item-snapshots.ts'
import { newReviews, parseReviewEntry } from '#backend/tasks/news/item-news.ts'

/** Reads pull requests and issues from their hosts, and stores the copies that belong to links. */
export interface LinkSnapshotService {
  /**
   * Reads an item; undefined when the host says that it doesn't exist. Fails when the host can't be asked, or does not
   * answer.
   */
  captureLinkSnapshot(
    providerId: ProviderId,
    kind: 'pr' | 'issue',
    url: string,
    options?: PointReadOptions,
  ): Promise<LinkSnapshot | undefined>
  /** Stores a snapshot, and answers the tasks whose links look different now. */
  store(link: LinkRecord, snapshot: LinkSnapshot): string[]
  announce(taskIds: Iterable<string>): void
  /** Begins a write of a GitHub issue: reads that began before count as late. */
  nextIssueReadGeneration(): number
  /** Calls the listener after every stored snapshot, even when it changed nothing. */
  onStored(listener: (linkId: string) => void): () => void
}

export function createLinkSnapshotService({
  db,
  events,
  provider,
}: {
  db: AppDatabase
  events: BackendEventEmitter
  provider: Pick<ProviderReads, 'getPullRequest' | 'readIssueForLaunch'>
}): LinkSnapshotService {
  const listeners = new Set<(linkId: string) => void>()
  let issueReadGeneration = 0

  function raiseNotice(link: LinkRecord, snapshot: LinkSnapshot): void {
    const requesters = newReviews(snapshot.reviewsBy ?? [], link.reviewsBy ?? [])
      .map(parseReviewEntry)
      .flatMap(({ reviewer, reason }) => (reason === 'changes-requested' ? [reviewer] : []))
    if (requesters.length === 0 || !isOpenPullRequest(snapshot)) return
    const notice = { kind: 'changes-requested', linkUrl: link.url, detail: requesters.join(', ') }
    db.raiseLinkNotice(notice, new Date().toISOString())
  }

  return {
    async captureLinkSnapshot(providerId, kind, url, options) {
      const capturedAt = Date.now()
      // An earlier copy in place of an answer would pass for news.
      const readOptions = { requireAnswer: !options?.cachedOnly, ...options }
      if (kind === 'pr') {
        const row = await provider.getPullRequest({ providerId, url, visibility: 'repository' }, readOptions)
        return row && { capturedAt, ...toPullRequestSnapshot(row.pullRequest) }
      }
      const fenced = isGitHubProvider(providerId) && { githubIssueReadGeneration: ++issueReadGeneration }
      const issue = await provider.readIssueForLaunch(providerId, url, readOptions)
      if (!issue) return undefined
      // Where a repository was renamed, its old addresses still answer, while lists know the issue by the new one.
      // A GitLab may call itself by another name than the one that it is reached by.
      const canMove = fenced || (isGitLabProvider(providerId) && URL.parse(issue.url)?.host === URL.parse(url)?.host)
      const hasNewAddress = canMove && issueIdentity(issue.url, providerId) !== issueIdentity(url, providerId)
      const movedTo = hasNewAddress && { movedTo: { url: issue.url, identifier: issue.identifier } }
      return { capturedAt, ...toIssueSnapshot(issue), ...movedTo, ...fenced }
    },
    store(link, snapshot) {
      const taskIds = db.transaction(() => {
        const changed = db.refreshLinkSnapshot(link.kind, link.url, link.provider, snapshot)
        if (changed.length > 0) raiseNotice(link, snapshot)
        return changed
      })
      for (const listener of listeners) listener(link.id)
      return taskIds
    },
    announce(taskIds) {
      for (const taskId of new Set(taskIds)) events.emit('task-resources-changed', { taskId })
    },
    nextIssueReadGeneration: () => ++issueReadGeneration,
    onStored(listener) {
      listeners.add(listener)
      return () => void listeners.delete(listener)
    },
  }
}
