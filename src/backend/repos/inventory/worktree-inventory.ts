/*
 * Lists the worktrees of the repositories in the database with their branch, activity and signs of
 * being finished, and inspects chosen ones on request. A listing joins discovery, branch facts and
 * database rows, and adds an earlier inspection where it still fits. An inspection reads the work
 * at stake and checks against the base, then stores its result in a shared map and emits it. Each
 * listing also records which repository a worktree belongs to, and later inspections use that to
 * group the ids they are given.
 */
import { mapSettledWithConcurrency } from '#common/collections/map-settled.ts'
import type { BranchEvidence } from '#common/git/branch-inventory.ts'
import type { WorktreeDeletionGuard } from '#common/git/deletion-guard.ts'
import type {
  BaseCheck,
  UpstreamState,
  WorktreeActivity,
  WorktreeInspection,
  WorktreeInventory,
  WorktreeInventoryEntry,
} from '#common/git/worktree-inventory.ts'
import { pullRequestStatus } from '#common/tasks/link-status.ts'
import { isRecent } from '#common/schedules/recent.ts'
import { isAtOrBelow } from '#backend/git/paths.ts'
import type { _GitBranch } from '#backend/git/records/branch.ts'
import { shortRefName } from '#backend/git/records/ref-names.ts'
import type { BatchUpdatePorts } from '../batch/ports.ts'
import { toGitCommandError } from '../errors/to-git-command-error.ts'
import type { RepositoryHandle } from '../library/repository-handle.ts'
import { findPublishTarget } from '../network/push.ts'
import { describeUninspected, readWorkAtStake, type GuardedPlace } from '../worktrees/deletion-guard.ts'
import { worktreeIdOf } from '../worktrees/worktree-entry.ts'
import { readBranchFacts } from './branch-facts.ts'
import { listBranchPullRequestLinks, readLatestActivity, toPullRequestOutcomes } from './checkout-activity.ts'
import { findInventoryBase } from './inventory-base.ts'
import { operationById, type InventoryParts } from './parts.ts'

const maxRepositoriesAtOnce = 4
/**
 * Repositories are inspected one after another, so this also bounds a whole call.
 */
const maxInspectionsAtOnce = 3
/** Working files change unseen, so what an inspection found is shown only this long. */
const inspectionLifetimeMs = 5 * 60_000
const dayMs = 24 * 60 * 60_000

async function readUpstreamState(
  repo: RepositoryHandle,
  branch: _GitBranch | undefined,
  branches: readonly _GitBranch[],
): Promise<UpstreamState> {
  if (!branch?.upstream) {
    const target = await findPublishTarget(repo, branch)
    // A branch without an upstream may still have been pushed. With the publish target origin and
    // feature, a remote branch named origin/feature is reported as its namesake.
    const namesake = target && `${target.remote}/${target.branch}`
    const isPushed = branches.some(({ remote, name }) => remote && name === namesake)
    return { kind: 'none', ...(isPushed && { namesake }) }
  }
  const { missing, state } = branch.upstream
  return missing ? { kind: 'gone' } : { kind: 'counts', toPush: state.ahead, toPull: state.behind }
}

/**
 * The order of the checks is the ranking: a worktree with a live session is active even if its
 * branch is merged, and a finished one is not shown as in a task.
 */
function activityOf(guard: WorktreeDeletionGuard, liveSessions: number, isFinished: boolean): WorktreeActivity {
  if (liveSessions > 0) return 'active'
  if (isFinished) return 'finished'
  return guard.otherTasks.length > 0 ? 'in-task' : 'unclaimed'
}

/**
 * The worktrees of all repositories. Listing runs a few commands for each repository and none for a worktree; what
 * needs git in the worktree waits until a view asks to inspect it.
 */
export function createWorktreeInventory(parts: Omit<InventoryParts, 'remoteAccess'> & Pick<BatchUpdatePorts, 'sync'>) {
  const { lib, db, git, events, logger, pullRequests, sync, listLiveSessionPaths } = parts
  // Keyed by worktree id and written by inspect alone, so each stored entry has a time. Entries
  // are dropped only at the start of a listing.
  const inspections = new Map<string, WorktreeInspection>()
  /** The repository of each listed worktree, also of such that discovery has not given a row yet. */
  let listedRepoIds = new Map<string, string>()

  async function listPlaces(repo: RepositoryHandle, repoId: string, fresh: boolean): Promise<GuardedPlace[]> {
    const shown = await git.worktreeDiscoverOrExplain(repo.path, repoId, { fresh })
    // Joins the two lists by worktree id. A discovered place that the repository's own list lacks
    // stays in, with worktree undefined.
    const byId = new Map((await repo.worktrees.getWorktrees()).map((one) => [worktreeIdOf(repoId, one.path), one]))
    return shown.filter(({ bare }) => !bare).map(({ id, path }) => ({ repoId, path, worktree: byId.get(id) }))
  }

  // A stored inspection counts only while head and branch are the same as now. Lock and tasks can
  // change without a commit, so they come from the new guard. Otherwise a null inspectedAt marks
  // the entry as not inspected.
  function withKnownInspection(guard: WorktreeDeletionGuard): WorktreeInspection {
    const { worktreeId, lock, otherTasks, headSha, branch } = guard
    const known = inspections.get(worktreeId)
    return known?.guard.headSha === headSha && known.guard.branch === branch
      ? { ...known, guard: { ...known.guard, lock, otherTasks } }
      : { worktreeId, guard, baseCheck: null, inspectedAt: null }
  }

  const listRepository = operationById(parts, async (repo, repoId, repoName: string, fresh: boolean) => {
    const [places, base] = await Promise.all([listPlaces(repo, repoId, fresh), findInventoryBase(parts, repo)])
    const { branches, mergedBranches } = await readBranchFacts(repo, base, { remotes: false })
    const localBranches = new Map(branches.filter(({ remote }) => !remote).map((branch) => [branch.name, branch]))
    // Read once, so that all entries of the repository are compared with the same sessions.
    const sessionPaths = listLiveSessionPaths()

    async function toEntry(place: GuardedPlace): Promise<WorktreeInventoryEntry> {
      const guard = describeUninspected(db, place)
      const { path } = place
      const branch = guard.branch === null ? undefined : localBranches.get(guard.branch)
      const links = branch ? listBranchPullRequestLinks(db, guard.worktreeId, branch.name) : []
      // The base branch is not counted as merged into itself, which would make its worktree look
      // finished.
      const isBase = guard.branch !== null && guard.branch === base?.nameWithoutRemote
      const evidence: BranchEvidence[] = []
      if (base && branch && !isBase && mergedBranches.has(branch.refName))
        evidence.push({ kind: 'branchMerged', base: base.name })
      if (branch?.upstream?.missing) evidence.push({ kind: 'upstreamGone' })
      evidence.push(...links.flatMap(toPullRequestOutcomes))
      const { lastModifiedAt, agentLastActivityAt } = branch?.metadata ?? {}
      const activeAt = await readLatestActivity(lib.forRepo(path), [branch?.date, lastModifiedAt, agentLastActivityAt])
      const liveSessions = sessionPaths.filter((sessionPath) => isAtOrBelow(sessionPath, path)).length
      // Any piece of evidence makes the activity finished unless a session is live. Idle days are
      // whole days: 47 hours give 1, and a time in the future gives 0 and not a negative number.
      return {
        ...withKnownInspection(guard),
        repoId,
        repoName,
        path,
        branch: guard.branch,
        isBase,
        activity: activityOf(guard, liveSessions, evidence.length > 0),
        liveSessions,
        lastActivityAt: activeAt ? new Date(activeAt).toISOString() : null,
        idleDays: activeAt ? Math.max(0, Math.floor((Date.now() - activeAt) / dayMs)) : null,
        upstream: guard.branch === null ? null : await readUpstreamState(repo, branch, branches),
        evidence,
        taskIds: db.boundTaskIds(guard.worktreeId),
        pullRequests: links.map(({ url, state, draft, merged }) => ({
          url,
          status: pullRequestStatus({ state: state?.toLowerCase(), draft, merged }),
        })),
      }
    }
    // One entry that fails makes the whole repository fail, and the listing then reports it as
    // unreadable.
    return Promise.all(places.map(toEntry))
  })

  /** As an update would go, which leaves out commits that the base has in another form. */
  async function checkAgainstBase(path: string, branch: string): Promise<BaseCheck | null> {
    const detected = await sync(path).detect(undefined, branch, 'rebase')
    // Without a target there is nothing to compare with, so the check stays null.
    if (!detected?.target) return null
    const { target, behind, conflicts, files, unpredicted } = detected
    return { target: shortRefName(target), behind, conflicts, files, ...(unpredicted && { unpredicted }) }
  }

  async function inspect(repo: RepositoryHandle, place: GuardedPlace): Promise<WorktreeInspection> {
    // Taken before the reads, so the lifetime counts from the oldest thing the inspection may have
    // seen.
    const inspectedAt = new Date().toISOString()
    const uninspected = describeUninspected(db, place)
    const { worktreeId, branch } = uninspected
    // Each half may fail alone. Null for the work adds nothing to the guard when spread, and null
    // for the base check means that there is none.
    const warn = (err: unknown) => {
      logger.warn('worktree inspection failed', { worktreePath: place.path, err })
      return null
    }
    const [work, baseCheck] = await Promise.all([
      readWorkAtStake(parts, repo, place, { ofBranch: true }).catch(warn),
      branch === null ? null : checkAgainstBase(place.path, branch).catch(warn),
    ])
    const [guard] = await pullRequests.withBranchPullRequests([{ ...uninspected, ...work }])
    const inspection = { worktreeId, guard: guard!, baseCheck, inspectedAt }
    // Stored before the event goes out, so a listener that asks for the listing can already find
    // it.
    inspections.set(worktreeId, inspection)
    events.emit('worktree-inventory-inspected', inspection)
    return inspection
  }

  const inspectInRepository = operationById(parts, async (repo, repoId, ids: ReadonlySet<string>) => {
    // Discovery runs afresh here, and an id that it no longer finds is left out without an error.
    const places = (await listPlaces(repo, repoId, true)).filter(({ path }) => ids.has(worktreeIdOf(repoId, path)))
    const outcomes = await mapSettledWithConcurrency(places, maxInspectionsAtOnce, (place) => inspect(repo, place))
    return outcomes.flatMap((outcome) => (outcome.status === 'fulfilled' ? outcome.value : []))
  })

  return {
    async listWorktreeInventory({ forceRefresh = false } = {}): Promise<WorktreeInventory> {
      // Removing entries while iterating over a Map is allowed. One inspected six minutes ago
      // goes, and with forceRefresh all of them do.
      for (const [id, { inspectedAt }] of inspections)
        if (forceRefresh || !isRecent(Date.parse(inspectedAt!), inspectionLifetimeMs)) inspections.delete(id)
      const repos = db.getRepos()
      const outcomes = await mapSettledWithConcurrency(repos, maxRepositoriesAtOnce, ({ id, name }) =>
        listRepository(id, name, forceRefresh),
      )
      const entries = outcomes.flatMap((outcome) => (outcome.status === 'fulfilled' ? outcome.value : []))
      // Replaced as a whole, so worktrees of a repository that failed are missing here, and
      // inspecting them relies on the database row.
      listedRepoIds = new Map(entries.map(({ worktreeId, repoId }) => [worktreeId, repoId]))
      // Outcomes match repos by position, which ties each error to its repository.
      const unreadableRepos = repos.flatMap(({ id, path }, at) => {
        const outcome = outcomes[at]!
        if (outcome.status === 'fulfilled') return []
        const { code, message } = toGitCommandError(outcome.reason, path)
        return { repoId: id, code, error: message }
      })
      return { entries, unreadableRepos }
    },

    async inspectWorktreeInventory(worktreeIds: readonly string[]): Promise<WorktreeInspection[]> {
      const found: WorktreeInspection[] = []
      for (const [repoId, ids] of Map.groupBy(
        worktreeIds,
        (id) => listedRepoIds.get(id) ?? db.getWorktree(id)?.repoId,
      )) {
        // An id known neither from the last listing nor from the database is passed over, so the
        // answer can be shorter than the request.
        if (repoId === undefined) continue
        // A repository that fails is logged, and the results of the others are still returned.
        await inspectInRepository(repoId, new Set(ids)).then(
          (inspected) => found.push(...inspected),
          (err: unknown) => logger.warn('worktree inspection failed', { repoId, err }),
        )
      }
      return found
    },
  }
}
