/*
 * Keeps the list of dashboard tabs and carries out what a person does with them. The list from the
 * back end lies in the query cache, and edits that aren't saved yet are laid over it, so what is
 * drawn is always both together. One store for each app object holds the edits and the combined
 * list, and the hooks here share it. Changes of a tab's state go through the edits, while names,
 * icons, order and removal are written to the cache first and sent afterwards. A request of that
 * second kind that fails has the list read again.
 */
import {
  hashKey,
  queryOptions,
  replaceEqualDeep,
  useQuery,
  useQueryClient,
  type QueryClient,
} from '@tanstack/react-query'
import { useNavigate, useRouter, type AnyRouter } from '@tanstack/react-router'
import { useEffect, useMemo, useRef } from 'react'
import { layChanges } from '#common/json/changes.ts'
import type { DashboardView } from '#common/tasks/organising.ts'
import { onQuerySuccess } from '#ui/foundation/cache/on-query-success.ts'
import { repeatRead } from '#ui/foundation/cache/query-client.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { useBackendClient, type BackendClient } from '#ui/foundation/client/backend-client.ts'
import { usePageValue, type PageValue } from '#ui/foundation/page-value.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useLatest } from '#ui/foundation/helpers/use-latest.ts'
import { reportTaskFailure } from '#ui/work/tasks/task-action.ts'
import { archivedShown } from '../page/archived-shown.ts'
import { readTabPanels } from '../page/tab-panels.ts'
import { createAddPanelRequest, type AddPanelRequest } from '../panels/add-panel-request.ts'
import { shownTabName } from './starter-names.ts'
import { createTabEdits, type TabEdits } from './tab-edits.ts'
import { dashboardSearchFromTab, type TabType } from './tab-state.ts'

/**
 * The list never gets stale by age. It is read again when a save has ended or a request has
 * failed.
 */
export const dashboardViewsQuery = ({ app }: Pick<BackendClient, 'app'>) =>
  queryOptions({ queryKey: queryKeys.dashboardViews(), queryFn: () => app.listDashboardViews(), staleTime: Infinity })

type TabList = Pick<PageValue<readonly DashboardView[] | undefined>, 'read' | 'subscribe'>

interface TabStore {
  edits: TabEdits
  /** With what isn't saved yet. They are the same objects until something in them changes, which a save doesn't do. */
  list: TabList
}

/**
 * Held outside the components, so that the store outlives them. The app is a weak key: a store can
 * go once its app is no longer used.
 */
const storeOf = new WeakMap<BackendClient['app'], TabStore>()

/** One for the page: the strip and the list must see the same edits. */
function useTabStore(): TabStore {
  const { app, events } = useBackendClient()
  const queryClient = useQueryClient()
  // The callback runs only for the first caller with this app, so the listeners below are added
  // once and not with every component.
  return storeOf.getOrInsertComputed(app, () => {
    const queryKey = queryKeys.dashboardViews()
    const edits = createTabEdits(async (id, stateChanges) => {
      await app.updateDashboardView(id, { stateChanges }).catch((err: Error) => {
        reportTaskFailure('dashboard.tabs.saveFailed', err)
        // Thrown again because the edits have to learn that the save failed, or they would let go
        // of changes that were never stored.
        throw err
      })
      const views = queryClient.getQueryCache().get(hashKey(queryKey))
      // The save ends only when the list has been read again. If the edit were dropped before
      // that, the tab would show its old state for a moment.
      if (views) await repeatRead(views)
    })
    // Each list that arrives is compared with the edits, so those it already contains can go.
    onQuerySuccess(queryClient, queryKey, () => edits.observe(readViews(queryClient) ?? []))
    // The next page finds what was changed last.
    window.addEventListener('pagehide', edits.flushLast)
    events.onReconnect?.(edits.retry)
    return { edits, list: createTabList(queryClient, edits) }
  })
}

const readViews = (queryClient: QueryClient) =>
  queryClient.getQueryData<readonly DashboardView[]>(queryKeys.dashboardViews())

/**
 * Lays the unsaved edits over the cached views. The last result is kept with the two values it was
 * made from.
 */
function createTabList(queryClient: QueryClient, edits: TabEdits): TabList {
  let tabs: readonly DashboardView[] | undefined
  let madeFrom: readonly unknown[] = []
  return {
    read() {
      const [views, edited] = [readViews(queryClient), edits.read()]
      // Both inputs are compared by identity. While neither is replaced, each read gives the very
      // same list.
      if (madeFrom[0] === views && madeFrom[1] === edited) return tabs
      madeFrom = [views, edited]
      const next = views?.map((view) => {
        const changes = edited.get(view.id)
        return changes ? { ...view, state: layChanges(view.state, changes) } : view
      })
      // Keeps the earlier objects wherever the content is equal. With { q: 'old' } stored and { q:
      // 'new' } edited, the tab shows 'new'. Once 'new' is stored and the edit is gone, the result
      // is equal, so the same tab object stays and nothing that depends on it has to run again.
      return (tabs = replaceEqualDeep(tabs, next))
    },
    subscribe(listener) {
      // Either source can change the result, so a listener hears both, and ending the subscription
      // has to end both.
      const ends = [edits.subscribe(listener), onQuerySuccess(queryClient, queryKeys.dashboardViews(), listener)]
      return () => ends.forEach((end) => end())
    },
  }
}

export const useTabEdits = (): TabEdits => useTabStore().edits

/** The tabs as the person left them, with what isn't saved yet. */
export function useDashboardTabs(): readonly DashboardView[] | undefined {
  const t = useTranslation()
  // It only has them read.
  useQuery({ ...dashboardViewsQuery(useBackendClient()), notifyOnChangeProps: [] })
  const tabs = usePageValue(useTabStore().list)
  // Only the copies for drawing get the translated name. The list in the store keeps the stored
  // one.
  return useMemo(() => tabs?.map((tab) => ({ ...tab, name: shownTabName(tab.name, t) })), [tabs, t])
}

export interface TabActions {
  add: (type?: TabType) => void
  /** Answers false when it fails. The person was told. */
  rename: (tab: DashboardView, name: string) => Promise<boolean>
  /** Null for the one that follows from how the tab shows its tasks. */
  setIcon: (tab: DashboardView, icon: string | null) => void
  duplicate: (tab: DashboardView) => void
  /**
   * -1 moves the tab towards the start, 1 towards the end. At either end nothing happens.
   */
  move: (tab: DashboardView, direction: -1 | 1) => void
  remove: (tab: DashboardView) => void
  select: (id: string) => void
}

type NewView = Parameters<BackendClient['app']['createDashboardView']>[0]

/** Names the page and the tab that the person sees. */
const placeOf = ({ latestLocation: { pathname, search } }: AnyRouter) => `${pathname} ${search.tab}`

/**
 * Gives the actions for the tabs that are drawn. The tabs passed in decide which neighbour a move
 * passes, while the cache and the store give the newest state of a tab.
 */
export function useTabActions(tabs: readonly DashboardView[]): TabActions {
  const t = useTranslation()
  const { app } = useBackendClient()
  const queryClient = useQueryClient()
  const router = useRouter()
  const navigate = useNavigate()
  const { edits, list } = useTabStore()
  const { queryKey } = dashboardViewsQuery({ app })
  // Does nothing while the list hasn't been read, since there is nothing to change yet.
  const change = (update: (views: readonly DashboardView[]) => readonly DashboardView[]) =>
    queryClient.setQueryData(queryKey, (views) => views && [...update(views)])
  // Never rejects: a failure is told to the person and answered with false, so callers may ignore
  // the result. Reading the list again replaces what was shown too early with what the back end
  // holds.
  const send = (request: Promise<unknown>) =>
    request.then(
      () => true,
      (err: Error) => {
        reportTaskFailure('dashboard.tabs.saveFailed', err)
        void queryClient.invalidateQueries({ queryKey })
        return false
      },
    )
  /** Finds a tab as it is now, which may be later than it was drawn. */
  const find = (id: string) => list.read()?.find((each) => each.id === id)
  function select(id: string): void {
    const tab = find(id)
    // What was typed in the tab that is being left is sent now, before the address changes.
    edits.flush()
    archivedShown.set(false)
    // The address is made from the tab's state with its unsaved edits and the panels kept for it.
    // A tab that isn't in the list yet gets an address with just its id.
    void navigate({
      to: '/dashboard',
      search: tab ? { ...dashboardSearchFromTab(tab), ...readTabPanels(id) } : { tab: id },
    })
  }
  // A tab may be created several renders after the press. Its callbacks then use the select and
  // change of the newest render.
  const latest = useLatest({ select, change })
  /**
   * The tabs that are being added, by what they show: a second press makes no second tab, but whoever asks for another
   * one meanwhile gets that too.
   */
  const adding = useRef(new Map<string, { view: NewView; request: AddPanelRequest }>())
  // A new list may contain a tab that a request is waiting for, so each request is told.
  useEffect(() => adding.current.forEach(({ request }) => void request.settle()), [tabs])
  function create(view: NewView): void {
    edits.flush()
    // This has to come before request() below, or the tab that was just asked for would be
    // cancelled too.
    for (const { request } of adding.current.values()) request.cancel()
    // Copies are told apart by the tab they are made from, and new tabs by their type. Two presses
    // on the same button therefore share one entry, while copies of two tabs get one each.
    const added = adding.current.getOrInsertComputed(view.duplicateOf ?? view.type, () => ({
      view,
      request: createAddPanelRequest({
        position: () => placeOf(router),
        canSelect: () => true,
        isListed: (id) => queryClient.getQueryData(queryKey)?.some((each) => each.id === id) ?? false,
        select: (id) => latest.current.select(id),
        // The view is read only when the request starts. By then added has been assigned and holds
        // the view of the latest press.
        create: () => app.createDashboardView(added.view),
        // A read of the list may have brought the new view already, and it must not appear twice.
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
    duplicate({ id, type, name, icon, ...drawn }) {
      // The drawn tab may be behind the store, so the copy takes the newest state. If the tab is
      // gone from the list, the drawn state serves.
      const { state } = find(id) ?? drawn
      create({ type, name: t('dashboard.tabs.copyName', { name }), state, icon, duplicateOf: id, afterId: id })
    },
    async rename({ id }, given) {
      const name = given.trim()
      // A blank name isn't a failure: the tab keeps its old name and nothing is sent.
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
      // Before the first tab and behind the last one there is no neighbour, and the move ends
      // here.
      const neighbour = tabs[tabs.findIndex((tab) => tab.id === id) + direction]
      if (!neighbour) return
      const ids = all.map((view) => view.id).filter((each) => each !== id)
      // Take the views a, h, b, c, where h has no tab. Moving a to the right finds b as its
      // neighbour. Without a the ids are h, b, c, so a goes in at 1 + 1 and the order becomes h,
      // b, a, c.
      ids.splice(ids.indexOf(neighbour.id) + (direction > 0 ? 1 : 0), 0, id)
      change((views) => ids.flatMap((each) => views.find((view) => view.id === each) ?? []))
      // The place is sent relative to the neighbour and not as a number, so views without a tab
      // don't disturb it.
      void send(app.reorderDashboardViews([id], direction > 0 ? { after: neighbour.id } : { before: neighbour.id }))
    },
    remove({ id }) {
      change((views) => views.filter((view) => view.id !== id))
      void send(app.deleteDashboardView(id))
    },
  }
}
