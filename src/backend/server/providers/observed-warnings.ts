import { isDeepStrictEqual } from 'node:util'
import type { ObservedWarnings, ProviderWarning } from '#common/providers/coverage/provider-warnings.ts'
import type { ProviderId } from '#common/providers/provider-ids.ts'
import type { TodoReadHealth } from '#common/providers/read-health.ts'
import type { BackendEventEmitter } from '#backend/foundation/events/backend-events.ts'

/** The reads whose warnings are collected. */
interface WarnedReads {
  getTodoReadHealth(): Pick<TodoReadHealth, 'signIn'>
  onProviderWarningsObserved(
    listener: (kind: string, providerId: ProviderId | undefined, warnings: readonly ProviderWarning[]) => void,
  ): () => void
  clearPullRequestWarnings(providerId: ProviderId): void
}

interface BridgeOptions {
  events: BackendEventEmitter
  provider: WarnedReads
}

const allVisible = 'all-visible-issues'

/**
 * Keeps the warnings of the newest read of each kind, and announces them to pages, which judge the sign-ins by them.
 */
export function createProviderWarningsBridge({ events, provider }: BridgeOptions) {
  const observed = new Map<string, readonly ProviderWarning[]>()
  const list = (): ObservedWarnings => ({
    sources: [...observed].map(([source, warnings]) => ({ source, warnings })),
    warnings: [...observed.values()].flat(),
  })

  const announce = (source: string, change: object = {}) => {
    const warnings = observed.get(source) ?? []
    events.emit('provider-warnings-observed', {
      source,
      warnings,
      signIn: provider.getTodoReadHealth().signIn,
      ...change,
    })
  }
  const emitObserved = (kind: string, warnings: readonly ProviderWarning[]) => {
    const before = observed.get(kind)
    if (warnings.length === 0 && before?.length === 0) return
    observed.set(kind, warnings)
    announce(kind)
    // A page that missed this event reads the whole list again; it has no such way back for the one above.
    if (!isDeepStrictEqual(before ?? [], warnings)) events.emit('provider-warnings-changed', list())
  }
  /**
   * Announces the warnings of the all-visible list again after a change of what is visible, since they are still valid.
   */
  const restateAllVisible = (readToken: number) => {
    if (observed.has(allVisible)) announce(allVisible, { readToken })
  }
  const without = (kind: string, providerId: ProviderId) =>
    (observed.get(kind) ?? []).filter((warning) => warning.providerId !== providerId)

  const stopObserving = provider.onProviderWarningsObserved((kind, providerId, warnings) =>
    emitObserved(kind, providerId === undefined ? warnings : [...without(kind, providerId), ...warnings]),
  )
  const onVisibility = (change: { allVisibleDropToken?: number }) => {
    if (change.allVisibleDropToken !== undefined) restateAllVisible(change.allVisibleDropToken)
  }
  events.on('provider-visibility-changed', onVisibility)

  return {
    emitObserved,
    restateAllVisible,
    list,
    clearForProvider: (providerId: ProviderId) => {
      provider.clearPullRequestWarnings(providerId)
      for (const [kind, warnings] of observed) {
        const left = without(kind, providerId)
        if (left.length < warnings.length) emitObserved(kind, left)
      }
    },
    /** Forgets the warnings, because another account has signed in. Pages do the same by themselves. */
    clear: () => observed.clear(),
    dispose() {
      stopObserving()
      events.off('provider-visibility-changed', onVisibility)
    },
  }
}
