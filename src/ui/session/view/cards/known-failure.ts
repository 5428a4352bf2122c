import type { SessionError } from '#common/session/record.ts'
import type { PlainMessageKey } from '#contract/messages/english.ts'

/** Failed turns for which the person can do more than wait. */
export type KnownFailure = 'contextFull' | 'modelCapacity' | 'policyRefused'

interface KnownFailureTexts {
  title: PlainMessageKey
  body: PlainMessageKey
  /** Whether the same prompt may succeed when it is sent again. */
  worthRetrying: boolean
}

export const knownFailureTexts: Record<KnownFailure, KnownFailureTexts> = {
  contextFull: {
    title: 'agent.error.contextFullTitle',
    body: 'agent.error.contextFullBody',
    worthRetrying: false,
  },
  modelCapacity: {
    title: 'agent.error.modelCapacityTitle',
    body: 'agent.error.modelCapacityBody',
    worthRetrying: true,
  },
  policyRefused: {
    title: 'agent.error.policyRefusedTitle',
    body: 'agent.error.policyRefusedBody',
    worthRetrying: false,
  },
}

/** The error codes of agent programs for these failures. */
const names: Readonly<Record<string, KnownFailure>> = {
  context_window_exceeded: 'contextFull',
  context_limit: 'contextFull',
  context_length_exceeded: 'contextFull',
  ContextOverflowError: 'contextFull',
  cyber_policy: 'policyRefused',
  misalignment_policy_violation: 'policyRefused',
}

/**
 * Texts by which these failures are recognised, because most agents only pass on the message of the model's provider.
 */
const wordings: [KnownFailure, RegExp][] = [
  [
    'contextFull',
    /\bprompt is too long\b|\bmaximum context length\b|\bexceeds?\b.{0,40}\bcontext (?:window|length|limit)\b|\bran out of room in the model's context\b/i,
  ],
  ['modelCapacity', /\bmodel\b.{0,80}\bat capacity\b/i],
  ['policyRefused', /\bviolat\w+\b.{0,60}\b(?:usage|content) polic(?:y|ies)\b/i],
]

/** Error codes that don't name the failure, so that the message's text decides. */
const openCodes = new Set(['', 'program_error', 'overloaded'])

export function knownFailureOf({ code, hostCode = '', message }: SessionError): KnownFailure | undefined {
  if (!openCodes.has(code)) return undefined
  if (Object.hasOwn(names, hostCode)) return names[hostCode]
  return wordings.find(([, wording]) => wording.test(message))?.[0]
}
