import type { SshPromptKind, SshPromptOrigin } from './classify-prompt.ts'

/** Passphrases of private keys, by the key's path. They are kept only while Orvane runs. */
export interface SessionPassphrases {
  get(keyPath: string): string | undefined
  set(keyPath: string, passphrase: string): void
  /** Notes that the passphrase didn't open the key. */
  reject(keyPath: string, passphrase: string): void
}

/** What a person typed while a connection was made, so that no command asks again. */
export interface CredentialMemory {
  /** Paths of keys that the person chose not to use. */
  skippedKeys: Set<string>
  passphrases: Map<string, string>
  password?: string
  /** Passwords that a host has refused, which are never offered again. */
  rejectedPasswords: Set<string>
  rejectedPassphrases: Map<string, Set<string>>
  typedAnswers: number
  askedOneTimeCode: boolean
}

export const createCredentialMemory = (): CredentialMemory => ({
  skippedKeys: new Set(),
  passphrases: new Map(),
  rejectedPasswords: new Set(),
  rejectedPassphrases: new Map(),
  typedAnswers: 0,
  askedOneTimeCode: false,
})

/** One question to the person. */
export interface SshPromptRequest {
  id: string
  kind: Extract<SshPromptKind, 'password' | 'passphrase' | 'otp' | 'pin' | 'other'>
  /** The name of the saved connection. */
  connectionName: string
  /** The server's own question, for the kind `other`. */
  text?: string
  keyPath?: string
  origin: SshPromptOrigin
  account?: { user: string; host: string }
  /** Whether the last answer to the same question was wrong. */
  wasRefused?: boolean
}

export type SshPromptAnswer =
  | { type: 'cancel' }
  | { type: 'skip-key' }
  /** Nobody answered in time, or no window could show it. */
  | { type: 'expired' }
  | { type: 'submit'; value: string; remember: boolean }

/** Shows questions of SSH in a window. */
export interface SshPrompter {
  /** Whether somebody can still answer; false once the window has closed. */
  isOpen(): boolean
  /** Asks the person. The question is withdrawn when `signal` fires. */
  ask(request: SshPromptRequest, signal: AbortSignal): Promise<SshPromptAnswer>
}

/** The secrets for a sign-in, and where to get further ones. */
export interface ConnectCredentials {
  /** The password that is stored with the connection. */
  password?: string
  passphrases?: SessionPassphrases
  memory?: CredentialMemory
  /** Absent when the person must not be asked. */
  prompter?: SshPrompter
}
