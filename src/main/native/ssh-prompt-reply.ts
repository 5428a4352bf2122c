import { recordOf } from '#common/json/read.ts'
import { checkSshReplyText, type SshPromptReply } from '#common/remote/ssh-prompt.ts'

/** What a prompt lets the person do beside answering it. */
export interface SshPromptChoices {
  canSkipKey: boolean
  canRemember: boolean
}

/** The person's reply; undefined when it does not answer this prompt. */
export function parseSshPromptReply(value: unknown, prompt: SshPromptChoices): SshPromptReply | undefined {
  const reply = recordOf(value)
  if (reply?.type === 'cancel') return { type: 'cancel' }
  if (reply?.type === 'skip-key') return prompt.canSkipKey ? { type: 'skip-key' } : undefined
  if (reply?.type !== 'submit' || typeof reply.value !== 'string' || typeof reply.remember !== 'boolean')
    return undefined
  if (checkSshReplyText(reply.value)) return undefined
  return { type: 'submit', value: reply.value, remember: reply.remember && prompt.canRemember }
}
