/*
 * Hands the names to runSoaks inside runStoppable, so that a signal also ends what they started.
 */
import runSoaks from '#test/soak/run.ts'
import { runStoppable } from './stoppable.ts'

export default (names: string[]): Promise<number> => runStoppable(() => runSoaks(names))
