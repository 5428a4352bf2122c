/** Times and numbers that hold for all inboxes, times in milliseconds. Tests shorten them. */
export interface InboxLimits {
  /** How long a wake that was handed over may take to begin a turn. */
  turnGraceMs: number
  /** The pauses before each further try of a wake that did not come through. */
  retryDelaysMs: readonly number[]
  /** How often a session may be woken by one other session within the time below. */
  wakesPerSender: number
  wakeWindowMs: number
  /** How many items are kept that were read. */
  keptReadItems: number
  /** How long a prompt that the user typed may take to begin its turn; after that, it never will. */
  personTurnMs: number
}

export const defaultInboxLimits: InboxLimits = {
  turnGraceMs: 60_000,
  retryDelaysMs: [5_000, 30_000, 120_000, 600_000],
  wakesPerSender: 30,
  wakeWindowMs: 60 * 60_000,
  keptReadItems: 200,
  personTurnMs: 30_000,
}
