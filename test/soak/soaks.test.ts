/*
 * Runs each soak of this folder as a test, with its testedRounds or else with at most three
 * rounds.
 */
import { expect, test } from 'vitest'
import { discover } from '#test/discover.ts'
import type { Soak } from './soak.ts'

const rounds = 3

test.each(discover(import.meta.url, '.soak.ts'))(
  '$name holds for a few rounds',
  { timeout: 300_000 },
  async ({ load }) => {
    const soak = await load<Soak>()
    await expect(soak.run(soak.testedRounds ?? Math.min(rounds, soak.rounds), () => {})).resolves.toBeUndefined()
  },
)
