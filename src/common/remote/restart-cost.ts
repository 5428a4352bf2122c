/** What a restart of a host's server would stop. Agents and shells that run on are not in it. */
export interface RestartCost {
  stops: readonly StoppedWork[]
}

export interface StoppedWork {
  kind: 'agent' | 'terminal'
  label?: string
}

/** What a server answers that was asked to get ready for its restart. */
export interface ServerDrain {
  outcome: 'drained' | 'timed-out' | 'ended'
  /** Calls of agents that still run. */
  activeToolCalls: number
}

/** How long the server waits for running tool calls at most. */
export const serverDrainMs = 60_000
