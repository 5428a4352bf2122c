import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'

/** How long each step may hold up the end. What is not done by then runs on while the others follow. */
const limits = { orbiterDrain: 5_000, orbiterEnd: 15_000, orbiterDetach: 5_000, childSweep: 3_000, gitWrites: 20_000 }

/** The services that take part in the end, by their names in the record of services. */
export interface ShutdownServices {
  db: { isClosed(): boolean }
  logger: ScopedLogger
  agent: {
    /** From here on it refuses new work. */
    beginShutdown(): void
    endOrbitersForShutdown(): Promise<unknown>
    /** The agents run on, and the next start finds them again. */
    detachOrbitersForShutdown(): Promise<unknown>
  }
  terminal: { endPersistentForShutdown(): Promise<unknown> }
  orbiterInstallation: { survivalSupport: { survivesBackend: boolean }; disposeTerminalPool(): Promise<unknown> }
  orbiterRecovery: { stop(): void; settled(): Promise<unknown> }
}

export interface ShutdownOptions {
  /** Agents end instead of running on. */
  endSessions?: boolean
  /** The same for persistent shells; they follow the agents when it is absent. */
  endShells?: boolean
}

export interface ShutdownSteps {
  /** Ends what waits for the start to be over. */
  cancelStart: () => void
  abortBackground: () => void
  /** Starts the end of services that take their time; the shutdown settles with it. */
  endServices: () => Promise<unknown>
  sweepChildren: () => Promise<void>
  /** Such as a commit whose hooks take their time. */
  finishGitWrites: () => Promise<void>
  release: () => Promise<void>
}

/** Ends a back end in a fixed order; no step that fails or hangs keeps the others from running. */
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

  /** Waits for the step or its limit, whichever comes first. */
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
