import { createPageValue, usePageValue } from '../page-value.ts'
import type { LauncherSeed } from './launcher-seed.ts'

const launcherTabs = ['scratch', 'issues', 'prs'] as const
export type LauncherTab = (typeof launcherTabs)[number]

/** One per page. */
export interface LauncherState {
  launcherOpen: boolean
  /** The part of the composer that is shown first. */
  launcherInitialTab: LauncherTab | undefined
  launcherSeed: LauncherSeed | undefined
  /** Raised by every opening, each of which starts from fresh state. */
  launcherGeneration: number
  phoneDrawerOpen: boolean
}

const state = createPageValue<LauncherState>({
  launcherOpen: false,
  launcherInitialTab: undefined,
  launcherSeed: undefined,
  launcherGeneration: 0,
  phoneDrawerOpen: false,
})
const change = (fields: Partial<LauncherState>) => state.set({ ...state.read(), ...fields })

export const readLauncherState = state.read
export const useLauncherState = (): LauncherState => usePageValue(state)

/** Shows the form for a new task over the page of a main window. */
export function openLauncher(tab?: LauncherTab, seed?: LauncherSeed): void {
  change({
    launcherOpen: true,
    launcherInitialTab: launcherTabs.find((known) => known === tab),
    launcherSeed: seed,
    launcherGeneration: readLauncherState().launcherGeneration + 1,
  })
}

/** Answer whether they could take the focus. */
const formsInPage = new Set<() => boolean>()

/** Where a form for a new task stands in the page, whoever wants one is led there. Answers how to take it back. */
export function offerFormInPage(focus: () => boolean): () => void {
  formsInPage.add(focus)
  return () => void formsInPage.delete(focus)
}

export function askForNewTask(): void {
  if (![...formsInPage].some((focus) => focus())) openLauncher()
}

export const closeLauncher = (): void => change({ launcherOpen: false, launcherSeed: undefined })

/** What a person has asked to see must not end up under the launcher, which keeps what was written there. */
export function leaveLauncherFor({ focus }: { focus?: 'stay' | 'leave' | undefined } = {}): void {
  if (focus !== 'leave' && readLauncherState().launcherOpen) closeLauncher()
}

export function setPhoneDrawerOpen(open: boolean): void {
  if (open !== readLauncherState().phoneDrawerOpen) change({ phoneDrawerOpen: open })
}
