import { useSyncExternalStore } from 'react'
import { ListenerSet } from '../client/event-hub.ts'
import type { LauncherSeed } from './launcher-seed.ts'

const launcherTabs = ['scratch', 'issues', 'prs'] as const
export type LauncherTab = (typeof launcherTabs)[number]

/** One per page. */
export interface LauncherState {
  launcherOpen: boolean
  launcherTab: LauncherTab | undefined
  launcherSeed: LauncherSeed | undefined
  /** Raised by every opening, each of which starts from fresh state. */
  launcherGeneration: number
  phoneDrawerOpen: boolean
}

let state: LauncherState = {
  launcherOpen: false,
  launcherTab: undefined,
  launcherSeed: undefined,
  launcherGeneration: 0,
  phoneDrawerOpen: false,
}
const changes = new ListenerSet<void>(reportError)

function change(fields: Partial<LauncherState>): void {
  state = { ...state, ...fields }
  changes.call()
}

export const readLauncherState = (): LauncherState => state
export const useLauncherState = (): LauncherState => useSyncExternalStore(changes.add, readLauncherState)

/** Shows the form for a new task over the page of a main window. */
export function openLauncher(tab?: LauncherTab, seed?: LauncherSeed): void {
  change({
    launcherOpen: true,
    launcherTab: launcherTabs.find((known) => known === tab),
    launcherSeed: seed,
    launcherGeneration: state.launcherGeneration + 1,
  })
}

export const closeLauncher = (): void => change({ launcherOpen: false, launcherSeed: undefined })

export function setPhoneDrawerOpen(open: boolean): void {
  if (open !== state.phoneDrawerOpen) change({ phoneDrawerOpen: open })
}
