import type { GroundPart } from '../manager-ground.ts'
import type { AdmittedPrompt } from './outgoing-prompt.ts'

type Ground = GroundPart<readonly ['db', 'operations']>

/** What is stored, under the prompt's id, until its agent has it. */
export interface BegunPrompt {
  sessionId: string
  prompt: AdmittedPrompt
  /** The agent runs in a terminal, which holds the prompt back. */
  isHeld?: boolean
}

/** When this back end ends before the result is called, the next one goes on with the prompt. */
export function notePrompt({ db, operations }: Ground, { prompt, ...begun }: BegunPrompt): () => void {
  const { promptId } = prompt
  // Its files were looked up already.
  db.noteBegunWork('prompt', promptId, { ...begun, prompt: { ...prompt, composer: false } } satisfies BegunPrompt)
  return () => {
    if (!operations.isShuttingDown && !db.isClosed()) db.endBegunWork(promptId)
  }
}

/** Notes the prompt until its session has an agent. */
export async function whileNoted<T>(room: Ground, begun: BegunPrompt, start: () => Promise<T>): Promise<T> {
  // Whoever has something in the inbox wakes the agent again.
  if (begun.prompt.inboxOnly) return start()
  const forget = notePrompt(room, begun)
  try {
    return await start()
  } finally {
    forget()
  }
}
