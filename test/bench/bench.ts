/**
 * A benchmark stands in `test/bench/NAME.bench.ts` and exports by default a function that measures ours and a bare
 * yardstick side by side in one run, so that the ratio means the same on every machine.
 */
export interface BenchRow {
  what: string
  ours: number
  yardstick: number
  unit: string
  /** Computed as ours / yardstick. */
  wanted: { atLeast: number } | { atMost: number }
}

export type Bench = () => Promise<BenchRow[]>
