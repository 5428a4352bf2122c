import { useRouter, type AnyRouter } from '@tanstack/react-router'
import { toPlace } from '#ui/foundation/routes/to-place.ts'
import { rememberOpenItem } from '../items/open-item-links.ts'
import type { DashboardItem } from '#ui/work/items/items.ts'
import { leftPanels } from './panel-view.ts'
import {
  changesOfTab,
  dashboardSearchFromTab,
  dashboardTabStateFromSearch,
  resolveDashboardTab,
} from '../tabs/tab-state.ts'
import { useDashboardTabs, useTabEdits } from '../tabs/use-dashboard-tabs.ts'

/** Opens an issue or a pull request beside the list of to-dos, also one that the list doesn't have. */
export function showTodoItem(router: AnyRouter, item: DashboardItem): void {
  rememberOpenItem(item)
  leftPanels.update(() => null)
  void toPlace(router, 'dashboard', { to: '/dashboard', search: { seg: 'todo', item: item.id } }, { exactSearch: true })
}

/** Looks for something in the list of to-dos. Missing where no tab has that list. */
export function useFindTodos(): ((text: string) => void) | undefined {
  const router = useRouter()
  const edits = useTabEdits()
  const tab = resolveDashboardTab({ seg: 'todo' }, useDashboardTabs() ?? [])
  if (tab?.type !== 'todo') return undefined
  return (q) => {
    const before = dashboardSearchFromTab(tab)
    const search = { ...before, q }
    // What the address says and the tab doesn't know would give way to what it keeps.
    edits.edit(tab, changesOfTab(dashboardTabStateFromSearch(before), dashboardTabStateFromSearch(search)))
    void toPlace(router, 'dashboard', { to: '/dashboard', search }, { exactSearch: true })
  }
}
