import type { CheckOutcome } from '#contract/desktop-channels/updates.ts'
import type { AppUpdater, UpdateState } from './app-updater.ts'

/** Newer versions of this program, for whoever offers them to the person. */
export interface Updates extends Pick<AppUpdater, 'status' | 'on'> {
  updateState(): UpdateState
  /** @uncalled */
  onUpdateStateChanged(listener: () => void): () => void
  /** Never fails: pages hear why it did, unless it is quiet. */
  checkForUpdates(options?: { isQuiet?: boolean }): Promise<{ outcome: CheckOutcome }>
  /** Restarts into the version that is ready. Asks first when that would disturb something. */
  installUpdate(): Promise<void>
}
