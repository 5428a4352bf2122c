import {
  createOwnedHookEvents,
  type OwnedHookNeighbours,
} from '#backend/agents/sessions/chat/hooks/owned-hook-events.ts'
import type { NamingRoom } from './naming-room.ts'

/** Whether the session runs here, or is about to. */
export const drives = ({ live, operations }: NamingRoom, id: string): boolean =>
  live.has(id) ||
  operations.has(id, 'start') ||
  operations.has(id, 'reconnect') ||
  operations.has(id, 'reconnect-request')

/** Announces the list of sessions, for those who change the rows of sessions that the manager doesn't run. */
export const announceSessions = ({ roster }: NamingRoom): void => roster.requestSessionsChanged()

/** Tells the hook server which events are those of the manager's chats. */
export function ownedHookEvents(room: NamingRoom, hooks: Pick<OwnedHookNeighbours, 'liveReceiptRun' | 'subagentRuns'>) {
  const { launching, live, terminals } = room
  return createOwnedHookEvents({
    ...hooks,
    getAdapterMap: launching.getAdapterMap,
    listChatSessions: () => live.acp.values(),
    getLiveChatSession: (id) => live.acp.get(id),
    drives: (id) => drives(room, id),
    hasPlatformSession: (adapterId, conversationId) => terminals.hasPlatformSession(adapterId, conversationId),
    stampTrusted: (event) => hooks.liveReceiptRun(event) !== undefined,
  })
}
