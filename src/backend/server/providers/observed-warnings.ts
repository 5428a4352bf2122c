import { isRecord } from '#common/json/read.ts'
import type { BackendEventEmitter } from '#backend/foundation/events/backend-events.ts'

/** A problem that a read of one provider met. */
interface ObservedWarning {
  providerId: string
}

/** The reads that met the warnings. */
interface WarnedReads {
  getTodoReadHealth(): { signIn: unknown }
  onProviderWarningsObserved(
    listener: (kind: string, providerId: string | undefined, warnings: readonly ObservedWarning[]) => void,
  ): () => void
  clearPullRequestWarnings(providerId: string): void
}

interface BridgeOptions {
  events: BackendEventEmitter
  provider: WarnedReads
}

const allVisible = 'all-visible-issues'

/** Keeps what the newest read of each kind warned of, and tells pages, which judge the sign-ins by it. */
export function createProviderWarningsBridge({ events, provider }: BridgeOptions) {
  const observed = new Map<string, readonly ObservedWarning[]>()

  const announce = (source: string, change: object = {}) => {
    const warnings = observed.get(source) ?? []
    events.emit('provider-warnings-observed', {
      source,
      warnings,
      signIn: provider.getTodoReadHealth().signIn,
      ...change,
    })
  }
  const emitObserved = (kind: string, warnings: readonly ObservedWarning[]) => {
    observed.set(kind, warnings)
    announce(kind)
  }
  /** What was read before a change of what is visible counts for the list after it, too. */
  const restateAllVisible = (readToken: unknown) => {
    if (observed.has(allVisible)) announce(allVisible, { readToken })
  }
  const without = (kind: string, providerId: string) =>
    (observed.get(kind) ?? []).filter((warning) => warning.providerId !== providerId)

  const stopObserving = provider.onProviderWarningsObserved((kind, providerId, warnings) =>
    emitObserved(kind, providerId === undefined ? warnings : [...without(kind, providerId), ...warnings]),
  )
  const onVisibility = (change: unknown) => {
    if (isRecord(change) && change.allVisibleDropToken !== undefined) restateAllVisible(change.allVisibleDropToken)
  }
  events.on('provider-visibility-changed', onVisibility)

  return {
    emitObserved,
    restateAllVisible,
    list: () => ({
      sources: [...observed].map(([source, warnings]) => ({ source, warnings })),
      warnings: [...observed.values()].flat(),
    }),
    clearForProvider(providerId: string) {
      provider.clearPullRequestWarnings(providerId)
      for (const [kind, warnings] of observed) {
        const left = without(kind, providerId)
        if (left.length < warnings.length) emitObserved(kind, left)
      }
    },
    dispose() {
      stopObserving()
      events.off('provider-visibility-changed', onVisibility)
    },
  }
}
