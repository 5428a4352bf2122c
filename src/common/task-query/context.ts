import { distinct, readToken, type FilterGroup, type FilterToken } from './tokens.ts'
import type { QuerySegment } from './vocabulary.ts'

/** Which items the to-do list has in view. */
export type TodoScopeKind = 'related' | 'everything'

interface KnownNames {
  taskGroups?: readonly { id: string; name: string }[] | undefined
  /** The names of repositories, by id. */
  repoNames?: ReadonlyMap<string, string> | undefined
  repoAliases?: ReadonlyMap<string, readonly string[]> | undefined
  milestoneNames?: readonly string[] | undefined
}

/** What reading and rendering a query need to know. */
export interface TaskQueryContext extends KnownNames {
  segment: QuerySegment
  agentIds: readonly string[]
  agentsLoading: boolean
  todoScope: TodoScopeKind
}

export function buildTaskQueryContext(
  shown: QuerySegment | 'agent-graph',
  {
    adapterIds,
    taskGroups,
    repoNames,
    repoAliases,
    milestoneNames,
  }: KnownNames & { adapterIds?: readonly string[] | undefined },
  filters: readonly FilterToken[] = [],
  todoScope: TodoScopeKind = 'related',
  anyOf: readonly FilterGroup[] = [],
): TaskQueryContext {
  const segment = shown === 'agent-graph' ? 'tasks' : shown
  // A filter on an agent that is no longer installed still reads.
  const filteredAgents = [...filters, ...anyOf.flat(2)]
    .map(readToken)
    .flatMap((token) => (token?.facet === 'agent' && token.mode === 'exact' ? token.value : []))
  return {
    segment,
    taskGroups,
    agentIds: distinct([...(adapterIds ?? []), ...filteredAgents]),
    agentsLoading: adapterIds === undefined,
    ...(segment === 'tasks' && { repoNames, repoAliases }),
    ...(segment === 'todo' && { milestoneNames }),
    todoScope,
  }
}
