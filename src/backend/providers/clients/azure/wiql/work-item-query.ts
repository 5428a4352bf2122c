import type { IssueRelationship, IssueSort } from '#common/providers/search-criteria.ts'
import { type AzureWorkItemState, normalizeStateCategory } from '../model/state-categories.ts'

/** Azure DevOps refuses a longer WIQL text. */
export const maxQueryLength = 32_000
export const queryTooLongText = 'Azure DevOps work item search query is too long; narrow the search'

/** Room for the `ASOF` clause, which is added to a finished query. */
const queryOverhead = 64

const sortFields: Record<string, string> = {
  updated: 'System.ChangedDate',
  created: 'System.CreatedDate',
  title: 'System.Title',
  comments: 'System.CommentCount',
}

export const workItemSorts = Object.keys(sortFields).flatMap((field) => [
  `${field}:desc`,
  `${field}:asc`,
]) as IssueSort[]

/**
 * The states of a project's work item types. Work items are found by the names of their states, which differ by project
 * and by type.
 */
export interface ProjectWorkflow {
  project: string
  /** Absent when the types are unknown. A type's `states` are absent, too, when they could not be read. */
  types?: readonly WorkflowType[]
}

export interface WorkflowType {
  name: string
  states?: readonly AzureWorkItemState[]
}

export interface WorkItemFilter {
  state: 'open' | 'closed' | 'all'
  /** A work item has at least one of the relationships. */
  relationships?: readonly IssueRelationship[]
  /** The assignees' names as Azure DevOps shows them. */
  assignees?: readonly string[]
  author?: string
  text?: string
  labels?: readonly string[]
  /** A time in milliseconds since the epoch; `createdAfter` is one, too. */
  updatedAfter?: number
  createdAfter?: number
  sort?: IssueSort
}

const relationshipConditions: Record<string, string> = {
  assigned: '[System.AssignedTo] = @Me',
  authored: '[System.CreatedBy] = @Me',
  'any-assignee': "[System.AssignedTo] <> ''",
  unassigned: "[System.AssignedTo] = ''",
}

export const workItemRelationships = Object.keys(relationshipConditions) as IssueRelationship[]

const quote = (value: string) => `'${value.replaceAll("'", "''")}'`
const isOneOf = (field: string, values: readonly string[]) => `[${field}] IN (${values.map(quote).join(', ')})`
const isSince = (field: string, time: number) => `[${field}] >= '${new Date(time).toISOString()}'`
const anyOf = (conditions: readonly string[]) => `(${conditions.join(' OR ')})`

/**
 * The queries whose results together are the search. Usually it is one; there are more when that would be too long, and
 * none when no state of any project can match. Without projects the whole collection is searched.
 */
export function buildWorkItemQueries(filter: WorkItemFilter, projects?: readonly ProjectWorkflow[]): string[] {
  const conditions = filterConditions(filter)
  const order = orderClause(filter.sort)
  if (!projects) {
    return [select(filter.state === 'all' ? conditions : [closedDateCondition(filter.state), ...conditions], order)]
  }
  const candidates = filter.state === 'all' ? projects : withMatchingStates(projects, filter.state)
  if (candidates.length === 0) return []
  const build = (part: readonly ProjectWorkflow[]) => select([scopeCondition(part, filter.state), ...conditions], order)
  return splitWorkItemQuery(candidates, build).map(build)
}

/** A query for the user's work items of all types but the given ones. */
export function buildQueryBeyondTypes(
  relationships: readonly IssueRelationship[],
  types: ReadonlyMap<string, ReadonlySet<string>>,
): string {
  const others = [...types].map(([project, names]) => {
    const isOther = [...names].map((name) => `[System.WorkItemType] <> ${quote(name)}`)
    return anyOf([`[System.TeamProject] <> ${quote(project)}`, `(${isOther.join(' AND ')})`])
  })
  const build = (beyond: readonly string[]) =>
    select([...filterConditions({ state: 'all', relationships }), ...beyond], orderClause())
  const query = build(others)
  // So many types leave it to the newest work items to tell of new ones.
  return query.length <= maxQueryLength ? query : build([])
}

/** A query for exactly these work items, with which the server sorts them by its own rules for texts. */
export function buildRankingQuery(ids: readonly number[], sort: IssueSort | undefined): string {
  return select([`[System.Id] IN (${ids.join(', ')})`], orderClause(sort))
}

/**
 * Splits a query into parts that are short enough: first by projects, then by one project's types, then by one type's
 * states.
 */
export function splitWorkItemQuery(
  projects: readonly ProjectWorkflow[],
  build: (part: readonly ProjectWorkflow[]) => string,
): (readonly ProjectWorkflow[])[] {
  if (build(projects).length + queryOverhead <= maxQueryLength) return [projects]
  return halveWorkflows(projects).flatMap((half) => splitWorkItemQuery(half, build))
}

function halveWorkflows(projects: readonly ProjectWorkflow[]): (readonly ProjectWorkflow[])[] {
  if (projects.length > 1) return halves(projects)
  const { project = '', types = [] } = projects[0] ?? {}
  if (types.length > 1) return halves(types).map((half) => [{ project, types: half }])
  const { name = '', states = [] } = types[0] ?? {}
  if (states.length > 1) return halves(states).map((half) => [{ project, types: [{ name, states: half }] }])
  throw new Error(queryTooLongText)
}

function halves<T>(items: readonly T[]): T[][] {
  const middle = Math.ceil(items.length / 2)
  return [items.slice(0, middle), items.slice(middle)]
}

function select(conditions: readonly string[], order: string): string {
  const where = conditions.length > 0 ? ` WHERE ${conditions.join(' AND ')}` : ''
  return `SELECT [System.Id] FROM WorkItems${where} ${order}`
}

/**
 * The ORDER BY clause. The id decides between equals, because otherwise two partitions could order them differently.
 */
function orderClause(sort: IssueSort = 'updated:desc'): string {
  if (!workItemSorts.includes(sort)) throw new Error(`Azure DevOps cannot order work items by '${sort}'`)
  const [field = '', direction = ''] = sort.split(':')
  return `ORDER BY [${sortFields[field]}] ${direction.toUpperCase()}, [System.Id] ${direction.toUpperCase()}`
}

function filterConditions(filter: WorkItemFilter): string[] {
  const conditions: string[] = []
  if (filter.relationships?.length) conditions.push(anyOf(filter.relationships.map(relationshipCondition)))
  if (filter.assignees?.length) conditions.push(isOneOf('System.AssignedTo', filter.assignees))
  if (filter.author) conditions.push(`[System.CreatedBy] = ${quote(filter.author)}`)
  if (filter.text?.trim()) conditions.push(`[System.Title] CONTAINS ${quote(filter.text.trim())}`)
  for (const label of filter.labels ?? []) conditions.push(`[System.Tags] CONTAINS ${quote(label)}`)
  if (filter.updatedAfter !== undefined) conditions.push(isSince('System.ChangedDate', filter.updatedAfter))
  if (filter.createdAfter !== undefined) conditions.push(isSince('System.CreatedDate', filter.createdAfter))
  return conditions
}

function relationshipCondition(relationship: IssueRelationship): string {
  const condition = workItemRelationships.includes(relationship) ? relationshipConditions[relationship] : undefined
  if (!condition) throw new Error(`Azure DevOps cannot search work items by the '${relationship}' relationship`)
  return condition
}

/** Keeps the states of the wanted kind, and those without a category, whose work items may be of either kind. */
function withMatchingStates(projects: readonly ProjectWorkflow[], wanted: 'open' | 'closed'): ProjectWorkflow[] {
  const mayMatch = ({ category }: AzureWorkItemState) =>
    !category || (normalizeStateCategory(category) === 'DONE') === (wanted === 'closed')
  return projects
    .map(({ project, types }) => ({
      project,
      types: types
        ?.map(({ name, states }) => ({ name, states: states?.filter(mayMatch) }))
        .filter((type) => type.states?.length !== 0),
    }))
    .filter((workflow) => workflow.types?.length !== 0)
}

function scopeCondition(projects: readonly ProjectWorkflow[], state: WorkItemFilter['state']): string {
  if (state === 'all') {
    return isOneOf(
      'System.TeamProject',
      projects.map(({ project }) => project),
    )
  }
  return anyOf(
    projects.map(({ project, types }) => {
      const inState = types ? anyOf(types.map((type) => typeCondition(type, state))) : closedDateCondition(state)
      return `([System.TeamProject] = ${quote(project)} AND ${inState})`
    }),
  )
}

function typeCondition({ name, states }: WorkflowType, state: 'open' | 'closed'): string {
  const isType = `[System.WorkItemType] = ${quote(name)}`
  if (!states) return `(${isType} AND ${closedDateCondition(state)})`
  const known = states.filter(({ category }) => category).map((each) => each.name)
  const unknown = states.filter(({ category }) => !category).map((each) => each.name)
  const alternatives: string[] = []
  if (known.length > 0) alternatives.push(isOneOf('System.State', known))
  if (unknown.length > 0) alternatives.push(`(${isOneOf('System.State', unknown)} AND ${closedDateCondition(state)})`)
  return `(${isType} AND ${anyOf(alternatives)})`
}

/** A condition for states without a category: the closing date decides, as it does when a work item is mapped. */
function closedDateCondition(state: 'open' | 'closed'): string {
  return `[Microsoft.VSTS.Common.ClosedDate] ${state === 'open' ? '=' : '<>'} ''`
}
