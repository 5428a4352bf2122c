import { flushCompileCache } from 'node:module'
import { answerServerQuestion, readServerOptions, ServerOptionsError } from '#server/options.ts'
import packageJson from '../../package.json' with { type: 'json' }
import { SetupError } from '../setup/machine.js'
import { runBuilt } from './run-built.ts'

/** The back end without a window. */
export default async function serve(args: string[]): Promise<number | undefined> {
  const answer = answerServerQuestion(args, packageJson.version)
  if (answer) {
    console.log(answer)
    return 0
  }
  try {
    // A wrong option is told before a build.
    readServerOptions(args)
  } catch (err) {
    if (!(err instanceof ServerOptionsError)) throw err
    throw new SetupError(err.message)
  }
  await runBuilt('server', args)
  // Node.js keeps what it compiled when a program ends by itself. A server that is killed would leave it to the next.
  flushCompileCache()
  return undefined
}
