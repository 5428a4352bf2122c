import { finiteNumberOf, isRecord, textOf, type JsonRecord } from '#common/json/read.ts'

/** How often a notice was shown to the person, and how it ended. */
export type NoticeState = {
  /** Milliseconds. */
  at: number
  /** Empty when unknown. */
  appVersion: string
  /** The revision of the notice's text. */
  revision: number
  count: number
} & (
  | { status: 'seen' | 'dismissed' }
  /** `shown`: the notice went without an answer. */
  | { status: 'shown'; unanswered: number }
)

const countOf = (stored: unknown) => Math.max(finiteNumberOf(stored) ?? 0, 0) || 1

function readNoticeState(stored: JsonRecord): NoticeState | undefined {
  const { status } = stored
  const [at, revision] = [finiteNumberOf(stored.at), finiteNumberOf(stored.revision)]
  if (at === undefined || revision === undefined) return undefined
  const facts = { at, appVersion: textOf(stored.appVersion) ?? '', revision, count: countOf(stored.count) }
  if (status === 'shown') return { ...facts, status, unanswered: countOf(stored.unanswered) }
  return status === 'seen' || status === 'dismissed' ? { ...facts, status } : undefined
}

/** The states by the ids of their notices. What is damaged is left out. */
export function readNoticeStates(stored: unknown): Record<string, NoticeState> {
  if (!isRecord(stored)) return {}
  const entries = Object.entries(stored).flatMap(([id, entry]) => {
    const state = id !== '' && isRecord(entry) ? readNoticeState(entry) : undefined
    return state ? [[id, state] as const] : []
  })
  return Object.fromEntries(entries)
}
