/*
 * Brings a message into another session, either as an inbox item or as a prompt. The two senders
 * don't ask `findObstacle` themselves, so whoever calls them directly has to do it first, while
 * the executors for approved sends name it as their recheck. Both senders translate the errors
 * they know into ones that tell the agent what became of the message, and pass others on
 * unchanged.
 */
import { z } from 'zod'
import { CodedError } from '#common/server/coded-error.ts'
import { InboxRecipientMissingError } from '#backend/agents/sessions/inbox/inbox-service.ts'
import { recordText } from '../server/answers.ts'
import { defineExecutor } from '../server/gated.ts'
import { NotSentError } from '../server/send-idempotency.ts'
import { typedId } from '../text/tool-ids.ts'
import { ToolError } from '../tool-error.ts'
import { sendPayloadSchema } from './send-payload.ts'
import { sessionGoneSentence, type SessionToolPorts } from './session-ports.ts'

/**
 * The types of the senders and the checks of the executors both come from these schemas, so a
 * direct send and an approved one have the same fields.
 */
const promptArgs = z.object({ to: z.string(), message: z.string(), interrupt: z.boolean().optional() })
const inboxArgs = z.object({
  to: z.string(),
  fromTaskId: z.string().nullable(),
  payload: sendPayloadSchema,
  wake: z.boolean(),
})
export type PromptSend = z.infer<typeof promptArgs>
export type InboxSend = z.infer<typeof inboxArgs>

export const recipientMissing = (sessionId: string) =>
  new ToolError(
    `${typedId('session', sessionId)} no longer exists, so the message was dropped. Tell the user directly instead.`,
  )

/** The two ways into another session, for sends that act at once and for approved ones. */
export function createSendDelivery({ db, agent, creation, inbox }: SessionToolPorts) {
  /** Why the session can't take this send now. Undefined when it can. */
  function findObstacle(sessionId: string, as: 'inbox' | 'prompt', interrupt = false): string | null {
    const target = creation.sessionTarget(sessionId)
    if (!target) return sessionGoneSentence
    if (target.archived) return 'The session is archived.'
    if (target.externallyManaged) return 'The session is running outside Orvane.'
    if (as === 'inbox') {
      // Only an explicit `false` is an obstacle. A session without a record may still get the
      // item.
      return agent.findSessionRecord(sessionId)?.readsInbox === false
        ? 'Its agent has no inbox, and takes only as:"prompt".'
        : null
    }
    // Inbox sends have returned by now, so an archived task stops prompts only.
    if (target.taskId && db.getTaskSummary(target.taskId)?.status === 'archived')
      return "The session's task is archived."
    // A plain prompt is let through to such a session. Only one with `interrupt` is held up.
    const waitsInTerminal = target.terminal && agent.findSessionRecord(sessionId)?.state === 'waiting'
    return interrupt && waitsInTerminal
      ? 'The session waits for the user in its terminal, and takes no interrupt.'
      : null
  }

  function noteWritten(senderId: string, recipientId: string): void {
    // The inbox service hears of a message only if its sender is the session that started the
    // recipient.
    if (db.getSessionStarter(recipientId)?.sessionId === senderId) inbox.starterSent(senderId, recipientId)
  }

  function sendToInbox(fromSessionId: string, { to, fromTaskId, payload, wake }: InboxSend) {
    try {
      // The append comes before the note, so nothing is noted for a recipient that is missing.
      const { wake: outcome } = inbox.append({ recipientSessionId: to, fromSessionId, fromTaskId, payload, wake })
      noteWritten(fromSessionId, to)
      // A reason for not waking is given only if a wake was asked for. With `wake` and the outcome
      // `paused`, the answer has `notWoken: 'paused'` and no `woken`.
      const sleepsOn = wake && (outcome === 'dormant' || outcome === 'paused' || outcome === 'suppressed')
      return {
        id: typedId('session', to),
        as: 'inbox',
        status: payload.kind === 'report' ? payload.status : undefined,
        woken: outcome === 'woken' || undefined,
        notWoken: sleepsOn ? outcome : undefined,
      }
    } catch (err) {
      throw err instanceof InboxRecipientMissingError ? recipientMissing(to) : err
    }
  }

  async function sendPrompt(senderId: string, { to, ...prompt }: PromptSend) {
    // Before the prompt: a short turn may be over by the time it is known to have arrived.
    noteWritten(senderId, to)
    try {
      // `NotSentError` makes the record of the send disappear. Another error leaves it open
      // whether the prompt arrived, so it must not be turned into one.
      return { id: typedId('session', to), as: 'prompt', ...(await creation.sessionPrompt(senderId, to, prompt)) }
    } catch (err) {
      // The session refused it, so it may be sent again under the same id.
      throw err instanceof CodedError ? new NotSentError(`Nothing was sent: ${err.message}`) : err
    }
  }

  const executors = [
    defineExecutor({
      kind: 'session-send-prompt',
      args: promptArgs,
      preconditions: z.unknown(),
      // The target may have been archived or begun to wait since the approval was asked for.
      recheck: ({ to, interrupt }) => findObstacle(to, 'prompt', interrupt),
      execute: async (send, requester) => recordText(await sendPrompt(requester, send)),
    }),
    defineExecutor({
      kind: 'session-send-inbox',
      args: inboxArgs,
      preconditions: z.unknown(),
      recheck: ({ to }) => findObstacle(to, 'inbox'),
      // The requester, not the person who approves, counts as the sender.
      execute: (send, requester) => recordText(sendToInbox(requester, send)),
    }),
  ]
  return { findObstacle, sendToInbox, sendPrompt, executors }
}
