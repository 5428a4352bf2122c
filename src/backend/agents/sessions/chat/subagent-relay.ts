import type { QueuedPromptEntry } from './queued-prompt.ts'
import type { ChatSession } from './state.ts'

/** Finds out how to reach the sub-agent that a queued message is for. */
export async function resolveRelay(_session: ChatSession, _entry: QueuedPromptEntry): Promise<void> {}

/** What tells the agent to pass the message on; undefined when the sub-agent can't be reached. */
export function relayBlockOf(_session: ChatSession, _entry: QueuedPromptEntry): string | undefined {
  return undefined
}
