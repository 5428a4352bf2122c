import { useRouterState } from '@tanstack/react-router'
import { recordOf, textOf } from '#common/json/read.ts'
import type { DashboardView } from '#common/tasks/organising.ts'
import { windowKindOfHash } from '#ui/foundation/routes/window-kind.ts'

/** A text in the dashboard's address; nothing while another page is shown. */
export const useDashboardSearchText = (name: 'tab' | 'seg'): string | undefined =>
  useRouterState({
    select: ({ location: { pathname, search } }) =>
      windowKindOfHash(pathname) === 'dashboard' ? textOf(recordOf(search)?.[name]) : undefined,
  })

/** `fromTab` in the history's state is the tab from which the shown page was opened. */
export function useDashboardTabSelection<Tab extends Pick<DashboardView, 'id' | 'type'>>(tabs: readonly Tab[]) {
  const onDashboard = useRouterState({ select: ({ location }) => windowKindOfHash(location.pathname) === 'dashboard' })
  const fromId = useRouterState({ select: ({ location }) => textOf(recordOf(location.state)?.fromTab) })
  const shownId = useDashboardSearchText('tab')
  const shownIndex = tabs.findIndex(({ id }) => id === shownId)
  const currentTab = tabs[shownIndex] ?? tabs.find(({ id }) => id === fromId)
  return {
    shownId,
    currentId: currentTab?.id,
    /** The strip's one tab stop. */
    stopId: (currentTab ?? tabs[0])?.id,
    currentTab,
    firstTodoId: tabs.find(({ type }) => type === 'todo')?.id,
    onDashboard,
    shownIndex,
  }
}
