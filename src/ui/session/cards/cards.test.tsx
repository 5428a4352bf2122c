/*
 * Checks the helpers behind a session's usage and idle details: how full a context is, which
 * window limits an account, and what is said about the prompt cache and the last reply. The times
 * are counted from a fixed `now`, so the results don't depend on the clock.
 */
import { expect, test } from 'vitest'
import type { UsageSnapshot } from '#common/agents/usage.ts'
import type { SessionRecord } from '#common/session/record.ts'
import { translate } from '#ui/foundation/settings/locale.tsx'
import { idleCacheRow, idleTooltipFacts } from './idle-session-details.tsx'
import { contextPercent, rateLimitWindow } from './session-usage.ts'

const minuteMs = 60_000
const now = Date.parse('2026-01-01T12:00:00Z')
const ago = (minutes: number) => new Date(now - minutes * minuteMs).toISOString()

// 1200 of 1000 would be 120 percent and is capped at 100. A size of 0 gives no percentage.
test.each([
  [{ used: 950, size: 1000 }, 95],
  [{ used: 1200, size: 1000 }, 100],
  [{ used: 5, size: 0 }, undefined],
])('a context of %o is %s percent full', (usage, percent) =>
  expect(contextPercent({ usage } as unknown as SessionRecord)).toBe(percent),
)

test('an account is limited until the last of its full windows ends', () => {
  const windows = [
    { kind: '5h', usedPct: 100, resetAt: now + minuteMs },
    { kind: '7d', usedPct: 100, resetAt: now + 9 * minuteMs },
    { kind: '7d', label: 'Large', usedPct: 100, resetAt: now + 99 * minuteMs },
    { kind: 'other', usedPct: 40, resetAt: now + 99 * minuteMs },
  ]
  const snapshot = { adapterId: 'a', fetchedAt: now, windows } as UsageSnapshot
  // The labelled window is full and ends later, after 99 minutes, yet it doesn't count here. The
  // last of the others ends after 9.
  expect(rateLimitWindow(snapshot, now)?.resetAt).toBe(now + 9 * minuteMs)
  // A window has ended at the very moment of its reset.
  expect(rateLimitWindow(snapshot, now + 9 * minuteMs)).toBeUndefined()
})

test('a resting session tells of its last reply, and whether its prompt cache is still there', () => {
  const cached = (minutesAgo: number, lifetime: object) =>
    ({
      promptCache: { lastRequest: { input: 1, cacheRead: 9, cacheWrite: 0, at: ago(minutesAgo) }, lifetime },
    }) as SessionRecord
  const cacheText = (session: SessionRecord) => idleCacheRow(translate, session, now)?.value
  // A lifetime of 5 minutes, 2 of them gone, leaves 3.
  expect(cacheText(cached(2, { minutes: 5 }))).toBe('Expires in 3 minutes')
  expect(cacheText(cached(9, { minutes: 5 }))).toBe('Expired 4 minutes ago')
  // 9 minutes lie between the 5 that are certain and the 60 that are possible, so the text commits
  // to neither.
  expect(cacheText(cached(9, { minutes: 5, maxMinutes: 60 }))).toBe('May have expired')
  expect(cacheText({} as SessionRecord)).toBeUndefined()
  expect(idleTooltipFacts(translate, { lastReceivedAt: ago(3) } as SessionRecord, now)?.lastReply).toMatch(/^3 min/)
  // A sent message alone is no reply, so there are no facts to show.
  expect(idleTooltipFacts(translate, { lastSentAt: ago(3) } as SessionRecord, now)).toBeUndefined()
})
