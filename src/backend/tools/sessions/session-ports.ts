/*
 * Gathers the services that the session tools depend on, along with the few pieces they share: the
 * id argument, the sentence for a vanished session and the lookup of a target. Tools take the
 * ports as one object and destructure what they need.
 */
import { z } from 'zod'
import type { ApprovalQueue } from '#backend/agents/sessions/approvals/approval-queue.ts'
import type { Inbox } from '#backend/agents/sessions/inbox/inbox-service.ts'
import type { AgentSessionManager } from '#backend/agents/sessions/manager/agent-session-manager.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import type { TranscriptSearch } from '#backend/storage/search/transcript-search.ts'
import type { FamilyPort } from '../family/family.ts'
import type { TaskCreationPort } from '../ports/creation/task-creation-port.ts'
import type { PlacesPort } from '../ports/places/places-port.ts'
import type { SessionRowContext } from '../ports/sessions/session-rows.ts'
import { unknownId } from '../server/refusals.ts'
import type { TranscriptReader } from '../transcript-reader/transcript-reader.ts'

/**
 * Pick keeps each dependency down to the methods named here. A tool that needs another one has to
 * add it to the list first, and a test double can stay small.
 */
export interface SessionToolPorts {
  db: AppDatabase
  agent: Pick<AgentSessionManager, 'findSessionRecord' | 'listSessions' | 'listTaskSessions' | 'restoreSession'>
  approvals: Pick<ApprovalQueue, 'listPending' | 'request'>
  creation: TaskCreationPort
  family: Pick<FamilyPort, 'resolve'>
  inbox: Pick<
    Inbox,
    'append' | 'chargePrompt' | 'markRead' | 'muteRest' | 'starterSent' | 'unreadCount' | 'waitForItems'
  >
  places: Pick<PlacesPort, 'resolveLocation'>
  search: Pick<TranscriptSearch, 'matchSessions' | 'opened' | 'sessionHits'>
  transcripts: TranscriptReader
  rowContextFor: (callerSessionId: string) => SessionRowContext
}

/**
 * Derived from the port's own return type without its empty case, so it follows when the port
 * changes.
 */
export type SessionTarget = NonNullable<ReturnType<TaskCreationPort['sessionTarget']>>

export const sessionIdArgument = z.string().describe('The session (session:…).')

export const sessionGoneSentence = 'The session no longer exists.'

/**
 * Throws the unknown-id refusal, which is given session_list as the tool to name, so callers can
 * use the result without a check. Code that has to report a missing session in its own words calls
 * sessionTarget directly.
 */
export function requireSession({ creation }: Pick<SessionToolPorts, 'creation'>, sessionId: string): SessionTarget {
  const target = creation.sessionTarget(sessionId)
  if (!target) throw unknownId('session', sessionId, 'session_list')
  return target
}
