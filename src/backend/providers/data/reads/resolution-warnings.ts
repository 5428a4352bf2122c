/*
 * Holds one refusal for each key for about an hour and announces the distinct ones when their list
 * has changed. Changes to the entries end in `publish`, which removes expired ones, sets a single
 * timer for the next expiry and compares the list as JSON with the last one.
 */
import type { ProviderWarning } from '#common/providers/coverage/provider-warnings.ts'
import type { ProviderSummary } from '#common/providers/provider-summary.ts'
import type { RepositoryResolution } from '#common/providers/read-answers.ts'
import { distinctWarnings } from '../records/warnings.ts'

const maxAgeMs = 3_600_000

/** Keeps the refusals that occurred when remotes were resolved to repositories. */
export function createResolutionWarnings(announce: (warnings: ProviderWarning[]) => void) {
  const entries = new Map<string, { refusal: ProviderWarning; recordedAt: number }>()
  let announced = '[]'
  let timer: NodeJS.Timeout | undefined

  function publish({ silently = false } = {}): void {
    clearTimeout(timer)
    for (const [key, { recordedAt }] of entries) if (Date.now() - recordedAt > maxAgeMs) entries.delete(key)
    // This is Infinity for an empty map, so the timer is set only while entries are left.
    const oldest = Math.min(...entries.values().map(({ recordedAt }) => recordedAt))
    // Expiry needs an age above the limit, so the timer waits one millisecond longer. Without
    // `unref` it would keep the process running.
    if (entries.size > 0) timer = setTimeout(() => publish(), oldest + maxAgeMs + 1 - Date.now()).unref()
    const refusals = distinctWarnings([...entries.values()].map(({ refusal }) => refusal))
    const text = JSON.stringify(refusals)
    if (text !== announced && !silently) announce(refusals)
    announced = text
  }

  return {
    record(key: string, resolution: RepositoryResolution): void {
      const refusal = resolution.status === 'unauthorized' ? resolution.refusal : undefined
      // An undetermined result, or an unauthorized one without a refusal, leaves the earlier entry
      // untouched.
      if (refusal) entries.set(key, { refusal, recordedAt: Date.now() })
      else if (resolution.status !== 'undetermined' && resolution.status !== 'unauthorized') entries.delete(key)
      publish()
    },
    followProviders(providers: readonly ProviderSummary[]): void {
      for (const [key, { refusal }] of entries) {
        if (!providers.some(({ id, connected }) => connected && id === refusal.providerId)) entries.delete(key)
      }
      // The new list still counts as announced, so a later `publish` with the same refusals stays
      // quiet too.
      publish({ silently: true })
    },
    clear: (): void => {
      entries.clear()
      publish()
    },
    dispose: (): void => clearTimeout(timer),
  }
}
