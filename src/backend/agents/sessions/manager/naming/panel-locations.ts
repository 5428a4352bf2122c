import {
  parsePanelLocation,
  renderPanelLocationBlock,
  type PanelLocation,
} from '#backend/agents/sessions/context/panel-location.ts'
import type { NamingRoom } from './naming-room.ts'

/** Where the user of a chat with the docked assistant is, and which window reports it. */
export interface HeldPanelLocation {
  location?: PanelLocation
  asker?: unknown
  callerId?: string
}

/**
 * Takes a report of where the user is. One that can't be read leaves the last. The chat follows the window that
 * reports.
 */
export function setPanelLocation({ memory }: NamingRoom, id: string, report: unknown, callerId?: string): void {
  const location = parsePanelLocation(report, id)
  if (!location) return
  memory.panelLocations.set(id, { ...memory.panelLocations.get(id), location, ...(callerId && { callerId }) })
}

/** Where the user of the chat is. Undefined for every session but a chat of the docked assistant. */
export const findPanelLocation = ({ db, memory }: NamingRoom, id: string): HeldPanelLocation | undefined =>
  db.getSessionMetadata(id)?.scope === 'panel' ? memory.panelLocations.get(id) : undefined

/** A block for each prompt of the chat that says where its user is. Undefined for every other session. */
export function panelLocationBlock({ db, memory, records }: NamingRoom, id: string): string | undefined {
  const location = memory.panelLocations.get(id)?.location
  if (!location) return undefined
  const { page, settingsPage, taskId, sessionIds = [] } = location
  const task = taskId ? db.getTask(taskId) : undefined
  const places = taskId ? db.getTaskWorktreeEntries(taskId).map(({ branch, worktreeId }) => branch ?? worktreeId) : []
  const sessions = sessionIds.flatMap((sessionId) => records.findSessionRecord(sessionId) ?? [])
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
