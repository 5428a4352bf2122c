import picomatch from 'picomatch'
import type { HostFileEvent } from '#common/git/watch-host-messages.ts'

export interface SubscriptionListener {
  onEvents(events: HostFileEvent[]): void
  onOverflow(): void
  /** The folder is let go of once events were lost: to look for what was missed isn't worth it. */
  endsWhenLost: boolean
  /** After these two, the subscription is closed. */
  onRemoved(): void
  onFailed(err: unknown): void
}

/** Watches a folder and all below it, but for the excluded paths or globs. Answers what ends that. */
export type SubscribeToFolder = (
  folder: string,
  excludes: readonly string[],
  listener: SubscriptionListener,
) => Promise<() => void>

/** A test for relative paths. It knows nothing of what lies below a match. */
export function matcherOf(patterns: readonly string[]): (path: string) => boolean {
  if (patterns.includes('**')) return () => true
  const literals = new Set(patterns)
  const matchesGlob = picomatch(
    patterns.filter((pattern) => /[*?[{]/.test(pattern)),
    { dot: true },
  )
  return (path) => literals.has(path) || matchesGlob(path)
}
