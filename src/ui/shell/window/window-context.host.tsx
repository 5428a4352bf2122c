import { useQuery } from '@tanstack/react-query'
import { useRouterState } from '@tanstack/react-router'
import { useEffect } from 'react'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { getHostBridge } from '#ui/foundation/host-bridge.ts'
import { usePageValue } from '#ui/foundation/page-value.ts'
import { findSettingsPlace } from '#ui/foundation/routes/settings-place.ts'
import type { HostSlot } from '#ui/foundation/slots/slots.ts'
import { attentionQueries } from '#ui/shell/attention/attention-queries.ts'
import { contextOfPlace, shownPreview, subjectOfPlace } from './window-context.ts'

/** Tells the desktop what this window shows, which names it. */
function WindowContextHost() {
  const { tasks, sessions } = attentionQueries(useBackendClient())
  const place = useRouterState({
    select: ({ location }) => ({
      // Open settings hide the page beneath them.
      pathname: findSettingsPlace(location)?.href ?? location.pathname,
      search: location.search,
    }),
  })
  const { taskId, sessionId } = subjectOfPlace(place)
  // What is selected is a text, so the changes of other tasks and sessions draw nothing anew.
  const taskName = useQuery({ ...tasks, select: (all) => all.find(({ id }) => id === taskId)?.name ?? '' })
  const sessionName = useQuery({ ...sessions, select: (all) => all.find(({ id }) => id === sessionId)?.label ?? '' })
  const name = taskId === undefined ? sessionName.data : taskName.data
  const context = JSON.stringify(contextOfPlace(place, name, usePageValue(shownPreview)))
  useEffect(() => getHostBridge()?.window?.reportContext?.(JSON.parse(context)), [context])
  return null
}

export default { windows: ['main', 'overlay'], gates: 'inside', Component: WindowContextHost } satisfies HostSlot
