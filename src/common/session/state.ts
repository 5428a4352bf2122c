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

/** The agent has a turn to do, or waits in the middle of one. */
export const isBusy = (state: SessionState): boolean => state === 'running' || state === 'waiting'
export const isResting = (state: SessionState): boolean => state === 'idle' || state === 'unread'
/** No agent runs, and none is on its way. */
export const isOver = (state: SessionState): boolean => state === 'terminated' || state === 'disconnected'

/** `acp`: a chat over the Agent Client Protocol. `terminal`: the agent's own program in a terminal. */
export type SessionStrategy = 'acp' | 'terminal'
