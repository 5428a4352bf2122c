export type OrbiterHostErrorCode =
  /** A live process holds what the operation needs. */
  | 'busy'
  /** Another incarnation has taken the place of the one that was being claimed or retired. */
  | 'owner-race'
  | 'orbiter-dead'
  /** It could not be proven whether a process is alive. */
  | 'orbiter-identity-unknown'
  /** The agent at the endpoint isn't the recorded one. */
  | 'orbiter-identity-mismatch'
  | 'startup-failed'
  | 'unresponsive'
  /** An agent may have been started, so no other may take its place. */
  | 'spawn-unknown'
  | 'spawn-failed'
  | 'orbiter-lease-missing'
  | 'stop-unconfirmed'

export interface OrbiterHostErrorOptions {
  cause?: unknown
  /** What may still be running. */
  unproven?: 'incarnation' | 'host-agent'
  /** Whether the Orbiter had been asked to start its agent. */
  spawnRequested?: boolean
}

/** A condition for an operation on Orbiters isn't met, or could not be proven. */
export class OrbiterHostError extends Error {
  override name = 'OrbiterHostError'
  readonly code: OrbiterHostErrorCode
  readonly unproven?: 'incarnation' | 'host-agent'
  readonly spawnRequested?: boolean

  constructor(
    code: OrbiterHostErrorCode,
    message: string,
    { cause, unproven, spawnRequested }: OrbiterHostErrorOptions = {},
  ) {
    super(message, cause === undefined ? undefined : { cause })
    this.code = code
    if (unproven) this.unproven = unproven
    if (spawnRequested) this.spawnRequested = spawnRequested
  }
}

/** The Orbiter executable could not be run; the system's own error is the cause. */
export class OrbiterExecError extends Error {
  override name = 'OrbiterExecError'

  constructor(cause: NodeJS.ErrnoException) {
    super(`Orbiter could not be executed: ${cause.message}`, { cause })
  }
}

/** Something that a launch needs could not be prepared, so nothing was started. */
export class OrbiterLaunchPreparationError extends Error {
  override name = 'OrbiterLaunchPreparationError'
  readonly step: string
  readonly reason?: string

  constructor(step: string, cause: unknown, reason?: string) {
    super(`Orbiter launch could not be prepared: ${(cause as Error).message}`, { cause })
    this.step = step
    if (reason) this.reason = reason
  }
}

export class OrbiterClosedBeforeWelcomeError extends Error {
  override name = 'OrbiterClosedBeforeWelcomeError'

  constructor(cause: unknown) {
    super('Orbiter closed the connection before it said who it is', { cause })
  }
}

/** The Orbiter that was started in advance can't be used. Another one may work. */
export class PooledTakeRefusedError extends Error {
  override name = 'PooledTakeRefusedError'
  readonly exitProven: boolean

  constructor(exitProven: boolean, cause: unknown) {
    super('A pooled orbiter could not be taken', { cause })
    this.exitProven = exitProven
  }
}
