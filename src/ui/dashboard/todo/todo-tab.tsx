/*
 * Translates between the search in a tab's address and the view and scope that the to-do list
 * works with. On the way in, an unknown grouping or sort order falls back to `role` or `updated`.
 * On the way out, only the fields that changed are passed on.
 */
import { itemGroupings } from '../items/item-sections.ts'
import { itemSortModes, toAddress, type DashboardSearch } from '../page/dashboard-search.ts'
import type { useDashboardPage } from '../page/use-dashboard-page.ts'
import type { OpenPanels } from '../page/use-open-panels.ts'
import { DashboardTodoList } from './dashboard-todo-list.tsx'
import { todoScopeOf } from './todo-scope.ts'

interface TodoTabProps {
  search: DashboardSearch
  /**
   * An absent field means no change, whereas one present as undefined is back at its default, as
   * with the `related` scope or an empty choice of repositories. Merging code must keep the two
   * apart.
   */
  onChange: ReturnType<typeof useDashboardPage>['change']
  scroller: HTMLElement | null
  panels: OpenPanels
}

/** A tab of to-dos, as its address says it. */
export function TodoTab({ search, onChange, scroller, panels }: TodoTabProps) {
  return (
    <DashboardTodoList
      scroller={scroller}
      panels={panels}
      view={{
        search: {
          q: search.q ?? '',
          ...(search.filters && { filters: search.filters }),
          ...(search.anyOf && { anyOf: search.anyOf }),
        },
        groupBy: itemGroupings.find((each) => each === search.groupBy) ?? 'role',
        sort: itemSortModes.find((mode) => mode === search.sort) ?? 'updated',
      }}
      onViewChange={({ search: next, ...changes }) => onChange({ ...changes, ...(next && toAddress(next)) })}
      scope={todoScopeOf(search)}
      onScopeChange={({ scope, repos, windowDays }) =>
        onChange({
          ...(scope && { scope: scope === 'everything' ? scope : undefined }),
          ...(repos && { repos: repos.length > 0 ? [...repos] : undefined }),
          ...(windowDays !== undefined && { days: windowDays }),
        })
      }
    />
  )
}
