/*
 * Works out which setup steps are done. A pure function turns four facts into required items,
 * optional items and a progress count; the hook gathers the facts from the enabled agents, the
 * provider query and two settings. Agents and providers that haven't loaded count as zero, so a
 * step can look undone too early, and callers need `ready` to tell the difference.
 */
import { useQuery } from '@tanstack/react-query'
import { useMemo } from 'react'
import { settings } from '#contract/settings/values.ts'
import { isStartable, useEnabledAgents } from '#ui/agents/startable-agents.ts'
import { useAppSetting } from '#ui/foundation/settings/app-settings.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'

export type SetupItemId = 'connectAgent' | 'connectTrackers' | 'setRepositoriesRoot' | 'setWorktreeRoot'

export interface SetupItem {
  id: SetupItemId
  completed: boolean
}

interface SetupFacts {
  /** Switched on, and on this machine: all are switched on at first. */
  usableAgents: number
  connectedProviders: number
  repositoriesRoot: unknown
  worktreesRoot: unknown
}

export interface SetupChecklist {
  items: readonly SetupItem[]
  optional: readonly SetupItem[]
  /**
   * Counts `items` alone: one usable agent gives 1 of 1, even if no optional step is done.
   */
  progress: { done: number; total: number }
}

/**
 * The setting values come in as `unknown`, so anything but a non-empty string counts as not set.
 */
const isSet = (path: unknown) => typeof path === 'string' && path !== ''

/** What a new profile is still to be set up with. Work begins without trackers, and in folders of Orvane's own choice. */
export function setupChecklist(facts: SetupFacts): SetupChecklist {
  const items: SetupItem[] = [{ id: 'connectAgent', completed: facts.usableAgents > 0 }]
  const optional: SetupItem[] = [
    { id: 'connectTrackers', completed: facts.connectedProviders > 0 },
    { id: 'setRepositoriesRoot', completed: isSet(facts.repositoriesRoot) },
    { id: 'setWorktreeRoot', completed: isSet(facts.worktreesRoot) },
  ]
  return { items, optional, progress: { done: items.filter(({ completed }) => completed).length, total: items.length } }
}

export function useSetupChecklist(): SetupChecklist & { ready: boolean } {
  const { provider } = useBackendClient()
  const agents = useEnabledAgents()
  const providers = useQuery({ queryKey: queryKeys.providers(), queryFn: () => provider.listProviders() })
  const repositoriesRoot = useAppSetting(settings['defaults.repositories-root'].key)
  const worktreesRoot = useAppSetting(settings['defaults.worktrees-root'].key)
  // Reduced to a number, so a refetch that finds as many agents leaves the memo below untouched.
  const usableAgents = agents.data?.filter(isStartable).length ?? 0
  const connectedProviders = providers.data?.filter(({ connected }) => connected).length ?? 0
  // Keeps `items` and `optional` the same arrays while the facts stay equal.
  // `useSetupCompletionEvents` has both among its effect's dependencies and would otherwise run it
  // after each render.
  const checklist = useMemo(
    () =>
      setupChecklist({
        usableAgents,
        connectedProviders,
        repositoriesRoot: repositoriesRoot.value,
        worktreesRoot: worktreesRoot.value,
      }),
    [usableAgents, connectedProviders, repositoriesRoot.value, worktreesRoot.value],
  )
  return {
    ...checklist,
    ready: agents.isSuccess && providers.isSuccess && repositoriesRoot.loaded && worktreesRoot.loaded,
  }
}
