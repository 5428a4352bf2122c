/*
 * Builds one record about a single task out of the database, its resources, sessions, related
 * tasks and review comments. The handler runs describeTask inside one database transaction; that
 * settles which task is meant, refuses when there is none, and spreads the results of taskHead and
 * describeContent into the answer. Many fields turn an empty, false or zero value into undefined
 * instead of stating it. taskHead and unlessEmpty are exported because the rows of task-list.ts
 * are built with them too.
 */
import { z } from 'zod'
import { entityLink } from '#common/links/entity-link.ts'
import { agentStateWord } from '#common/session/activity.ts'
import { effectiveStage } from '#common/tasks/completion/effective-stage.ts'
import type { TaskResourceRecord } from '#common/tasks/task-resources.ts'
import { clipText } from '#common/text/clip-text.ts'
import { relatedTasksOf } from '#backend/agents/sessions/context/task-relations.ts'
import type { TaskRecord } from '#backend/storage/tables/task-records.ts'
import { toLinkRow } from '../ports/content/link-row.ts'
import { readRepoNames } from '../ports/creation/place-names.ts'
import { toPlaceRows } from '../ports/places/place-rows.ts'
import { readLimitHolds } from '../ports/sessions/session-rows.ts'
import { describeWake } from '../ports/stages/task-stage-port.ts'
import { recordAnswer } from '../server/answers.ts'
import { noTask, unknownTask } from '../server/refusals.ts'
import { defineTool } from '../server/tool.ts'
import { parseToolId, typedId } from '../text/tool-ids.ts'
import { toGroupRecord } from './group-choice.ts'
import type { TaskToolPorts } from './task-ports.ts'
import { taskIdArgument } from './task-target.ts'

const shortPromptChars = 2000

export const unlessEmpty = <Item>(items: Item[]) => (items.length > 0 ? items : undefined)

/** The fields with which every row of a task begins. */
export function taskHead(
  { id, name, status, hold, starred }: Pick<TaskRecord, 'id' | 'name' | 'status' | 'hold' | 'starred'>,
  stage: string,
) {
  // Flags are true or undefined, not false, because of `|| undefined`. The kind of the one hold
  // object decides between hold and later, so a row can't carry both. Any status other than
  // 'archived' reads as 'active'.
  return {
    id: typedId('task', id),
    url: entityLink('task', id),
    name,
    status: status === 'archived' ? status : 'active',
    stage,
    hold: hold?.kind === 'on-hold' || undefined,
    until: hold?.wake && describeWake(hold.wake),
    later: hold?.kind === 'later' || undefined,
    starred: starred || undefined,
  }
}

export function createTaskGetTool(ports: TaskToolPorts) {
  const { db, agent, family, listTaskResources, reviewItems, taskGroups } = ports

  function describeTask(args: { taskId?: string | undefined; detail: 'short' | 'full' }, callerSessionId: string) {
    const ownTaskId = db.getSessionMetadata(callerSessionId)?.taskId
    // Only a left-out taskId falls back to the caller's own task. An empty string is parsed like
    // any other argument.
    const taskId = args.taskId === undefined ? ownTaskId : parseToolId(args.taskId, 'task', 'taskId').raw
    if (!taskId) throw noTask()
    const task = db.getTaskRow(taskId)
    if (!task) throw unknownTask(taskId)
    const isFull = args.detail === 'full'
    // Live resources stay in both details, archived ones only in 'full', and a record in another
    // binding state is dropped. Places, notes, files and links are all built from this one list.
    const records = listTaskResources(taskId).filter(
      ({ bindingState }) => bindingState === 'live' || (isFull && bindingState === 'archived'),
    )
    // A groupId that the list of groups no longer holds gives undefined, so the answer then has no
    // group instead of failing.
    const group = task.groupId ? taskGroups.listTaskGroups().find(({ id }) => id === task.groupId) : undefined
    // promptCut below compares this text with the stored prompt, so it is set only when clipText
    // really changed something, and not for 'full'.
    const prompt = isFull ? task.prompt : clipText(task.prompt, shortPromptChars)
    const limitHolds = readLimitHolds(db)
    const sessions = agent.listTaskSessions(taskId).map((session) => ({
      id: typedId('session', session.id),
      name: session.label,
      agentId: session.adapterId,
      state: agentStateWord(session),
      heldForUsageLimit: limitHolds.get(session.id),
      ...(session.id === callerSessionId && { relation: 'self' }),
    }))
    // The phrase is read from the other task's side: 'blocks' would become 'blocks this task'.
    const related = relatedTasksOf(db, taskId).map(({ otherId, otherName: name, phrase }) => ({
      id: typedId('task', otherId),
      name,
      relation: `${phrase} this task`,
    }))
    const openComments = reviewItems.list(taskId).filter(({ kind, resolvedAt }) => kind === 'comment' && !resolvedAt)
    // Repository names are read for toPlaceRows only if there are planned places; otherwise it
    // gets an empty map.
    const planned = db.listTaskPlannedPlaces(taskId)

    // A task for which no effective stage is found counts as 'exploration'. For the caller's own
    // task `||` stops early, so family is true without a call to family.resolve.
    return recordAnswer({
      ...taskHead(task, effectiveStage(db.getTaskStage(taskId)) ?? 'exploration'),
      relation: taskId === ownTaskId ? 'your-task' : undefined,
      family: taskId === ownTaskId || family.resolve(callerSessionId).taskIds.has(taskId),
      group: group && toGroupRecord(group),
      prompt: prompt || undefined,
      promptCut: prompt !== task.prompt || undefined,
      places: toPlaceRows(records, planned, planned.length > 0 ? readRepoNames(db) : new Map()),
      folderPath: task.folderPath,
      sessions,
      ...describeContent(db, taskId, records),
      related: unlessEmpty(related),
      openComments: openComments.length || undefined,
      ...(isFull && { createdAt: task.createdAt, updatedAt: task.updatedAt, archivedAt: task.archivedAt }),
    })
  }

  return defineTool({
    name: 'task_get',
    description:
      'Tells all about one task: stage, prompt, places, sessions, notes, files, linked issues and pull requests, related tasks, and how many review comments are open. Read a note with task_note_read.',
    readOnly: true,
    inputSchema: {
      taskId: taskIdArgument,
      detail: z.enum(['short', 'full']).default('short').describe('full adds the whole prompt and archived resources.'),
    },
    // In one transaction, or each of its many statements takes and frees the lock for itself.
    handler: (args, { callerSessionId }) => db.transaction(() => describeTask(args, callerSessionId)),
  })
}

/**
 * Sorts the records into three lists in one pass and keeps their order. Notes with origin 'prompt'
 * and records of other kinds are left out.
 */
function describeContent(db: TaskToolPorts['db'], taskId: string, records: readonly TaskResourceRecord[]) {
  // Links are read from the database only if a pull request link has been synced. Otherwise
  // bindings stays empty and every link's checks are undefined.
  const hasChecks = records.some((record) => record.kind === 'link' && record.linkKind === 'pr' && record.syncedAt)
  const bindings = hasChecks ? db.listTaskLinks(taskId) : []
  const content: Record<'notes' | 'files' | 'links', object[]> = { notes: [], files: [], links: [] }
  for (const record of records) {
    const archived = record.bindingState === 'archived' || undefined
    if (record.kind === 'note' && record.origin !== 'prompt') {
      content.notes.push({ id: typedId('note', record.id), title: record.title, version: record.version, archived })
    } else if (record.kind === 'file') {
      // A file's id is made from resourceId, whereas a note's comes from record.id.
      const { resourceId, name, path, onDisk } = record
      content.files.push({ id: typedId('file', resourceId), name, path, missing: !onDisk || undefined, archived })
    } else if (record.kind === 'link') {
      const checks = bindings.find(({ id }) => id === record.id)?.link.checks ?? undefined
      content.links.push({ ...toLinkRow(record), checks, archived })
    }
  }
  return { notes: unlessEmpty(content.notes), files: unlessEmpty(content.files), links: unlessEmpty(content.links) }
}
