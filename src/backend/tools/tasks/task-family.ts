/*
 * Lets a task or a session adopt another task into its family, or drop such an adoption, once the
 * user has agreed. The tool finds out who the adopter is, answers at once when nothing would
 * change, and otherwise files a request that shows what each side gains or loses. The fingerprint
 * of that preview is filed too, and the executor compares it with a fresh one, so the approval
 * holds only for the reach it was asked for. findUnchanged serves both steps, as the family may
 * have changed in between.
 */
import { z } from 'zod'
import type { NameList } from '#common/approvals/facts.ts'
import { familyKey, type FamilyVia } from '../family/family-graph.ts'
import { recordAnswer, recordText } from '../server/answers.ts'
import { approvalToolResult, defineExecutor } from '../server/gated.ts'
import { badArgument, unknownTask } from '../server/refusals.ts'
import { defineTool } from '../server/tool.ts'
import { typedId } from '../text/tool-ids.ts'
import { checkTask, targetStatusSchema } from './task-check.ts'
import type { TaskToolPorts } from './task-ports.ts'
import { resolveTaskId } from './task-target.ts'

const familyArgs = z.object({
  adopter: z.object({ kind: z.enum(['task', 'session']), id: z.string() }),
  taskId: z.string(),
  family: z.boolean(),
})
type FamilyUpdate = z.infer<typeof familyArgs>

const maxNamesShown = 5

/**
 * The tool by which a task adopts another one, or releases it. An adoption widens what both sides may do without
 * asking, so the person decides on it, and on its end.
 */
export function createTaskFamilyTool({ db, approvals, creation, family }: TaskToolPorts) {
  // A missing name gives a general word. For a session an empty name does so too, because of the
  // ||, while an empty task name is kept.
  const nameOf = ({ kind, id }: { kind: string; id: string }) =>
    kind === 'task' ? (db.getTaskName(id) ?? 'a task') : creation.sessionTarget(id)?.name || 'a session'

  function explain({ fromKey, edge }: FamilyVia): string {
    // Splits a key such as task:abc into the kind task and the id abc. A key of another shape
    // leaves both empty.
    const [, kind = '', id = ''] = /^(\w+):(.*)/.exec(fromKey) ?? []
    const from = `${fromKey} (${nameOf({ kind, id })})`
    // Each sentence has to read on after a colon, since both hints place it there and add the full
    // stop.
    return {
      'created-from': `it is linked by creation to ${from}`,
      adopted: kind === 'task' ? `an adoption joins it to ${from}` : `${from} adopted it`,
      'chat-created': `${from} created it`,
      member: `${from}, a session in your family, belongs to it`,
      started: `${from} started a session there`,
    }[edge]
  }

  const headOf = (taskId: string) => ({ id: typedId('task', taskId), name: db.getTaskName(taskId) })

  /** The answer when there is nothing to change. */
  function findUnchanged({ adopter, taskId, family: adopts }: FamilyUpdate) {
    const isAdopted = family.adoptionBetween(adopter, taskId) !== undefined
    // With an adoption in place, adopting again changes nothing, but dropping it does. Undefined
    // stands for a change that is still to be made.
    if (isAdopted) return adopts ? { ...headOf(taskId), family: true, unchanged: true } : undefined
    // Without an adoption, this preview tells whether another link holds the task in the family.
    // If one does, adopting is needless; if none does, there is nothing to drop.
    const via = family.preview(adopter, taskId, false).staysVia
    if (adopts && !via) return undefined
    const hint = via && !adopts ? `It was not adopted, and stays in your family: ${explain(via)}.` : undefined
    return { ...headOf(taskId), family: via !== null, unchanged: true, hint }
  }

  // Keeps the request short: 7 ids give five names and more 2, while 3 ids give three names and
  // more 0.
  const nameList = (taskIds: string[]): NameList => ({
    names: taskIds.slice(0, maxNamesShown).map((id) => nameOf({ kind: 'task', id })),
    more: Math.max(0, taskIds.length - maxNamesShown),
  })

  const tool = defineTool({
    name: 'task_family_update',
    description:
      'Asks the user to adopt another task into your family, so that you may act on it and its sessions without asking each time, or to drop such an adoption.',
    inputSchema: {
      taskId: z.string().describe('The other task (task:…).'),
      family: z.boolean().describe('true adopts it, false drops the adoption.'),
    },
    handler(args, { callerSessionId }) {
      const taskId = resolveTaskId(db, callerSessionId, args.taskId)
      const ownTaskId = db.getSessionMetadata(callerSessionId)?.taskId
      // The task adopts on behalf of its sessions. A session without a task adopts in its own
      // name.
      const adopter = ownTaskId
        ? ({ kind: 'task', id: ownTaskId } as const)
        : ({ kind: 'session', id: callerSessionId } as const)
      // Keeps a task from adopting itself. Both sides are compared in the typed form, such as
      // task:abc.
      if (familyKey(adopter) === typedId('task', taskId))
        throw badArgument('That is your own task. Pass another one in taskId.')
      const task = db.getTaskSummary(taskId)
      if (!task) throw unknownTask(taskId)
      const update = { adopter, taskId, family: args.family }
      const unchanged = findUnchanged(update)
      if (unchanged) return recordAnswer(unchanged)

      const { adopterGains, adopterLoses, targetGains, targetLoses, staysVia, fingerprint } = family.preview(
        adopter,
        taskId,
        args.family,
      )
      // Gains and losses of a side share one list, and family tells which of them it is about. The
      // fingerprint is no part of the facts, only of the preconditions.
      return approvalToolResult(
        approvals.request({
          requesterSessionId: callerSessionId,
          kind: 'task-family',
          args: update,
          preconditions: { targetStatus: { id: taskId, status: task.status }, familyReach: { fingerprint } },
          facts: {
            kind: 'task-family',
            taskName: task.name,
            adopterName: nameOf(adopter),
            adopterKind: adopter.kind,
            family: args.family,
            adopterSide: nameList([...adopterGains, ...adopterLoses]),
            targetSide: nameList([...targetGains, ...targetLoses]),
            staysInFamily: staysVia !== null,
          },
        }),
      )
    },
  })

  const executor = defineExecutor({
    kind: 'task-family',
    args: familyArgs,
    preconditions: z.object({ targetStatus: targetStatusSchema, familyReach: z.object({ fingerprint: z.string() }) }),
    recheck({ adopter, taskId, family: adopts }, { targetStatus, familyReach }) {
      const moved = checkTask(db, targetStatus)
      if (moved) return moved
      // checkTask looks at the target alone, so the adopter is checked here according to its kind.
      // An archived adopter stops an adoption but not a drop, so an old adoption can still be
      // ended.
      if (adopter.kind === 'task') {
        const status = db.getTaskSummary(adopter.id)?.status
        if (!status) return 'The adopting task no longer exists.'
        if (adopts && status === 'archived') return 'The adopting task was archived since you asked.'
      } else if (!creation.sessionTarget(adopter.id)) return 'The adopting chat no longer exists.'
      // The preview takes the same arguments as when the request was filed, so another fingerprint
      // means that the families around the two have changed.
      if (family.preview(adopter, taskId, adopts).fingerprint === familyReach.fingerprint) return null
      return 'The tasks that this would bring into the family, or take out of it, changed since you asked.'
    },
    execute(update, requester) {
      const { adopter, taskId, family: adopts } = update
      // Also protects the drop below: when an adoption is to be dropped, undefined comes back only
      // if there is one, so its id can be read without a test.
      const unchanged = findUnchanged(update)
      if (unchanged) return recordText(unchanged)
      // Previewed before the write, while the adoption to be dropped is still there.
      const { staysVia } = family.preview(adopter, taskId, adopts)
      if (adopts) family.adopt(adopter, taskId, requester)
      else family.drop(family.adoptionBetween(adopter, taskId)!.id)
      // When another link still holds the task after the drop, the answer says family true and
      // explains that link, so the agent doesn't take the task for released.
      if (!staysVia) return recordText({ ...headOf(taskId), changed: { family: { from: !adopts, to: adopts } } })
      const hint = `The adoption is dropped, but the task stays in your family: ${explain(staysVia)}.`
      return recordText({ ...headOf(taskId), family: true, hint })
    },
  })

  return { tool, executor }
}
