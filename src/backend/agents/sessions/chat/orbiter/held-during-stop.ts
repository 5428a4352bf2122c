import type { SessionFailure } from '../session-callbacks.ts'

/** What an agent did while it was being stopped. */
export interface HeldDuringStop {
  exit?: { code: number | null }
  disconnect?: Error
  promptError?: { error: SessionFailure; recovered: boolean }
}
