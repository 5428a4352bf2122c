/*
 * Condenses the browser's performance entries into plain records of rounded milliseconds, fit for
 * a log. Entries are read afresh on each call and nothing is kept between calls. The startup
 * summary takes in every kind of resource, while the summary since a given time counts all kinds
 * but details only scripts.
 */
import { pageLog } from './page-log.ts'

const round = Math.round

/** When this document was asked for, and how long each step of its loading took. */
export function navigationTimingSummary() {
  // Milliseconds since the Unix epoch, unrounded; the other times here are offsets from it.
  const navigationStart = performance.timeOrigin
  const [entry] = performance.getEntriesByType('navigation') as PerformanceNavigationTiming[]
  if (!entry) return { navigationStart }
  // A step that has not happened yet reads 0, so an early call shows 0 for the load event.
  return {
    navigationStart,
    navigationType: entry.type,
    responseStartMs: round(entry.responseStart),
    responseEndMs: round(entry.responseEnd),
    domInteractiveMs: round(entry.domInteractive),
    domContentLoadedStartMs: round(entry.domContentLoadedEventStart),
    domContentLoadedEndMs: round(entry.domContentLoadedEventEnd),
    loadEventStartMs: round(entry.loadEventStart),
    loadEventEndMs: round(entry.loadEventEnd),
  }
}

const readResources = () => performance.getEntriesByType('resource') as PerformanceResourceTiming[]

/** Queries may hold what nobody should read in a log. */
const shortAddress = (address: string) => {
  // On the page's own origin `/app.js?v=1` becomes `/app.js`; an address elsewhere keeps its
  // origin in front.
  const { origin, pathname } = new URL(address, location.href)
  return origin === location.origin ? pathname : origin + pathname
}

const describeResource = (entry: PerformanceResourceTiming) => ({
  name: shortAddress(entry.name),
  initiatorType: entry.initiatorType,
  startMs: round(entry.startTime),
  durationMs: round(entry.duration),
  responseEndMs: round(entry.responseEnd),
  transferSize: entry.transferSize,
})

/**
 * Largest first. `toSorted` copies, so the same list can be ranked twice by different fields.
 */
const first = (entries: PerformanceResourceTiming[], count: number, by: 'duration' | 'responseEnd') =>
  entries.toSorted((one, other) => other[by] - one[by]).slice(0, count)

export function logStartupResourceSummary(): void {
  pageLog('startup', 'renderer startup resource summary', () => {
    const entries = readResources()
    return { resourceCount: entries.length, slowestResources: first(entries, 8, 'duration').map(describeResource) }
  })
}

/** Where the time went since `start`, a time of `performance.now()`: finding, fetching or running the scripts. */
export function resourceSummarySince(start: number) {
  // A request that began before `start` is left out, even if it ended after it.
  const entries = readResources().filter(({ startTime }) => startTime >= start)
  const scripts = entries.filter(({ initiatorType }) => initiatorType === 'script')
  // The three parts follow each other: start 100, request 130, response 180 and end 200 give 30,
  // 50 and 20.
  const describeScript = (entry: PerformanceResourceTiming) => ({
    ...describeResource(entry),
    queueMs: round(entry.requestStart - entry.startTime),
    ttfbMs: round(entry.responseStart - entry.requestStart),
    downloadMs: round(entry.responseEnd - entry.responseStart),
  })
  // `start` keeps the result finite when there are no scripts. With `start` 1000, a last script
  // that began at 1250 and a last end at 1400, a call at 1500 gives a discovery span of 250 and a
  // tail of 100.
  const lastResponseEnd = Math.max(start, ...scripts.map(({ responseEnd }) => responseEnd))
  const initiatorCounts: Record<string, number> = {}
  for (const { initiatorType } of entries) initiatorCounts[initiatorType] = (initiatorCounts[initiatorType] ?? 0) + 1
  return {
    resourceCount: entries.length,
    initiatorCounts,
    resourceDiscoverySpanMs: round(Math.max(start, ...scripts.map(({ startTime }) => startTime)) - start),
    lastResponseEndMs: round(lastResponseEnd),
    evaluationTailMs: round(performance.now() - lastResponseEnd),
    slowestResources: first(scripts, 12, 'duration').map(describeScript),
    latestResources: first(scripts, 12, 'responseEnd').map(describeScript),
  }
}
