/*
 * Archives a task once the user has agreed, and on request cleans up its worktrees. The tool plans
 * what a cleanup would touch and files that plan with the task's status and its live sessions. The
 * executor makes a fresh plan and compares it with the filed one, so an approval does not cover
 * sessions or losses that came up later. The approved worktrees are then handed to taskArchive
 * along with the request.
 */
import { isDeepStrictEqual } from 'node:util'
import { z } from 'zod'
import { isWithin } from '#common/git/agreed-loss.ts'
import { describeLostWork } from '#backend/agents/sessions/approvals/approval-summary.ts'
import { storedAgreement } from '#backend/repos/worktrees/agreed-loss.ts'
import { recordAnswer, recordText } from '../server/answers.ts'
import { approvalToolResult, defineExecutor } from '../server/gated.ts'
import { unknownTask } from '../server/refusals.ts'
import { defineTool } from '../server/tool.ts'
import { typedId } from '../text/tool-ids.ts'
import { checkTask, targetStatusSchema } from './task-check.ts'
import type { TaskToolPorts } from './task-ports.ts'
import { resolveTaskId, taskIdArgument } from './task-target.ts'

/**
 * The loose objects keep keys that are not named here. The recheck compares whole worktree
 * entries, so dropping unknown keys could make an unchanged worktree look changed.
 */
const archiveArgs = z.object({
  taskId: z.string(),
  cleanup: z.boolean(),
  approvedWorktrees: z
    .array(z.looseObject({ worktreeId: z.string(), loss: z.looseObject({}), agreed: storedAgreement }))
    .default([]),
})

/**
 * The tool that archives a task. This ends agents and takes the task off the person's board, so the person always
 * decides.
 */
export function createTaskArchiveTool({ db, approvals, creation, family }: TaskToolPorts) {
  const tool = defineTool({
    name: 'task_archive',
    description: 'Asks the user to archive a finished or abandoned task, which stops its other agents.',
    inputSchema: {
      taskId: taskIdArgument,
      cleanup: z
        .boolean()
        .optional()
        .describe('Also delete its worktrees and their merged branches. On your own task this ends your session too.'),
    },
    async handler({ cleanup = false, ...args }, { callerSessionId }) {
      const taskId = resolveTaskId(db, callerSessionId, args.taskId)
      const { worktrees } = await creation.taskArchivePlan(taskId, cleanup)
      const task = creation.taskFacts(taskId)
      if (!task) throw unknownTask(taskId)
      const { name, status, liveSessions } = task
      // Nothing is left to decide for an archived task, so the user isn't asked.
      if (status === 'archived') return recordAnswer({ id: typedId('task', taskId), name, status, unchanged: true })
      const shown = worktrees.map(({ name, loss }) => ({ name, loss }))
      // The worktrees are stored only for a cleanup; without one archiveArgs fills in an empty
      // list. stopsSessions names the caller only for a cleanup, as its own session goes on
      // otherwise.
      const filed = approvals.request({
        requesterSessionId: callerSessionId,
        kind: 'task-archive',
        args: { taskId, cleanup, ...(cleanup && { approvedWorktrees: worktrees }) },
        preconditions: { targetStatus: { id: taskId, status }, liveSessionIds: liveSessions.map(({ id }) => id) },
        facts: {
          kind: 'task-archive',
          taskName: name,
          cleanup,
          worktrees: shown,
          stopsSessions: liveSessions.flatMap(({ id, name }) => (cleanup || id !== callerSessionId ? { name } : [])),
          outsideFamily: !family.resolve(callerSessionId).taskIds.has(taskId),
        },
      })
      // A worktree that would lose nothing stays in the list, with loses undefined in place of an
      // empty list.
      const losing = shown.map(({ name, loss }) => {
        const loses = describeLostWork(loss)
        return { name, loses: loses.length > 0 ? loses : undefined }
      })
      return approvalToolResult(filed, { worktrees: cleanup ? losing : undefined })
    },
  })

  const executor = defineExecutor({
    kind: 'task-archive',
    args: archiveArgs,
    preconditions: z.object({ targetStatus: targetStatusSchema, liveSessionIds: z.array(z.string()) }),
    async recheck({ taskId, cleanup, approvedWorktrees }, { targetStatus, liveSessionIds }, requester) {
      const moved = checkTask(db, targetStatus)
      if (moved) return moved
      // The requester counts as known even if it was not among the live sessions that were filed.
      // Only new ids matter, not those that ended: with a and b filed and b and c live now, the
      // count is 1.
      const known = new Set([requester, ...liveSessionIds])
      const { length: started } = creation.taskFacts(taskId)?.liveSessions.filter(({ id }) => !known.has(id)) ?? []
      if (started > 0) return `${started} more session(s) started on the task since you asked.`
      // Without a cleanup no worktree is at stake, so the plan need not be made again.
      if (!cleanup) return null
      const { worktrees } = await creation.taskArchivePlan(taskId, true)
      // Takes agreed out of each entry, because it is judged by another rule: the rest has to be
      // equal, while agreed has to lie within what was approved.
      const shownOf = (each: { agreed?: unknown }[]) => each.map(({ agreed: _marks, ...shown }) => shown)
      const isSame = isDeepStrictEqual(shownOf(worktrees), shownOf(approvedWorktrees))
      // Entries are paired by position, which holds because isSame already asks for the same
      // entries in the same order. An entry that was stored without agreed counts as not covered.
      const isCovered = worktrees.every(({ agreed: loss }, at) => {
        const agreed = approvedWorktrees[at]?.agreed
        return agreed !== undefined && isWithin(loss, agreed)
      })
      if (isSame && isCovered) return null
      return "The task's worktrees, or the work they would lose, changed since you asked."
    },
    async execute({ taskId, cleanup, approvedWorktrees }, requester) {
      const archived = await creation.taskArchive(requester, taskId, cleanup, approvedWorktrees)
      // The cleanup has a result of its own, awaited so that the answer can name what was deleted,
      // kept or failed. Without a result the three lists are undefined.
      const cleaned = await archived.cleanup
      return recordText({
        ...archived.row,
        deleted: cleaned?.deleted.map(
          ({ name, branchDeleted }) => `${name} (branch ${branchDeleted ? 'deleted' : 'kept'})`,
        ),
        kept: cleaned?.kept.map(({ name, reason }) => `${name} (${reason})`),
        failed: cleaned?.failures.map(({ worktreeName, error }) => `${worktreeName}: ${error}`),
      })
    },
  })

  return { tool, executor }
}
