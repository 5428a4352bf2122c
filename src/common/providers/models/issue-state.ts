import type { IssueState } from './issue.ts'

const closedWords = new Set([
  'closed',
  'done',
  'completed',
  'resolved',
  'removed',
  'canceled',
  'cancelled',
  'duplicate',
  'invalid',
  'wontfix',
])

/** A tracker's states have free names, so its category decides; the name counts only where there is none. */
export function normalizeIssueState(name: string, category: string | undefined): IssueState {
  const isClosed = category ? category === 'DONE' : closedWords.has(name.trim().toLowerCase())
  return isClosed ? 'closed' : 'opened'
}
