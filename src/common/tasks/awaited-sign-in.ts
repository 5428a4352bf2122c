import { parseJson, recordOf, textOf } from '#common/json/read.ts'
import type { TaskSummary } from './task-summary.ts'

/** The agent that a launch waits for until the person has signed it in. */
export interface AwaitedSignIn {
  adapterId: string
  accountId: string | null
}

/**
 * The kind of notice that a task awaits a sign-in. It stays until the wait is over, whoever opens the task meanwhile.
 */
export const signInNoticeKind = 'awaits-sign-in'

export const signInNoticeOf = ({ adapterId, accountId }: AwaitedSignIn) => ({
  kind: signInNoticeKind,
  linkUrl: '',
  detail: JSON.stringify({ adapterId, accountId }),
})

export function findAwaitedSignIn({ notices }: Pick<TaskSummary, 'notices'>): AwaitedSignIn | undefined {
  const notice = notices?.find(({ kind }) => kind === signInNoticeKind)
  const { adapterId, accountId } = recordOf(parseJson(notice?.detail ?? '')) ?? {}
  return notice && { adapterId: textOf(adapterId) ?? '', accountId: textOf(accountId) ?? null }
}
