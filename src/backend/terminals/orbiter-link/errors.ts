/** The Orbiter broke the protocol, or was asked for something that it doesn't allow. */
export class OrbiterProtocolError extends Error {
  override name = 'OrbiterProtocolError'
}

/** The Orbiter no longer has all that came after the stored part, as when a person went back to an older backup. */
export class OrbiterReplayError extends OrbiterProtocolError {}

/** The Orbiter refused the connection. */
export class OrbiterRejectedError extends Error {
  override name = 'OrbiterRejectedError'
  /** The reason in one word, such as `auth` or `busy`. */
  readonly reason: string

  constructor(reason: string) {
    super(`Orbiter refused the connection: ${reason}`)
    this.reason = reason
  }
}

/** The connection to the Orbiter broke. The hosted program may well go on. */
export class OrbiterPeerGoneError extends Error {
  override name = 'OrbiterPeerGoneError'
}

export class OrbiterTimeoutError extends Error {
  override name = 'OrbiterTimeoutError'

  constructor() {
    super('Orbiter operation timed out; delivery may be unknown')
  }
}

/** The line is too large to be ever sent, and wasn't. The connection goes on. */
export class OrbiterRecordTooLargeError extends Error {
  override name = 'OrbiterRecordTooLargeError'
  /** The limit in bytes. */
  readonly limit: number

  constructor(limit: number, message = `Message to the agent is larger than ${limit} bytes`) {
    super(message)
    this.limit = limit
  }
}

/** The Orbiter could not start the program, so nothing runs. */
export class OrbiterSpawnError extends Error {
  override name = 'OrbiterSpawnError'
  /** The operating system's code, such as `ENOENT`. */
  readonly code?: string

  constructor(message: string, code?: string) {
    super(message)
    this.code = code
  }
}

export class OrbiterPtyActionQueueFullError extends Error {
  override name = 'OrbiterPtyActionQueueFullError'

  constructor() {
    super('Too many terminal actions wait for the Orbiter')
  }
}

/** The agent has exited, or its Orbiter is out of reach. */
export class OrbiterAgentUnavailableError extends Error {
  override name = 'OrbiterAgentUnavailableError'

  constructor() {
    super('Orbiter agent is not available')
  }
}

/** Makes an error of anything that was thrown, so that it can be kept as the reason of an end. */
export function asError(thrown: unknown, message: string): Error {
  return thrown instanceof Error ? thrown : new Error(message, { cause: thrown })
}
