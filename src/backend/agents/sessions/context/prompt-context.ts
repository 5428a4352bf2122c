import { injectedContextTag } from '#common/prompts/injected-context.ts'
import type { SessionOrigin } from '#common/records/session-origin.ts'
import { sessionMessageEnvelope, sessionStartEnvelope } from '../messages/session-message.ts'
import { injectedBlockKeys, type InjectedOffer } from '../tracking/injected-blocks.ts'
import { automationContext } from './automation-context.ts'
import { contextBlock } from './context-block.ts'

export interface PromptContextParts {
  blocks?: InjectedOffer['blocks']
  /** Who wrote the prompt, when it wasn't the user. */
  origin?: SessionOrigin
  /** The text that `subagentRelayText` has made. */
  relay?: string
}

/** Everything that goes before a prompt's own text, ready for `injectContextBlock`. Empty when nothing does. */
export function composePromptContext({ blocks = {}, origin, relay }: PromptContextParts): string {
  const parts = [...injectedBlockKeys.map((key) => blocks[key]), relay, origin && originBlock(origin)].filter(
    (part) => part !== undefined && part !== '',
  )
  const [first = ''] = parts
  // The introduction of a block stands outside of it, and only what lies between tags can be told from the prompt later.
  const needsWrapper = parts.length > 1 || !first.startsWith('<')
  return first && needsWrapper ? contextBlock(injectedContextTag.context, {}, parts.join('\n\n')) : first
}

/** Says who wrote a prompt that isn't the user's: agents are told that all others are. */
function originBlock(origin: SessionOrigin): string | undefined {
  const { automation } = injectedContextTag
  switch (origin.kind) {
    case 'session':
      return origin.via === 'session_send'
        ? sessionMessageEnvelope(origin.sessionId, origin.taskId)
        : sessionStartEnvelope(origin)
    case 'automation':
      return contextBlock(automation, { source: origin.sourceKind, item: origin.item }, automationContext(origin))
    case 'orvane':
      return contextBlock(automation, {}, 'Only this message is from Orvane itself, not written by the user.')
    case 'subagent':
      return undefined
  }
}
