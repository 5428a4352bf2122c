import type { ConnectionPrompt } from '#contract/desktop-channels/page-prompts.ts'

/** A question of SSH, as a page shows it to the person. */
export interface SshPromptNotice extends ConnectionPrompt {
  kind: 'password' | 'passphrase' | 'otp' | 'pin' | 'other'
  /** The name of the saved connection. */
  connectionName: string
  /** What the server asks, for the kind `other`. */
  text?: string
  keyPath?: string
  /** `server`: the host's own question. */
  origin: 'ssh' | 'server'
  account?: { user: string; host: string }
  /** The last answer to the same question was wrong. */
  wasRefused?: boolean
  /** The person may go on without this key. */
  canSkipKey: boolean
  /** The answer may be kept as long as Orvane runs. */
  canRemember: boolean
  /** When it is too late for an answer, in milliseconds. */
  expiresAt: number
}

export type SshPromptReply =
  | { type: 'cancel' }
  | { type: 'skip-key' }
  | { type: 'submit'; value: string; remember: boolean }

const maxReplyLength = 4096

/** What keeps a typed reply from being sent. */
export function checkSshReplyText(text: string): 'too-long' | 'line-break' | undefined {
  if (text.length > maxReplyLength) return 'too-long'
  return /[\0\r\n]/.test(text) ? 'line-break' : undefined
}
