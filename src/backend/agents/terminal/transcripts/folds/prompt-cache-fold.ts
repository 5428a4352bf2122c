import { z } from 'zod'
import type { CacheCounts, CacheLifetime, PromptCacheReading } from '#common/session/prompt-cache.ts'
import { diffRequestSettings } from '#backend/agents/adapters/claude-code/transcripts/prompt-cache.ts'
import type { PromptCacheEvent } from '#backend/agents/adapters/members/transcripts.ts'
import type { PromptCacheObservation } from '#backend/storage/tables/prompt-cache-observations.ts'

/** A request wrote the cache anew although it should still have been there. */
export interface CacheBreak {
  /** When the request was sent, in milliseconds. */
  at: number
  requestId: string
  gapMs: number
  previousContext: number
  cacheRead: number
  cacheWrite: number
  changed?: { name: string; before: string; after: string }[]
}

const counts = z.object({ input: z.number(), cacheRead: z.number(), cacheWrite: z.number(), at: z.string() })
const settings = z.record(z.string(), z.string())
const stateSchema = z.object({
  v: z.literal(1),
  lastId: z.string().optional(),
  lastRequest: counts.optional(),
  lastTurn: counts.optional(),
  turnTotal: counts.optional(),
  lifetime: z.object({ minutes: z.number(), maxMinutes: z.number().optional() }).optional(),
  /** The settings of the last request, and those of the next one. */
  usedSettings: settings.optional(),
  settings: settings.optional(),
  /**
   * What has happened since the last request. After a compaction, the next request begins differently and can't be
   * compared.
   */
  since: z.enum(['prompt', 'compaction']).optional(),
})

/** How many tokens a context needs at least: services cache no shorter prompt. */
const smallestCachedContext = 1024
/** Gaps that are shorter than this say nothing of a lifetime. */
const shortestTellingGapMs = 60_000
const mostUndrained = 500

/** Follows the requests of a conversation: how much came from the prompt cache, and when it didn't although it should. */
export class PromptCacheFold {
  #state: z.infer<typeof stateSchema> = { v: 1 }
  readonly #observations: PromptCacheObservation[] = []
  readonly #breaks: CacheBreak[] = []

  static fromState(state: unknown): PromptCacheFold | null {
    const { data } = stateSchema.safeParse(state)
    if (!data) return null
    const fold = new PromptCacheFold()
    fold.#state = data
    return fold
  }

  accept(event: PromptCacheEvent): void {
    const state = this.#state
    if (event.kind === 'request-settings') state.settings = event.settings
    else if (event.kind === 'turn-start') state.since = event.compaction ? 'compaction' : (state.since ?? 'prompt')
    // One answer is written as several records.
    else if (event.id !== state.lastId) this.#acceptRequest(event)
  }

  drainObservations = () => this.#observations.splice(0)
  drainCacheBreaks = () => this.#breaks.splice(0)
  toState = () => ({ ...this.#state })

  snapshot(): PromptCacheReading | undefined {
    const { lastRequest, lastTurn, turnTotal, lifetime } = this.#state
    return lastRequest && { lastRequest, lastTurn, turnTotal, ...(lifetime && { lifetime }) }
  }

  #acceptRequest(event: Extract<PromptCacheEvent, { kind: 'request' }>): void {
    const state = this.#state
    const { id, input, cacheRead, cacheWrite, at, lifetimeMinutes: minutes, lifetimeMaxMinutes: maxMinutes } = event
    const request = { input, cacheRead, cacheWrite, at }
    if (state.lastRequest && state.since !== 'compaction') this.#compare(id, state.lastRequest, request)
    state.lastId = id
    state.lastRequest = request
    state.lastTurn = add(state.since ? undefined : state.lastTurn, request)
    state.turnTotal = add(state.turnTotal, request)
    if (minutes !== undefined) state.lifetime = { minutes, ...(maxMinutes !== undefined && { maxMinutes }) }
    state.usedSettings = state.settings
    state.since = undefined
  }

  #compare(requestId: string, previous: CacheCounts, request: CacheCounts): void {
    const { lifetime, usedSettings, settings: next } = this.#state
    const { cacheRead, cacheWrite } = request
    const previousContext = previous.input + previous.cacheRead + previous.cacheWrite
    const at = Date.parse(request.at)
    const gapMs = at - Date.parse(previous.at)
    if (previousContext < smallestCachedContext || !(gapMs >= 0)) return
    const hit = cacheRead >= previousContext / 2
    if (hit && gapMs < shortestTellingGapMs) return
    const changed = usedSettings && next ? diffRequestSettings(usedSettings, next) : []
    if (gapMs >= shortestTellingGapMs && changed.length === 0) keep(this.#observations, { requestId, gapMs, hit, at })
    if (hit || !lifetime || gapMs >= lifetime.minutes * 60_000) return
    keep(this.#breaks, {
      at,
      requestId,
      gapMs,
      previousContext,
      cacheRead,
      cacheWrite,
      ...(changed.length > 0 && { changed }),
    })
  }
}

const add = (sum: CacheCounts | undefined, { input, cacheRead, cacheWrite, at }: CacheCounts): CacheCounts => ({
  input: input + (sum?.input ?? 0),
  cacheRead: cacheRead + (sum?.cacheRead ?? 0),
  cacheWrite: cacheWrite + (sum?.cacheWrite ?? 0),
  at,
})

function keep<Item>(newest: Item[], item: Item): void {
  if (newest.push(item) > mostUndrained) newest.shift()
}

const fewestSamples = 3

/**
 * Guesses the lifetime of a cache for agents that don't tell it: the longest gap that was still a hit, of those up to
 * which most were.
 */
export function likelyLifetime(samples: readonly { gapMs: number; hit: boolean }[]): CacheLifetime | undefined {
  let [balance, bestBalance, bestGapMs] = [0, 0, 0]
  for (const { gapMs, hit } of samples.toSorted((a, b) => a.gapMs - b.gapMs)) {
    balance += hit ? 1 : -1
    if (hit && balance >= bestBalance) [bestBalance, bestGapMs] = [balance, gapMs]
  }
  const wasOutlived = samples.some(({ gapMs, hit }) => !hit && gapMs > bestGapMs)
  return bestBalance >= fewestSamples && wasOutlived
    ? { minutes: Math.floor(bestGapMs / 60_000), likely: true }
    : undefined
}
