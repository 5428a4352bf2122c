import type { FiledApproval } from '#backend/agents/sessions/approvals/approval-queue.ts'

export type ToolContent = { type: 'text'; text: string } | { type: 'image'; data: string; mimeType: string }

export interface ToolAnswer {
  content: ToolContent[]
  /**
   * How the request stands that a call made to the person. It is for the call's report, and never sent to the agent.
   */
  approvalStatus?: FiledApproval['status']
}

/**
 * One line of JSON, without the fields that are undefined or null. Nulls within a field stay, since `changed.hold.to`
 * may be one. The outcome of an approved action is written the same way.
 */
export function recordText(record: object): string {
  return JSON.stringify(Object.fromEntries(Object.entries(record).filter(([, value]) => value != null)))
}

export const textAnswer = (text: string): ToolAnswer => ({ content: [{ type: 'text', text }] })

export const recordAnswer = (record: object): ToolAnswer => textAnswer(recordText(record))

export interface ListHeader {
  /** The number of rows in all pages. */
  total: number
  next?: string | undefined
  /** The limit in force; present only when the one that was asked for is too high. */
  limit?: number | undefined
  [field: string]: unknown
}

export const listAnswer = (header: ListHeader, rows: readonly object[]): ToolAnswer =>
  textAnswer([header, ...rows].map(recordText).join('\n'))
