import { useNavigate } from '@tanstack/react-router'
import { useEffect, useMemo } from 'react'
import { useCompactLayout } from '#ui/foundation/compact-layout.ts'
import { usePageValue } from '#ui/foundation/page-value.ts'
import { useTasks } from '#ui/tasks/data/tasks.ts'
import { usePendingLaunches } from '#ui/tasks/launch/pending-launches.ts'
import { openItemLinks } from '../items/open-item-links.ts'
import { focusListRow, focusPanel } from '../panels/panel-focus.ts'
import { useFocusNeighbourAfterRemoval } from '../panels/use-focus-neighbour.ts'
import { usePanelFormation, type PanelFormation } from '../preview/panel-formation.ts'
import type { DashboardSearch } from './dashboard-search.ts'
import { listHidden } from './list-hidden.ts'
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

/** What the address names, without what is gone. */
function useOpenItems(search: DashboardSearch): OpenItemsState {
  const asked = useMemo(() => openItemsState(search), [search])
  const { data: tasks } = useTasks()
  const links = usePageValue(openItemLinks)
  const launches = usePendingLaunches()
  const isOther = (id: string) => id in links || launches.some(({ launch }) => launch.taskId === id)
  const gone = JSON.stringify(listGoneItems(asked, tasks, isOther))
  return useMemo(() => closeGoneItems(asked, JSON.parse(gone) as string[]), [asked, gone])
}

const nothingOpen: OpenItemsState = { open: [], pinned: [], active: null }

/** `tabId`: the tab of the dashboard beside whose list they stand. */
export function useOpenPanels(search: DashboardSearch, tabId = ''): OpenPanels {
  const navigate = useNavigate()
  const compact = useCompactLayout()
  const asked = useOpenItems(search)
  const address = JSON.stringify(panelSearch(asked))
  const isLeft = usePageValue(leftPanels) === address && compact
  const state = isLeft ? nothingOpen : asked
  const formation = usePanelFormation(tabId)
  const isMaximized = usePageValue(maximizedTab) === tabId
  const { open, pinned, active } = state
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
  function change(next: OpenItemsState): void {
    const { item: _item, items: _items, pinned: _pinned, ...others } = search
    void navigate({ to: '/dashboard', search: { ...others, ...panelSearch(next) }, replace: true })
  }
  function toggle(id: string): void {
    maximizedTab.set(null)
    if (isLeft) {
      leftPanels.update(() => null)
      return change(showOpenItem(asked, id))
    }
    if (open.includes(id)) focusNeighbour.mark(id)
    change(pressOpenItem(state, id, 'toggle', open))
  }
  return {
    ...state,
    ...formation,
    soloId: isMaximized ? active : null,
    toggle,
    openAll(ids) {
      maximizedTab.set(null)
      change(openGroup(state, ids))
    },
    replaceActive: (id) => change(showOpenItem(state, id, state.active ?? undefined)),
    activate: (id) => state.active !== id && change({ ...state, active: id }),
    togglePin: (id) =>
      change({ ...state, pinned: pinned.includes(id) ? pinned.filter((each) => each !== id) : [...pinned, id] }),
    toggleSolo(id) {
      maximizedTab.set(isMaximized && active === id ? null : tabId)
      if (active !== id) change({ ...state, active: id })
    },
    showList() {
      maximizedTab.set(null)
      if (listHidden.read()) listHidden.update(() => false)
      if (!compact || active === null) return
      if (open.length === 1) return toggle(active)
      focusNeighbour.mark(active)
      leftPanels.update(() => address)
    },
    move(id, steps) {
      const place = open.indexOf(id)
      const other = open[place + steps]
      if (place < 0 || place + steps < 0 || other === undefined) return
      change({ ...state, open: open.with(place, other).with(place + steps, id) })
    },
  }
}
