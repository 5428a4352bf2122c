import { randomUUID } from 'node:crypto'
import type { PromptAttachment } from '#common/session/attachments.ts'
import { validateAttachments } from '#backend/storage/attachments/attachment-records.ts'
import type { ManagerContext } from '../manager-context.ts'
import { attachReferenceSnapshots } from '../naming/references.ts'
import type { TerminalAgentSession } from '../ports/terminal-agents.ts'
import { refuseResumeOnlyPrompt } from '../records/resume-only.ts'
import { SessionNotFoundError } from '../session-errors.ts'
import { assertMayInterrupt } from '../stopping/interrupt-guard.ts'
import { noteAcceptedSend } from './accepted-send.ts'
import { hasPrompt } from './hand-to-chat.ts'
import { promptContextOf } from './prompt-context.ts'
import { changesHands, settleHandover, type SendOptions } from './send-prompt.ts'
import { sendToTerminal } from './terminal-delivery.ts'

/** Stops the running turn and sends at once; without text, what waits already. */
export async function interruptAndSend(
  context: ManagerContext,
  id: string,
  prompt: string,
  attachments: PromptAttachment[] = [],
  promptId: string = randomUUID(),
  reviewItems?: readonly string[],
): Promise<void> {
  const { live, operations } = context
  const options: SendOptions = { composer: true, reviewItems }
  validateAttachments(attachments)
  const terminal = live.terminal.get(id)
  if (terminal) assertMayInterrupt(context, terminal, 'interrupt-and-send')
  const isEmpty = prompt === '' && attachments.length === 0
  if (isEmpty && live.lacks(id, 'emptySendFlushesQueue')) return
  // Others see that a prompt is on its way as long as no queue shows it.
  const admitted = operations.begin(id, 'prompt-admission')
  try {
    if (terminal) return await interruptTerminal(context, terminal, prompt, attachments, promptId, options)
    await interruptChat(context, id, prompt, attachments, promptId, options, admitted)
  } finally {
    admitted()
  }
}

async function interruptTerminal(
  context: ManagerContext,
  session: TerminalAgentSession,
  prompt: string,
  attachments: PromptAttachment[],
  promptId: string,
  options: SendOptions,
): Promise<void> {
  const afterInterrupt = assertMayInterrupt(context, session, 'interrupt-and-send')
  if (afterInterrupt) await context.terminals.interrupt(session)
  await sendToTerminal(context, session, prompt, attachments, promptId, { ...options, afterInterrupt })
}

async function interruptChat(
  context: ManagerContext,
  id: string,
  prompt: string,
  attachments: PromptAttachment[],
  promptId: string,
  options: SendOptions,
  admitted: () => unknown,
): Promise<void> {
  const { db, live, logger } = context
  const { composer, origin, onAccepted } = options
  const sent = composer ? await attachReferenceSnapshots(context, id, prompt, attachments, promptId) : attachments
  while (changesHands(context, id)) await settleHandover(context, id)
  const session = live.acp.get(id)
  const row = db.getSessionMetadata(id)
  if (!row) throw new SessionNotFoundError(id)
  // Nothing is there to be interrupted, and nobody asked for a start.
  if (!session) throw refuseResumeOnlyPrompt(context, row, 'not running')
  if (hasPrompt(session, promptId)) return onAccepted?.()
  const sending = session.interruptAndSend(prompt, sent, {
    ...promptContextOf(context, id),
    promptId,
    origin,
    onAccepted() {
      noteAcceptedSend(context, id)
      onAccepted?.()
    },
    onFailed: (err) => logger.error('interrupt-and-send: parked draft failed', { sessionId: id, err }),
  })
  admitted()
  await sending
}
