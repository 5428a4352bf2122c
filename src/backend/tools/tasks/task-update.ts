/*
 * Changes a task at once if it belongs to the caller's family, and otherwise files an approval
 * request with the same change. Both ways end in apply: the handler calls it directly, the
 * executor calls it for a request that was filed. The change travels as one TaskUpdate, in which
 * the task id is raw, the group choice resolved and the wake condition parsed. checkHoldAndLater
 * and checkHoldWake run before filing and again in recheck, because the task may have changed in
 * the meantime.
 */
import { z } from 'zod'
import type { TaskUpdateFacts } from '#common/approvals/facts.ts'
import { withoutUndefined } from '#common/json/without-undefined.ts'
import { evidenceStages } from '#common/tasks/completion/effective-stage.ts'
import { wakeConditionSchema } from '#common/tasks/wake.ts'
import { requireTask } from '../content/content-ports.ts'
import { parseWakeCondition } from '../ports/holds/parse-wake-condition.ts'
import { describeWake } from '../ports/stages/task-stage-port.ts'
import { recordAnswer, recordText } from '../server/answers.ts'
import { approvalToolResult, defineExecutor } from '../server/gated.ts'
import { badArgument } from '../server/refusals.ts'
import { defineTool } from '../server/tool.ts'
import { typedId } from '../text/tool-ids.ts'
import { ToolError } from '../tool-error.ts'
import { applyGroupChoice, groupChoiceSchema, listActiveGroups, resolveGroupChoice } from './group-choice.ts'
import { checkTask, targetStatusSchema } from './task-check.ts'
import type { TaskToolPorts } from './task-ports.ts'
import { resolveTaskId, taskIdArgument } from './task-target.ts'

const stageSchema = z.enum([...evidenceStages, 'automatic'])

/**
 * The shape in which a change is stored with its approval request and read back by the executor.
 * It differs from the tool's input: taskId is required, and status:"active" has become unarchive.
 */
const updateArgs = z.object({
  taskId: z.string(),
  name: z.string().optional(),
  stage: stageSchema.optional(),
  hold: z.boolean().optional(),
  later: z.boolean().optional(),
  group: groupChoiceSchema.optional(),
  until: wakeConditionSchema.optional(),
  unarchive: z.boolean(),
})
type TaskUpdate = z.infer<typeof updateArgs>

export function createTaskUpdateTool({ db, approvals, creation, family, stages, taskGroups }: TaskToolPorts) {
  function checkHoldAndLater({ taskId, hold, later, stage, unarchive }: Omit<TaskUpdate, 'until'>): void {
    if (hold && later) throw badArgument('Pass hold or later as true, not both. Nothing was changed.')
    // Passing false for either, or leaving both out, sets nothing aside, so neither the archive
    // nor the stage matters.
    if (!hold && !later) return
    const id = typedId('task', taskId)
    const [what, argument] = hold ? ['put on hold', 'hold'] : ['set aside for later', 'later']
    if (requireTask(db, taskId).status === 'archived' && !unarchive) {
      throw new ToolError(`${id} is archived, so it can't be ${what}. Restore it with status:"active" first.`)
    }
    // A stage passed in the same call counts instead of the current one. A done task can thus be
    // put on hold together with stage 'development', while hold with stage 'done' is refused even
    // for a task still in progress.
    if ((stage ?? stages.readStage(taskId).stage) === 'done') {
      throw new ToolError(`${id} is done, so it can't be ${what}. Pass another stage with ${argument}:true.`)
    }
  }

  // The archive is left first, so the later steps work on a restored task. What remains in update
  // after the destructuring is stage, hold, later and until. The steps are separate calls, so if
  // one fails, those before it are not undone here.
  async function apply(sessionId: string, { taskId, name, group, unarchive, ...update }: TaskUpdate) {
    const before = requireTask(db, taskId)
    const isRestored = unarchive && before.status === 'archived'
    if (isRestored) await creation.taskUnarchive(sessionId, taskId)
    const changed = await stages.taskUpdate(sessionId, taskId, update)
    // The same name again is no change and causes no rename. The answer takes the name that
    // taskRename returns, not the one asked for.
    if (name !== undefined && name !== before.name) {
      changed.name = { from: before.name, to: (await stages.taskRename(sessionId, taskId, name)).name }
    }
    const joined = group && applyGroupChoice(taskGroups, taskId, group)
    // Read anew, since name and group may differ from before by now.
    const after = requireTask(db, taskId)
    const hasChanged = Object.keys(changed).length > 0
    // changed covers stage, hold and name but not the group or a restore, so unchanged tests those
    // two by themselves. Joining the group a task is already in therefore still counts as
    // unchanged.
    return {
      id: typedId('task', taskId),
      name: after.name,
      stage: stages.readStage(taskId).stage,
      changed: hasChanged ? changed : undefined,
      group: joined,
      ungrouped: group?.kind === 'leave' || undefined,
      status: isRestored ? 'active' : undefined,
      unchanged: (!hasChanged && !isRestored && after.groupId === before.groupId) || undefined,
      hint: update.until && 'The task comes back to the user then. This does not wake you.',
    }
  }

  // Gives the approval request names in place of ids: the task, the group, and the other task in a
  // 'task-done' condition. outsideFamily can be fixed at true because the handler gets here only
  // for tasks outside the caller's family.
  function factsOf({ taskId, until, group, unarchive, ...fields }: TaskUpdate): TaskUpdateFacts {
    return withoutUndefined({
      kind: 'task-update',
      taskName: requireTask(db, taskId).name,
      ...fields,
      until:
        until?.on === 'task-done'
          ? { on: until.on, task: requireTask(db, until.taskId).name }
          : until && describeWake(until),
      group: group && group.kind !== 'leave' ? { name: group.name, create: group.kind === 'create' } : undefined,
      ungroup: group?.kind === 'leave' || undefined,
      unarchive: unarchive || undefined,
      outsideFamily: true,
    } as const)
  }

  const tool = defineTool({
    name: 'task_update',
    description:
      "Changes a task's name, stage or group, sets it aside, or restores it from the archive. Outside your family it asks the user.",
    inputSchema: {
      taskId: taskIdArgument,
      name: z.string().optional().describe('Its new name.'),
      stage: stageSchema
        .optional()
        .describe('How far it is. automatic lets git and its pull requests decide again. Any stage ends a hold.'),
      hold: z.boolean().optional().describe('true: it waits for something. false: it goes on.'),
      until: z
        .strictObject({
          on: z.enum(['ci', 'review', 'pr-closed', 'task-done', 'time']),
          pr: z
            .string()
            .optional()
            .describe(
              'For ci, review and pr-closed: a linked pull request\'s URL or number, or "any". Default: its only open one.',
            ),
          task: z.string().optional().describe('For task-done: task:….'),
          at: z.string().optional().describe('For time: ISO 8601 with an offset.'),
        })
        .optional()
        .describe(
          'Puts it on hold until checks end, a review comes, a pull request closes, another task is done, or a time.',
        ),
      later: z.boolean().optional().describe('true: nobody means to come back to it soon. false: it goes on.'),
      group: z.string().optional().describe('group:… or a name; a new name makes the group, "" leaves it.'),
      status: z.enum(['active']).optional().describe('Restores an archived task. To archive one, use task_archive.'),
    },
    async handler({ taskId: argument, ...asked }, { callerSessionId }) {
      const taskId = resolveTaskId(db, callerSessionId, argument)
      // taskId is not among the values tested, so a call with nothing but a taskId is refused. An
      // explicit false, as in hold:false, counts as a change.
      if (Object.values(asked).every((value) => value === undefined)) {
        throw badArgument('Pass name, stage, hold, until, later, group or status. Nothing was changed.')
      }
      const name = asked.name?.trim()
      if (name === '') throw badArgument('name is blank. Pass the new name with text.')
      if (asked.until && (asked.hold === false || asked.later)) {
        throw badArgument('until goes only with hold:true. Nothing was changed.')
      }
      // until alone implies hold:true. Without until, a left-out hold stays undefined, which is
      // different from false, as false ends a hold.
      const { stage, later, hold = asked.until && true } = asked
      const group = asked.group === undefined ? undefined : resolveGroupChoice(taskGroups, asked.group)
      const update: TaskUpdate = { taskId, name, stage, hold, later, group, unarchive: asked.status === 'active' }
      checkHoldAndLater(update)
      if (asked.until) {
        // Parsed only after checkHoldAndLater has accepted the hold, and before the family test,
        // so a bad condition is refused without the user being asked.
        update.until = parseWakeCondition(db, taskId, asked.until)
        await stages.checkHoldWake(taskId, update.until)
      }
      // Outside the family nothing is changed yet. The task's present status goes along as a
      // precondition, which recheck hands to checkTask.
      if (family.resolve(callerSessionId).taskIds.has(taskId)) return recordAnswer(await apply(callerSessionId, update))
      return approvalToolResult(
        approvals.request({
          requesterSessionId: callerSessionId,
          kind: 'task-update',
          args: update,
          preconditions: { targetStatus: { id: taskId, status: requireTask(db, taskId).status } },
          facts: factsOf(update),
        }),
      )
    },
  })

  const executor = defineExecutor({
    kind: 'task-update',
    args: updateArgs,
    preconditions: z.object({ targetStatus: targetStatusSchema }),
    // A refusal that is raised here becomes the reason.
    async recheck(update, { targetStatus }) {
      const moved = checkTask(db, targetStatus)
      if (moved) return moved
      const { taskId, until, group } = update
      checkHoldAndLater(update)
      if (until) await stages.checkHoldWake(taskId, until)
      // Only joining needs a group that still exists; creating one, leaving one or making no
      // choice passes.
      if (group?.kind !== 'join' || listActiveGroups(taskGroups).some(({ id }) => id === group.groupId)) return null
      return `The task group ${JSON.stringify(group.name)} was deleted or archived since you asked.`
    },
    // The requester takes the place of the calling session, so apply acts for the same session as
    // on the direct path.
    execute: async (update, requester) => recordText(await apply(requester, update)),
  })

  return { tool, executor }
}
