import { failureChain } from '../runtimes/errors.ts'

/** What is known about the Orbiter that a failed launch had started. */
export interface LaunchContext {
  exitSignal?: NodeJS.Signals
  /** The end of its error output as it was written, perhaps with secrets. */
  stderrTail?: string
  runtimeDigest?: string | undefined
  /** Set when its end could not be proven, so that its files must stay. */
  mayRun?: boolean
}

/**
 * What is known about failed launches, by error. It isn't a member of the errors, because loggers write down all
 * members.
 */
const contexts = new WeakMap<object, LaunchContext>()

export function noteLaunchContext(error: unknown, context: LaunchContext): void {
  if (typeof error === 'object' && error !== null) contexts.set(error, { ...contexts.get(error), ...context })
}

export function findLaunchContext(error: unknown): LaunchContext | undefined {
  const known = failureChain(error).filter((each): each is object => typeof each === 'object')
  return known.map((each) => contexts.get(each)).find((context) => context !== undefined)
}
