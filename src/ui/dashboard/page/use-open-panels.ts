import { useNavigate } from '@tanstack/react-router'
import { useEffect, useMemo } from 'react'
import { useCompactLayout } from '#ui/foundation/compact-layout.ts'
import { usePageValue } from '#ui/foundation/page-value.ts'
import { useTasks, useUnlistedTasks } from '#ui/work/tasks/tasks.ts'
import { usePendingLaunches } from '#ui/tasks/launch/pending-launches.ts'
import { openItemLinks } from '../items/open-item-links.ts'
import { focusListRow, focusPanel } from '#ui/shell/panels/panel-focus.ts'
import { useFocusNeighbourAfterRemoval } from '../panels/use-focus-neighbour.ts'
import { usePanelFormation, type PanelFormation } from '../preview/panel-formation.ts'
import { listCollapsed } from './list-collapsed.ts'
import {
  closeGoneItems,
  listGoneItems,
  openGroup,
  pressOpenItem,
  showOpenItem,
  type OpenItemsState,
} from './open-items.ts'
import { leftPanels, maximizedTab } from './panel-view.ts'
import { notePanelUse, openItemsState, panelSearch } from './tab-panels.ts'
import type { useDashboardPage } from './use-dashboard-page.ts'
import { useWindowPreview } from './use-window-preview.ts'

/** The items beside the list, and what the person does with them. */
export interface OpenPanels extends OpenItemsState {
  /** The active one, where it fills the view. */
  soloId: string | null
  formation: PanelFormation
  /** Opens an item beside the others, or closes it. */
  toggle: (id: string) => void
  /** Opens all of these that there is room for. */
  openAll: (ids: readonly string[]) => void
  /** Shows an item in place of the one that the person works in. */
  replaceActive: (id: string) => void
  activate: (id: string) => void
  togglePin: (id: string) => void
  toggleSolo: (id: string) => void
  toggleFormation: () => void
  /** Takes away what covers the list. On a phone those are the panels: several stay open behind it, one is closed. */
  showList: () => void
  /** Changes places with the panel so many places on. */
  move: (id: string, steps: number) => void
}

type DashboardPage = Pick<ReturnType<typeof useDashboardPage>, 'search' | 'readSearch' | 'tab'>

/** What the address names, without what is gone: `asked` as it is drawn, `readAsked` as the person left it last. */
function useOpenItems({ search, readSearch }: DashboardPage) {
  const { item, items, pinned } = search
  const named = useMemo(
    () => openItemsState({ ...(item && { item }), ...(items && { items }), ...(pinned && { pinned }) }),
    [item, items, pinned],
  )
  const { data: tasks } = useTasks()
  const links = usePageValue(openItemLinks)
  const launches = usePendingLaunches()
  const isOnItsWay = (id: string) => launches.some(({ launch }) => launch.taskId === id)
  const unlisted = useUnlistedTasks(named.open.filter((id) => !isOnItsWay(id)))
  const isOther = (id: string) =>
    id in links ||
    isOnItsWay(id) ||
    // It may stand further back in the archive.
    (unlisted.has(id) && unlisted.get(id) !== null)
  const gone = JSON.stringify(listGoneItems(named, tasks, isOther))
  return {
    asked: useMemo(() => closeGoneItems(named, JSON.parse(gone) as string[]), [named, gone]),
    readAsked: () => closeGoneItems(openItemsState(readSearch()), JSON.parse(gone) as string[]),
  }
}

const nothingOpen: OpenItemsState = { open: [], pinned: [], active: null }

/** The panels beside the list of the page's tab. */
export function useOpenPanels(page: DashboardPage): OpenPanels {
  const { id: tabId = '' } = page.tab ?? {}
  const navigate = useNavigate()
  const compact = useCompactLayout()
  const { asked, readAsked } = useOpenItems(page)
  const address = JSON.stringify(panelSearch(asked))
  const isLeft = usePageValue(leftPanels) === address && compact
  const state = isLeft ? nothingOpen : asked
  const formation = usePanelFormation(tabId)
  const isMaximized = usePageValue(maximizedTab) === tabId
  const { open, active } = state
  useWindowPreview(state)
  useEffect(() => {
    if (active !== null) notePanelUse(active)
  }, [active])
  const isNothingOpen = asked.active === null
  useEffect(() => {
    if (isMaximized && isNothingOpen) maximizedTab.set(null)
  }, [isMaximized, isNothingOpen])
  const focusNeighbour = useFocusNeighbourAfterRemoval(open, (neighbour, closed) =>
    neighbour !== null && open.includes(neighbour) ? focusPanel(neighbour) : focusListRow(closed),
  )
  function change(update: (now: OpenItemsState) => OpenItemsState): void {
    const now = isLeft ? nothingOpen : readAsked()
    const next = update(now)
    if (next === now) return
    const { item: _item, items: _items, pinned: _pinned, ...others } = page.readSearch()
    void navigate({ to: '/dashboard', search: { ...others, ...panelSearch(next) }, replace: true })
  }
  const activate = (id: string) =>
    change((now) => (now.active === id || !now.open.includes(id) ? now : { ...now, active: id }))
  function toggle(id: string): void {
    maximizedTab.set(null)
    if (isLeft) {
      leftPanels.update(() => null)
      return change(() => showOpenItem(readAsked(), id))
    }
    if (open.includes(id)) focusNeighbour.mark(id)
    change((now) => pressOpenItem(now, id, 'toggle', now.open))
  }
  return {
    ...state,
    ...formation,
    soloId: isMaximized ? active : null,
    toggle,
    openAll(ids) {
      maximizedTab.set(null)
      change((now) => openGroup(now, ids))
    },
    replaceActive: (id) => change((now) => showOpenItem(now, id, now.active ?? undefined)),
    activate,
    togglePin: (id) =>
      change(({ pinned, ...now }) => ({
        ...now,
        pinned: pinned.includes(id) ? pinned.filter((each) => each !== id) : [...pinned, id],
      })),
    toggleSolo(id) {
      maximizedTab.set(isMaximized && active === id ? null : tabId)
      activate(id)
    },
    showList() {
      maximizedTab.set(null)
      if (listCollapsed.read()) listCollapsed.update(() => false)
      if (!compact || active === null) return
      if (open.length === 1) return toggle(active)
      focusNeighbour.mark(active)
      leftPanels.update(() => address)
    },
    move: (id, steps) =>
      change((now) => {
        const place = now.open.indexOf(id)
        const other = now.open[place + steps]
        if (place < 0 || place + steps < 0 || other === undefined) return now
        return { ...now, open: now.open.with(place, other).with(place + steps, id) }
      }),
  }
}
