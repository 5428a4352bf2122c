import { flushCompileCache } from 'node:module'
import { runBuilt } from './run-built.ts'

/** The back end without a window. */
export default async function serve(args: string[]): Promise<void> {
  await runBuilt('server', args)
  // Node.js keeps what it compiled when a program ends by itself. A server that is killed would leave it to the next.
  flushCompileCache()
}
