import type { GetAdapterMap } from '#backend/agents/adapters/agent-adapter.ts'
import type { NativeHookRunEvent } from '#backend/agents/sessions/tracking/native-hook-runs.ts'
import { locationKey } from '#backend/storage/tables/location-keys.ts'
import type { AcpAgentSession } from '../agent-session.ts'

/** What an agent program reports through its hooks. */
export interface HookEvent extends NativeHookRunEvent {
  /** The folder in which the program works. */
  cwd?: string
  /** The session whose agent started the program, and in which of its runs. */
  origin?: { originId: string; clientRunId?: string }
}

/** A child agent program, as its runs are recorded. */
export interface SubagentRunStart {
  adapterId: string
  conversationId: string
  /** When the program was started, in milliseconds. */
  startedAt: number
  transcriptPath?: string
}

/**
 * Agent programs that run as chats report the same hook events as those that somebody started outside. Whoever follows
 * the outside ones asks here first, so that no chat appears a second time.
 */
export interface OwnedHookEvents {
  /** Finds the session of an event. `claimed`: it belongs to one of the manager's. */
  claimsHookEvent(
    event: HookEvent,
    adapterId: string,
    parents?: { childOf?: string; subagentOf?: string },
  ): 'claimed' | undefined
  /** Takes an event of a program that the parent's agent started. `seeded`: it is repeated from an earlier run. */
  routeSubagentHook(
    parentSessionId: string,
    event: HookEvent,
    adapterId: string,
    options?: { seeded?: boolean },
  ): { parentSessionId: string; followed: boolean }
}

export interface OwnedHookNeighbours {
  getAdapterMap: GetAdapterMap
  /** Live sessions, and sessions that are being started. */
  listChatSessions: () => Iterable<AcpAgentSession>
  getLiveChatSession: (sessionId: string) => AcpAgentSession | undefined
  /** Whether the manager runs this session, as a chat or in a terminal. */
  drives: (sessionId: string) => boolean
  /** Whether an agent in a terminal is known to hold this conversation. */
  hasPlatformSession: (adapterId: string, conversationId: string) => boolean
  /** The run whose receipt the event carries, while it is alive. */
  liveReceiptRun: (event: HookEvent) => { sessionId: string } | undefined
  /** Whether the event carries the proof of a session that it belongs to. */
  stampTrusted: (event: HookEvent) => boolean
  subagentRuns: { started(parentSessionId: string, run: SubagentRunStart): void }
}

export function createOwnedHookEvents(neighbours: OwnedHookNeighbours): OwnedHookEvents {
  const { getAdapterMap, listChatSessions, getLiveChatSession, liveReceiptRun } = neighbours

  function isOwned(event: HookEvent, adapterId: string, { childOf, subagentOf }: Parents): boolean {
    const sessions = [...listChatSessions()].filter((session) => session.adapterId === adapterId)
    if (getAdapterMap().get(adapterId)?.hooks?.parseNativeHookPayload) {
      const run = liveReceiptRun(event)
      return sessions.some(({ id }) => id === run?.sessionId)
    }
    if (sessions.some((session) => session.conversationId === event.sessionId)) return true
    if (childOf || subagentOf || neighbours.stampTrusted(event)) return false
    if (event.origin) return neighbours.drives(event.origin.originId)
    if (neighbours.hasPlatformSession(adapterId, event.sessionId)) return false
    return sessions.some((session) => mayBeOf(session, event))
  }

  return {
    claimsHookEvent: (event, adapterId, parents = {}) => (isOwned(event, adapterId, parents) ? 'claimed' : undefined),

    routeSubagentHook(parentSessionId, event, adapterId, { seeded = false } = {}) {
      const answer = (followed: boolean) => ({ parentSessionId, followed })
      const parent = getLiveChatSession(parentSessionId)
      if (!parent?.followsSubagents()) return answer(false)
      const { origin } = event
      if (origin?.originId === parentSessionId && (origin.clientRunId ?? parent.originRunId) !== parent.originRunId) {
        parent.endSubagentRun(adapterId, event.sessionId)
        return answer(false)
      }
      if (seeded) return answer(true)
      const adapterName = getAdapterMap().get(adapterId)?.name ?? adapterId
      const { change, run } = parent.noteSubagentHook({ adapterId, adapterName }, event)
      if (change === 'started') {
        const { conversationId, startedAt, transcriptPath } = run
        neighbours.subagentRuns.started(parentSessionId, {
          adapterId,
          conversationId,
          startedAt,
          ...(transcriptPath && { transcriptPath }),
        })
      }
      return answer(true)
    },
  }
}

type Parents = NonNullable<Parameters<OwnedHookEvents['claimsHookEvent']>[2]>

/**
 * Whether the event may come from a session that doesn't know its conversation yet: an agent that is just starting
 * reports from its folder.
 */
function mayBeOf(session: AcpAgentSession, { cwd }: HookEvent): boolean {
  const isStarting = session.getAcpSessionId() === undefined && session.hasAgentProcess()
  return isStarting && Boolean(cwd) && locationKey(session.worktreePath) === locationKey(cwd!)
}
