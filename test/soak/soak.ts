/**
 * A fault run stands in `test/soak/NAME.soak.ts` and exports one of these by default. It throws at the first fault.
 * `npm run soak` runs all its rounds; the tests run a few.
 */
export interface Soak {
  what: string
  rounds: number
  /** Where a round takes long. */
  testedRounds?: number
  /** `held` is told of each round that has held. */
  run(rounds: number, held: () => void): Promise<void>
}
