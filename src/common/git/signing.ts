export interface PassphraseRequest {
  repoPath: string
  keyId: string
  /** The key's user id. */
  keyLabel?: string
  /** 1 for the first prompt. */
  attempts: number
  /** Why the passphrase before was rejected. */
  previousError?: string
}

export interface PassphraseRequestedEvent extends PassphraseRequest {
  /** Names this one prompt in `provideGpgPassphrase`. */
  sessionId: string
  /** The caller id of the page that should ask. */
  originatorId: string
}
