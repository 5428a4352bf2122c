/** An agent that runs as a child of the back end. */
export interface AgentProcess {
  readonly pid: number
  /** Milliseconds. */
  readonly startedAt: number
  readonly hasExited: boolean
  /** Ends it with all that it started. */
  end(): Promise<void>
}
