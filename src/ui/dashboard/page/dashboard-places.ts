/*
 * Tells code that holds a router how a task would be shown on the dashboard, and opens tasks and
 * views there by navigating to a new address. Open panels are read from the current address, rid
 * of items that are gone, changed as plain state and turned back into search fields. A false
 * result means that no navigation took place.
 */
import { newTaskPanelPlacements, taskOpenTargets } from '#contract/settings/choices.ts'
import { isCompactLayout } from '#ui/foundation/compact-layout.ts'
import { cachedTasks, cachedTask } from '#ui/foundation/helpers/place-context.ts'
import { contextOf } from '#ui/foundation/routes/page-context.ts'
import { focusState, type DashboardPlaces } from '#ui/foundation/routes/show-task.ts'
import { readKnownSetting } from '#ui/foundation/settings/app-settings.ts'
import { pendingLaunchStore } from '#ui/tasks/launch/pending-launches.ts'
import { openItemLinks } from '../items/open-item-links.ts'
import { hasTaskList, showsList, shownSearch } from './list-places.ts'
import { closeGoneItems, listGoneItems, showOpenItem, type OpenItemsState } from './open-items.ts'
import { choosePanelSession } from './panel-sessions.ts'
import { openItemsState, panelSearch } from './tab-panels.ts'

type Router = Parameters<DashboardPlaces['readTaskFacts']>[0]

/** What stands beside the list on screen. */
function shownItems(router: Router): OpenItemsState {
  const search = shownSearch(router)
  const asked = openItemsState(search && showsList(search) ? search : {})
  const { queryClient } = contextOf(router)
  const isOther = (id: string) =>
    id in openItemLinks.read() || pendingLaunchStore.get(id) !== undefined || cachedTask(queryClient, id) !== undefined
  return closeGoneItems(asked, listGoneItems(asked, cachedTasks(queryClient), isOther))
}

function readChoice<Value extends string>(router: Router, key: string, values: readonly Value[]): Value | undefined {
  // An unset value, or one outside `values`, gives undefined, so each caller falls to its own
  // default.
  const chosen = readKnownSetting(contextOf(router), key)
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
      // Right after the active panel: with a, b, c open and b active this is 1 + 1 = 2, between b
      // and c.
      return active === null ? open.length : open.indexOf(active) + 1
  }
}

export const dashboardPlaces: DashboardPlaces = {
  readTaskFacts(router, taskId) {
    // A task that isn't cached counts as listed; only a known archived status says otherwise.
    const task = cachedTask(contextOf(router).queryClient, taskId)
    const target = readChoice(router, 'tasks.openTarget', taskOpenTargets)
    return {
      compact: isCompactLayout(),
      taskIsListed: task?.status !== 'archived',
      openTarget: target === 'auto' ? undefined : target,
      showsTasksInPanel: shownItems(router).open.length > 0,
    }
  },
  showTaskInDashboardPanel(router, { taskId, sessionId, terminalId, note }, options) {
    // Terminals and notes stand on the task's own page.
    if (terminalId !== undefined || note) return false
    if (sessionId !== undefined) choosePanelSession(taskId, sessionId)
    const search = shownSearch(router)
    const hasList = search !== undefined && showsList(search)
    if (!hasList && !hasTaskList(router)) return false
    // The former panel fields must go: `panelSearch` writes no `items` for a single panel, so an
    // old list would survive the spread below and bring closed panels back.
    const { item: _item, items: _items, pinned: _pinned, ...others } = hasList ? search : { seg: 'tasks' }
    const before = shownItems(router)
    // The place counts only where a panel is added. A single unpinned panel gives way to the task
    // instead.
    const panels = panelSearch(showOpenItem(before, taskId, undefined, placeFor(router, before)))
    void router.navigate({ to: '/dashboard', search: { ...others, ...panels }, ...focusState(options) })
    return true
  },
  openView: (router, viewId) => void router.navigate({ to: '/dashboard', search: { viewId } }),
}
