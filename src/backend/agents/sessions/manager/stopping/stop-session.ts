import type { ManagerContext } from '../manager-context.ts'

export interface StopOptions {
  /** Cancels a running turn first and gives the agent time to end; otherwise it ends at once. On unless said. */
  grace?: boolean
  /** Tells others of the stop. On unless said. */
  announce?: boolean
  /** The session is meant to end, and is remembered as terminated. */
  deliberate?: boolean
  /** The session goes on with its next prompt. */
  sleeping?: boolean
  /** The user says that the agent outside of the sandbox is gone. */
  hostAgentConfirmedByUser?: boolean
}

/** Every stop of a session comes through here. True when it ended a process. */
export async function stop(context: ManagerContext, id: string, options: StopOptions = {}): Promise<boolean> {
  const { live, operations, roster } = context
  const { grace = true, deliberate = false } = options
  const pending = operations.pending(id, 'stop') as Promise<boolean> | undefined
  if (pending) {
    if (!grace) operations.extra(id, 'stop')?.hurry()
    return pending
  }
  const entry = live.get(id)
  if (!entry) return false
  const hurried = Promise.withResolvers<void>()
  const fence = Symbol('stop')
  let isForced = !grace
  const stopped = entry.stop({ grace, hurried: hurried.promise, deliberate, fence, forceRequested: () => isForced })
  const release = operations.track(id, 'stop', stopped, {
    hurry() {
      isForced = true
      hurried.resolve()
    },
  })
  try {
    return await stopped
  } finally {
    release()
    operations.fence.release(id, fence)
    roster.emitSessionsChanged()
  }
}
