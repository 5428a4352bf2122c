/*
 * Finds the task that an earlier run of the same automation left for an item, and makes it fit for
 * another prompt. `findFollowUpTarget` only reads: it answers the task and session, with a list of
 * worktrees to restore if all of them are gone. The launcher then calls `restoreFollowUpWorktrees`
 * with that target before it refreshes anything, since the refreshing methods need worktrees or
 * repositories to work on. The latest recorded launch is the starting point for both the search
 * and the question whether the earlier run is still at work.
 */
import type { SessionRecord } from '#common/session/record.ts'
import { wasDeleted } from '#backend/foundation/files/is-gone.ts'
import type { Worktree } from '#backend/storage/tables/worktrees.ts'
import { findRepo } from '#backend/tasks/service/task-parts.ts'
import type { AutomationParts } from '../automation-parts.ts'
import type { ActionableEvent } from '../records.ts'
import { isWorking } from '../reports/verdicts.ts'
import { pullRequestNumberOf } from './event-item.ts'
import type { FastForwardOperations } from './fast-forward.ts'
import type { FollowUpTarget } from './process-events.ts'
import { refreshPullRef, refreshScheduleWorktreeBase, type RepoOperations } from './repo-preparation.ts'

/** After this many runs a schedule gets a new task, so that its agent begins with a fresh conversation. */
const maxScheduleRunsPerTask = 10

/**
 * An errored session counts only when its worktree is or will be back and the session says that
 * this is enough to resume it.
 */
const isResumable = (session: SessionRecord | undefined, onceWorktreeBack = false) =>
  session !== undefined &&
  !session.archived &&
  session.strategy === 'acp' &&
  (session.state !== 'errored' || (onceWorktreeBack && session.resumableOnceWorktreeBack === true))

/**
 * Whether a worktree was deleted, and isn't only on a drive that is away. If such a one were created again, git would
 * lose what lies on the drive.
 */
const isDeleted = ({ path, reclaimedAt }: Worktree) => reclaimedAt !== null || (path !== null && wasDeleted(path))

/** Decides what a run does with the task of an earlier run for the same item. */
export function createFollowUps(parts: AutomationParts, ops: RepoOperations) {
  const { db, events, git, agent, tasks, logger } = parts

  const findLatest = ({ provider, sourceRef, aiTriggerId }: ActionableEvent) =>
    db.findLatestAutomationRunLaunch(provider, sourceRef, aiTriggerId ?? null)

  const worktreesOf = (taskId: string) =>
    db.getTaskWorktreeEntries(taskId).map(({ repoId, worktreeId }) => {
      const worktree = db.getWorktree(worktreeId)
      // A worktree without a record counts as gone too, just like one that is marked so.
      return { repoId, worktreeId, worktree, repo: findRepo(db, repoId), isGone: !worktree || worktree.goneAt !== null }
    })

  return {
    isPriorStillRunning(this: void, event: ActionableEvent): boolean {
      const latest = findLatest(event)
      if (!latest) return false
      const report = db.getAutomationRunReport(latest.runId)
      // An open report without a pending verdict means that the run isn't over, even if no session
      // works right now. Otherwise a single working session of the task is enough.
      return (
        (report?.state === 'open' && !report.pendingVerdict) || agent.listTaskSessions(latest.taskId).some(isWorking)
      )
    },

    findFollowUpTarget(this: void, event: ActionableEvent, launchKey: string): FollowUpTarget | undefined {
      const latest = findLatest(event)
      if (!latest) return undefined
      const { taskId, taskRuns } = latest
      // A task with 9 runs gets a tenth, and one with 10 is spent. A changed launch key spends it
      // at once. This ends the search only for events of the provider `schedule`.
      const isSpent = latest.launchKey !== launchKey || taskRuns >= maxScheduleRunsPerTask
      if (event.provider === 'schedule' && isSpent) return undefined
      // Without a report all three are undefined, and the missing session id then rules the task
      // out.
      const { state, pendingVerdict, sessionId } = db.getAutomationRunReport(latest.runId) ?? {}
      if (!sessionId || (state !== 'done' && pendingVerdict !== 'complete')) return undefined

      const worktrees = worktreesOf(taskId)
      // The length is asked because `every` is true for an empty list: a task without worktrees
      // has lost nothing. If even one worktree is left, the task continues without restoring the
      // others.
      const areGone = worktrees.length > 0 && worktrees.every(({ isGone }) => isGone)
      if (!isResumable(agent.findSessionRecord(sessionId), areGone)) return undefined
      if (!areGone) return { taskId, sessionId }
      // Restoring needs a known repo and a branch, and leaves main worktrees alone. If nothing
      // passes, there is no target and the run gets a new task.
      const restore = worktrees
        .filter(({ repo, worktree }) => repo && worktree?.branch && !worktree.isMain && isDeleted(worktree))
        .map(({ repoId, worktreeId }) => ({ repoId, worktreeId }))
      return restore.length > 0 ? { taskId, sessionId, restore } : undefined
    },

    /** Restores deleted worktrees of the task. Answers whether its session can continue. */
    async restoreFollowUpWorktrees({ taskId, sessionId, restore = [] }: FollowUpTarget): Promise<boolean> {
      for (const { repoId, worktreeId } of restore) {
        try {
          // The repo was found when the target was made, as entries without one are filtered out
          // there.
          const repo = findRepo(db, repoId)!
          const { adopted, worktrees } = await tasks.withRepoWorktreeLock(repo.path, () =>
            git.worktreeRecreate(repo.path, repoId, worktreeId, { restore: true }),
          )
          const path = worktrees.find(({ id }) => id === worktreeId)?.path
          // The commands are for a newly created worktree, so an adopted one goes without them.
          // They aren't awaited, and the follow-up doesn't wait for their end.
          if (path && !adopted) void parts.runCreatedWorktreeCommands(repo, repo.path, path)
        } catch (err) {
          logger.warn("could not restore an earlier automation task's worktree", { taskId, worktreeId, err })
          throw err
        }
      }
      // Asked again after the restore, because the session may have changed since the target was
      // found.
      if (isResumable(agent.findSessionRecord(sessionId), true)) return true
      logger.warn('an automation session is not resumable after its worktree was restored', { taskId, sessionId })
      return false
    },

    /** Fetches the head of a pull request, and answers the local ref that holds it. */
    async refreshPullRef(event: ActionableEvent, taskId: string): Promise<string | undefined> {
      const number = pullRequestNumberOf(event)
      if (number === undefined) return undefined
      // The first repo with a fitting remote decides, and the others are not fetched. Events that
      // aren't pull requests have no number and never come this far.
      for (const { repo } of worktreesOf(taskId)) {
        const remote = repo && (await ops.remoteFor(repo.path, event))
        if (repo && remote) return refreshPullRef(ops, repo.path, remote, number)
      }
      return undefined
    },

    async refreshScheduleWorktree(event: ActionableEvent, taskId: string): Promise<boolean> {
      const [only, other] = worktreesOf(taskId).filter(({ isGone }) => !isGone)
      const { repo, worktree } = only ?? {}
      // Exactly one worktree must be left: with two, `other` is set, and it would be unclear which
      // to move. The main worktree is never moved. False makes the launcher begin a new task.
      if (other || !repo || !worktree?.path || worktree.isMain) return false
      const repoPath = repo.path
      const forward: FastForwardOperations = {
        withLock: (path, work) => tasks.withRepoWorktreeLock(path, work),
        // Untracked files are ignored so that what an agent left lying there doesn't count as a
        // change and block the move.
        snapshot: (path) => git.getWorktreeSnapshot(path, { ignoreUntracked: true }),
        isAncestor: git.isAncestor,
        reset: (path, sha) => git.resetWorktreeKeepingLocalChanges(repoPath, repo.id, path, sha),
        onMoved: () => void events.emit('git-changed', { repoPath, scopes: ['all'] }),
      }
      const { path, branch } = worktree
      return refreshScheduleWorktreeBase({ ...ops, ...forward }, event, { repoPath, path, branch })
    },
  }
}
