/*
 * Turns a queued prompt into the content blocks of one request: context and text first, then the
 * files. The receipts of the offered context are returned with the prompt and not committed here,
 * since the prompt may still be held back or prepared again. Files that can't be read don't stop
 * the prompt; they come back in a list, which is reported to the user once the turn has begun.
 */
import { methods } from '@agentclientprotocol/sdk/unstable'
import { attachmentsToBlocks } from '#backend/agents/sessions/content/content-blocks.ts'
import { composePromptContext } from '#backend/agents/sessions/context/prompt-context.ts'
import { subagentRelayText } from '#backend/agents/sessions/messages/session-message.ts'
import type { InjectedOffer, InjectedReceipts } from '#backend/agents/sessions/tracking/injected-blocks.ts'
import { injectContextBlock } from '#common/prompts/injected-context.ts'
import type { ContentBlock } from '#common/session/acp.ts'
import type { PromptAttachment } from '#common/session/attachments.ts'
import type { ChatSession } from '../state.ts'
import { emitUpdate } from '../stream.ts'
import { isCommandPrompt } from './prompt-merge.ts'
import type { PromptContent, QueuedPromptEntry } from './queued-prompt.ts'

export interface PreparedPrompt {
  prompt: ContentBlock[]
  /** What the agent is told beside the prompt; remembered once it has got it. */
  injected?: InjectedReceipts
}

/**
 * For commands, which the agent takes only at the very start of a prompt, so nothing may stand
 * before them.
 */
const noOffer: InjectedOffer = { blocks: {}, receipts: {} }

/** Turns a queued prompt into what the agent gets: its context, its text and its files. */
export async function preparePrompt(
  session: ChatSession,
  entry: QueuedPromptEntry,
  { text, attachments = [] }: PromptContent,
): Promise<{ prepared: PreparedPrompt; unreadable: PromptAttachment[] }> {
  const { logger, id: sessionId, transport, acpSessionId } = session
  const isCommand = isCommandPrompt(session, text)
  const offer = isCommand ? noOffer : session.injectedBlocks.offer(entry)
  const relay = entry.relay && relayBlockOf(session, entry)
  const origin = isCommand || entry.origin?.kind === 'subagent' ? undefined : entry.origin
  const context = composePromptContext({ blocks: offer.blocks, origin, relay })
  const injection = injectContextBlock(context, text)
  // Without its relay block the main agent would take the message as meant for itself. The empty
  // prompt makes the dispatch refuse the batch and hold it.
  if (entry.relay && (!relay || !injection.injected)) {
    logger.warn('subagent relay: no block for the message, not sending it', { sessionId, promptId: entry.promptId })
    return { prepared: { prompt: [] }, unreadable: [] }
  }
  // A refusal is only logged, with the start of the context; the prompt goes on with the text that
  // the injection returned.
  if (injection.refusal) {
    logger.error('injected-context-refused', {
      sessionId,
      reason: injection.refusal,
      blockStart: context.slice(0, 120),
    })
  }

  // An empty text gives no block, so a prompt without text, context and files ends up empty and is
  // not sent.
  const textBlocks: ContentBlock[] = injection.text === '' ? [] : [{ type: 'text', text: injection.text }]
  const unreadable: PromptAttachment[] = []
  const { blocks } = await attachmentsToBlocks(
    attachments,
    (attachment, err) => {
      const { name, path } = attachment
      logger.warn('prompt attachment unreadable at dispatch; dropping it', { sessionId, name, path, err })
      unreadable.push(attachment)
    },
    session.agentPromptSupport,
    (blocks) => {
      // The size is measured with the text included, because the limit applies to the whole
      // request and not to the files alone.
      const prompt = [...textBlocks, ...blocks]
      return !transport.oversizeRequest(methods.agent.session.prompt, { sessionId: acpSessionId, prompt })
    },
  )
  // Receipts also count when the sources had something to record but no text to show for it. If
  // there was context and it didn't get in, they are left out, and the next prompt offers it
  // again.
  const isTold = injection.injected || (context === '' && Object.keys(offer.receipts).length > 0)
  return {
    prepared: { prompt: [...textBlocks, ...blocks], ...(isTold && { injected: offer.receipts }) },
    unreadable,
  }
}

/** Tells the user that the prompt went without these attachments. */
export function reportUnreadable(session: ChatSession, unreadable: readonly PromptAttachment[]): void {
  for (const { name } of unreadable) {
    const notice = { kind: 'attachment_missing_at_send', name } as const
    emitUpdate(session, { type: 'status', state: session.state, message: `${name} could not be read.`, notice })
  }
}

/** The block that tells the agent to pass a message on to a sub-agent; undefined when it can't. */
function relayBlockOf({ initializedAdapter }: ChatSession, { origin, text }: QueuedPromptEntry): string | undefined {
  const { subagentRelay: relay } = initializedAdapter
  if (origin?.kind !== 'subagent' || !relay) return undefined
  return subagentRelayText(origin, text, {
    forwardInstruction: (message) => relay.forwardInstruction?.(message),
    stopInstruction: (message) => relay.stopInstruction?.(message),
  })
}
