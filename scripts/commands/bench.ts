/*
 * Runs the named benches stoppably and passes on the resulting number.
 */
import runBenches from '#test/bench/run.ts'
import { runStoppable } from './stoppable.ts'

export default (names: string[]): Promise<number> => runStoppable(() => runBenches(names))
