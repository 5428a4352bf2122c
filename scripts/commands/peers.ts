/*
 * Runs the peers program with the given names, through runStoppable.
 */
import runPeers from '#test/peers/run.ts'
import { runStoppable } from './stoppable.ts'

export default (names: string[]): Promise<number> => runStoppable(() => runPeers(names))
