/** How long a chat session waits, in milliseconds, and how much it keeps. Tests shorten the waits. */
export const defaultChatLimits = {
  /** For each request that starts an agent; a long conversation takes its time to load. */
  startupRequestMs: 180_000,
  /** For all that a probe of an agent's capabilities needs. */
  probeMs: 60_000,
  /** For an agent to take a prompt into its running turn. */
  steeringMs: 20_000,
  /** For an agent to end a turn that was cancelled. */
  cancelMs: 15_000,
  /** For a process that lost its pipes, or was asked to end, to be gone. */
  exitMs: 3000,
  planUsageMs: 15_000,
  /** Between two reads of a conversation's title. */
  titleRetryMs: 10_000,
}

export type ChatLimits = typeof defaultChatLimits

export const maxStderrNotices = 32
export const maxStderrTail = 4096
