/**
 * Why a session ended. `unavailable`: the host has no spawn server. `overflow`: the host prints more and more, and no
 * server begins.
 */
export type SessionEndKind = 'unavailable' | 'ended' | 'protocol' | 'overflow' | 'timeout'

/** The host could not start a program. */
export class RemoteSpawnError extends Error {
  override readonly name = 'RemoteSpawnError'
  readonly code: string
  readonly file: string
  readonly args: readonly string[]

  constructor(code: string, message: string, file: string, args: readonly string[]) {
    super(message || `${file} could not be started: ${code}`)
    this.code = code
    this.file = file
    this.args = args
  }
}

export class SpawnServerUnavailableError extends Error {
  override readonly name = 'SpawnServerUnavailableError'
  readonly reason: SessionEndKind

  constructor(reason: SessionEndKind, message: string) {
    super(message)
    this.reason = reason
  }
}

/** The failure of each process that ran when its session ended. */
export class SpawnSessionEndedError extends Error {
  override readonly name = 'SpawnSessionEndedError'
}
