import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'

/** How long the shutdown waits for each step. A step that takes longer continues while the next ones begin. */
const limits = { orbiterDrain: 5_000, orbiterEnd: 15_000, orbiterDetach: 5_000, childSweep: 3_000, gitWrites: 20_000 }

/** The services that take part in the shutdown, by their names among all services. */
export interface ShutdownServices {
  db: { isClosed(): boolean }
  logger: ScopedLogger
  agent: {
    /** Makes the manager refuse new work. */
    beginShutdown(): void
    endOrbitersForShutdown(): Promise<unknown>
    /** Detaches from the agents, which continue. The next start finds them again. */
    detachOrbitersForShutdown(): Promise<unknown>
  }
  terminal: { endPersistentForShutdown(): Promise<unknown> }
  orbiterInstallation: { survivalSupport: { survivesBackend: boolean }; disposeTerminalPool(): Promise<unknown> }
  orbiterRecovery: { stop(): void; settled(): Promise<unknown> }
}

export interface ShutdownOptions {
  /** Whether agents are ended, and don't continue. */
  endSessions?: boolean
  /** Whether persistent shells are ended. By default they are treated like the agents. */
  endShells?: boolean
}

export interface ShutdownSteps {
  /** Ends everything that waits for the start to be over. */
  cancelStart: () => void
  abortBackground: () => void
  /** Begins to end services that need time for it. The shutdown waits for them last. */
  endServices: () => Promise<unknown>
  sweepChildren: () => Promise<void>
  /** Waits for running writes of git, such as a commit with slow hooks. */
  finishGitWrites: () => Promise<void>
  release: () => Promise<void>
}

/** Shuts a back end down in a fixed order. A step that fails or hangs doesn't keep the others from running. */
export async function shutDown(
  { db, logger, agent, terminal, orbiterInstallation, orbiterRecovery }: ShutdownServices,
  steps: ShutdownSteps,
  { endSessions, endShells }: ShutdownOptions = {},
): Promise<void> {
  steps.cancelStart()
  agent.beginShutdown()
  orbiterRecovery.stop()
  if (db.isClosed()) return

  const mustEnd = !orbiterInstallation.survivalSupport.survivesBackend
  const endsAgents = endSessions === true || mustEnd
  const endsShells = (endShells ?? endsAgents) || mustEnd
  steps.abortBackground()

  /** Waits for a step, but not longer than its limit. */
  const waitFor = async (label: string, limit: keyof typeof limits, step: Promise<unknown> | undefined) => {
    const { promise: isOver, resolve } = Promise.withResolvers<'late'>()
    const timer = setTimeout(() => resolve('late'), limits[limit])
    const outcome = await Promise.race([isOver, Promise.resolve(step).catch((err: unknown) => ({ err }))])
    clearTimeout(timer)
    if (outcome === 'late') logger.warn('shutdown step takes too long; continuing', { step: label })
    else if (isFailure(outcome)) logger.warn('shutdown step failed; continuing', { step: label, err: outcome.err })
  }

  let ended: Promise<unknown> | undefined
  try {
    await waitFor('orbiter recovery', 'orbiterDrain', orbiterRecovery.settled())
    ended = steps.endServices()
    // Its failure is the outcome of the whole, but only after everything else is done.
    ended.catch(() => {})

    const phase = endsAgents || endsShells ? 'orbiter end' : 'orbiter detach'
    const attempt = async (name: string, step: () => Promise<unknown> | undefined) => {
      try {
        await step()
      } catch (err) {
        logger.warn('shutdown step failed; continuing', { step: `${phase} (${name})`, err })
      }
    }
    await waitFor(
      phase,
      endsAgents || endsShells ? 'orbiterEnd' : 'orbiterDetach',
      Promise.all([
        attempt('agents', () => (endsAgents ? agent.endOrbitersForShutdown() : agent.detachOrbitersForShutdown())),
        attempt('shells', () => (endsShells ? terminal.endPersistentForShutdown() : undefined)),
        attempt('idle shell orbiter', () => orbiterInstallation.disposeTerminalPool()),
      ]),
    )
    await waitFor('child sweep', 'childSweep', steps.sweepChildren())
    await waitFor('git writes', 'gitWrites', steps.finishGitWrites())
  } finally {
    await steps.release()
  }
  await ended
}

const isFailure = (outcome: unknown): outcome is { err: unknown } =>
  typeof outcome === 'object' && outcome !== null && 'err' in outcome
