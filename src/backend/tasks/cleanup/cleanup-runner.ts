import { basename } from 'node:path'
import {
  allThatIsThere,
  listLossesBeyond,
  losesSomething,
  nothingAgreed,
  type AgreedLoss,
} from '#common/git/agreed-loss.ts'
import type { WorktreeDeletionGuard, WorktreeLoss } from '#common/git/deletion-guard.ts'
import { recordOf } from '#common/json/read.ts'
import type { ArchiveOptions, CleanupFailure, KeptReason, WorktreeCleanupResult } from '#common/tasks/cleanup.ts'
import { errorMessage } from '#common/text/error-message.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import { findWorktree } from '../service/task-bindings.ts'
import { findRepo, withRepoWorktreeLock, type TaskParts } from '../service/task-parts.ts'
import type { CleanupPlan, CleanupTarget } from './cleanup-plan.ts'
import { planRemoteBranchDeletion, reportRemoteBranchDeletion } from './remote-branch.ts'

export interface CleanupOptions extends ArchiveOptions {
  /** What the clean-up belongs to. It names the logger's scope. */
  origin: 'archiveTask' | 'deleteTask' | 'automationRetention' | 'worktreeDelete'
  deleteMergedBranchesOnly?: boolean
  /** A session that continues, such as that of the agent that asked for the clean-up. */
  exceptSessionId?: string
  /** A task that stays open. Its own binding and lock don't keep a worktree from being deleted. */
  ownerTaskId?: string
  /** Whether deleted worktrees are removed from the list of `ownerTaskId`. */
  detachDeleted?: boolean
  /** Whether a worktree with a running agent is kept. If false, the agent is ended. */
  keepIfInUse?: boolean
  announceKept?: boolean
  announceFailures?: boolean
  /** Waits until the sessions of the worktree's tasks have ended. If it fails, the worktree is kept. */
  awaitTeardown?: (worktreeId: string) => Promise<void>
}

/** A clean-up as it is stored until it is over, under the id of its plan. */
export interface BegunCleanup {
  plan: CleanupPlan
  options: CleanupOptions
}

/** Notes that a clean-up has begun. When a crash interrupts it, it continues at the next start. */
export const noteBegunCleanup = (db: AppDatabase, cleanup: BegunCleanup): void =>
  db.noteBegunWork('clean-up', cleanup.plan.id, cleanup)

type CleanupParts = Pick<
  TaskParts,
  | 'agent'
  | 'background'
  | 'branches'
  | 'db'
  | 'events'
  | 'git'
  | 'logger'
  | 'pullRequests'
  | 'repoQueue'
  | 'terminals'
  | 'track'
>

const keptReasonOfLoss: Record<WorktreeLoss['kind'], KeptReason> = {
  uncommitted: 'uncommitted',
  branchLoss: 'unpushed',
  branchUnpublished: 'unpushed',
  detached: 'detached',
  statusUnavailable: 'unavailable',
}

/**
 * What somebody has agreed to lose with a worktree that is at this commit. Undefined when nobody has looked at that.
 */
function agreementOn(
  { confirmed, losslessWorktreeIds }: ArchiveOptions,
  worktreeId: string,
  headSha: string | null,
): AgreedLoss | undefined {
  if (typeof confirmed === 'object') return confirmed[worktreeId]
  if (!confirmed) return undefined
  return losslessWorktreeIds?.includes(worktreeId) ? nothingAgreed : allThatIsThere(headSha)
}

const keptTexts: Record<KeptReason, string> = {
  uncommitted: 'it has uncommitted changes',
  unpushed: 'its branch has commits that were never pushed',
  detached: 'it has commits that are on no branch',
  unavailable: 'its status could not be read',
  shared: 'another task works in it',
  locked: 'it is locked',
  'in-use': 'an agent still works in it',
  terminal: 'a program still runs in a terminal there',
}

/**
 * Removes the worktrees of a plan. Each is checked by a deletion guard at the last moment. A confirmation allows to
 * lose the task's own work, but never to touch another task's worktree, a stranger's lock or a running agent. Never
 * fails.
 */
export async function runWorktreeCleanup(
  parts: CleanupParts,
  plan: CleanupPlan,
  options: CleanupOptions,
): Promise<WorktreeCleanupResult> {
  const { announceKept = true, announceFailures = true, keepWorktreeIds = [] } = options
  const result: WorktreeCleanupResult = { deleted: [], kept: [], failures: [] }
  // One that lies in another, such as a sub-agent's, goes first: git would delete it with the outer one, so that stays.
  const lengthOf = ({ registered }: CleanupTarget) => registered?.path?.length ?? 0
  for (const target of plan.targets.toSorted((a, b) => lengthOf(b) - lengthOf(a))) {
    if (target.registered?.isMainWorktree || keepWorktreeIds.includes(target.worktreeId)) continue
    await cleanUp(parts, target, plan.taskId, options, result, () => noteBegunCleanup(parts.db, { plan, options }))
  }
  // What a shutdown has cut off is not over.
  if (!parts.background.aborted) parts.db.endBegunWork(plan.id)
  const failures = [...(announceFailures ? result.failures : []), ...(announceKept ? result.kept : [])]
  if (failures.length > 0) parts.events.emit('task-cleanup-failed', { taskName: plan.taskName, failures })
  return result
}

async function cleanUp(
  parts: CleanupParts,
  target: CleanupTarget,
  taskId: string,
  options: CleanupOptions,
  { deleted, kept, failures }: WorktreeCleanupResult,
  noteProgress: () => void,
): Promise<void> {
  const { db, git, branches, logger } = parts
  const { repoPath, repoId, worktreeId, registered } = target
  const worktreeName = registered?.branch ?? basename(registered?.path ?? worktreeId)
  const named = { repoPath, worktreeId, worktreeName }
  let stage: 'sessions' | 'worktree' | 'branch' = 'sessions'
  try {
    await options.awaitTeardown?.(worktreeId)
    stage = 'worktree'
    const repo = findRepo(db, repoId)
    const path = repo && (registered?.path ?? (await findWorktree(parts, repo, worktreeId))?.path)
    if (!path) return

    // One after another: a branch may be safe to delete only because the next one holds the same commits.
    const remotePlan = await withRepoWorktreeLock(parts, repoPath, async () => {
      const inspectedAt = performance.now()
      const { guard, agreed, reasons, notes } = await inspect(parts, target, path, options)
      const isTakenBack = () =>
        taskId !== options.ownerTaskId && db.getTasksForWorktree(worktreeId).some((task) => task.taskId === taskId)
      if (guard.isMainWorktree || isTakenBack()) return undefined
      if (reasons.length > 0) {
        const { ignoredFiles, newFiles } = notes
        const because = `The worktree was kept, because ${reasons.map((reason) => keptTexts[reason]).join(' and ')}.`
        const error = [
          because,
          ignoredFiles && `Git ignores some of them: ${ignoredFiles.join(', ')}`,
          newFiles && `Nobody has agreed to lose ${newFiles.join(', ')}`,
        ]
        return void kept.push({ ...named, stage, kept: reasons, ...notes, error: error.filter(Boolean).join(' ') })
      }
      const isResumed = target.removal !== undefined
      const { branch, headSha, mergedPullRequest } = guard
      const remotePlan = options.deleteRemoteBranches ? await planRemoteBranchDeletion(parts, target, guard) : undefined
      // In a large repository, that takes long enough for somebody to think better of it.
      if (isTakenBack()) return undefined
      if (headSha || !target.removal) target.removal = { branch, headSha, mergedPullRequest, remotePlan }
      noteProgress()
      await git.worktreeDelete(repoPath, repoId, path, {
        ...(losesSomething(agreed) && { force: true, agreed }),
        unlock: true,
        reclaim: true,
        inspectedAt,
      })
      const entry = { ...named, branchDeleted: false }
      deleted.push(entry)
      if (options.detachDeleted && options.ownerTaskId) detach(parts, options.ownerTaskId, worktreeId)
      stage = 'branch'
      entry.branchDeleted = await deleteBranch(parts, repoId, target.removal, options, isResumed, worktreeId)
      return target.removal.remotePlan
    })

    const report = remotePlan && (await reportRemoteBranchDeletion(branches, repoId, remotePlan))
    if (report) failures.push({ ...named, stage: 'remote-branch', remoteReason: report.reason, error: report.message })
  } catch (err) {
    logger.child(options.origin).warn('failed to clean up a worktree', { worktreeId, stage, err })
    failures.push({ ...named, stage, error: errorMessage(err) })
  }
}

function detach({ db, events, track }: CleanupParts, taskId: string, worktreeId: string): void {
  db.removeTaskWorktree(taskId, worktreeId)
  events.emit('task-resources-changed', { taskId })
  track?.('taskResourceRemoved', { taskId, kind: 'worktree' })
}

interface Inspected {
  guard: WorktreeDeletionGuard
  agreed: AgreedLoss
  reasons: KeptReason[]
  notes: Pick<CleanupFailure, 'keptCounts' | 'ignoredFiles' | 'newFiles'>
}

async function inspect(
  { agent, db, git, pullRequests, terminals }: CleanupParts,
  { repoPath, repoId, worktreeId }: CleanupTarget,
  path: string,
  options: CleanupOptions,
): Promise<Inspected> {
  const { deleteBranches, ownerTaskId, keepIfInUse = true } = options
  const read = await git.worktreeInspectDeletion(repoPath, repoId, path, ownerTaskId)
  const [guard = read] = await pullRequests.withBranchPullRequests([read])
  const agents = keepIfInUse ? (await agent.sessionsStillInWorktree(worktreeId, path)).length : 0
  const busy = await terminals.listBusy((terminal) => terminal.worktreeId === worktreeId)
  const programs = busy.filter(({ terminalId }) => !options.endedTerminalIds?.includes(terminalId)).length
  // After the last wait: the task may have been unarchived meanwhile, and counts like any other then.
  const others = db.getTasksForWorktree(worktreeId).filter(({ taskId }) => taskId !== ownerTaskId).length
  const isLocked = guard.lock?.kind === 'foreign' || (guard.lock?.kind === 'task' && others === 0)
  // Commits that exist only here count even when the branch is to stay, unless somebody has looked at them.
  const agreed = agreementOn(options, worktreeId, guard.headSha)
  const deleteBranch = !agreed || deleteBranches === true
  const losses = listLossesBeyond(guard, { deleteBranch }, agreed ?? nothingAgreed)
  const reasons = losses.map(({ kind }) => keptReasonOfLoss[kind])
  if (others > 0) reasons.push('shared')
  if (isLocked) reasons.push('locked')
  if (agents > 0) reasons.push('in-use')
  if (programs > 0) reasons.push('terminal')
  const keptCounts: Partial<Record<KeptReason, number>> = {
    ...(others > 0 && { shared: others }),
    ...(agents > 0 && { 'in-use': agents }),
  }
  for (const loss of losses)
    if ('count' in loss && loss.count !== null) keptCounts[keptReasonOfLoss[loss.kind]] = loss.count
  const ofFiles = losses.find((loss) => loss.kind === 'uncommitted')
  const notes = {
    keptCounts,
    ...(ofFiles?.ignored && { ignoredFiles: ofFiles.ignored }),
    ...(agreed && ofFiles?.files && { newFiles: ofFiles.files }),
  }
  return { guard, agreed: agreed ?? nothingAgreed, reasons, notes }
}

/** Deletes a worktree's branch, if it is still at the commit that was inspected. False when the branch must stay. */
async function deleteBranch(
  { branches }: CleanupParts,
  repoId: string,
  { branch, headSha, mergedPullRequest }: NonNullable<CleanupTarget['removal']>,
  options: CleanupOptions,
  isResumed: boolean,
  worktreeId: string,
): Promise<boolean> {
  const { deleteBranches, deleteMergedBranchesOnly } = options
  if (!branch || !headSha || !(deleteBranches || deleteMergedBranchesOnly)) return false
  const requireLanded = deleteMergedBranchesOnly && !mergedPullRequest
  const unlessLost = agreementOn(options, worktreeId, headSha)?.head !== headSha && !mergedPullRequest
  try {
    await branches.deleteLocalBranch(repoId, branch, { force: true, expected: headSha, requireLanded, unlessLost })
    return true
  } catch (err) {
    const code = recordOf(err)?.code
    if (code === 'not-landed' || code === 'base-branch' || (isResumed && code === 'moved')) return false
    throw err
  }
}
