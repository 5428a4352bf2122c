import type { TaskSummary } from '#common/tasks/task-summary.ts'
import { newTaskPanelPlacements, taskOpenTargets } from '#contract/settings/choices.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { isCompactLayout } from '#ui/foundation/compact-layout.ts'
import { contextOf } from '#ui/foundation/routes/page-context.ts'
import { focusState, type DashboardPlaces } from '#ui/foundation/routes/show-task.ts'
import { findSettingText, parseSettingText, settingsQuery } from '#ui/foundation/settings/app-settings.ts'
import { openItemsOf, type DashboardSearch } from './dashboard-search.ts'
import { showOpenItem, type OpenItemsState } from './open-items.ts'
import { choosePanelSession } from './panel-sessions.ts'
import { openItemsState, panelSearch } from './tab-panels.ts'

type Router = Parameters<DashboardPlaces['readTaskFacts']>[0]

/** What the address of the dashboard says; nothing while another page is shown. */
const shownSearch = ({ latestLocation }: Router): DashboardSearch | undefined =>
  latestLocation.pathname === '/dashboard' ? (latestLocation.search as DashboardSearch) : undefined

function readChoice<Value extends string>(router: Router, key: string, values: readonly Value[]): Value | undefined {
  const { client, queryClient } = contextOf(router)
  const stored = queryClient.getQueryData(settingsQuery(client).queryKey) ?? []
  const chosen = parseSettingText(key, findSettingText(stored, key))
  return values.find((value) => value === chosen)
}

/** Where a new panel stands among the others. */
function placeFor(router: Router, { open, active }: OpenItemsState): number {
  switch (readChoice(router, 'tasks.newTaskPanel', newTaskPanelPlacements)) {
    case 'first':
      return 0
    case 'last':
      return open.length
    default:
      return active === null ? open.length : open.indexOf(active) + 1
  }
}

export const dashboardPlaces: DashboardPlaces = {
  readTaskFacts(router, taskId) {
    const tasks = contextOf(router).queryClient.getQueryData<readonly TaskSummary[]>(queryKeys.tasks())
    const task = tasks?.find(({ id }) => id === taskId)
    const target = readChoice(router, 'tasks.openTarget', taskOpenTargets)
    return {
      compact: isCompactLayout(),
      taskIsListed: task?.status !== 'archived',
      openTarget: target === 'auto' ? undefined : target,
      showsTasksInPanel: openItemsOf(shownSearch(router) ?? {}).length > 0,
    }
  },
  showTaskInDashboardPanel(router, { taskId, sessionId, terminalId, note }, options) {
    // Terminals and notes stand on the task's own page.
    if (terminalId !== undefined || note) return false
    if (sessionId !== undefined) choosePanelSession(taskId, sessionId)
    const { item: _item, items: _items, pinned: _pinned, session: _session, ...others } = shownSearch(router) ?? {}
    const before = openItemsState(shownSearch(router) ?? {})
    const panels = panelSearch(showOpenItem(before, taskId, undefined, placeFor(router, before)))
    void router.navigate({ to: '/dashboard', search: { ...others, ...panels }, ...focusState(options) })
    return true
  },
  openView: (router, viewId) => void router.navigate({ to: '/dashboard', search: { viewId } }),
}
