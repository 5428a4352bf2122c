/*
 * Compiles filter tokens into a yes-or-no test and lets tasks and sessions answer it through one
 * interface. `compileFilter` reads the tokens once, and the resulting test asks a `FacetReader`
 * for the values and names a row has for a facet. `taskFacets` and `sessionFacets` build that
 * reader from a row and a context, which supplies the groups, repositories and terminals that the
 * row knows only by id. Nothing is cached here, so a reader looks at its row and context anew for
 * each token tested.
 */
import type { TaskStage } from '#common/records/task-stage.ts'
import type { SessionRecord } from '#common/session/record.ts'
import type { TaskSummary } from '#common/tasks/task-summary.ts'
import { distinct, readToken, type FilterToken, type ReadToken, type TaskFilterState } from './tokens.ts'
import { noValue, type ActivityValue } from './vocabulary.ts'

type FilteredSession = Pick<SessionRecord, 'adapterId' | 'process' | 'state' | 'unseen' | 'awaitingApproval'>

/** A task as a query sees it. */
export interface TaskFilterRow {
  id: string
  repoIds: readonly string[]
  branches: readonly string[]
  stage: TaskStage
  sessions: readonly FilteredSession[]
  /**
   * An id that is missing from the context's `groupNames` counts as no group.
   */
  groupId?: string | null | undefined
  /** The task has pull requests or issues. */
  linked: boolean
  starred: boolean
}

/**
 * Sessions and stage come from the caller; the rest is derived from the task. Worktrees and
 * planned places are merged, so a task planned for repo `b` with two worktrees in `a` has the
 * repos `a` and `b`. Entries without a branch add nothing.
 */
export function toFilterRow(
  task: TaskSummary,
  { sessions, stage }: Pick<TaskFilterRow, 'sessions' | 'stage'>,
): TaskFilterRow {
  const { id, worktreeEntries, plannedPlaces = [], groupId, issueLinks, prLinks, starred } = task
  return {
    id,
    repoIds: distinct([...worktreeEntries, ...plannedPlaces].map(({ repoId }) => repoId)),
    branches: distinct([
      ...worktreeEntries.flatMap(({ branch }) => branch ?? []),
      ...plannedPlaces.flatMap(({ branchName }) => branchName ?? []),
    ]),
    stage,
    sessions,
    groupId,
    linked: issueLinks.length + prLinks.length > 0,
    starred: starred === true,
  }
}

export interface TaskFacts {
  id: string
  name: string
  groupId?: string | undefined
  repoIds: readonly string[]
  repoNames: readonly string[]
  repoAliases: readonly string[]
  branches: readonly string[]
}

export interface SessionFilterRow {
  activity: readonly ActivityValue[]
  adapterId: string
  needsYou: boolean
  /**
   * Without a task, the facets `task`, `taskGroup`, `repo` and `branch` answer with their
   * `noValue` words, so such sessions can still be filtered for.
   */
  task?: TaskFacts | undefined
}

export interface RowContext {
  /** The groups that exist, by id. */
  groupNames: ReadonlyMap<string, string>
}

export interface TaskRowContext extends RowContext {
  liveTerminalTaskIds: ReadonlySet<string>
  blockedTerminalTaskIds: ReadonlySet<string>
  repoNames: ReadonlyMap<string, string>
  repoAliases: ReadonlyMap<string, readonly string[]>
}

/**
 * One word for the state, then `waiting` and `unread` where they apply. A running session that
 * awaits approval and is unseen gives `running`, `waiting` and `unread`; a waiting one that awaits
 * approval gives `waiting` once.
 */
export function sessionActivity({ state, unseen, awaitingApproval }: FilteredSession): ActivityValue[] {
  // The `Record` type makes a newly added session state a type error until it is mapped here.
  const doing: Record<SessionRecord['state'], ActivityValue> = {
    spawning: 'running',
    running: 'running',
    waiting: 'waiting',
    errored: 'errored',
    initialized: 'idle',
    idle: 'idle',
    unread: 'idle',
    terminated: 'stopped',
    disconnected: 'stopped',
  }
  return distinct<ActivityValue>([
    doing[state],
    ...(awaitingApproval ? ['waiting' as const] : []),
    ...(unseen || state === 'unread' ? ['unread' as const] : []),
  ])
}

const when = (holds: boolean, value: string) => (holds ? [value] : [])
const orElse = (values: readonly string[] | undefined, none: string) => (values?.length ? values : [none])
const groupOf = (groupId: string | null | undefined, { groupNames }: RowContext) => [
  groupId && groupNames.has(groupId) ? groupId : noValue.group,
]

/**
 * A facet that isn't listed gives an empty list, so a wanted token on it fails and an excluding
 * one rules nothing out.
 */
export function taskFacetValues(row: TaskFilterRow, facet: string, context: TaskRowContext): readonly string[] {
  const { id, sessions } = row
  switch (facet) {
    case 'repo':
      return row.repoIds
    case 'branch':
      return row.branches
    case 'progress':
      return [row.stage]
    case 'type':
      return ['task']
    case 'activity':
      // A blocked terminal makes the task `waiting` even when it has no sessions.
      return distinct([
        ...when(context.blockedTerminalTaskIds.has(id), 'waiting'),
        ...sessions.flatMap(sessionActivity),
      ])
    case 'agent':
      return distinct(sessions.map(({ adapterId }) => adapterId))
    case 'taskGroup':
      return groupOf(row.groupId, context)
    case 'session':
      return [
        ...when(sessions.length > 0, 'has'),
        ...when(
          sessions.some(({ process }) => process),
          'live',
        ),
      ]
    case 'terminal':
      return when(context.liveTerminalTaskIds.has(id), 'live')
    case 'linked':
      return when(row.linked, 'linked')
    case 'starred':
      return when(row.starred, 'starred')
    default:
      return []
  }
}

function sessionFacetValues({ task, ...row }: SessionFilterRow, facet: string, context: RowContext): readonly string[] {
  switch (facet) {
    case 'activity':
      return row.activity
    case 'agent':
      return [row.adapterId]
    case 'needsYou':
      return when(row.needsYou, 'needs-you')
    case 'task':
      return [task?.id ?? noValue.task]
    case 'taskGroup':
      return groupOf(task?.groupId, context)
    case 'repo':
      // Tasks answer with an empty list here, while sessions get an explicit word for having no
      // repo.
      return orElse(task?.repoIds, noValue.repo)
    case 'branch':
      return orElse(task?.branches, noValue.branch)
    default:
      return []
  }
}

/** What a row has for a facet. Where its values are ids, people type its names. */
export interface FacetReader {
  values(facet: string): readonly string[]
  /**
   * Undefined means that the values themselves are what people type; an empty list means that
   * there is nothing to match by name.
   */
  names(facet: string): readonly string[] | undefined
}

type Test = (row: FacetReader) => boolean

/**
 * `exact` accepts the stored value as it stands or a whole name, `prefix` the beginning of a name
 * or value, and any other mode a whole name only. Names are compared without regard to case, so
 * `AP` as a prefix finds a repo named `api`.
 */
function compileToken({ facet, mode, value }: ReadToken): Test {
  const wanted = value.toLowerCase()
  if (mode === 'prefix') {
    // An empty list of names doesn't fall back to the values, so a typed prefix is never held
    // against raw ids where names are expected.
    return (row) => (row.names(facet) ?? row.values(facet)).some((text) => text.toLowerCase().startsWith(wanted))
  }
  const isNamed: Test = (row) => row.names(facet)?.some((name) => name.trim().toLowerCase() === wanted) ?? false
  return mode === 'exact' ? (row) => row.values(facet).includes(value) || isNamed(row) : isNamed
}

/**
 * Tokens with the same `groupKey` are alternatives, different keys must all hold, and no excluding
 * token may match. Tokens that can't be read are skipped, and an empty list accepts every row.
 */
function compileTokens(tokens: readonly FilterToken[]): Test {
  const read = tokens.flatMap((token) => readToken(token) ?? [])
  const excluding = read.filter(({ exclude }) => exclude).map(compileToken)
  const wanted = Map.groupBy(
    read.filter(({ exclude }) => !exclude),
    ({ groupKey }) => groupKey,
  )
  const keys = [...wanted.values()].map((ofKey) => ofKey.map(compileToken))
  return (row) => keys.every((ofKey) => ofKey.some((test) => test(row))) && !excluding.some((test) => test(row))
}

export type TaskFilter = Pick<TaskFilterState, 'filters' | 'anyOf'>

/** Reads the tokens once, for any number of rows. The search text is not its matter. */
export function compileFilter({ filters, anyOf = [] }: TaskFilter): Test {
  // The plain filters become a group with a single side, so one rule covers both: every group
  // needs at least one side that holds. A group without sides would reject every row.
  const groups = [[filters], ...anyOf].map((group) => group.map(compileTokens))
  return (row) => groups.every((sides) => sides.some((side) => side(row)))
}

const groupNameOf = (groupId: string | null | undefined, { groupNames }: RowContext) =>
  [groupNames.get(groupId ?? '') ?? []].flat()

export const taskFacets = (row: TaskFilterRow, context: TaskRowContext): FacetReader => ({
  values: (facet) => taskFacetValues(row, facet, context),
  names(facet) {
    if (facet === 'taskGroup') return groupNameOf(row.groupId, context)
    if (facet !== 'repo') return undefined
    // Aliases count as names; an id that the context doesn't know adds none.
    return row.repoIds.flatMap((id) => [context.repoNames.get(id) ?? [], context.repoAliases.get(id) ?? []].flat())
  },
})

export const sessionFacets = (row: SessionFilterRow, context: RowContext): FacetReader => ({
  values: (facet) => sessionFacetValues(row, facet, context),
  names(facet) {
    const { task } = row
    if (facet === 'taskGroup') return groupNameOf(task?.groupId, context)
    // A session without a task has no name to match, but the exact `noValue.task` still finds it
    // through `values`.
    if (facet === 'task') return task ? [task.name] : []
    if (facet !== 'repo') return undefined
    return task ? [...task.repoNames, ...task.repoAliases] : []
  },
})
