import type { AnyRouter, HistoryState, ParsedLocation } from '@tanstack/react-router'
import { appLinkScheme } from '#common/links/link-route.ts'
import { getHostBridge } from '../host-bridge.ts'
import { leaveLauncherFor } from '../launcher/launcher-state.ts'
import { createPageValue } from '../page-value.ts'
import type { PlaceNavigation } from './to-place.ts'
import { frameKindOf, windowKindOfHash } from './window-kind.ts'

declare module '@tanstack/react-router' {
  interface HistoryState {
    /** Marks the page beneath open settings: without a difference in it, the router would see nothing to do. */
    settingsAbove?: string
  }
}

const pageBeneath = { to: '.', search: true, hash: true, params: true }

/** Whether the window's frame draws the settings over the page that is shown, and so keeps that page as it is. */
export const drawsSettingsOver = createPageValue(false)

/** The settings' place that lies over the window's page; its address is the one that the window shows. */
export interface SettingsPlace {
  href: string
  state: HistoryState
}

export function findSettingsPlace({ maskedLocation }: ParsedLocation): SettingsPlace | undefined {
  if (!maskedLocation || windowKindOfHash(maskedLocation.pathname) !== 'settings') return undefined
  const { state } = maskedLocation
  const { __tempLocation: _page, __tempKey: _key, ...own } = state
  return { href: maskedLocation.href, state: own }
}

/** From the launcher's own window, which shows nothing else, to the settings in a main one. */
export function findSettingsElsewhere({ to, state }: PlaceNavigation): (() => Promise<void>) | undefined {
  const open = getHostBridge()?.protocol?.openOnThisComputer
  if (!open || frameKindOf(location) !== 'launcher') return undefined
  const id = state?.locateAnchor?.replace(/^setting-/, '') ?? to.split('/')[2]
  return async () => {
    await open(`${appLinkScheme}://settings${id ? `/${id}` : ''}`)
  }
}

/** Stays on the page beneath, under the address of the settings. */
export async function openSettingsPlace(
  router: AnyRouter,
  navigation: PlaceNavigation | { href: string; state?: HistoryState },
  { replace = false, ignoreBlocker = false } = {},
): Promise<void> {
  // The settings themselves go on to another page of theirs whatever blocks the way, also under an open launcher.
  if (!ignoreBlocker) leaveLauncherFor({ focus: navigation.state?.uiFocus })
  const { latestLocation } = router
  const isPage = windowKindOfHash(latestLocation.pathname) === 'settings'
  if (isPage || !drawsSettingsOver.read()) return router.navigate({ ...navigation, replace } as never)
  const isOpening = !findSettingsPlace(latestLocation)
  const mask = 'href' in navigation ? { ...toNavigation(navigation.href), state: navigation.state } : navigation
  const settingsAbove = router.buildLocation(mask as never).href
  await router.navigate({ ...pageBeneath, state: { settingsAbove }, replace, ignoreBlocker, mask } as never)
  if (isOpening && !replace) entriesBeneath.set(router, router.history.location.state.__TSR_index - 1)
}

function toNavigation(href: string): PlaceNavigation {
  const { pathname, searchParams, hash } = new URL(href, 'page:/')
  return { to: pathname, search: Object.fromEntries(searchParams), ...(hash && { hash: hash.slice(1) }) }
}

/** The place in the history from which each window opened its settings. */
const entriesBeneath = new WeakMap<AnyRouter, number | undefined>()

/** Back to the page beneath, as if the settings had never been opened. */
export function leaveSettingsPlace(router: AnyRouter): void {
  const before = entriesBeneath.get(router)
  const now = router.history.location.state.__TSR_index
  // After a reload, nobody knows where that was.
  if (before !== undefined && now > before) router.history.go(before - now)
  else void router.navigate({ ...pageBeneath, state: {}, replace: true, ignoreBlocker: true } as never)
}

/** For a page beneath that notes in its address what it shows: the settings stay over it. */
export function changePageBeneath(router: AnyRouter, search: object): void {
  const place = findSettingsPlace(router.latestLocation)
  if (!place) return
  const mask = { ...toNavigation(place.href), state: place.state }
  const state = { settingsAbove: place.href }
  void router.navigate({ ...pageBeneath, search, state, replace: true, ignoreBlocker: true, mask } as never)
}
