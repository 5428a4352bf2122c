import { runBuilt } from './run-built.ts'

/** The back end without a window. */
export default (args: string[]): Promise<void> => runBuilt('server', args)
