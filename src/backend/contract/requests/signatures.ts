import type { PromptAttachment } from '#common/session/attachments.ts'
import type { StartSessionRequest, StartSessionResult } from '#common/session/start-request.ts'
import type {
  SessionHistoryAround,
  SessionHistoryEarlier,
  SessionHistoryPage,
  SessionHistorySince,
} from '#common/session/stream.ts'

/**
 * What a method takes and answers, by its dotted name: handlers and clients are checked against it. A method without a
 * line here takes the arguments that its table names (see `ArgumentTypes`) and answers `unknown`. Whoever builds or
 * calls a method and knows more adds its line.
 */
export interface RequestSignatures {
  'agent.startSession': (request: StartSessionRequest) => StartSessionResult
  'agent.sendPrompt': (
    sessionId: string,
    prompt: string,
    attachments?: PromptAttachment[],
    promptId?: string,
    reviewItemIds?: string[],
    delivery?: unknown,
  ) => unknown
  'agent.getSessionHistory': (
    sessionId: string,
    since?: SessionHistorySince,
    options?: { budgetBytes?: number },
  ) => SessionHistoryPage
  'agent.getSessionHistoryEarlier': (sessionId: string, before: SessionHistoryEarlier) => SessionHistoryPage
  'agent.getSessionHistoryAround': (
    sessionId: string,
    request: { around?: SessionHistoryAround; later?: SessionHistoryAround },
  ) => SessionHistoryPage
}

/** Arguments that mean the same in every method. A name that is not listed is `unknown`. */
export type ArgumentTypes = Record<TextArgument, string> & {
  /** Null or absent: the agent's default account. */
  accountId?: string | null
}

type TextArgument = 'sessionId' | 'taskId' | 'repoId' | 'repoPath' | 'adapterId'
