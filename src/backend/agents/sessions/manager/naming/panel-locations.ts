import {
  parsePanelLocation,
  renderPanelLocationBlock,
  type PanelLocation,
} from '#backend/agents/sessions/context/panel-location.ts'
import type { ManagerContext } from '../manager-context.ts'
import { findSessionRecord } from '../records/session-records.ts'

/** Where the user of a chat of the docked assistant is, and who reports it. */
export interface HeldPanelLocation {
  location?: PanelLocation
  asker?: unknown
  callerId?: string
}

/** A report that can't be read leaves the last one. */
export function setPanelLocation({ memory }: ManagerContext, id: string, report: unknown): void {
  const location = parsePanelLocation(report, id)
  if (location) memory.panelLocations.set(id, { ...memory.panelLocations.get(id), location })
}

/** Goes into each prompt of the chat. Undefined for every other session. */
export function panelLocationBlock(context: ManagerContext, id: string): string | undefined {
  const { db, memory } = context
  const location = memory.panelLocations.get(id)?.location
  if (!location) return undefined
  const { page, settingsPage, taskId, sessionIds = [] } = location
  const task = taskId ? db.getTask(taskId) : undefined
  const places = taskId ? db.getTaskWorktreeEntries(taskId).map(({ branch, worktreeId }) => branch ?? worktreeId) : []
  const sessions = sessionIds.flatMap((sessionId) => findSessionRecord(context, sessionId) ?? [])
  return renderPanelLocationBlock(
    {
      page,
      settingsPage,
      ...(task && { task: { id: task.id, name: task.name, status: task.status, places } }),
      sessions: sessions.map(({ id: sessionId, label, adapterName: agentName, state, activityUnconfirmed }) => ({
        id: sessionId,
        label,
        agentName,
        state,
        activityUnconfirmed: activityUnconfirmed === true,
      })),
    },
    'orvane',
  )
}
