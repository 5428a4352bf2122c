import { createPageValue, usePageValue } from '../page-value.ts'

/** The panel with what a new profile is to be given: agents, trackers and folders. One per page. */
export interface SetupPanelState {
  setupPanelOpen: boolean
  /** Where it was opened from. */
  setupPanelSurface: string
}

const state = createPageValue<SetupPanelState>({ setupPanelOpen: false, setupPanelSurface: 'header' })

export const useSetupPanelState = (): SetupPanelState => usePageValue(state)

export const openSetupPanel = (setupPanelSurface: string): void =>
  state.set({ setupPanelOpen: true, setupPanelSurface })

export const closeSetupPanel = (): void => state.set({ ...state.read(), setupPanelOpen: false })
