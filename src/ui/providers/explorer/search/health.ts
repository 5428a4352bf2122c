import {
  classifyProviderWarning,
  type ProviderWarning,
  type ProviderWarningClass,
} from '#common/providers/coverage/provider-warnings.ts'
import { isUnattributedFailure, namedProvidersOf } from '#common/providers/coverage/read-coverage.ts'
import type { ProviderSummary } from '#common/providers/provider-summary.ts'
import type { ProviderId } from '#common/providers/provider-ids.ts'
import type { ReadPage } from './explorer-read.ts'

/** What is known of the reading of one provider. */
export interface ProviderRead {
  pages: readonly ReadPage[]
  /** The search failed as a whole. */
  rejected: boolean
}

export interface ExplorerHealth {
  failures: { providerId: ProviderId; name: string; kind: ProviderWarningClass }[]
  /** The providers that have given some of their items. `skipped`: whole repositories or projects are missing. */
  partial: { providerId: ProviderId; name: string; skipped: boolean }[]
  /** A read failed, and nothing says whose. */
  unattributedFailure: boolean
}

/** From the one that most needs the person. */
const failureClasses: readonly ProviderWarningClass[] = [
  'auth',
  'unreachable',
  'unexpectedResponse',
  'rateLimit',
  'transient',
  'scopeDenied',
]

/** Hosts give only so many results of a search, however often it is tried. */
const isSearchLimit = ({ omission, scope }: ProviderWarning) => omission?.kind === 'provider-limit' && !scope

export function explorerHealth(
  providers: readonly ProviderSummary[],
  readOf: (providerId: ProviderId) => ProviderRead | undefined,
): ExplorerHealth {
  const health: ExplorerHealth = { failures: [], partial: [], unattributedFailure: false }
  for (const { connected, id: providerId, name } of providers) {
    const read = connected ? readOf(providerId) : undefined
    if (!read) continue
    const last = read.pages.at(-1)
    const isRefused = last?.refused === true
    if (!isRefused && read.pages.some(isUnattributedFailure)) health.unattributedFailure = true

    const warningsOf = (page: ReadPage | undefined) =>
      page?.warnings.filter((warning) => warning.providerId === providerId) ?? []
    const classes = new Set(warningsOf(last).map(classifyProviderWarning))
    const isNamed = last !== undefined && last.fetchFailed === true && namedProvidersOf(last).includes(providerId)
    const isOtherwiseFailed = read.rejected || (isNamed && !classes.has('incomplete'))
    const kind = failureClasses.find((each) => classes.has(each)) ?? (isOtherwiseFailed ? 'other' : undefined)
    if (!isRefused && kind) {
      health.failures.push({ providerId, name, kind })
      continue
    }
    const all = read.pages.flatMap(warningsOf).filter((warning) => !isSearchLimit(warning))
    if (!all.some((warning) => classifyProviderWarning(warning) === 'incomplete')) continue
    const skipped = all.some(({ omission, scope }) => omission !== undefined && scope !== undefined)
    health.partial.push({ providerId, name, skipped })
  }
  return health
}

/** Whether the list counts as failed, and how many providers are to blame; 0 when that can't be told. */
export function failureSummary(
  { failures, partial, unattributedFailure }: ExplorerHealth,
  { isFailed, namesProviders }: { isFailed: boolean; namesProviders: boolean },
): { failed: boolean; namedCount: number } {
  // What one organization keeps from the person is no trouble of the list.
  const blocking = failures.filter(({ kind }) => kind !== 'scopeDenied')
  const isPartialOnly = blocking.length === 0 && partial.length > 0 && !unattributedFailure && !isFailed
  const failed = (isFailed && !isPartialOnly) || blocking.length > 0
  const isNamed = blocking.length > 0 && !unattributedFailure && (!isFailed || namesProviders)
  return { failed, namedCount: isNamed ? blocking.length : 0 }
}
