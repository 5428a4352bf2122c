import type { SshPromptKind, SshPromptOrigin } from './classify-prompt.ts'

/** Phrases of private keys, by the key's path. Held only while Orvane runs. */
export interface SessionPassphrases {
  get(keyPath: string): string | undefined
  set(keyPath: string, passphrase: string): void
  /** The key didn't open with it. */
  reject(keyPath: string, passphrase: string): void
}

/** What a person typed while a connection was made, so that no command asks again. */
export interface CredentialMemory {
  /** Paths of keys that the person chose not to use. */
  skippedKeys: Set<string>
  passphrases: Map<string, string>
  password?: string
  /** Never offered again. */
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
  /** Of the saved connection. */
  connectionName: string
  /** What the server asks, for the kind `other`. */
  text?: string
  keyPath?: string
  origin: SshPromptOrigin
  account?: { user: string; host: string }
  /** The last answer to the same question was wrong. */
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
  /** False once nobody is there to answer: the window closed. */
  isOpen(): boolean
  /** The question is taken back when `signal` fires. */
  ask(request: SshPromptRequest, signal: AbortSignal): Promise<SshPromptAnswer>
}

/** With what a connect signs in. */
export interface ConnectCredentials {
  /** Stored with the connection. */
  password?: string
  passphrases?: SessionPassphrases
  memory?: CredentialMemory
  /** Absent when the person isn't to be asked. */
  prompter?: SshPrompter
}
