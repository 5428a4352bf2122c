import type { TimeoutHold } from '#backend/foundation/processes/time-limit.ts'

/** Answers the questions of ssh clients that were started with its `env`: they have no terminal to ask in. */
export interface AskpassHandle {
  /** The password that is stored with the connection; empty when there is none. It must be blanked in texts. */
  readonly password: string
  /** Variables for the client's environment, see `sshChildEnv`. */
  readonly env: Readonly<Record<string, string>>
  readonly sshOpts: readonly string[]
  readonly prompts: AskpassPrompts
  /** Set for the client of a master connection that must not ask anything. */
  readonly keepsBatchMode?: true
  /** Whether a question may reach the person now. Absent when it never may. @uncalled */
  mayAskUser?(): boolean
  cleanup(): Promise<void>
}

/** The questions of a connection's clients. The hold is open while the person is asked. */
export interface AskpassPrompts extends TimeoutHold {
  /** @uncalled */
  askedUser(): boolean
  /** The first reason for which a sign-in was given up. */
  abortReason(): Error | undefined
  /**
   * To be called when a client has ended. Forgets what it was told, since another client may get its process id.
   * `isRefused`: the host accepted none of the answers.
   */
  spawnEnded(pid: number, isRefused: boolean): void
}
