import type { FiledApproval } from '#backend/agents/sessions/approvals/approval-queue.ts'

export type ToolContent = { type: 'text'; text: string } | { type: 'image'; data: string; mimeType: string }

export interface ToolAnswer {
  content: ToolContent[]
  /** Of a call that asked the person; for the call's report, never sent to the agent. */
  approvalStatus?: FiledApproval['status']
}

/**
 * One line of JSON, without the fields that are undefined or null. Deeper down a null stays: `changed.hold.to` may be one.
 * It is also the outcome of an approved action.
 */
export function recordText(record: object): string {
  return JSON.stringify(Object.fromEntries(Object.entries(record).filter(([, value]) => value != null)))
}

export const textAnswer = (text: string): ToolAnswer => ({ content: [{ type: 'text', text }] })

export const recordAnswer = (record: object): ToolAnswer => textAnswer(recordText(record))

export interface ListHeader {
  /** Rows before paging. */
  total: number
  next?: string | undefined
  /** Only when the asked limit was clamped. */
  limit?: number | undefined
  [field: string]: unknown
}

export const listAnswer = (header: ListHeader, rows: readonly object[]): ToolAnswer =>
  textAnswer([header, ...rows].map(recordText).join('\n'))
