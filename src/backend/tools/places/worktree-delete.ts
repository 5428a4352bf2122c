/*
 * Deletes a worktree in two stages, with the person's approval between them. The tool refuses
 * cases that must not be deleted, works out what would be lost, and files a request that holds
 * this state. Once approved, the executor reads the worktree again, compares it with the request,
 * and deletes only if the state still matches. The stored arguments are all that links the stages,
 * so a change to what the tool files must also be made in `deleteArgs`.
 */
import { isDeepStrictEqual } from 'node:util'
import { z } from 'zod'
import { agreementTo, isWithin } from '#common/git/agreed-loss.ts'
import { describeWorktreeRemovalLoss, summarizeWorktreeRemovalImpact } from '#common/tasks/removal-impact.ts'
import { readRepoNames, worktreePlaceName } from '../ports/creation/place-names.ts'
import { placeListing } from '../ports/places/place-rows.ts'
import { storedAgreement } from '#backend/repos/worktrees/agreed-loss.ts'
import { recordText } from '../server/answers.ts'
import { approvalToolResult, defineExecutor } from '../server/gated.ts'
import { unknownId } from '../server/refusals.ts'
import { defineTool } from '../server/tool.ts'
import { parseToolId, typedId } from '../text/tool-ids.ts'
import { ToolError } from '../tool-error.ts'
import { looksLikeNameOrPath, type PlaceToolPorts } from './place-ports.ts'

const deleteArgs = z.object({
  taskId: z.string(),
  worktreeId: z.string(),
  deleteBranch: z.boolean(),
  branch: z.string().nullable(),
  deleteBecauseMerged: z.boolean(),
  loss: z.record(z.string(), z.unknown()),
  agreed: storedAgreement,
})

/** The tool that deletes a worktree, which always needs the person's approval. */
export function createWorktreeDeleteTool({ db, agent, approvals, creation, places }: PlaceToolPorts) {
  // Names and paths are looked up only among the places of the caller's own task. A caller without
  // a task, or one that means another task's worktree, has to pass an id.
  function readWorktreeId(ownTaskId: string | null | undefined, text: string): string {
    if (!ownTaskId || !looksLikeNameOrPath(text)) return parseToolId(text, 'worktree', 'place').raw
    const { kind, worktreeId } = creation.resolvePlace(ownTaskId, text, 'place')
    if (kind !== 'folder') return worktreeId
    throw new ToolError(
      `"${text}" is a folder, which has no worktree to delete. Pass a worktree's id, place name or path from ${placeListing}.`,
    )
  }

  const tool = defineTool({
    name: 'worktree_delete',
    description:
      "Asks the user to delete a task's worktree from disk, with whatever is uncommitted in it. To keep it on disk, use worktree_detach.",
    inputSchema: {
      place: z.string().describe('The worktree: worktree:…, or its name or path when it belongs to your task.'),
      deleteBranch: z.boolean().optional().describe('Delete its local branch too. Default: only if it is merged.'),
    },
    async handler(args, { callerSessionId }) {
      const caller = db.getSessionMetadata(callerSessionId)
      const worktreeId = readWorktreeId(caller?.taskId, args.place.trim())
      const worktree = db.getWorktree(worktreeId)
      if (!worktree) throw unknownId('worktree', worktreeId, placeListing)
      const name = worktreePlaceName(readRepoNames(db).get(worktree.repoId) ?? worktree.repoId, worktree.branch)
      const refusal = (why: string) => new ToolError(`${typedId('worktree', worktreeId)} (${name}) ${why}`)

      // The checks below let through only a worktree held by exactly one task, and the executor
      // later confirms that this task still holds it.
      const [taskId, ...others] = creation.tasksHoldingWorktree(worktreeId)
      if (worktree.isMain) throw refusal("is the repository's own folder, which is never deleted. Use worktree_detach.")
      if (!taskId) throw refusal('belongs to no open task. Ask the user to delete it.')
      if (others.length > 0) throw refusal('is shared by several tasks. Take it off yours with worktree_detach.')
      // Deleting it would remove the directory from under the calling session.
      if (caller?.worktreeId === worktreeId) {
        throw refusal('is where you work. When the task is finished, call task_archive with cleanup:true.')
      }
      if (agent.getLiveSessionsForWorktree(worktreeId, worktree.path).length > 0) {
        throw refusal(
          'still has an agent at work. Find it with session_list, and archive it first with session_archive.',
        )
      }

      // An omitted `deleteBranch` may still end in deletion, so the read covers the branch unless
      // the caller ruled that out.
      const read = await places.worktreeDeletionRead(worktreeId, taskId, args.deleteBranch !== false)
      if (!read) throw refusal('is gone from disk. Remove it from the task with worktree_detach.')
      const { branch, headSha: sha, merged, guard } = read
      if (guard.lock?.kind === 'foreign') throw refusal('was locked by somebody else. Ask the user.')
      // Omitted, the choice follows `merged`: a merged branch goes and an unmerged one stays. An
      // explicit true deletes an unmerged branch too. With no branch checked out, there is none to
      // delete.
      const deleteBranch = branch !== null && (args.deleteBranch ?? merged)
      // The summary, the agreement and the wording all come from the same `guard` and the same
      // `deleteBranch`. If they differed, the person would approve another loss than the one that
      // is checked later.
      const loss = summarizeWorktreeRemovalImpact(guard, { deleteBranch })
      const agreed = agreementTo(guard, { deleteBranch })
      const loses = describeWorktreeRemovalLoss(guard, { deleteBranch })
      const text = [
        branch && `The branch ${branch} ${deleteBranch ? 'is deleted too' : 'is kept'}.`,
        loses.length > 0 && `This loses ${loses.join(', ')}.`,
      ]
      // Marks a branch that goes only because it was merged. After an explicit true, the recheck
      // does not ask for that, since the caller wanted the branch gone either way.
      const deleteBecauseMerged = deleteBranch && args.deleteBranch === undefined
      const filed = approvals.request({
        requesterSessionId: callerSessionId,
        kind: 'worktree-delete',
        args: { taskId, worktreeId, deleteBranch, branch, deleteBecauseMerged, loss, agreed },
        preconditions: { branchHead: { sha } },
        facts: { kind: 'worktree-delete', name, text: text.filter(Boolean).join(' ') },
      })
      return approvalToolResult(filed, { deleteBranch, loses: loses.length > 0 ? loses : undefined })
    },
  })

  const executor = defineExecutor({
    kind: 'worktree-delete',
    args: deleteArgs,
    preconditions: z.object({ branchHead: z.object({ sha: z.string().nullable() }) }),
    // Returns null when the deletion may go ahead, or else the sentence that says why not. Time
    // passes between request and approval, so each fact the person relied on is compared anew.
    async recheck({ taskId, worktreeId, deleteBranch, branch, deleteBecauseMerged, loss, agreed }, { branchHead }) {
      if (!creation.tasksHoldingWorktree(worktreeId).includes(taskId)) return 'The task no longer holds the worktree.'
      // `deleteBranch` is the settled choice by now, and no longer the optional argument of the
      // tool.
      const read = await places.worktreeDeletionRead(worktreeId, taskId, deleteBranch)
      if (!read) return 'The worktree is gone.'
      if (read.headSha !== branchHead.sha) return 'The worktree is at another commit than when you asked.'
      if (read.branch !== branch) return 'The worktree is on another branch than when you asked.'
      if (deleteBecauseMerged && !read.merged) return 'The branch is no longer merged.'
      // Both tests must hold. What would be lost now has to lie within the agreement, and the
      // summary has to equal the stored one, so even a smaller loss stops the deletion if it
      // alters the summary.
      const isCovered = isWithin(agreementTo(read.guard, { deleteBranch }), agreed)
      if (isCovered && isDeepStrictEqual(read.loss, loss)) return null
      return 'What the deletion would lose changed since you asked.'
    },
    // The agreement goes along under the worktree's id, so that the deletion itself is also told
    // what was agreed to.
    async execute({ taskId, worktreeId, deleteBranch, agreed }) {
      const outcome = await places.worktreeDelete(
        { worktreeId, deleteBranch, confirmed: { [worktreeId]: agreed } },
        { taskIds: new Set([taskId]) },
      )
      // Any other outcome becomes an error with its reason, so a failed deletion is not reported
      // as done.
      if (outcome.kind === 'deleted') return recordText(outcome.row)
      throw new Error(`The worktree still could not be deleted. ${outcome.reason}`)
    },
  })

  return { tool, executor }
}
