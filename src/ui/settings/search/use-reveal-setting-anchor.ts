/*
 * Brings an anchor into view although its page may still be rendering or loading. A reveal waits
 * for the element to appear in the container, then for the first reads of active queries, and only
 * then scrolls, highlights and focuses. If the element doesn't appear in time, it falls back to a
 * section's page or to a search for the setting. One abort signal runs through both waits, so a
 * caller that gives up gets no callback afterwards.
 */
import { useQueryClient, type QueryClient } from '@tanstack/react-query'
import { useRouter } from '@tanstack/react-router'
import { useCallback } from 'react'
import { findSetting } from '#contract/settings/catalog.ts'
import { listFocusable } from '#ui/components/primitives/layers/focusable.ts'
import { toast } from '#ui/components/toasts/toast.tsx'
import { isCompactLayout } from '#ui/foundation/compact-layout.ts'
import { agentsQuery } from '#ui/foundation/cache/agents-query.ts'
import { logFailure } from '#ui/foundation/diagnostics/page-log.ts'
import { contextOf } from '#ui/foundation/routes/page-context.ts'
import type { PlaceNavigation } from '#ui/foundation/routes/to-place.ts'
import { translate } from '#ui/foundation/settings/locale.tsx'
import {
  settingOfAnchor,
  settingsEntriesForChannel,
  settingsLocation,
} from '#ui/foundation/settings/settings-entries.ts'
import { findSettingsSection } from '#ui/foundation/settings/settings-registry.ts'
import { requestSettingsAnchorReveal } from './reveal-requests.ts'
import { settingsSearch } from './search-store.ts'

interface RevealOptions {
  /** Highlights the place once. */
  mark?: boolean
  /** Moves the keyboard's focus there. */
  focus?: boolean
  /**
   * Runs last, after the scrolling and focusing, and not at all when the reveal is given up.
   */
  onArrive?: () => void
  /** `navigated`: another place is shown instead. */
  onGiveUp?: (navigated: boolean) => void
}

interface RevealWaits {
  /** For the place to appear. */
  timeoutMs?: number
  /** For what loads above it, which would push it away. */
  maxWaitMs?: number
}

export type RevealAnchor = (container: HTMLElement, anchor: string, options?: RevealOptions) => () => void

/** Scrolls to an anchor of a settings page, once it is there. What the operation answers gives it up. */
export function useRevealSettingAnchor({ timeoutMs = 4000, maxWaitMs = 1500 }: RevealWaits = {}): RevealAnchor {
  const router = useRouter()
  const queryClient = useQueryClient()
  return useCallback<RevealAnchor>(
    (container, anchor, { mark = false, focus = true, onArrive, onGiveUp } = {}) => {
      const abandoned = new AbortController()
      const { signal } = abandoned
      async function reveal() {
        const found = await waitForAnchor(container, anchor, timeoutMs, signal)
        // An abort ends the wait with null too, so this check must come before the one for a
        // missing element; otherwise leaving the page would start the fallback navigation.
        if (signal.aborted) return
        if (!found) return onGiveUp?.(showInstead({ router, anchor, focus }))
        await waitForReads(queryClient, maxWaitMs, signal)
        if (signal.aborted) return
        found.scrollIntoView({ block: 'start' })
        if (mark) highlight(found)
        // Goes to the first focusable element inside, or to the place itself when there is none.
        // `preventScroll` keeps the focus from shifting what was just scrolled to.
        if (focus) (listFocusable(found)[0] ?? found).focus({ preventScroll: true })
        onArrive?.()
      }
      logFailure('revealing a setting', reveal())
      return () => abandoned.abort()
    },
    [router, queryClient, timeoutMs, maxWaitMs],
  )
}

/**
 * Taking the mark away when the animation ends lets a later reveal of the same element set it
 * afresh.
 */
function highlight(element: HTMLElement) {
  element.dataset.located = ''
  element.addEventListener('animationend', () => delete element.dataset.located, { once: true })
}

/**
 * Answers the element, or null on timeout or abort. Whichever comes first settles the promise,
 * later calls of `resolve` change nothing, and `finally` releases the observer, the timer and the
 * listener.
 */
function waitForAnchor(container: HTMLElement, anchor: string, timeoutMs: number, signal: AbortSignal) {
  const { promise, resolve } = Promise.withResolvers<HTMLElement | null>()
  const look = () => {
    // Escaped, because a dot in an anchor would otherwise be read as the start of a class
    // selector.
    const element = container.querySelector<HTMLElement>(`#${CSS.escape(anchor)}`)
    if (element) resolve(element)
    else requestSettingsAnchorReveal(anchor)
  }
  const observer = new MutationObserver(look)
  observer.observe(container, { childList: true, subtree: true })
  const giveUp = () => resolve(null)
  const timer = setTimeout(giveUp, timeoutMs)
  signal.addEventListener('abort', giveUp)
  // Only after the observer is in place, so that changes which the request causes aren't missed;
  // an element that is already there resolves at once.
  look()
  return promise.finally(() => {
    observer.disconnect()
    clearTimeout(timer)
    signal.removeEventListener('abort', giveUp)
  })
}

/** Until everything that the page shows has been read once. */
function waitForReads(queryClient: QueryClient, maxWaitMs: number, signal: AbortSignal): Promise<void> {
  // Only active reads without any data count, so refreshing what is already shown doesn't hold up
  // the scrolling.
  const isSettled = () =>
    queryClient.isFetching({ type: 'active', predicate: ({ state }) => state.data === undefined }) === 0
  if (isSettled()) return Promise.resolve()
  const { promise, resolve } = Promise.withResolvers<void>()
  const unsubscribe = queryClient.getQueryCache().subscribe(() => isSettled() && resolve())
  // After this time, 1500 ms by default, the scrolling goes ahead even if a read is still running.
  const timer = setTimeout(resolve, maxWaitMs)
  const giveUp = () => resolve()
  signal.addEventListener('abort', giveUp)
  return promise.finally(() => {
    unsubscribe()
    clearTimeout(timer)
    signal.removeEventListener('abort', giveUp)
  })
}

/** For an anchor that the page doesn't show now: leads to the nearest place. Answers whether it went there. */
function showInstead({
  router,
  anchor,
  focus,
}: {
  router: ReturnType<typeof useRouter>
  anchor: string
  focus: boolean
}): boolean {
  const { pages, client, queryClient } = contextOf(router)
  // Replaces the history entry, so that going back doesn't lead to the anchor that wasn't found.
  // Without `focus`, the state tells useSettingsAnchorScroll to leave the focus alone on arrival
  // as well.
  const goTo = (place: PlaceNavigation) =>
    void router.navigate({
      to: place.to,
      search: place.search,
      hash: place.hash,
      replace: true,
      state: focus ? {} : { uiFocus: 'leave' },
    } as never)

  const settingId = settingOfAnchor(anchor)
  const adapters = queryClient.getQueryData(agentsQuery(client).queryKey) ?? []
  const entry = settingId === undefined ? undefined : findSetting(settingsEntriesForChannel(adapters), settingId)
  // When the anchor names no known setting, it is itself tried as the id of a section.
  const place = findSettingsSection(pages.settings, entry?.sectionId ?? anchor)
  if (!place) return false

  // Without a setting there is nothing to search for, and when its id is already the query,
  // searching again would change nothing. Both cases show a notice and go to the section or its
  // page.
  if (!entry || settingsSearch.getQuery() === entry.id) {
    toast.info({ title: translate('settings.link.notShown') })
    goTo((entry && settingsLocation(pages, { sectionId: entry.sectionId })) ?? { to: place.page.path })
    return true
  }
  if (focus) settingsSearch.searchFor(entry.id)
  else settingsSearch.setQuery(entry.id)
  // A wide window has the search beside every page; a narrow one has it before them.
  if (!isCompactLayout()) return false
  goTo({ to: '/settings' })
  return true
}
