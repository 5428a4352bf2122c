export const sessionStates = [
  'spawning',
  'initialized',
  'idle',
  'running',
  'unread',
  'waiting',
  'errored',
  'terminated',
  'disconnected',
] as const
export type SessionState = (typeof sessionStates)[number]

/** `acp`: a chat over the Agent Client Protocol. `terminal`: the agent's own program in a terminal. */
export type SessionStrategy = 'acp' | 'terminal'
