import { injectContextBlock } from '#common/prompts/injected-context.ts'
import { composePromptContext } from '#backend/agents/sessions/context/prompt-context.ts'
import { pendingSourceSession } from '#backend/agents/sessions/context/pending-source-session.ts'
import { sourceSessionBlock } from '#backend/agents/sessions/context/source-session-block.ts'
import type { SentPrompt } from '../terminal-run.ts'
import type { TerminalSession } from '../terminal-session.ts'

/** Whether a prompt is a command. Programs know one only at the very start of the line. */
export const isCommandPrompt = (text: string): boolean => /^(\/[\w:.-]+(\s|$)|!)/.test(text)

/** The prompt with all that its agent is to be told beside it. Call `written` once the program has it. */
export function withContext(
  session: TerminalSession,
  { text, origin }: SentPrompt,
): { text: string; written: () => void } {
  const { id, run, services } = session
  // Only the person runs commands: the envelope keeps what others wrote from being one.
  if (isCommandPrompt(text) && !origin) return { text, written: () => void (run.takeBackTold = undefined) }
  const manager = services.manager()
  const sources = manager.promptContextOf(id, text)
  const [shared, resources, pointer] = [
    sources.getSharedContext?.(),
    sources.getTaskResources?.(),
    sources.getInboxPointer?.(),
  ]
  const blocks = {
    sharedContext: shared?.block,
    taskResources: resources?.block,
    sourceSession: pendingSourceBlock(session),
    inbox: pointer?.block,
  }
  const context = composePromptContext({ blocks, origin })
  const injection = injectContextBlock(context, text)
  return {
    text: injection.text,
    written() {
      if (!injection.injected && context !== '') return
      const { toldOfSource } = session
      const { promise: isKnown, resolve } = Promise.withResolvers<boolean>()
      run.takeBackTold = () => {
        session.toldOfSource = toldOfSource
        resolve(false)
      }
      session.toldOfSource = true
      if (pointer) services.inbox.told(id, pointer.throughId)
      manager.noteContextDelivered(id, {
        sharedContext: shared?.items,
        taskResources: resources,
        written: () => isKnown,
      })
    },
  }
}

function pendingSourceBlock({ id, run, services: { db }, toldOfSource }: TerminalSession): string | undefined {
  const source = toldOfSource ? undefined : pendingSourceSession(db, id)
  if (!source) return undefined
  const { hasWorkspaceMcp } = run
  return sourceSessionBlock(source, { hasWorkspaceMcp, isDeleted: !db.getSessionMetadata(source.sessionId) })
}
