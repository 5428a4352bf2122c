import type { WorkspaceTarget } from './workspace-target.ts'

/** Why a prompt or a session exists, when it wasn't a person who wrote it. */
export type SessionOrigin =
  | {
      kind: 'session'
      sessionId: string
      taskId?: string
      via: 'session_send' | 'session_start' | 'create_session'
      role?: string
    }
  | { kind: 'orvane'; reason: string }
  | { kind: 'subagent'; action: 'message' | 'stop'; toolCallId: string; name: string }
  | {
      kind: 'automation'
      runId: string
      phase: 'first' | 'follow_up'
      sourceKind: 'issue' | 'pr' | 'schedule'
      item: string
      workspace?: WorkspaceTarget
    }
