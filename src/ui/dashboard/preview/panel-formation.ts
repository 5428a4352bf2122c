import { textsOf } from '#common/json/read.ts'
import { usePageValue } from '#ui/foundation/page-value.ts'
import { createStoredValue } from '#ui/foundation/stored-value.ts'

/** How open items stand beside the list: in one row that scrolls, or in several that fill the view. */
export type PanelFormation = 'strip' | 'grid'

const mostTabs = 50

/** The tabs of the dashboard whose items stand in several rows, the last changed one last. */
const gridTabs = createStoredValue<readonly string[]>('dashboardGridTabs', textsOf)

export function usePanelFormation(tabId = ''): { formation: PanelFormation; toggleFormation: () => void } {
  return {
    formation: usePageValue(gridTabs).includes(tabId) ? 'grid' : 'strip',
    toggleFormation: () =>
      gridTabs.update((ids) =>
        ids.includes(tabId) ? ids.filter((id) => id !== tabId) : [...ids, tabId].slice(-mostTabs),
      ),
  }
}
