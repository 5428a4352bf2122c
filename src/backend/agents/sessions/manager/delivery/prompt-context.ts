import type { PromptContextSources } from '#backend/agents/sessions/chat/queue/prompt-sources.ts'
import type { ManagerContext } from '../manager-context.ts'

/** What every prompt of a session is told beside its text, as it is when the prompt is written. */
export function promptContextOf(_context: ManagerContext, _id: string): PromptContextSources {
  return {}
}
