import { recordOf } from '#common/json/read.ts'

/** What a connection asks for while it is made: a password, the phrase of a key, a look at a host's fingerprint. */
export interface SshPrompt {
  canSkipKey: boolean
  canRemember: boolean
  isValidValue(value: string): boolean
}

export type SshPromptReply =
  | { type: 'cancel' }
  | { type: 'skip-key' }
  | { type: 'submit'; value: string; remember: boolean }

/** Nothing for a reply that does not answer this prompt. */
export function parseSshPromptReply(value: unknown, prompt: SshPrompt): SshPromptReply | undefined {
  const reply = recordOf(value)
  if (reply?.type === 'cancel') return { type: 'cancel' }
  if (reply?.type === 'skip-key') return prompt.canSkipKey ? { type: 'skip-key' } : undefined
  if (reply?.type !== 'submit' || typeof reply.value !== 'string' || typeof reply.remember !== 'boolean')
    return undefined
  if (!prompt.isValidValue(reply.value)) return undefined
  return { type: 'submit', value: reply.value, remember: reply.remember && prompt.canRemember }
}
