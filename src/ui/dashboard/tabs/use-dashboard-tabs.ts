import { hashKey, queryOptions, useQuery, useQueryClient } from '@tanstack/react-query'
import { useNavigate, useRouter, type AnyRouter } from '@tanstack/react-router'
import { useEffect, useMemo, useRef } from 'react'
import { layChanges } from '#common/json/changes.ts'
import type { DashboardView } from '#common/tasks/organising.ts'
import { repeatRead } from '#ui/foundation/cache/query-client.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { useBackendClient, type BackendClient } from '#ui/foundation/client/backend-client.ts'
import { usePageValue } from '#ui/foundation/page-value.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useLatest } from '#ui/session/composer/use-latest.ts'
import { reportTaskFailure } from '#ui/tasks/data/task-action.ts'
import { archivedShown } from '../page/archived-shown.ts'
import { readTabPanels } from '../page/tab-panels.ts'
import { createAddPanelRequest, type AddPanelRequest } from '../panels/add-panel-request.ts'
import { shownTabName } from './starter-names.ts'
import { createTabEdits, type TabEdits } from './tab-edits.ts'
import { dashboardSearchFromTab, type TabType } from './tab-state.ts'

export const dashboardViewsQuery = ({ app }: Pick<BackendClient, 'app'>) =>
  queryOptions({ queryKey: queryKeys.dashboardViews(), queryFn: () => app.listDashboardViews(), staleTime: Infinity })

const editsOf = new WeakMap<BackendClient['app'], TabEdits>()

/** One store for the page: the strip and the list must see the same edits. */
export function useTabEdits(): TabEdits {
  const { app, events } = useBackendClient()
  const queryClient = useQueryClient()
  return editsOf.getOrInsertComputed(app, () => {
    const edits = createTabEdits(async (id, stateChanges) => {
      await app.updateDashboardView(id, { stateChanges }).catch((err: Error) => {
        reportTaskFailure('dashboard.tabs.saveFailed', err)
        throw err
      })
      const views = queryClient.getQueryCache().get(hashKey(queryKeys.dashboardViews()))
      if (views) await repeatRead(views)
    })
    // The next page finds what was changed last.
    window.addEventListener('pagehide', edits.flush)
    events.onReconnect?.(edits.retry)
    return edits
  })
}

/** The tabs as the person left them, with what isn't saved yet. */
export function useDashboardTabs(): readonly DashboardView[] | undefined {
  const t = useTranslation()
  const { data: views } = useQuery(dashboardViewsQuery(useBackendClient()))
  const store = useTabEdits()
  const edits = usePageValue(store)
  useEffect(() => {
    if (views) store.observe(views)
  }, [views, store])
  return useMemo(
    () =>
      views?.map((view) => {
        const changes = edits.get(view.id)
        return { ...view, name: shownTabName(view.name, t), ...(changes && { state: layChanges(view.state, changes) }) }
      }),
    [views, edits, t],
  )
}

export interface TabActions {
  add: (type?: TabType) => void
  /** Answers false when it fails. The person was told. */
  rename: (tab: DashboardView, name: string) => Promise<boolean>
  /** Null for the one that follows from how the tab shows its tasks. */
  setIcon: (tab: DashboardView, icon: string | null) => void
  duplicate: (tab: DashboardView) => void
  move: (tab: DashboardView, direction: -1 | 1) => void
  remove: (tab: DashboardView) => void
  select: (id: string) => void
}

type NewView = Parameters<BackendClient['app']['createDashboardView']>[0]

/** Which page and tab the person sees. */
const placeOf = ({ latestLocation: { pathname, search } }: AnyRouter) => `${pathname} ${search.tab}`

export function useTabActions(tabs: readonly DashboardView[]): TabActions {
  const t = useTranslation()
  const { app } = useBackendClient()
  const queryClient = useQueryClient()
  const router = useRouter()
  const navigate = useNavigate()
  const store = useTabEdits()
  const { queryKey } = dashboardViewsQuery({ app })
  const change = (update: (views: readonly DashboardView[]) => readonly DashboardView[]) =>
    queryClient.setQueryData(queryKey, (views) => views && [...update(views)])
  const send = (request: Promise<unknown>) =>
    request.then(
      () => true,
      (err: Error) => {
        reportTaskFailure('dashboard.tabs.saveFailed', err)
        void queryClient.invalidateQueries({ queryKey })
        return false
      },
    )
  function select(id: string): void {
    // A new one is in the cache before it is drawn.
    const tab = [...tabs, ...(queryClient.getQueryData(queryKey) ?? [])].find((each) => each.id === id)
    store.flush()
    archivedShown.set(false)
    void navigate({
      to: '/dashboard',
      search: tab ? { ...dashboardSearchFromTab(tab), ...readTabPanels(id) } : { tab: id },
    })
  }
  const latest = useLatest({ select, change })
  /** By what is added: a second press makes no second tab, but whoever asks for another one meanwhile gets that too. */
  const adding = useRef(new Map<string, { view: NewView; request: AddPanelRequest }>())
  useEffect(() => adding.current.forEach(({ request }) => void request.settle()), [tabs])
  function create(view: NewView): void {
    store.flush()
    for (const { request } of adding.current.values()) request.cancel()
    const added = adding.current.getOrInsertComputed(view.duplicateOf ?? view.type, () => ({
      view,
      request: createAddPanelRequest({
        position: () => placeOf(router),
        canSelect: () => true,
        isListed: (id) => queryClient.getQueryData(queryKey)?.some((each) => each.id === id) ?? false,
        select: (id) => latest.current.select(id),
        create: () => app.createDashboardView(added.view),
        onCreated: (created) =>
          latest.current.change((views) => (views.some(({ id }) => id === created.id) ? views : [...views, created])),
        onFailed: (err) => reportTaskFailure('dashboard.tabs.saveFailed', err),
      }),
    }))
    added.view = view
    added.request.request()
  }
  return {
    select,
    add: (type = 'tasks') =>
      create({ type, name: t(type === 'todo' ? 'dashboard.tabs.starterTodo' : 'dashboard.tabs.newName'), state: {} }),
    duplicate: ({ id, type, name, state, icon }) =>
      create({ type, name: t('dashboard.tabs.copyName', { name }), state, icon, duplicateOf: id, afterId: id }),
    async rename({ id }, given) {
      const name = given.trim()
      if (!name) return true
      change((views) => views.map((view) => (view.id === id ? { ...view, name } : view)))
      return send(app.updateDashboardView(id, { name }))
    },
    setIcon({ id }, icon) {
      change((views) => views.map((view) => (view.id === id ? { ...view, icon } : view)))
      void send(app.updateDashboardView(id, { icon }))
    },
    move({ id }, direction) {
      // The back end orders all views, also those that have no tab here.
      const all = queryClient.getQueryData(queryKey) ?? []
      const neighbour = tabs[tabs.findIndex((tab) => tab.id === id) + direction]
      if (!neighbour) return
      const ids = all.map((view) => view.id).filter((each) => each !== id)
      ids.splice(ids.indexOf(neighbour.id) + (direction > 0 ? 1 : 0), 0, id)
      change((views) => ids.flatMap((each) => views.find((view) => view.id === each) ?? []))
      void send(app.reorderDashboardViews([id], direction > 0 ? { after: neighbour.id } : { before: neighbour.id }))
    },
    remove({ id }) {
      change((views) => views.filter((view) => view.id !== id))
      void send(app.deleteDashboardView(id))
    },
  }
}
