/*
 * Marks cached provider reads stale on a timer, and has those in use fetched again. Ticks that
 * fall while the page is hidden collect in a map of deferred entries, which the next visible or
 * focus event empties. Such a return also asks for a refresh by itself when the last one is old
 * enough. Clock, timer, focus and visibility come in as options, so a test can drive them by hand.
 */
import { hashKey, type QueryClient, type QueryKey } from '@tanstack/react-query'
import { pageVisibility, type PageVisibility } from '#ui/foundation/cache/page-visibility.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { pageLog } from '#ui/foundation/diagnostics/page-log.ts'

export interface ProviderRefreshOptions {
  queryClient: QueryClient
  intervalMs?: number
  issueLinkIntervalMs?: number
  /** Coming back to the page sooner than this after a refresh asks for no new one. */
  returnRefreshMinMs?: number
  visibility?: PageVisibility
  schedule?: { setInterval: (tick: () => void, ms: number) => () => void }
  focus?: { onFocus: (listener: () => void) => () => void }
  now?: () => number
}

interface Entry {
  queryKey: QueryKey
  exact: boolean
}

const providerEntries: readonly Entry[] = [
  { queryKey: queryKeys.allIssues(), exact: true },
  { queryKey: queryKeys.allPullRequests(), exact: true },
  { queryKey: queryKeys.repoIssuesRoot(), exact: false },
  { queryKey: queryKeys.repoPullRequests(null).slice(0, 1), exact: false },
  { queryKey: queryKeys.worktreeCorrelationsRoot(), exact: false },
  { queryKey: queryKeys.taskPrCorrelationsRoot(), exact: false },
]
const issueLinksEntry: Entry = { queryKey: queryKeys.taskIssueCorrelationsRoot(), exact: false }

const pageSchedule: Required<ProviderRefreshOptions>['schedule'] = {
  setInterval(tick, ms) {
    const timer = setInterval(tick, ms)
    return () => clearInterval(timer)
  },
}

const pageFocus: Required<ProviderRefreshOptions>['focus'] = {
  onFocus(listener) {
    addEventListener('focus', listener)
    return () => removeEventListener('focus', listener)
  },
}

/** Hosts announce nothing, so what the page shows of them is read again now and then; never while it is hidden. */
export function startProviderRefreshTicker({
  queryClient,
  intervalMs = 180_000,
  issueLinkIntervalMs = 600_000,
  returnRefreshMinMs = 60_000,
  visibility = pageVisibility,
  schedule = pageSchedule,
  focus = pageFocus,
  now = Date.now,
}: ProviderRefreshOptions): () => void {
  const deferred = new Map<string, Entry>()
  let ticks = 0
  let refreshedAt = now()
  // A tick measures the age of the issue links in ticks, a return to the page in clock time, so
  // both are kept.
  let issueLinksRefresh = { tick: 0, at: now() }

  // Keyed by hash, so many hidden ticks still leave one entry per key.
  const defer = (entries: readonly Entry[]) => entries.forEach((entry) => deferred.set(hashKey(entry.queryKey), entry))
  function refresh(entries: readonly Entry[]) {
    refreshedAt = now()
    for (const entry of entries) {
      // Reads without an active observer are just marked stale. A fetch that is under way is kept,
      // not begun anew.
      void queryClient.invalidateQueries({ ...entry, refetchType: 'active' }, { cancelRefetch: false })
    }
  }

  function tick() {
    // With the defaults, ticks 1 to 3 reach 180,000 to 540,000 ms and the fourth 720,000, past the
    // 600,000 needed; the count then starts over from that tick.
    const issueLinks = (++ticks - issueLinksRefresh.tick) * intervalMs >= issueLinkIntervalMs
    if (issueLinks) issueLinksRefresh = { tick: ticks, at: now() }
    const entries = issueLinks ? [...providerEntries, issueLinksEntry] : providerEntries
    if (!visibility.isVisible()) return defer(entries)
    pageLog('provider', 'on-screen provider refresh tick', { intervalMs, issueLinks }, 'debug')
    refresh(entries)
  }

  function comeBack() {
    if (!visibility.isVisible()) return
    if (now() - refreshedAt >= returnRefreshMinMs) {
      defer(providerEntries)
      if (now() - issueLinksRefresh.at >= issueLinkIntervalMs) defer([issueLinksEntry])
    }
    const entries = [...deferred.values()]
    if (entries.length === 0) return
    // Found by identity: the map holds the constant itself, not a copy.
    if (entries.includes(issueLinksEntry)) issueLinksRefresh = { tick: ticks, at: now() }
    deferred.clear()
    refresh(entries)
  }

  // One return can fire both events; with the default minimum, the second finds nothing deferred
  // and a recent refresh.
  const stops = [schedule.setInterval(tick, intervalMs), visibility.onVisible(comeBack), focus.onFocus(comeBack)]
  return () => {
    for (const stop of stops) stop()
    deferred.clear()
  }
}
