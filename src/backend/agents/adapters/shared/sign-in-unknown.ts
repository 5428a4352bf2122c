import type { Environment } from '../agent-adapter.ts'
import { askProgram, type FindProgram } from './ask-program.ts'

/** Nobody can tell now whether the account is signed in, which is neither a yes nor a no. */
export class SignInUnknownError extends Error {
  override name = 'SignInUnknownError'
}

/** How long to wait for an answer. A program may take a while on a machine that is busy with agents. */
const answerTimeoutMs = 30_000

/**
 * Asks a program for something that tells whether it is signed in. Fails with a `SignInUnknownError` when it doesn't
 * answer.
 */
export async function askAboutSignIn(
  find: FindProgram,
  args: string[],
  env: Environment,
  name: string,
): Promise<string> {
  const answer = await askProgram(find, args, env, answerTimeoutMs)
  if (answer === undefined) throw new SignInUnknownError(`${name} did not say whether it is signed in.`)
  return answer
}
