import { useQuery } from '@tanstack/react-query'
import { useNavigate } from '@tanstack/react-router'
import { useEffect, useState } from 'react'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { logFailure } from '#ui/foundation/diagnostics/page-log.ts'
import { useTasks } from '#ui/work/tasks/tasks.ts'
import type { DashboardSearch } from './dashboard-search.ts'

export type DashboardRedirectState = 'undecided' | 'redirecting' | 'resolved'

interface RedirectFacts {
  /** The address or an earlier visit says what to show. */
  isAsked: boolean
  /** Undefined until they are known. */
  taskCount: number | undefined
  hasIntegrations: boolean | undefined
}

/** Whoever has no task yet, but issues that wait, begins with those. */
export function decideRedirect({ isAsked, taskCount, hasIntegrations }: RedirectFacts): DashboardRedirectState {
  // One fact can settle it while the other still loads: a single task, or no connected provider.
  // With 0 tasks and unknown providers it stays `undecided`.
  if (isAsked || (taskCount ?? 0) > 0 || hasIntegrations === false) return 'resolved'
  return taskCount === undefined || hasIntegrations === undefined ? 'undecided' : 'redirecting'
}

/** Once for each page. Until it is resolved, the address is still to change. */
export function useDashboardRedirect(search: DashboardSearch, wasHere: boolean): { resolved: boolean } {
  const navigate = useNavigate()
  const { provider } = useBackendClient()
  const [state, setState] = useState<DashboardRedirectState>(
    wasHere || Object.keys(search).length > 0 ? 'resolved' : 'undecided',
  )
  const enabled = state === 'undecided'
  const tasks = useTasks({ enabled })
  const providers = useQuery({ queryKey: queryKeys.providers(), queryFn: () => provider.listProviders(), enabled })
  // A failed query counts as asked, so an error ends the wait.
  const next = enabled
    ? decideRedirect({
        isAsked: Object.keys(search).length > 0 || tasks.isError || providers.isError,
        taskCount: tasks.data?.length,
        hasIntegrations: providers.data?.some(({ connected }) => connected),
      })
    : state
  // Set while rendering, so React renders again at once. It can't loop: past `undecided`, `next`
  // is `state` itself.
  if (next !== state) setState(next)

  useEffect(() => {
    if (state !== 'redirecting') return
    const shown = navigate({ to: '/dashboard', search: { seg: 'todo' }, replace: true })
    // `finally` also resolves after a failed navigation, or the page would stay in `redirecting`.
    logFailure(
      'showing what waits',
      shown.finally(() => setState('resolved')),
    )
  }, [state, navigate])
  return { resolved: state === 'resolved' }
}
