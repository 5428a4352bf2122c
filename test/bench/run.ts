/*
 * Runs the benchmark modules one after another and holds the ratio of ours to the yardstick
 * against the limit of the row. The number it returns is 0 if no row missed and 1 otherwise; a
 * benchmark that throws ends the run with its error.
 */
import { discover } from '#test/discover.ts'
import type { Bench, BenchRow } from './bench.ts'

/** Runs every benchmark of this folder, or those that are named, and prints how ours compares to its yardstick. */
export default async function runBenches(names: string[]): Promise<number> {
  let missed = 0
  for (const { name, load } of discover(import.meta.url, '.bench.ts', names)) {
    console.log(`\n${name}`)
    const bench = await load<Bench>()
    for (const row of await bench()) {
      const ratio = row.ours / row.yardstick
      // Uses the exact ratio, so 2.004 with at most 2 prints as 2.00× and still counts as missed.
      const isMissed = !meets(ratio, row.wanted)
      if (isMissed) missed++
      console.log(`  ${ratio.toFixed(2)}× ${isMissed ? 'MISSED' : 'ok'} (${describeWanted(row.wanted)})  ${row.what}`)
      console.log(`        ours ${format(row.ours)} ${row.unit}, yardstick ${format(row.yardstick)} ${row.unit}`)
    }
  }
  return missed === 0 ? 0 : 1
}

function meets(ratio: number, wanted: BenchRow['wanted']): boolean {
  return 'atLeast' in wanted ? ratio >= wanted.atLeast : ratio <= wanted.atMost
}

function describeWanted(wanted: BenchRow['wanted']): string {
  return 'atLeast' in wanted ? `at least ${wanted.atLeast}×` : `at most ${wanted.atMost}×`
}

function format(value: number): string {
  return value.toLocaleString('en', { maximumSignificantDigits: 4 })
}
