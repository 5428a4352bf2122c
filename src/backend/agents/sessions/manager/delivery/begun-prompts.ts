import type { AdmittedPrompt } from '../prompts/outgoing-prompt.ts'
import type { DeliveryRoom } from './delivery-room.ts'

/** What is stored, under the prompt's id, while the agent that it is for is being started. */
export interface BegunPrompt {
  sessionId: string
  prompt: AdmittedPrompt
}

/** Notes the prompt until its session has an agent: when this back end is killed over it, the next one goes on. */
export async function whileNoted<T>(
  { db, operations }: Pick<DeliveryRoom, 'db' | 'operations'>,
  { sessionId, prompt }: BegunPrompt,
  start: () => Promise<T>,
): Promise<T> {
  const { promptId, inboxOnly } = prompt
  // Whoever has something in the inbox wakes the agent again.
  if (inboxOnly) return start()
  // Its files were looked up already.
  db.noteBegunWork('prompt', promptId, { sessionId, prompt: { ...prompt, composer: false } } satisfies BegunPrompt)
  try {
    return await start()
  } finally {
    if (!operations.isShuttingDown && !db.isClosed()) db.endBegunWork(promptId)
  }
}
