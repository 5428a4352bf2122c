import type { GroundPart } from '../manager-ground.ts'
import type { AdmittedPrompt } from './outgoing-prompt.ts'

type Ground = GroundPart<readonly ['db', 'operations']>

/** A prompt whose agent is not started yet, as it is stored under its id until the agent has it. */
export interface BegunPrompt {
  sessionId: string
  prompt: AdmittedPrompt
  /** The agent runs in a terminal, which holds the prompt back. */
  isHeld?: boolean
}

/** Notes a prompt. When this back end ends before the result is called, the next one goes on with it. */
export function notePrompt({ db, operations }: Ground, { prompt, ...begun }: BegunPrompt): () => void {
  const { promptId } = prompt
  // `composer` has the prompt's references looked up, which was done already.
  db.noteBegunWork('prompt', promptId, { ...begun, prompt: { ...prompt, composer: false } } satisfies BegunPrompt)
  return () => {
    if (!operations.isShuttingDown && !db.isClosed()) db.endBegunWork(promptId)
  }
}

/** Notes the prompt for as long as the start of its session's agent takes. */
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
