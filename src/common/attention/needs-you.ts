/** Why something calls for the person, the most urgent first. `unread` only says that finished work was not looked at. */
export const needsYouReasons = ['answer', 'failed', 'unread'] as const
export type NeedsYouReason = (typeof needsYouReasons)[number]

/** A place that waits for the person. */
export interface AttentionTarget {
  /** Null for a session that belongs to no task. */
  taskId: string | null
  reason: NeedsYouReason
  sessionId?: string
  terminalId?: string
}

/** One task that waits, as a menu lists it. */
export interface NeedsYouRow extends AttentionTarget {
  title: string
  /** What the task waits for, in a word or two. */
  word: string
  /** What the task waits for, in a sentence; may be empty. */
  detail: string
}

/** What waits on one machine. Main windows report it to the desktop, whose tray and badge show it. */
export interface NeedsYouReport {
  /** The tasks that wait, with those that are only unread. */
  count: number
  /** The tasks that wait for more than being read. */
  attention: number
  /** The most urgent reason there is. */
  urgent: NeedsYouReason | null
  /** The tasks with an agent at work. */
  working: number
  /** The most urgent first; at most `maxNeedsYouRows`. */
  rows: readonly NeedsYouRow[]
  /** Why chats of the docked assistant wait, the most urgent first; null when none does. */
  askOrvane: { reasons: readonly NeedsYouReason[] } | null
}

export const maxNeedsYouRows = 40
