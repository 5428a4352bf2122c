import type { SettledApprovalStatus } from '#common/approvals/approval.ts'
import type { ReportStatus } from '#backend/storage/tables/session-facts.ts'

/** The longest text of a message or a report. */
export const inboxTextMaxChars = 16_000

/** What an inbox item says. */
export type InboxPayload =
  | { kind: 'message'; text: string; [member: string]: unknown }
  /** What a session tells its starter of its work. */
  | {
      kind: 'report'
      status: ReportStatus
      text?: string
      blockedOn?: { kind: string; ref?: string }
      [member: string]: unknown
    }
  /** The news that a session which the recipient started came to another state. */
  | { kind: 'state'; state: string; unread?: true }
  /** What became of something that the recipient had to ask the user for. */
  | {
      kind: 'approval'
      approvalId: string
      status: SettledApprovalStatus
      action: string
      summary: string
      reason?: string
      result?: unknown
    }
