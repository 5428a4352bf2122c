/** The requests that our entry to the Claude Code bridge answers itself. Each takes a `sessionId`. */
export const claudeBridgeMethods = {
  usage: '_orvane/usage',
  effort: '_orvane/effort',
  subagentAddress: '_orvane/subagent/address',
  subagentStop: '_orvane/subagent/stop',
} as const

/** The bridges of Claude Code and Codex both know this request. */
export const backgroundTaskStopMethod = '_session/async_task/stop'
