import type { AnyRouter, HistoryState } from '@tanstack/react-router'
import { leaveLauncherFor } from '../launcher/launcher-state.ts'
import {
  decidePlaceNavigation,
  emptyPlaceHistory,
  nextPlaceHistory,
  type Place,
  type PlaceHistory,
} from './place-history.ts'
import { findSettingsElsewhere, openSettingsPlace } from './settings-place.ts'

declare module '@tanstack/react-router' {
  interface HistoryState {
    /** `leave`: the place that is gone to leaves the keyboard's focus where it is. */
    uiFocus?: 'leave'
    /** The anchor that a settings page is to scroll to and highlight. */
    locateAnchor?: string
  }
}

export interface PlaceNavigation {
  to: string
  params?: Record<string, string>
  search?: object
  state?: HistoryState
  hash?: string
}

/** Only a window's own router has one; a router inside an overlay doesn't. */
const histories = new WeakMap<AnyRouter, PlaceHistory>()

export function followPlaces(router: AnyRouter): void {
  const note = () => {
    const { href, state } = router.history.location
    histories.set(router, nextPlaceHistory(histories.get(router) ?? emptyPlaceHistory, href, state.__TSR_index))
  }
  note()
  // Not the history's own listeners: the router loads by itself only while those are none.
  router.subscribe('onBeforeNavigate', note)
}

export async function toPlace(
  router: AnyRouter,
  place: Place,
  navigation: PlaceNavigation,
  { exactSearch = false } = {},
): Promise<void> {
  const history = histories.get(router)
  const openElsewhere = place === 'settings' && findSettingsElsewhere(navigation)
  if (openElsewhere) return openElsewhere()
  if (history && place === 'settings') return openSettingsPlace(router, navigation)
  if (history) {
    leaveLauncherFor({ focus: navigation.state?.uiFocus })
    const { pathname: path, searchStr: search } = router.buildLocation(navigation as never)
    const hasState = navigation.state !== undefined
    const decision = decidePlaceNavigation(place, { history, path, search, exactSearch, hasState })
    if (decision.mode === 'back' && router.history.canGoBack()) return router.history.go(decision.delta)
  }
  await router.navigate(navigation as never)
}
