import { recordOf } from '#common/json/read.ts'
import { createPageValue } from '#ui/foundation/page-value.ts'
import { createStoredValue } from '#ui/foundation/stored-value.ts'
import { openItemsOf, parseDashboardSearch, type DashboardSearch } from './dashboard-search.ts'
import { showOpenItem, type OpenItemsState } from './open-items.ts'

/** What an address says of the items beside the list. */
export type PanelSearch = Pick<DashboardSearch, 'item' | 'items' | 'pinned'>

export function openItemsState(search: PanelSearch): OpenItemsState {
  const open = openItemsOf(search)
  return { open, pinned: search.pinned ?? [], active: search.item ?? open.at(-1) ?? null, recent: recentPanels.read() }
}

const mostRecent = 50

/** The panels of the whole page in the order in which they were used: the last one first. */
const recentPanels = createPageValue<readonly string[]>([])

export function notePanelUse(id: string): void {
  const before = recentPanels.read()
  if (before[0] !== id) recentPanels.set([id, ...before.filter((each) => each !== id)].slice(0, mostRecent))
}

export const panelSearch = ({ open, pinned, active }: OpenItemsState): PanelSearch => ({
  ...(active !== null && { item: active }),
  ...(open.length > 1 && { items: [...open] }),
  ...(pinned.length > 0 && { pinned: [...pinned] }),
})

const mostTabs = 50

/** The items that were open beside the list of each tab. */
const byTab = createStoredValue('dashboardPanels', (stored) => recordOf(stored) ?? {})

export const readTabPanels = (tabId: string): PanelSearch =>
  panelSearch(openItemsState(parseDashboardSearch(recordOf(byTab.read()[tabId]) ?? {})))

export function keepTabPanels(tabId: string, panels: PanelSearch): void {
  const isEmpty = openItemsOf(panels).length === 0
  if (isEmpty && byTab.read()[tabId] === undefined) return
  byTab.update((stored) => {
    const others = Object.entries(stored).filter(([id]) => id !== tabId)
    return Object.fromEntries([...others, ...(isEmpty ? [] : [[tabId, panels] as const])].slice(-mostTabs))
  })
}

/** An address that names one item leads to it beside what the tab had open. */
export function panelsFor(tabId: string, asked: PanelSearch): PanelSearch {
  // An address says more than that, which is another tab's perhaps.
  if (asked.items) return panelSearch(openItemsState(asked))
  const kept = readTabPanels(tabId)
  return asked.item === undefined ? kept : panelSearch(showOpenItem(openItemsState(kept), asked.item))
}
