/*
 * Rereads the provider list, the open and the closed pull requests and the issues in parallel,
 * then passes on what came of it. The steps are supplied by the caller and their order is fixed
 * here: reset first, then the four reads, then the announcement and the events. A rejected read is
 * logged and doesn't stop the others. A rejected provider list is thrown only after the events
 * have gone out.
 */
import type { BackendEventEmitter } from '#backend/foundation/events/backend-events.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import { classifyProviderWarning } from '#common/providers/coverage/provider-warnings.ts'
import type { ProviderSummary } from '#common/providers/provider-summary.ts'
import type { IssuePage } from '#common/providers/read-answers.ts'
import type { AllVisibleToken } from '#common/providers/read-health.ts'
import type { ReadTiming } from '../backend/timing.ts'
import { listsOwnIssues } from '../search/repository-kinds.ts'

export interface RefreshSteps {
  reset(): AllVisibleToken
  currentToken(): AllVisibleToken
  listProviders(): Promise<ProviderSummary[]>
  readOpen(): Promise<unknown>
  readClosed(): Promise<unknown>
  readIssues(): Promise<IssuePage>
  /** Called once all four reads have settled. */
  announce(): void
}

/**
 * In the order of the promises below, since a rejected result finds its name by index.
 */
const readNames = ['providers', 'pull-requests', 'closed-pull-requests', 'issues']

/** Reads everything again. Fails only when the list of providers can't be read. */
export async function refreshProviders(
  steps: RefreshSteps,
  { events, timing, log }: { events: BackendEventEmitter; timing: ReadTiming; log: ScopedLogger },
) {
  const allVisibleDropToken = steps.reset()
  const results = await timing.timed(
    'refresh: parallel batch',
    { path: 'global' },
    () => Promise.allSettled([steps.listProviders(), steps.readOpen(), steps.readClosed(), steps.readIssues()]),
    (settled) => ({ outcome: settled.some(({ status }) => status === 'rejected') ? 'partial-failure' : 'ok' }),
  )
  for (const [index, result] of results.entries()) {
    if (result.status === 'rejected') log.warn(`refresh: ${readNames[index]} list rejected`, { err: result.reason })
  }
  const [listed, , , read] = results
  // A stale page counts as none: the event then carries no warnings, and no verdict follows.
  const issues = read.status === 'fulfilled' && !read.value.stale ? read.value : undefined
  steps.announce()
  events.emit('issues-changed', {
    warnings: issues?.warnings ?? [],
    ...(issues?.publication && { pagePublished: true }),
  })

  // If the token changed while the reads ran, their result belongs to an earlier state and proves
  // nothing about the present one.
  if (issues && steps.currentToken() === allVisibleDropToken) {
    const warnings = issues.warnings.filter((warning) => classifyProviderWarning(warning) === 'auth')
    const providers = listed.status === 'fulfilled' ? listed.value : []
    const answered = providers.filter(
      ({ id, connected }) => connected && listsOwnIssues(id) && !issues.failedProviderIds?.includes(id),
    )
    // The set drops repeats: answered providers a and b with auth warnings for b and c give a, b,
    // c.
    const probedProviderIds = [
      ...new Set([...answered.map(({ id }) => id), ...warnings.map(({ providerId }) => providerId)]),
    ]
    events.emit('all-visible-issues-auth-verdict', { warnings, probedProviderIds, readToken: allVisibleDropToken })
  }
  if (listed.status === 'rejected') throw listed.reason
  return { providers: listed.value, allVisibleDropToken }
}
