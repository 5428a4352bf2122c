import { failureChain } from '../runtimes/errors.ts'

/** What is known of the Orbiter that a failed launch had started. */
export interface LaunchContext {
  exitSignal?: NodeJS.Signals
  /** As written, perhaps with secrets. */
  stderrTail?: string
  runtimeDigest?: string | undefined
  /** Its end could not be proven, so its files must stay. */
  mayRun?: boolean
}

/** Beside the errors and not in them, since loggers write down all that an error has. */
const contexts = new WeakMap<object, LaunchContext>()

export function noteLaunchContext(error: unknown, context: LaunchContext): void {
  if (typeof error === 'object' && error !== null) contexts.set(error, { ...contexts.get(error), ...context })
}

export function findLaunchContext(error: unknown): LaunchContext | undefined {
  const known = failureChain(error).filter((each): each is object => typeof each === 'object')
  return known.map((each) => contexts.get(each)).find((context) => context !== undefined)
}
