/** Times and numbers that hold for all inboxes, times in milliseconds. Tests shorten them. */
export interface InboxLimits {
  /** As long as this, a wake that was handed over may take to begin a turn. */
  turnGraceMs: number
  /** Before each further attempt of a wake that did not come through. */
  retryDelaysMs: readonly number[]
  /** A session may be woken this often by one other session within the time below. */
  wakesPerSender: number
  wakeWindowMs: number
  /** Items that were read are kept this long. */
  keptReadItems: number
  /** A prompt that the user typed begins its turn within this time, or never. */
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
