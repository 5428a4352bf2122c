/*
 * Brings the links of one task up to date on two paths. `refreshNow` first looks up the pull
 * requests of the task's branches and attaches them, then lists the stored links and reads them,
 * so that new links are read in the same run. `refreshTaskLinks` goes straight to reading a
 * selection of stored links. Both end in `toResult`, which merges the outcome of branches and
 * links into one answer.
 */
import { isGitHostProvider, type ProviderId } from '#common/providers/provider-ids.ts'
import { createFreshFetchCache, freshFetchWindowMs } from '#common/tasks/completion/fresh-fetch-cache.ts'
import type { LinkRefreshResult } from '#common/tasks/link-refresh.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import { failedProviderOf } from '#backend/providers/data/records/read-failures.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import type { TaskLinkBinding } from '#backend/storage/tables/task-links.ts'
import type { TaskRecord } from '#backend/storage/tables/task-records.ts'
import type { GetAutoAttachablePrsBatch } from '../correlation/auto-attachable.ts'
import type { LinkSnapshotService } from '../snapshots/link-snapshots.ts'
import { attachBranchMatchedPullRequests } from './auto-attach.ts'
import type { LinkReader, LinksRead } from './link-reader.ts'

export interface RefreshRequest {
  /** Why it is refreshed, for the log. */
  reason: 'user-request' | 'agent-request' | 'push' | 'turn-ended' | 'published' | 'awaited'
  /** Whether the refresh runs even when the task was refreshed a moment ago. */
  bypassFloor?: boolean
  /** `branches` only looks for unlinked pull requests of the task's branches. */
  parts: 'all' | 'branches'
}

export interface LinkSelection {
  linkKind?: 'pr' | 'issue'
  /**
   * Picks this one binding whatever its state; without it, just live bindings are read.
   */
  bindingId?: string
  /** Whether to read even links that were read within the last minute. */
  force?: boolean
}

/** Reads the pull requests and issues of one task now. Problems with a host are part of the answer. */
export interface TaskLinkRefresher {
  refreshNow(taskId: string, request: RefreshRequest): Promise<LinkRefreshResult>
  refreshTaskLinks(taskId: string, selection: LinkSelection): Promise<LinkRefreshResult>
}

/**
 * What the branch step adds to the result. `branchesProven` is false as soon as one lookup was
 * rejected, since a missing pull request then proves nothing.
 */
interface BranchesRead {
  branchChanged: boolean
  branchesProven: boolean
  limited: ProviderId[]
}

/**
 * The base for answers without a read; each use adds its own status.
 */
const nothingRefreshed = {
  changedLinks: 0,
  branchChanged: false,
  branchesProven: true,
  rateLimited: [],
  rateLimitedProviderIds: [],
}
/**
 * Counts as proven, so that a read without a branch step isn't taken for a failed one.
 */
const noBranchesRead: BranchesRead = { branchChanged: false, branchesProven: true, limited: [] }
const rememberedTasks = 500

const isItem = ({ link }: TaskLinkBinding) => link.kind === 'pr' || link.kind === 'issue'

export function createTaskLinkRefresher({
  db,
  reader,
  snapshots,
  getAutoAttachablePrsBatch,
  isSignedIn,
  logger,
}: {
  db: AppDatabase
  reader: LinkReader
  snapshots: LinkSnapshotService
  getAutoAttachablePrsBatch: GetAutoAttachablePrsBatch
  isSignedIn: () => boolean
  logger: ScopedLogger
}): TaskLinkRefresher {
  const floor = createFreshFetchCache(rememberedTasks, Date.now)

  async function readBranches(task: TaskRecord): Promise<BranchesRead> {
    // Taken before the lookups start, because the cooldown tracker compares it with its running
    // cooldown to tell late failures from new ones.
    const startedAt = Date.now()
    const worktrees = task.worktreeEntries.filter(({ goneAt }) => !goneAt)
    const lookups = await getAutoAttachablePrsBatch(worktrees, { forceRefresh: true })
    // The database may have been closed during the wait, and attaching would write to it.
    if (db.isClosed()) return noBranchesRead
    const changed = attachBranchMatchedPullRequests(db, logger, task, lookups)
    snapshots.announce(changed)
    const errors = [...lookups.values()].flatMap((lookup) => (lookup.status === 'rejected' ? [lookup.reason] : []))
    const limited = errors.flatMap((err) => {
      const providerId = failedProviderOf(err)
      // `noteFailure` also starts the provider's cooldown, and answers true just for rate limits.
      // Other errors leave `limited` alone but still make the branches unproven.
      return isGitHostProvider(providerId) && reader.noteFailure(providerId, err, startedAt) ? [providerId] : []
    })
    return { branchChanged: changed.length > 0, branchesProven: errors.length === 0, limited }
  }

  // One link read is enough for `refreshed`, even if others failed. With no link read, a failed
  // link or an unproven branch lookup makes it `failed`, while a task with nothing to read and
  // proven branches is `refreshed`. Providers limited in both steps are listed once, and the
  // overall wait is the longest: 60000 and 90000 ms give 90000.
  function toResult(read: LinksRead, { limited, ...branches }: BranchesRead): LinkRefreshResult {
    const rateLimitedProviderIds = [...new Set([...limited, ...read.rateLimitedProviderIds])]
    const rateLimited = rateLimitedProviderIds.map((id) => ({ providerId: id, retryAfterMs: reader.cooldownMs(id) }))
    const hasFailed = read.readLinkIds.length === 0 && (read.failedLinkIds.length > 0 || !branches.branchesProven)
    return {
      status: hasFailed ? 'failed' : 'refreshed',
      changedLinks: read.changedLinks,
      ...branches,
      rateLimited,
      rateLimitedProviderIds,
      ...(rateLimited.length > 0 && { retryAfterMs: Math.max(...rateLimited.map((one) => one.retryAfterMs)) }),
    }
  }

  // Rejections from either step become a `failed` answer, so callers needn't catch them.
  async function refresh(task: TaskRecord, { reason, parts }: RefreshRequest): Promise<LinkRefreshResult> {
    try {
      const branches = await readBranches(task)
      // `task.links` was loaded before the branch step, so for `branches` this leaves just the
      // links attached since then. For `all` the set is empty and nothing is held back.
      const known = new Set(parts === 'branches' ? task.links.map(({ id }) => id) : [])
      // Listed anew from the database, as `task` doesn't contain what was just attached.
      const links = (db.isClosed() ? [] : db.listTaskLinks(task.id))
        .filter((binding) => isItem(binding) && binding.bindingState === 'live' && !known.has(binding.id))
        .map(({ link }) => link)
      return toResult(await reader.refreshLinks(links, 'full'), branches)
    } catch (err) {
      logger.warn('the links of a task could not be refreshed', { taskId: task.id, reason, err })
      return { ...nothingRefreshed, status: 'failed', branchesProven: false }
    }
  }

  return {
    async refreshNow(taskId, request) {
      const task = db.isClosed() ? undefined : db.getTaskSummary(taskId)
      const hasWork = task && task.status !== 'archived' && (task.worktreeEntries.length > 0 || task.links.some(isItem))
      if (!hasWork || !isSignedIn()) return { ...nothingRefreshed, status: 'skipped' }
      // Goes around the floor altogether, so this run isn't recorded there either.
      if (request.bypassFloor) return refresh(task, request)

      let result: LinkRefreshResult | undefined
      // The key includes the parts, so a recent `branches` refresh doesn't hold up one of `all`.
      // `result` is set by the callback; if the floor doesn't run it, the answer is
      // `cooling-down`.
      await floor.fetch(`${request.parts} ${taskId}`, async () => (result = await refresh(task, request)))
      return result ?? { ...nothingRefreshed, status: 'cooling-down', retryAfterMs: freshFetchWindowMs }
    },

    async refreshTaskLinks(taskId, { linkKind, bindingId, force }) {
      // Without a `linkKind` each binding is compared with its own kind, so both kinds pass.
      const links = db
        .listTaskLinks(taskId)
        .filter((binding) => isItem(binding) && (linkKind ?? binding.link.kind) === binding.link.kind)
        .filter(({ id, bindingState }) => (bindingId ? id === bindingId : bindingState === 'live'))
        .map(({ link }) => link)
      if (links.length === 0 || !isSignedIn()) return { ...nothingRefreshed, status: 'skipped' }
      return toResult(await reader.refreshLinks(links, force ? 'full' : 'standard'), noBranchesRead)
    },
  }
}
