import { injectedContextTag } from '#common/prompts/injected-context.ts'
import { sessionAddress } from '../messages/session-message.ts'
import { contextBlock, escapeContextBlockBody } from './context-block.ts'

/** Tells an agent which session its own goes on from: how to read it, or what was said there. */
export function sourceSessionBlock(
  { sessionId, excerpt }: { sessionId: string; excerpt?: string },
  { hasWorkspaceMcp, isDeleted }: { hasWorkspaceMcp: boolean; isDeleted: boolean },
): string | undefined {
  const more =
    hasWorkspaceMcp && !isDeleted
      ? "Read that session with Orvane's tools when you need to know what was done there."
      : excerpt && `This is what was said there:\n\n${escapeContextBlockBody(excerpt)}`
  if (!more) return undefined
  const body = `This conversation continues from another agent session. ${more}`
  return contextBlock(injectedContextTag.sourceSession, { session: sessionAddress(sessionId) }, body)
}
