import { CodedError } from '#common/server/coded-error.ts'
import {
  waitsForPullRequest,
  wokeNoticeKind,
  type PullRequestWakeCondition,
  type TaskHold,
  type WakeCondition,
  type WakeReason,
} from '#common/tasks/wake.ts'
import { resolveLinkProvider } from '#common/providers/addresses/classify-link.ts'
import { isRecent } from '#common/schedules/recent.ts'
import { isOpenPullRequest } from '#common/tasks/link-status.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import { ProviderNotConnectedError } from '#backend/providers/data/connections/access.ts'
import type { HostClocks } from '#backend/providers/data/metering/host-clocks.ts'
import type { ProviderReads } from '#backend/providers/data/reads/provider-reads.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import type { TaskLinkBinding } from '#backend/storage/tables/task-links.ts'
import type { Provenance } from '#backend/storage/tables/task-worktrees.ts'
import type { LinkReader } from '../links/refresh/link-reader.ts'
import { reviewsWhenAsked } from '../news/item-news.ts'
import { requireTask, TaskRequestRefusal } from '../service/task-errors.ts'
import { buildWakeContext } from './wake-context.ts'
import { currentBaseline, evaluateWakeCondition } from './wake-evaluation.ts'
import { validateWakeCondition } from './wake-validation.ts'

/** Sets tasks aside and brings them back. The change is announced with the tasks' rows. */
export interface HoldService {
  /** Sets a task aside. A condition that can't occur is refused, and nothing is stored. */
  setAside(taskId: string, hold: { disposition: TaskHold['kind']; wake?: WakeCondition }, provenance?: Provenance): void
  /** Brings a task back. False when it was not set aside. */
  takeBack(taskId: string): boolean
  /** Checks a condition by what is stored. Fails with a sentence that says why it can't occur. */
  checkWake(taskId: string, wake: WakeCondition): void
  /**
   * Fails when none of the condition's pull requests can be read through a connection, because the task would never
   * come back.
   */
  checkConnected(taskId: string, wake: WakeCondition): Promise<void>
  /**
   * Prepares the check of a condition before a person sets the task aside: reads its pull requests again if the stored
   * facts speak against it, since they may be outdated.
   */
  prepareWake(taskId: string, wake: WakeCondition): Promise<void>
  /**
   * Reads the condition's pull requests again. Somebody who has just pushed needs this before `checkWake`. Never fails.
   */
  refreshEvidence(taskId: string, wake: WakeCondition): Promise<void>
  wake(taskId: string, reason: WakeReason, url: string): void
  /** Whether the reviews from before the hold haven't been read yet. */
  awaitsReviewBaseline(taskId: string): boolean
  readReviewBaseline(taskId: string): Promise<void>
}

/** How long a host's first answer may take. One that takes longer counts as out of reach when the hold was set. */
const promptAnswerMs = 60_000

/** The open pull requests that a condition is about. */
export const listWakeBindings = (db: AppDatabase, taskId: string, wake: PullRequestWakeCondition): TaskLinkBinding[] =>
  db
    .listTaskLinks(taskId)
    .filter(({ link, bindingState }) => link.kind === 'pr' && bindingState !== 'archived' && isOpenPullRequest(link))
    .filter(({ link }) => wake.anyPr || link.url === wake.prUrl)

export function createHoldService({
  db,
  provider,
  reader,
  hostClocks,
  logger,
}: {
  db: AppDatabase
  provider: Pick<ProviderReads, 'listProviders'>
  reader: Pick<LinkReader, 'refreshLinks'>
  hostClocks: Pick<HostClocks, 'toHostTime'>
  logger: ScopedLogger
}): HoldService {
  const findRefusal = (taskId: string, wake: WakeCondition) =>
    validateWakeCondition(wake, buildWakeContext(db, taskId, wake, Date.now()))

  function checkWake(taskId: string, wake: WakeCondition): void {
    const refusal = findRefusal(taskId, wake)
    if (refusal) throw new CodedError(refusal.code, refusal.message, { kind: 'invalid' })
  }

  async function checkConnected(taskId: string, wake: WakeCondition): Promise<void> {
    if (!waitsForPullRequest(wake)) return
    const providers = await provider.listProviders().catch((err: unknown) => {
      logger.warn('failed to read which hosts are connected', { taskId, err })
    })
    if (!providers) return
    const awaited = listWakeBindings(db, taskId, wake).flatMap(({ link }) => resolveLinkProvider(link, providers) ?? [])
    const isRead = providers.some(({ id, connected }) => connected && awaited.includes(id))
    if (awaited[0] && !isRead) throw new ProviderNotConnectedError(awaited[0])
  }

  /**
   * Reads the condition's pull requests. Answers whether a host answered for any of them. A host that keeps failing
   * doesn't delay the others.
   */
  async function readEvidence(taskId: string, wake: WakeCondition): Promise<boolean> {
    if (!waitsForPullRequest(wake)) return false
    try {
      const links = listWakeBindings(db, taskId, wake).map(({ link }) => link)
      return (await reader.refreshLinks(links, 'full')).readLinkIds.length > 0
    } catch (err) {
      logger.warn('failed to read the pull requests of a held task', { taskId, err })
      return false
    }
  }

  function findUnreadReviewHold(taskId: string) {
    const hold = db.isClosed() ? null : db.getTaskHold(taskId)
    return hold?.wake?.on === 'review' && !hold.reviewsSeen && !hold.prsSeen ? { ...hold, wake: hold.wake } : undefined
  }

  /** Reads the reviews from before the hold, so that they don't wake the task. The stored ones may be outdated. */
  async function readReviewBaseline(taskId: string): Promise<void> {
    const hold = findUnreadReviewHold(taskId)
    if (!hold) return
    const readReviews = () => currentBaseline('review', buildWakeContext(db, taskId, hold.wake, Date.now()).links)
    // By now, others may have reviewed that the host tells no times of.
    const known = isRecent(Date.parse(hold.setAt), promptAnswerMs) ? {} : readReviews()
    if (!(await readEvidence(taskId, hold.wake))) return
    if (findUnreadReviewHold(taskId)?.setAt !== hold.setAt) return
    const { wake, setAt: askedAt } = hold
    const context = buildWakeContext(db, taskId, wake, Date.now())
    const prsSeen = Object.fromEntries(
      Object.entries(currentBaseline('review', context.links)).map(([url, reviewsBy]) => [
        url,
        reviewsWhenAsked(hostClocks, { url, askedAt }, reviewsBy, known[url]),
      ]),
    )
    const baseline = wake.anyPr ? { prsSeen } : { reviewsSeen: prsSeen[wake.prUrl] }
    db.setTaskHoldWake(taskId, wake, baseline)
    const verdict = evaluateWakeCondition(wake, baseline.reviewsSeen ?? null, context, baseline.prsSeen ?? null)
    if (verdict && 'reason' in verdict) wakeTask(taskId, verdict.reason, verdict.url)
  }

  function takeBack(taskId: string): boolean {
    return db.getTaskHold(taskId) !== null && db.setTaskStatus(taskId, 'active') !== undefined
  }

  function wakeTask(taskId: string, reason: WakeReason, url: string): void {
    db.transaction(() => {
      if (!takeBack(taskId)) return
      db.raiseTaskNotice(taskId, { kind: wokeNoticeKind, linkUrl: url, detail: reason }, new Date().toISOString())
    })
  }

  return {
    checkWake,
    checkConnected,
    takeBack,
    readReviewBaseline,
    awaitsReviewBaseline: (taskId) => findUnreadReviewHold(taskId) !== undefined,
    async prepareWake(taskId, wake) {
      await checkConnected(taskId, wake)
      if (findRefusal(taskId, wake)) await readEvidence(taskId, wake)
    },
    async refreshEvidence(taskId, wake) {
      await readEvidence(taskId, wake)
    },

    setAside(taskId, { disposition: kind, wake }, { addedBy: source = 'user', sessionId = null } = {}) {
      if (requireTask(db, taskId).status === 'archived') {
        throw new TaskRequestRefusal('An archived task cannot be set aside. Restore it first.')
      }
      if (wake && kind !== 'on-hold') throw new TaskRequestRefusal('A wake condition needs the On hold stage.')
      if (wake) checkWake(taskId, wake)
      db.transaction(() => {
        const hold = { source, sessionId, kind, setAt: new Date().toISOString(), ...(wake && { wake }) }
        db.setTaskStatus(taskId, 'on-hold', hold)
        db.clearTaskNotices(taskId)
      })
      if (wake?.on === 'review') void readReviewBaseline(taskId)
    },

    wake: wakeTask,
  }
}
