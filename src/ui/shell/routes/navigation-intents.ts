/*
 * Turns a request to show something into a navigation of this window. Tasks, sessions and notes go
 * through `showTask` and views through the dashboard, while a setting must first be looked up
 * among the pages this window has. The hook binds this to the current router and logs failures,
 * since its callers get no promise to wait for.
 */
import { useRouter, type AnyRouter } from '@tanstack/react-router'
import { useCallback } from 'react'
import type { UiTarget } from '#common/page-requests/page-requests.ts'
import type { NamedAdapter } from '#contract/settings/catalog.ts'
import { logFailure } from '#ui/foundation/diagnostics/page-log.ts'
import { contextOf } from '#ui/foundation/routes/page-context.ts'
import { showTask, type ShowOptions } from '#ui/foundation/routes/show-task.ts'
import { toPlace } from '#ui/foundation/routes/to-place.ts'
import { agentsQuery } from '#ui/foundation/cache/agents-query.ts'

export type NavigationIntent = UiTarget

/** Without the list, only the settings of single agents can't be found. */
export function readAdapters(router: AnyRouter): Promise<readonly NamedAdapter[]> {
  const { client, queryClient } = contextOf(router)
  // Takes the cached list if there is one and fetches it otherwise; a failed fetch gives an empty
  // list, so the lookup still goes on.
  return queryClient.ensureQueryData(agentsQuery(client)).catch(() => [])
}

export async function runNavigationIntent(router: AnyRouter, intent: NavigationIntent, options: ShowOptions) {
  const { dashboard, pages } = contextOf(router)
  switch (intent.kind) {
    case 'task':
      return showTask(router, { taskId: intent.taskId }, options)
    case 'session':
      return showTask(router, { taskId: intent.taskId, sessionId: intent.sessionId }, options)
    case 'note': {
      const { taskId, noteId, section } = intent
      // The section is left out altogether when it is empty or missing.
      return showTask(router, { taskId, note: { noteId, ...(section && { section }) } }, options)
    }
    case 'view':
      return dashboard.openView(router, intent.viewId, options)
    case 'setting': {
      // The catalogue is large, and no part of a window's start.
      const { findSettingLocation } = await import('#ui/foundation/settings/settings-entries.ts')
      const location = findSettingLocation(pages, await readAdapters(router), intent.settingId)
      // A setting with no place in this window leaves the person where they are, without an error.
      if (!location) return
      // Only 'leave' is passed on in the state, beside what the location already holds; any other
      // focus adds nothing.
      const state = { ...location.state, ...(options.focus === 'leave' && { uiFocus: options.focus }) }
      return toPlace(router, 'settings', { ...location, state })
    }
  }
}

export function useNavigationIntentRunner(): (intent: NavigationIntent, options: ShowOptions) => void {
  const router = useRouter()
  // Stays the same function while the router does, so effects can depend on it.
  return useCallback(
    (intent, options) => logFailure('running a navigation intent', runNavigationIntent(router, intent, options)),
    [router],
  )
}
