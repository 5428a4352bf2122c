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
  /** For an agent to tell where a message for one of its sub-agents goes. */
  subagentAddressMs: 15_000,
  idleCompactionMs: 5000,
  scheduledWorkMs: 5000,
  /** After this long without a sign, work that holds a turn counts as gone. */
  subagentSilenceMs: 30 * 60_000,
  hostTurnSilenceMs: 30 * 60_000,
  /** The same for work in the background, of which nobody can tell whether it still runs. */
  backgroundBackstopMs: 60 * 60_000,
}

export type ChatLimits = typeof defaultChatLimits

export const maxStderrNotices = 32
export const maxStderrTail = 4096
/** Of a file that an agent reads or writes through Orvane. */
export const maxTextFileBytes = 16 * 1024 * 1024
