import { useEffect } from 'react'
import { parseJson } from '#common/json/read.ts'
import { parseChangesPanelState, type ChangesPanelState } from './panel-state.ts'

const storageKey = (panelKey: string) => `orvane.changes-panel.${panelKey}`

/** How a panel stood before its window was loaded anew. */
export const readPanelMemory = (panelKey: string): ChangesPanelState | undefined =>
  parseChangesPanelState(parseJson(sessionStorage.getItem(storageKey(panelKey)) ?? ''))

export function usePanelMemory(panelKey: string, state: ChangesPanelState | null): void {
  useEffect(() => {
    if (!state) return
    try {
      sessionStorage.setItem(storageKey(panelKey), JSON.stringify(state))
    } catch (err) {
      // The page goes on with it, and only the next one doesn't know it.
      reportError(err)
    }
  }, [panelKey, state])
}
