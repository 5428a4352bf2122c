/*
 * Hands what a reading of a transcript has changed to the callbacks in the feed's options. The
 * folds gather news, touched paths, cache findings and a pending continuation, which reportFolds
 * takes out and passes on, while the title and the cache text are compared with what was reported
 * last. Each report is marked as done before its callback runs, so one that throws is logged and
 * lost, not repeated.
 */
import { titleWithoutItemIds } from '#common/reviews/quote-header.ts'
import type { Reading } from './checkpoints.ts'
import type { FeedSetting } from './feed-options.ts'

const longestLoggedSetting = 200

/** Tells a feed's owner what has changed in its folds. A callback that fails stops nothing. */
export class FeedReporter {
  readonly #feed: FeedSetting
  title: string | null = null
  #promptCache: string | undefined
  #promptCacheAt = -Infinity

  constructor(feed: FeedSetting) {
    this.#feed = feed
  }

  guard(failure: string, report: () => void): void {
    try {
      report()
    } catch (err) {
      this.#feed.logger.warn(failure, { sessionId: this.#feed.sessionId, err })
    }
  }

  reportFolds(reading: Reading, isRunning: boolean): void {
    const { onContinuation, onObservation, onTouchedPaths } = this.#feed
    const { folds } = reading
    this.#reportPromptCache(reading, isRunning)

    const cost = folds.spend?.snapshot()
    const { cost: known } = folds.observed
    // While no cost is known the amounts already differ, so the currency is not read from
    // undefined.
    if (cost && (cost.amount !== known?.amount || cost.currency !== known.currency)) folds.observe({ cost })
    const { news, continuation } = folds
    folds.news = undefined
    if (news) this.guard('external transcript observation failed', () => onObservation?.(news))

    const paths = [...folds.touchedPaths]
    folds.touchedPaths.clear()
    if (paths.length > 0) this.guard('external transcript observation failed', () => onTouchedPaths?.(paths))

    if (folds.title) this.reportTitle(this.#previewTitle(reading))

    const { pending } = continuation
    if (pending === null || pending === continuation.reported) return
    continuation.reported = pending
    this.guard('external transcript continuation report failed', () => onContinuation?.(pending))
  }

  reportTitle(told: string | null): void {
    // A title with nothing left besides its item ids counts as none. Null is remembered but not
    // reported, so the same title coming after it is reported again.
    const title = told && (titleWithoutItemIds(told) || null)
    if (title === this.title) return
    this.title = title
    if (title !== null) this.guard('external transcript title observation failed', () => this.#feed.onTitle?.(title))
  }

  /**
   * The title with what stands in a last line without its line end. That is given to a copy of the fold only: the fold
   * itself gets it when the line is finished.
   */
  #previewTitle({ folds: { title }, open }: Reading): string | null {
    const named = title?.complete?.() ? undefined : open.findLast(({ notes }) => notes?.titled)?.notes?.titled
    const copy = named === undefined ? undefined : this.#feed.transcripts.title?.fromState(title?.toState())
    copy?.accept(named)
    return (copy ?? title)?.value() ?? null
  }

  #reportPromptCache({ folds: { promptCache: fold } }: Reading, isRunning: boolean): void {
    const { onPromptCache, onPromptCacheObservations, limits, logger, now, sessionId } = this.#feed
    // Without onPromptCache nothing is drained, and onPromptCacheObservations isn't called either.
    if (!fold || !onPromptCache) return
    const observations = fold.drainObservations()
    if (observations.length > 0) {
      this.guard('external transcript prompt cache observations failed', () =>
        onPromptCacheObservations?.(observations),
      )
    }
    const cut = (text: string) => text.slice(0, longestLoggedSetting)
    for (const { at, changed: all, ...facts } of fold.drainCacheBreaks()) {
      // Older breaks are drained all the same, so they don't come up again.
      if (now() - at > limits.cacheBreakHorizonMs) continue
      const changed = all?.map(({ name, before, after }) => ({ name, before: cut(before), after: cut(after) }))
      logger.info('prompt cache rewritten inside its lifetime', { sessionId, ...facts, changed })
    }
    const reading = fold.snapshot()
    const text = JSON.stringify(reading)
    if (text === this.#promptCache) return
    // During a turn a changed reading waits until promptCacheReportMs have passed since the last
    // report. It isn't remembered here, so a later pass compares it anew. An undefined reading
    // doesn't wait, nor does the first, as the time starts at -Infinity.
    if (isRunning && reading && now() - this.#promptCacheAt < limits.promptCacheReportMs) return
    this.#promptCache = text
    this.#promptCacheAt = now()
    this.guard('external transcript prompt cache report failed', () => onPromptCache(reading))
  }
}
