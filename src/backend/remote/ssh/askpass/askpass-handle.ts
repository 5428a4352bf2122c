import type { TimeoutHold } from '#backend/foundation/processes/time-limit.ts'

/** Answers the questions of the ssh clients that get its environment, since they have no terminal to ask in. */
export interface AskpassHandle {
  /** Stored with the connection; empty when there is none. To be kept out of texts. */
  readonly password: string
  /** Laid over the environment of the client, see `sshChildEnv`. */
  readonly env: Readonly<Record<string, string>>
  readonly sshOpts: readonly string[]
  readonly prompts: AskpassPrompts
  /** The client of a master connection asks nothing at all. */
  readonly keepsBatchMode?: true
  /** Whether a question may reach the person now. Absent: never. */
  mayAskUser?(): boolean
  cleanup(): Promise<void>
}

/** Open while the person is asked. */
export interface AskpassPrompts extends TimeoutHold {
  askedUser(): boolean
  /** Why a sign-in was given up; the first reason counts. */
  abortReason(): Error | undefined
  /**
   * What was answered to this client is forgotten: another may get its process id. `isRefused`: the host let it in for none
   * of it.
   */
  spawnEnded(pid: number, isRefused: boolean): void
}
