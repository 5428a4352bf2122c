/*
 * Runs the silence check on clocks that the tests move by hand, so that hours pass at once.
 */
import { expect, test } from 'vitest'
import { createSilenceCheck, signRenewalMs } from './work-owner.ts'

test('who works elsewhere has time to renew a sign that only looks old because the machine slept', () => {
  const hourMs = 3_600_000
  let [awakeMs, sleptMs] = [0, 0]
  const isSilent = createSilenceCheck({ now: () => hourMs + awakeMs + sleptMs, awakeMs: () => awakeMs })
  const sign = hourMs
  // The sign is now an hour old, but only awake time since the first look counts: 3000 ms are too
  // few, 6000 ms suffice.
  sleptMs = hourMs
  expect(isSilent(sign)).toBe(false)
  awakeMs += signRenewalMs
  expect(isSilent(sign)).toBe(false)
  awakeMs += signRenewalMs
  expect(isSilent(sign)).toBe(true)
})

test.each([-60_000, 60_000])('who renews their sign works, also by a clock that differs by %i ms', (differenceMs) => {
  let time = 3_600_000
  const isSilent = createSilenceCheck({ now: () => time, awakeMs: () => time })
  // Each round brings a new sign, so no wait adds up from one to the next.
  for (let renewal = 0; renewal < 10; renewal++, time += signRenewalMs)
    expect(isSilent(time + differenceMs)).toBe(false)
})
