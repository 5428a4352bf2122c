import type { GateJob, SessionOperationRegistry } from './session-operations.ts'

/**
 * Runs what gives the session another agent, once it is its turn. An agent that still waits to start would hold that up
 * for as long, so it is given up; the session keeps its prompts for the next one.
 */
export function replaceAgent<T>(
  operations: SessionOperationRegistry,
  id: string,
  kind: Exclude<GateJob, 'reconnect'>,
  job: () => Promise<T>,
): Promise<T> {
  const { promise: itsTurn, resolve } = Promise.withResolvers<void>()
  const done = operations.gate.run(id, kind, () => {
    resolve()
    return job()
  })
  void operations.unlessItWaits(id, itsTurn).then((found) => {
    if (found === 'launch-wait') operations.extra(id, 'admission')?.stop()
  })
  return done
}
