import { parseJson } from '#common/json/read.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import type { McpSend } from '#backend/storage/tables/mcp-sends.ts'
import { ToolError } from '../tool-error.ts'

/** How long a send is remembered: long enough for an agent that sleeps over a usage limit and then repeats its call. */
const idempotencyWindowMs = 24 * 60 * 60_000

/** The facts by which two sends are recognized as the same. */
export type SendCall = Pick<McpSend, 'targetSessionId' | 'as' | 'interrupt' | 'digest'>

export type PriorSend<Answer> =
  | { kind: 'in-flight'; outcome: Promise<Answer> }
  | { kind: 'sent'; outcome: Answer }
  /**
   * The send was begun and never finished, so nobody knows whether it arrived. `here` says that this back end began it.
   */
  | { kind: 'cut-off'; here: boolean }

/** Thrown when a send failed before anything reached its target, so that it may be repeated under the same id. */
export class NotSentError extends Error {
  override name = 'NotSentError'
}

/** Lets an agent repeat a send whose answer it never got, without the message arriving twice. */
export interface SendIdempotency<Answer> {
  prior(callerSessionId: string, sendId: string, call: SendCall): PriorSend<Answer> | undefined
  run(callerSessionId: string, sendId: string, call: SendCall, work: () => Promise<Answer>): Promise<Answer>
  runAtomically(callerSessionId: string, sendId: string, call: SendCall, work: () => Answer): Answer
}

export function createSendIdempotency<Answer extends object>({
  db,
  now = Date.now,
}: {
  db: Pick<AppDatabase, 'getMcpSend' | 'beginMcpSend' | 'finishMcpSend' | 'deleteMcpSend' | 'transaction'>
  now?: () => number
}): SendIdempotency<Answer> {
  const running = new Map<string, Promise<Answer>>()
  const begunHere = new Set<string>()
  const keyOf = (callerSessionId: string, sendId: string) => `${callerSessionId}\0${sendId}`

  function begin(callerSessionId: string, sendId: string, call: SendCall): void {
    const createdAt = now()
    db.beginMcpSend({ callerSessionId, sendId, ...call, createdAt }, createdAt - idempotencyWindowMs)
  }

  return {
    prior(callerSessionId, sendId, call) {
      const record = db.getMcpSend(callerSessionId, sendId, now() - idempotencyWindowMs)
      if (!record) return undefined
      if ((['targetSessionId', 'as', 'interrupt', 'digest'] as const).some((field) => record[field] !== call[field])) {
        throw new ToolError(
          `sendId ${JSON.stringify(sendId)} was already used for a different send. Pass a new sendId for this one.`,
        )
      }
      const key = keyOf(callerSessionId, sendId)
      const pending = running.get(key)
      if (pending) return { kind: 'in-flight', outcome: pending }
      const result = record.result === null ? undefined : parseJson(record.result)
      if (typeof result === 'object' && result !== null) return { kind: 'sent', outcome: result as Answer }
      return { kind: 'cut-off', here: begunHere.has(key) }
    },

    async run(callerSessionId, sendId, call, work) {
      const key = keyOf(callerSessionId, sendId)
      begin(callerSessionId, sendId, call)
      begunHere.add(key)
      const pending = Promise.try(work)
      running.set(key, pending)
      try {
        const answer = await pending
        db.finishMcpSend(callerSessionId, sendId, JSON.stringify(answer))
        begunHere.delete(key)
        return answer
      } catch (err) {
        if (err instanceof ToolError || err instanceof NotSentError) {
          db.deleteMcpSend(callerSessionId, sendId)
          begunHere.delete(key)
        }
        throw err
      } finally {
        running.delete(key)
      }
    },

    runAtomically: (callerSessionId, sendId, call, work) =>
      db.transaction(() => {
        begin(callerSessionId, sendId, call)
        const answer = work()
        db.finishMcpSend(callerSessionId, sendId, JSON.stringify(answer))
        return answer
      }),
  }
}
