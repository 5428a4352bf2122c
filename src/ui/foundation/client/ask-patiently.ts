import { wait } from '#common/async/wait.ts'
import { ConnectionLostError } from './errors.ts'

/** Asks again after each of the delays, as long as no answer comes. */
export async function askPatiently<Answer>(
  ask: () => Promise<Answer>,
  delaysMs: readonly number[],
  sleep = wait,
): Promise<Answer> {
  for (const delayMs of delaysMs) {
    try {
      return await ask()
    } catch (err) {
      if (!(err instanceof ConnectionLostError)) throw err
      await sleep(delayMs)
    }
  }
  return ask()
}
