/*
 * Finds tasks by filter and text and answers with one page of rows; a second, smaller tool lists
 * the task groups with their open tasks counted. The list handler first gathers stages, sessions
 * and terminals for all candidates, then lets isWanted decide on each task, sorts, cuts the page,
 * and only then builds rows with toRow. Words in the query go through findText, whose map of task
 * ids serves both as a filter and as the source of matchedIn. Stages and sessions are looked up in
 * maps made once per call, so isWanted and toRow share them.
 */
import { z } from 'zod'
import { attentionKindOf } from '#common/attention/session-buckets.ts'
import { agentStateWord } from '#common/session/activity.ts'
import { buildTaskQueryContext } from '#common/task-query/context.ts'
import { compileFilter, taskFacets } from '#common/task-query/match.ts'
import type { SearchSource } from '#common/task-query/tokens.ts'
import { effectiveStage } from '#common/tasks/completion/effective-stage.ts'
import { clipText } from '#common/text/clip-text.ts'
import type { TaskRecord } from '#backend/storage/tables/task-records.ts'
import { listTaskPlaces } from '#backend/tasks/places/task-places.ts'
import { placesOfTask, readQueryNames } from '#backend/tasks/search/facet-matcher.ts'
import { matchTaskText } from '#backend/tasks/search/text-match.ts'
import { placeName } from '../ports/creation/place-names.ts'
import { listAnswer } from '../server/answers.ts'
import { cutPage, detailArgument, pagingArguments } from '../server/paging.ts'
import { parseQueryArgument } from '../server/query-argument.ts'
import { defineTool } from '../server/tool.ts'
import { typedId } from '../text/tool-ids.ts'
import { listActiveGroups, toGroupRecord } from './group-choice.ts'
import { indexingHint } from '../text/indexing-hint.ts'
import { taskHead, unlessEmpty } from './task-get.ts'
import { ToolError } from '../tool-error.ts'
import type { TaskToolPorts } from './task-ports.ts'

const rowPromptChars = 300

const liveLinksOf = ({ links }: TaskRecord) =>
  links.filter(({ bindingState }) => bindingState === 'live').map(({ link }) => link)

export function createTaskListTool({ db, agent, family, listAgentIds, search, terminal }: TaskToolPorts) {
  /** The tasks in whose texts or conversations the words occur, with the places where they do. */
  async function findText(text: string, asked: readonly SearchSource[]) {
    // One query goes in, so answers[0] is its result, here and in the conversation search below.
    const queries = [{ query: text, sources: [...asked] }]
    const { answers: inTexts } = await matchTaskText({ queries }, db)
    const found = new Map(inTexts[0]!.map(({ taskId, sources }) => [taskId, sources]))
    // Unless chats were asked for, the transcript search is neither awaited nor called, and there
    // is no hint.
    if (!asked.includes('chats')) return { found }
    await search.opened()
    const { answers, progress } = await search.matchSessions({ queries: [text] })
    const { status, sessions, ignored } = answers[0]!
    if (status === 'unavailable' || status === 'inactive') {
      throw new ToolError('Conversations cannot be searched now. Leave chats out of in:.')
    }
    // The Set adds 'chats' once per task even if several of its sessions match, and sessions
    // without a task drop out through the empty array. A task already found in its texts keeps
    // those sources and gains 'chats'.
    for (const taskId of new Set(sessions.flatMap((session) => session.taskId ?? []))) {
      found.set(taskId, [...(found.get(taskId) ?? []), 'chats'])
    }
    // The note on words that were ignored takes precedence over the indexing hint, as the answer
    // has room for one hint.
    const isPartial = `Conversations were not searched for ${ignored.join(', ')}: words need at least three characters there.`
    return { found, hint: ignored.length > 0 ? isPartial : indexingHint(progress) }
  }
  return defineTool({
    name: 'task_list',
    description: 'Finds tasks, the most recently changed first.',
    readOnly: true,
    inputSchema: {
      query: z
        .string()
        .optional()
        .describe(
          'Words of the name (add in:notes,files,links,chats to look there), and filters: repo:NAME branch:NAME group:NAME agent:ID progress:exploration|development|review|done|on-hold|later activity:waiting|errored|running|unread|idle|stopped is:starred is:linked no:session no:group. A minus negates; OR and parentheses work.',
        ),
      status: z.enum(['active', 'archived', 'all']).default('active').describe('Default: active, with those on hold.'),
      family: z.boolean().optional().describe('true: only tasks of your family. false: only others.'),
      detail: detailArgument,
      ...pagingArguments(),
    },
    async handler({ query = '', status, detail, ...args }, { callerSessionId }) {
      const names = readQueryNames(db)
      const filter = parseQueryArgument(
        'task_list',
        query,
        buildTaskQueryContext('tasks', { adapterIds: listAgentIds(), ...names }),
      )
      const { taskIds: ofFamily, callerTaskId } = family.resolve(callerSessionId)
      // The archive has thousands.
      const tasks = status === 'active' ? db.listOpenTaskSummaries() : db.listTaskSummaries()
      const stages = new Map(
        db.getTaskStages(tasks.map(({ id }) => id)).map((record) => [record.taskId, effectiveStage(record)]),
      )
      // Tasks without an effective stage count as 'exploration', as they do in task_get.
      const stageOf = (id: string) => stages.get(id) ?? 'exploration'
      // Sessions that have no task land under the key undefined, which no lookup by task id
      // reaches.
      const sessions = Map.groupBy(agent.listSessions(), ({ taskId }) => taskId)
      // Terminals that have exited or belong to an agent session don't count here; the latter are
      // represented by their sessions.
      const terminals = terminal.listTerminals().filter(({ exited, agentSessionId }) => !exited && !agentSessionId)
      const blocked = terminals.filter(({ programStatus }) => programStatus.headline?.state === 'blocked')
      const context = {
        ...names,
        liveTerminalTaskIds: new Set(terminals.flatMap(({ taskId }) => taskId ?? [])),
        blockedTerminalTaskIds: new Set(blocked.flatMap(({ taskId }) => taskId ?? [])),
      }
      // Without words, found stays undefined and the text excludes no task. With words, an empty
      // map excludes every task. Only names are searched unless the query says where to look.
      const { found, hint } = filter.q.trim() ? await findText(filter.q, filter.searchIn ?? ['name']) : {}

      const passes = compileFilter(filter)
      // The cheap tests on status, family and text come first, before the facets are built. The
      // status test matters for 'archived', since the list loaded then holds open tasks too. `===
      // false` keeps a missing found map apart from a task that didn't match.
      function isWanted(task: TaskRecord): boolean {
        const { id, groupId, starred, hold } = task
        if (status === 'archived' && task.status !== 'archived') return false
        if ((args.family !== undefined && ofFamily.has(id) !== args.family) || found?.has(id) === false) return false
        const linked = liveLinksOf(task).some(({ kind }) => kind === 'pr' || kind === 'issue')
        // For the filter a hold replaces the stage: a task in development that is set aside has
        // stage 'later' here, while its row still shows 'development'.
        const row = { id, groupId, starred, linked, stage: hold?.kind ?? stageOf(id), sessions: sessions.get(id) ?? [] }
        return passes(taskFacets({ ...row, ...placesOfTask(task) }, context))
      }

      function toRow(task: TaskRecord) {
        // Counts the task's sessions by state word: two running and one idle give { running: 2,
        // idle: 1 }.
        const own = sessions.get(task.id) ?? []
        const byState = Object.entries(Object.groupBy(own, agentStateWord)).map(
          ([state, some]) => [state, some.length] as const,
        )
        // matchedIn is given only when the query itself named places to search. With the default
        // search in names it would say nothing new.
        return {
          ...taskHead(task, stageOf(task.id)),
          relation: task.id === callerTaskId ? 'your-task' : undefined,
          family: ofFamily.has(task.id) || undefined,
          group: names.groupNames.get(task.groupId ?? ''),
          places: unlessEmpty(listTaskPlaces(db, task.id).map((place) => placeName(place, names.repoNames))),
          sessions: own.length > 0 ? Object.fromEntries(byState) : undefined,
          needsUser: own.some(attentionKindOf) || undefined,
          matchedIn: filter.searchIn && found?.get(task.id),
          updatedAt: task.updatedAt,
          ...(detail === 'full' && {
            prompt: clipText(task.prompt, rowPromptChars) || undefined,
            links: unlessEmpty(liveLinksOf(task).map(({ url }) => url)),
            relations: task.relations?.map(({ relation, taskId }) => `${relation} ${typedId('task', taskId)}`),
          }),
        }
      }

      const wanted = tasks.filter(isWanted)
      // Equal times are ordered by id, so tasks don't swap places between two pages of the same
      // list.
      wanted.sort((a, b) => b.updatedAt.localeCompare(a.updatedAt) || a.id.localeCompare(b.id))
      // The cut comes before toRow, so places are read from the database only for tasks on this
      // page.
      const { header, rows } = cutPage('task_list', wanted, args)
      return listAnswer({ ...header, hint }, rows.map(toRow))
    },
  })
}

export const createGroupListTool = ({ db, taskGroups }: TaskToolPorts) =>
  defineTool({
    name: 'task_group_list',
    description: 'Lists the groups in which the user keeps tasks. task_create and task_update put a task into one.',
    readOnly: true,
    inputSchema: {},
    handler() {
      const open = db.listOpenTaskSummaries()
      // Only open tasks are counted, so a group whose tasks are all archived shows 0. Tasks
      // outside any group fall under a key that no group's id matches.
      const members = Map.groupBy(open, ({ groupId }) => groupId)
      const rows = listActiveGroups(taskGroups).map((group) => ({
        ...toGroupRecord(group),
        color: group.color,
        tasks: members.get(group.id)?.length ?? 0,
      }))
      return listAnswer({ total: rows.length }, rows)
    },
  })
