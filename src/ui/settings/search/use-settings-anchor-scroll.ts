/*
 * Follows the address of a settings page: a hash that belongs to the page is revealed, otherwise
 * the page scrolls to its top. Two fields of the history state steer this: `locateAnchor` asks for
 * a highlight, and `uiFocus` set to 'leave' keeps the focus where it is. The latter is used once
 * and then cleared by a navigation that replaces the entry.
 */
import { useLocation, useRouter } from '@tanstack/react-router'
import { useEffect, useEffectEvent, useRef } from 'react'
import { findSetting } from '#contract/settings/catalog.ts'
import { contextOf } from '#ui/foundation/routes/page-context.ts'
import { agentsQuery } from '#ui/foundation/cache/agents-query.ts'
import { settingOfAnchor, settingsEntriesForChannel } from '#ui/foundation/settings/settings-entries.ts'
import { useRevealSettingAnchor } from './use-reveal-setting-anchor.ts'

/** The history entries whose place was already highlighted: going back and forth to them only scrolls. */
const servedEntries = new Set<string>()

/** Brings what the address names into view, whenever the address changes. */
export function useSettingsAnchorScroll(container: HTMLElement | null): void {
  const router = useRouter()
  const location = useLocation()
  const { pathname, hash, state } = location
  const reveal = useRevealSettingAnchor()
  const rewritten = useRef<string>(undefined)

  // A setting counts by its section, so this also holds for one that isn't rendered now; the
  // reveal then deals with its absence.
  const isOnPage = useEffectEvent((anchor: string) => {
    const { pages, client, queryClient } = contextOf(router)
    const page = pages.settings.listPages().find(({ path }) => path === pathname)
    const settingId = settingOfAnchor(anchor)
    const adapters = queryClient.getQueryData(agentsQuery(client).queryKey) ?? []
    const entry = settingId === undefined ? undefined : findSetting(settingsEntriesForChannel(adapters), settingId)
    const sectionId = entry?.sectionId ?? anchor
    return page?.sections.some(({ id }) => id === sectionId) ?? false
  })

  const clearState = useEffectEvent(() => {
    rewritten.current = `${pathname}#${hash}`
    void router.navigate({ to: pathname, search: location.search, hash, replace: true, state: {} } as never)
  })

  useEffect(() => {
    if (!container) return undefined
    // Clearing the state changes neither path nor hash, but runs this effect again. Without this
    // return it would scroll a second time and, with 'leave' now gone, take the focus.
    if (rewritten.current === `${pathname}#${hash}` && state.locateAnchor === undefined) return undefined
    rewritten.current = undefined
    const leavesFocus = state.uiFocus === 'leave'
    if (!hash || !isOnPage(hash)) {
      container.scrollTo({ top: 0 })
      if (leavesFocus) clearState()
      return undefined
    }
    const request = state.locateAnchor === hash ? state.__TSR_key : undefined
    return reveal(container, hash, {
      mark: request !== undefined && !servedEntries.has(request),
      focus: !leavesFocus,
      onArrive() {
        // Noted only on arrival, so a reveal that was cut short still highlights the next time.
        if (request !== undefined) servedEntries.add(request)
        if (leavesFocus) clearState()
      },
      onGiveUp(navigated) {
        if (leavesFocus && !navigated) clearState()
      },
    })
  }, [container, pathname, hash, state, reveal])
}
