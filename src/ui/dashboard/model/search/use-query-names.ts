/*
 * Gathers repositories, task groups, agents and terminals into the lookups by which filters and
 * queries know names and the state of tasks. The names of groups, the aliases and the sets of
 * tasks with terminals start empty and fill as the data is read, while taskGroups and agentNames
 * stay undefined until then. The result is the same object while none of the four sources changes.
 */
import { useQuery } from '@tanstack/react-query'
import { useMemo } from 'react'
import { repoDisplayNames } from '#common/repositories/display-names.ts'
import type { TaskRowContext } from '#common/task-query/match.ts'
import type { TaskGroup } from '#common/tasks/organising.ts'
import { agentsQuery } from '#ui/foundation/cache/agents-query.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { terminalsQuery } from '#ui/foundation/terminals/terminals-query.ts'
import { useRepositoryList } from '#ui/work/tasks/places.ts'
import { useTaskGroups } from '#ui/work/tasks/task-groups.ts'

/** All that people call by name in a query, and what filters know of tasks beside their rows. */
export interface QueryNames extends TaskRowContext {
  /** Missing until they are read. */
  taskGroups: readonly TaskGroup[] | undefined
  /** The agents' names by id. */
  agentNames: ReadonlyMap<string, string> | undefined
}

export function useQueryNames(): QueryNames {
  const client = useBackendClient()
  const { data: repositories } = useRepositoryList()
  const { data: groups } = useTaskGroups()
  const { data: agents } = useQuery(agentsQuery(client))
  const { data: terminals } = useQuery(terminalsQuery(client))
  return useMemo(() => {
    // groupNames is built from this list, so an archived group has no name there either.
    const taskGroups = groups?.filter(({ archived }) => !archived)
    // A terminal that belongs to an agent session makes its task neither live nor blocked here.
    const running = terminals?.filter(({ exited, agentSessionId }) => !exited && !agentSessionId) ?? []
    const blocked = running.filter(({ programStatus }) => programStatus.headline?.state === 'blocked')
    return {
      taskGroups,
      groupNames: new Map(taskGroups?.map(({ id, name }) => [id, name])),
      repoNames: repoDisplayNames(repositories ?? []),
      repoAliases: new Map(repositories?.map(({ id, aliases }) => [id, aliases])),
      agentNames: agents && new Map(agents.map(({ id, name }) => [id, name])),
      liveTerminalTaskIds: new Set(running.flatMap(({ taskId }) => taskId ?? [])),
      blockedTerminalTaskIds: new Set(blocked.flatMap(({ taskId }) => taskId ?? [])),
    }
  }, [repositories, groups, agents, terminals])
}
