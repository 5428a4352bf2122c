/** How long a chat session waits, in milliseconds, and how much it keeps. Tests shorten the waits. */
export const defaultChatLimits = {
  /** How long each request that starts an agent may take: a long conversation takes its time to load. */
  startupRequestMs: 180_000,
  /** How long a probe of an agent's capabilities may take in all. */
  probeMs: 60_000,
  /** How long an agent may take to accept a prompt into its running turn. */
  steeringMs: 20_000,
  /** How long an agent may take to end a turn that was cancelled. */
  cancelMs: 15_000,
  /** How long a process may take to end after it has lost its pipes, or was asked to. */
  exitMs: 3000,
  planUsageMs: 15_000,
  /** The pause between two reads of a conversation's title. */
  titleRetryMs: 10_000,
  /** How long an agent may take to tell where a message for one of its sub-agents goes. */
  subagentAddressMs: 15_000,
  idleCompactionMs: 5000,
  scheduledWorkMs: 5000,
  /** After this time without a sign, work that holds a turn counts as gone. */
  subagentSilenceMs: 30 * 60_000,
  hostTurnSilenceMs: 30 * 60_000,
  /**
   * After this time without a sign, work in the background counts as gone of which nobody can tell whether it still
   * runs.
   */
  backgroundBackstopMs: 60 * 60_000,
}

export type ChatLimits = typeof defaultChatLimits

export const maxStderrNotices = 32
export const maxStderrTail = 4096
/** The largest file that an agent can read or write through Orvane. */
export const maxTextFileBytes = 16 * 1024 * 1024
