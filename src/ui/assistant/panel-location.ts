import { useRouterState } from '@tanstack/react-router'
import { useEffect } from 'react'
import { recordOf, textOf } from '#common/json/read.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { pageNames } from '#ui/foundation/routes/page-names.ts'
import { taskIdOfHash } from '#ui/foundation/routes/window-kind.ts'
import { useShownSessionIds } from '#ui/foundation/shown-sessions.ts'
import { useTask } from '#ui/work/tasks/tasks.ts'

/** What the person is looking at. */
export interface PanelLocation {
  page: 'dashboard' | 'task' | 'settings' | 'other'
  settingsPage?: string
  taskId?: string
  sessionIds?: string[]
  timeZone?: string
}

interface ShownPlace {
  pathname: string
  /** The task that the person works in beside the dashboard's list. */
  taskId: string | undefined
  sessionIds: readonly string[]
  isSettingsPage: (name: string) => boolean
}

/** `ownChatId`: the panel's own chat is nothing that it looks at. */
export function panelLocationFor(place: ShownPlace, ownChatId: string | null): PanelLocation {
  const { pathname, taskId, sessionIds, isSettingsPage } = place
  const [, first = '', second] = pathname.split('/')
  const shown = sessionIds.filter((id) => id !== ownChatId)
  const sessions = shown.length > 0 && { sessionIds: shown }
  if (first === 'settings') {
    return { page: 'settings', ...(second && isSettingsPage(second) && { settingsPage: second }) }
  }
  if (first === 'task-detail') {
    const task = taskId ?? taskIdOfHash(pathname)
    return { page: 'task', ...(task && { taskId: task }), ...sessions }
  }
  if (first === 'dashboard' || first === '') return { page: 'dashboard', ...(taskId && { taskId }), ...sessions }
  return { page: 'other' }
}

export function usePanelLocation(ownChatId: string | null): PanelLocation {
  const location = useRouterState({ select: (state) => state.location })
  // Open settings lie over the page, whose own address stays beneath theirs.
  const { pathname } = location.maskedLocation ?? location
  const sessionIds = useShownSessionIds()
  const { data: task } = useTask(textOf(recordOf(location.search)?.item))
  const place = {
    pathname,
    taskId: task?.id,
    sessionIds,
    isSettingsPage: (name: string) => pageNames.some((page) => page === `settings-${name}`),
  }
  return {
    ...panelLocationFor(place, ownChatId),
    timeZone: Intl.DateTimeFormat().resolvedOptions().timeZone,
  }
}

/** What the back end was told last of each chat. */
const reported = new Map<string, string>()

export const recordReportedLocation = (chatId: string, location: PanelLocation): void =>
  void reported.set(chatId, JSON.stringify(location))

/** Keeps the back end told of what the person of a chat is looking at. */
export function useReportPanelLocation(isOn: boolean, chatId: string | null): PanelLocation {
  const { agent, events } = useBackendClient()
  const location = usePanelLocation(chatId)
  const key = JSON.stringify(location)
  useEffect(() => {
    if (!isOn || chatId === null) return
    const report = () => {
      if (reported.get(chatId) === key) return
      reported.set(chatId, key)
      agent.setPanelLocation(chatId, JSON.parse(key)).catch(() => {
        if (reported.get(chatId) === key) reported.delete(chatId)
      })
    }
    report()
    return events.onReconnect?.(() => {
      reported.clear()
      report()
    })
  }, [isOn, chatId, key, agent, events])
  return location
}
