/*
 * Loads the soaks one after another, runs each with its full number of rounds, and returns 1 if
 * any run threw, otherwise 0. A run that throws is printed and counted, and the next one still
 * starts.
 */
import { discover } from '#test/discover.ts'
import type { Soak } from './soak.ts'

const reportEveryMs = 60_000

/** Runs every fault run of this folder with all its rounds, or those that are named. */
export default async function runSoaks(names: string[]): Promise<number> {
  let failed = 0
  for (const { name, load } of discover(import.meta.url, '.soak.ts', names)) {
    const soak = await load<Soak>()
    console.log(`${name}: ${soak.what}, ${soak.rounds} rounds`)
    const started = performance.now()
    let held = 0
    let reported = started
    const countHeld = () => {
      held++
      // Looked at only when a round holds, so a soak that never calls back prints no progress.
      if (performance.now() - reported < reportEveryMs) return
      reported = performance.now()
      console.log(`  ${held} after ${Math.round((reported - started) / 1000)} s`)
    }
    try {
      await soak.run(soak.rounds, countHeld)
      console.log(`  held for ${Math.round((performance.now() - started) / 1000)} s`)
    } catch (err) {
      failed++
      console.error('  FAILED', err)
    }
  }
  return failed === 0 ? 0 : 1
}
