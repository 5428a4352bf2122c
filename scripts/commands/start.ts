import { runBuilt } from './run-built.ts'

/** Orvane in a window of its own. */
export default (args: string[]): Promise<void> => runBuilt('main', args)
