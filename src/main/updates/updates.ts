/** What the menu says of updates. */
export type UpdateState = 'idle' | 'checking' | 'downloading' | 'ready'

export type CheckOutcome = 'update-found' | 'up-to-date' | 'failed'

/** Newer versions of this program, for whoever offers them to the person. */
export interface Updates {
  updateState(): UpdateState
  onUpdateStateChanged(listener: () => void): () => void
  /** Never fails: pages hear why it did. */
  checkForUpdates(): Promise<{ outcome: CheckOutcome }>
  /** Restarts into the version that is ready. Asks first when that would disturb something. */
  installUpdate(): Promise<void>
}
