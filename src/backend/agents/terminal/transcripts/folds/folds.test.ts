/*
 * Checks the spend and prompt cache folds, the parser for stored observations and the lifetime
 * guess, without any file or feed. The folds are sent through their saved state in the middle of a
 * sequence, so the cases also prove that a restart changes no result.
 */
import { expect, test } from 'vitest'
import type { PromptCacheEvent } from '#backend/agents/adapters/members/transcripts.ts'
import { timeAt } from '../testing/test-feed.ts'
import { likelyLifetime, PromptCacheFold } from './prompt-cache-fold.ts'
import { SpendFold } from './spend-fold.ts'
import { parseObservedSettings } from './transcript-folds.ts'

/**
 * Goes through JSON as stored state would, which drops undefined fields and turns the result into
 * plain data that `fromState` has to validate.
 */
const restored = <State>(fold: { toState(): State }) => JSON.parse(JSON.stringify(fold.toState())) as unknown

test.each<[string, [string, number, string][], number | undefined]>([
  [
    'an id counts once',
    [
      ['a', 1, 'USD'],
      ['a', 1, 'USD'],
      ['b', 2, 'USD'],
    ],
    3,
  ],
  [
    'a negative amount uses up its id',
    [
      ['a', -1, 'USD'],
      ['a', 5, 'USD'],
      ['b', 2, 'USD'],
    ],
    2,
  ],
  [
    'two currencies make no sum',
    [
      ['a', 1, 'USD'],
      ['b', 1, 'EUR'],
    ],
    undefined,
  ],
])('spend: %s, also across restarts', (_name, entries, amount) => {
  // The fold is replaced after each entry, so a repeated id is recognised only if the saved state
  // carries it.
  let fold = new SpendFold()
  for (const [id, spent, currency] of entries) {
    fold.apply({ id, amount: spent, currency })
    fold = SpendFold.fromState(restored(fold))!
  }
  expect(fold.snapshot()?.amount).toBe(amount)
  // Even a sum that was right until now is withheld once a part is unknown.
  fold.markPartial()
  expect(fold.snapshot()).toBeUndefined()
})

test('a stored observation comes back whole or not at all, and without its place', () => {
  // The schema strips keys that it doesn't know, while one bad field, such as an amount given as
  // text, rejects the whole.
  expect(parseObservedSettings({ modelId: 'a', cwd: '/x', conversation: { id: 'c' } })).toEqual({ modelId: 'a' })
  expect(parseObservedSettings({ modelId: 'a', cost: { amount: '1', currency: 'USD' } })).toBeNull()
})

/**
 * The second serves as time and as id, so two calls with the same second are one request written
 * twice.
 */
const request = (second: number, cacheRead: number, cacheWrite: number): PromptCacheEvent => ({
  kind: 'request',
  id: `${second}`,
  at: timeAt(second),
  input: 0,
  cacheRead,
  cacheWrite,
  lifetimeMinutes: 5,
})
const effort = (level: string): PromptCacheEvent => ({ kind: 'request-settings', settings: { effort: level } })

// Each case follows a request at second 0 that left a context of 5000 with a lifetime of 300 s. A
// read of 2500 or more is a hit. The miss at 400 s is past the lifetime and no break; the one at
// 90 s is a break, but its changed effort keeps it out of the observations.
test.each<[string, PromptCacheEvent[], object[], object[]]>([
  ['a hit after a pause', [request(120, 5000, 0)], [{ gapMs: 120_000, hit: true }], []],
  ['a miss after the lifetime', [request(400, 0, 5000)], [{ hit: false }], []],
  [
    'a miss within it',
    [effort('low'), request(90, 0, 5000)],
    [],
    [{ previousContext: 5000, changed: [{ name: 'effort', after: 'low' }] }],
  ],
  [
    'a miss after a compaction',
    [{ kind: 'turn-start', compaction: true }, { kind: 'turn-start' }, request(90, 0, 900)],
    [],
    [],
  ],
])('prompt cache: %s', (_name, events, observations, breaks) => {
  const first = new PromptCacheFold()
  for (const event of [effort('high'), request(0, 0, 5000)]) first.accept(event)
  const fold = PromptCacheFold.fromState(restored(first))!
  for (const event of events) fold.accept(event)
  expect(fold.drainObservations()).toMatchObject(observations)
  expect(fold.drainCacheBreaks()).toMatchObject(breaks)
})

test('the reading sums the last turn and all turns, and a request that is written twice once', () => {
  const fold = new PromptCacheFold()
  for (const event of [
    request(0, 0, 100),
    { kind: 'turn-start' } as const,
    request(1, 100, 10),
    request(1, 100, 10),
    request(2, 110, 0),
  ])
    fold.accept(event)
  // The turn sums 100 + 110 read and 10 + 0 written. The total adds the 100 written before the
  // turn began.
  expect(fold.snapshot()).toMatchObject({
    lastTurn: { cacheRead: 210, cacheWrite: 10 },
    turnTotal: { cacheWrite: 110 },
    lifetime: { minutes: 5 },
  })
})

test('a lifetime is guessed only once it was seen to end, and one stray hit does not stretch it', () => {
  const samples = (hit: boolean, ...minutes: number[]) => minutes.map((gap) => ({ gapMs: gap * 60_000, hit }))
  // Three hits would be enough, but no miss after 9 minutes shows that the cache ever ended.
  expect(likelyLifetime(samples(true, 2, 4, 9))).toBeUndefined()
  // The balance peaks at 3 with the gap of 9 minutes, falls to 0 by 40, and the hit at 90 lifts it
  // only to 1.
  expect(likelyLifetime([...samples(true, 2, 4, 9, 90), ...samples(false, 12, 20, 40)])).toEqual({
    minutes: 9,
    likely: true,
  })
})
