/*
 * Sends a message, a report or a prompt from one session to another, at once or after the user's
 * approval. The handler checks the arguments, resolves the caller's family and the recipient, and
 * looks for an earlier send with the same sendId. If there is none, plan makes the remaining
 * checks and returns a function that does the work, which is run directly or through the
 * idempotency store. The outcome, sent or filed, is what a repeated call gets back, so a retry
 * neither sends twice nor asks the user twice.
 */
import { hash } from 'node:crypto'
import { z } from 'zod'
import type { FiledApproval } from '#backend/agents/sessions/approvals/approval-queue.ts'
import { inboxTextMaxChars } from '#backend/agents/sessions/inbox/payloads.ts'
import { reportStatuses } from '#backend/storage/tables/session-facts.ts'
import type { ResolvedFamily } from '../family/family.ts'
import { recordAnswer } from '../server/answers.ts'
import { approvalToolResult } from '../server/gated.ts'
import { badArgument } from '../server/refusals.ts'
import { createSendIdempotency, type SendCall } from '../server/send-idempotency.ts'
import { defineTool, type ToolFamily } from '../server/tool.ts'
import { parseToolId, typedId } from '../text/tool-ids.ts'
import { ToolError } from '../tool-error.ts'
import { createSendDelivery, recipientMissing, type InboxSend, type PromptSend } from './send-delivery.ts'
import { readBlockedOn, readRef, type SendPayload } from './send-payload.ts'
import { requireSession, type SessionToolPorts } from './session-ports.ts'

const maxRefs = 20

const inputSchema = {
  to: z.string().describe('The session (session:…), or "parent" for the one that started you.'),
  message: z.string().describe(`What you have to say, in at most ${inboxTextMaxChars} characters.`),
  as: z
    .enum(['inbox', 'prompt'])
    .default('inbox')
    .describe(
      'inbox (default): a message that it reads when it is free. prompt: its next turn, which also resumes a stopped one.',
    ),
  status: z.enum(reportStatuses).optional().describe('Makes the message a report on your work.'),
  blockedOn: z
    .string()
    .optional()
    .describe('With status blocked: "permission", "input", or a pending approval:… of yours.'),
  refs: z
    .array(z.string())
    .max(maxRefs)
    .optional()
    .describe('What it is about: note:, file:, task: or session: ids, or URLs.'),
  wake: z
    .boolean()
    .optional()
    .describe('Have it read its inbox as soon as it is idle. Default: true, but false for progress.'),
  notify: z
    .boolean()
    .optional()
    .describe("To a session you started. false: don't wake you when it next comes to rest."),
  interrupt: z.boolean().optional().describe('With as prompt: stop its running turn first.'),
  sendId: z
    .string()
    .min(1)
    .max(200)
    .optional()
    .describe('Any id of yours. A call repeated with the same one sends nothing twice.'),
}
type SendArguments = z.output<z.ZodObject<typeof inputSchema>>

/** The outcome of a send, as it is kept for a repeat of the call. */
type SendOutcome = { sent: object } | { filed: FiledApproval }

const repeatHint = 'This sendId was sent before, so nothing was sent again.'

export function createSessionSend(ports: SessionToolPorts): ToolFamily {
  const { db, agent, approvals, creation, family, inbox } = ports
  const delivery = createSendDelivery(ports)
  const sends = createSendIdempotency<SendOutcome>({ db })

  // For "parent" this proves only that the family names a parent; whether that session still
  // exists is left to plan. An own id is compared after parsing, so it is caught however it was
  // written.
  function readRecipient(to: string, { callerSessionId, parentSessionId }: ResolvedFamily): string {
    if (to.trim().toLowerCase() === 'parent') {
      if (parentSessionId) return parentSessionId
      throw new ToolError(
        'No session that started you exists, so the message was dropped. Tell the user directly instead.',
      )
    }
    const { raw } = parseToolId(to, 'session', 'to')
    if (raw === callerSessionId) throw badArgument('That is your own session. To keep something, write a task note.')
    return raw
  }

  function readPayload(
    { message: text, status, blockedOn, refs: given }: SendArguments,
    callerSessionId: string,
  ): SendPayload {
    // Duplicates are removed after readRef has normalised them, so a URL given once with and once
    // without a trailing space ends up as one ref. An empty list becomes undefined, like no list.
    const refs = given?.length ? [...new Set(given.map(readRef))] : undefined
    if (!status) return { kind: 'message', text, refs }
    // Narrows the pending approvals to the caller's own, so that a report cannot claim to be
    // blocked on another session's approval.
    const own = approvals
      .listPending()
      .flatMap(({ id, requesterSessionId }) => (requesterSessionId === callerSessionId ? id : []))
    const blocked =
      blockedOn === undefined ? undefined : readBlockedOn(blockedOn, agent.findSessionRecord(callerSessionId), own)
    return { kind: 'report', status, text, blockedOn: blocked, refs }
  }

  /**
   * Checks a send, and throws every refusal. It answers how to carry the send out: `now` when that is over at once, so
   * that it can be recorded in the same transaction, else `soon`.
   */
  function plan(
    args: SendArguments,
    to: string,
    own: ResolvedFamily,
  ): { now: () => SendOutcome } | { soon: () => Promise<SendOutcome> } {
    const { callerSessionId, callerTaskId, parentSessionId, childSessionIds, sessionIds } = own
    const { as, message, interrupt, status, notify } = args
    // A parent that is gone gets its own refusal. It has to be tested before requireSession, which
    // would answer with the unknown-id one instead.
    if (to === parentSessionId && !creation.sessionTarget(to)) throw recipientMissing(to)
    const { name } = requireSession(ports, to)
    const obstacle = delivery.findObstacle(to, as, interrupt)
    if (obstacle)
      throw new ToolError(
        `Nothing was sent to ${typedId('session', to)}. ${obstacle} Tell the user directly if it matters.`,
      )
    const isChild = childSessionIds.includes(to)
    if (notify !== undefined && !isChild)
      throw badArgument('notify is only for a session that you started. Leave it out.')
    // The person's assistant is in no family, and still hears from those that it started.
    const isFree = interrupt ? isChild : sessionIds.has(to) || to === parentSessionId

    const ask = (send: PromptSend | InboxSend) => () => {
      const kind = as === 'prompt' ? 'session-send-prompt' : 'session-send-inbox'
      const text = 'payload' in send ? [message, ...(send.payload.refs ?? [])].join('\n') : message
      const facts = { kind, name, text, ...(interrupt && { interrupt }) } as const
      return {
        filed: approvals.request({ requesterSessionId: callerSessionId, kind, args: send, preconditions: {}, facts }),
      }
    }
    if (as === 'prompt') {
      const send = { to, message, interrupt }
      // An interrupt is free only toward a child. Interrupting a parent or another family member
      // is therefore filed for approval, though a plain prompt to them would go out at once.
      if (!isFree) return { now: ask(send) }
      // Of two agents that prompt each other without end, one is not the other's starter.
      if (!isChild && !inbox.chargePrompt(callerSessionId, to)) {
        throw new ToolError(
          `Nothing was sent to ${typedId('session', to)}. You have prompted it too often in the last hour. Leave out as, and it reads your message later.`,
        )
      }
      // Delivering a prompt is asynchronous and cannot finish inside a transaction, hence soon.
      // The other three ways out of plan are synchronous and return now.
      return { soon: async () => ({ sent: await delivery.sendPrompt(callerSessionId, send) }) }
    }
    // wake falls back on the status: "progress" gives false, any other status or a plain message
    // gives true. An explicit value wins either way.
    const send = {
      to,
      fromTaskId: callerTaskId,
      payload: readPayload(args, callerSessionId),
      wake: args.wake ?? status !== 'progress',
    }
    return { now: isFree ? () => ({ sent: delivery.sendToInbox(callerSessionId, send) }) : ask(send) }
  }

  const tool = defineTool({
    name: 'session_send',
    description:
      'Sends a message or a prompt to another session, or reports to the one that started you. Its answer, if any, reaches your inbox. Outside your family it asks the user, as does interrupting a session that you did not start.',
    inputSchema,
    async handler(args, { callerSessionId }) {
      // Runs before the family lookup and the sendId check, so a malformed call is refused without
      // touching either, even when it repeats an earlier sendId.
      checkArguments(args)
      const { sendId, notify, as, interrupt = false, message, status, blockedOn, refs } = args
      const own = family.resolve(callerSessionId)
      const to = readRecipient(args.to, own)
      // Covers the content as the agent wrote it, before refs are normalised, so the same refs in
      // another order give another digest. The recipient, as and interrupt go into the call beside
      // it; wake and notify are in neither.
      const digest = hash('sha256', JSON.stringify([message, status, blockedOn, refs]))
      const call: SendCall = { targetSessionId: to, as, interrupt, digest }

      // Before any look at the recipient: what was sent stays sent, whatever has become of it.
      const prior = sendId === undefined ? undefined : sends.prior(callerSessionId, sendId, call)
      // An earlier attempt began but left no outcome, so it is unknown whether the message
      // arrived. Sending again could deliver it twice, so the agent is told to look first.
      if (prior?.kind === 'cut-off') {
        throw new ToolError(
          `This send ${prior.here ? 'failed midway' : 'was cut off by a restart of Orvane'}, and may have arrived. Look with session_read; if it is missing, send it with a new sendId.`,
        )
      }
      // plan runs outside the idempotency wrappers, so a refusal is thrown before they are entered
      // and the sendId is not used up by it.
      function send(): SendOutcome | Promise<SendOutcome> {
        const work = plan(args, to, own)
        if (sendId === undefined) return 'now' in work ? work.now() : work.soon()
        // Work that ends at once is recorded in the same transaction as its effect. A prompt goes
        // through run instead, which is where a send can be left cut off between start and
        // outcome.
        return 'now' in work
          ? sends.runAtomically(callerSessionId, sendId, call, work.now)
          : sends.run(callerSessionId, sendId, call, work.soon)
      }
      // A stored outcome skips send(), and with it all checks in plan. A repeat therefore succeeds
      // even if the recipient has since disappeared.
      const outcome = await (prior?.outcome ?? send())
      if ('filed' in outcome) return approvalToolResult({ ...outcome.filed, ...(prior && { repeated: true }) })
      // Also runs on a repeat, so an agent can mute a child afterwards by sending the same call
      // again with notify false. The child test is made here once more because a repeat does not
      // pass through plan. A filed send has already returned above.
      if (notify === false && own.childSessionIds.includes(to)) inbox.muteRest(callerSessionId, to)
      // A repeat that passes notify is answered without the repeat note, since that call may have
      // been made to change the muting.
      return recordAnswer({
        ...outcome.sent,
        ...(prior && notify === undefined && { repeated: true, hint: repeatHint }),
      })
    },
  })

  // The executors come from the same delivery object that makes the immediate sends.
  return { tools: [tool], executors: delivery.executors }
}

/**
 * Holds the rules that span several arguments, which the input schema, checking one field at a
 * time, does not express.
 */
function checkArguments({ as, message, status, blockedOn, refs, wake, interrupt }: SendArguments): void {
  if (message.trim() === '') throw badArgument('message is blank. Pass what you have to say.')
  if (message.length > inboxTextMaxChars) {
    throw badArgument(
      `message is longer than ${inboxTextMaxChars} characters. Put the rest into a task note, and pass its id in refs.`,
    )
  }
  // Refuses only values that would have an effect: an empty refs list or wake true passes along
  // with a prompt.
  if (as === 'prompt' && (status || refs?.length || wake === false)) {
    throw badArgument('status, refs and wake are only for the inbox. Leave them out, or leave out as.')
  }
  if (as === 'inbox' && interrupt) throw badArgument('interrupt needs as:"prompt".')
  // Both sides are booleans, so this throws when exactly one of the two is given. Status
  // "progress" with a blockedOn fails, as does "blocked" without one.
  if ((status === 'blocked') !== (blockedOn !== undefined)) {
    throw badArgument('Pass status:"blocked" and blockedOn together: "permission", "input", or an approval id.')
  }
}
