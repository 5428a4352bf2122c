import { isRecord, recordOf, textOf } from '#common/json/read.ts'

/** A session that an agent has started beside the one it was asked in. */
export interface SubagentLinkBeat {
  type: 'subagent-link'
  /** The session that the announcement came through. */
  sessionId: string
  signal: SubagentLinkSignal
}

export type SubagentEnd = 'completed' | 'failed' | 'cancelled'

export type SubagentLinkSignal =
  | { kind: 'session-spawned'; parentSessionId: string; childSessionId: string; toolCallId?: string }
  | { kind: 'session-announced'; parentSessionId: string; childSessionId: string; info: AnnouncedChild }
  | { kind: 'session-ended' | 'marked-ended'; childSessionId: string; end: SubagentEnd }
  | { kind: 'marked-child'; childSessionId: string; parentSessionId: string }
  | { kind: 'agent-started'; agentId: string; toolCallId: string }
  | { kind: 'agent-ended'; agentId: string; end: 'completed' | 'failed'; reason?: string }

export interface AnnouncedChild {
  title: string | undefined
  description: string | undefined
  /** Whether the child can be cancelled; absent when the agent doesn't say what it can. */
  cancel?: boolean
  state?: { state: unknown; stopReason: unknown }
}

/** Reads the params of an announcement. The list is empty when it names no child. */
export function parseSessionAnnouncement(params: unknown): SubagentLinkBeat[] {
  if (!isRecord(params) || typeof params.sessionId !== 'string' || !isRecord(params.update)) return []
  const { sessionId, update } = params
  const childSessionId = textOf(update.sessionId)
  if (!childSessionId) return []
  const capabilities = recordOf(update.capabilities)
  const state = recordOf(update.state)
  const info = {
    title: textOf(update.title),
    description: textOf(update.description),
    ...(capabilities && { cancel: isRecord(capabilities.cancel) }),
    ...(state && { state: { state: state.state, stopReason: state.stopReason } }),
  }
  return [
    {
      type: 'subagent-link',
      sessionId,
      signal: { kind: 'session-announced', parentSessionId: sessionId, childSessionId, info },
    },
  ]
}
