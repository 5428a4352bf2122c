import type { QueuedPromptEntry } from '../queue/queued-prompt.ts'
import type { ChatSession } from '../state.ts'

/** Finds out how to reach the sub-agent that a queued message is for. */
export async function resolveRelay(_session: ChatSession, _entry: QueuedPromptEntry): Promise<void> {}

/** What tells the agent to pass the message on; undefined when the sub-agent can't be reached. */
export function relayBlockOf(_session: ChatSession, _entry: QueuedPromptEntry): string | undefined {
  return undefined
}

/** Stops a sub-agent, by asking the agent or by `sendStopMessage`. */
export async function runSubagentStop(
  _session: ChatSession,
  _toolCallId: string,
  _sendStopMessage: () => void,
): Promise<{ outcome: 'requested' | 'stopped' | 'not-running' }> {
  return { outcome: 'not-running' }
}
