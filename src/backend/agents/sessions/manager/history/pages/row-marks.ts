import { requestMarkOf, type RequestMark } from '#backend/agents/sessions/tracking/request-marks.ts'
import type { SessionUpdate } from '#common/session/updates.ts'

/** What a row leaves open or settles, where its description doesn't tell and the row must be read. */
export interface RowMark {
  request?: RequestMark
  /** Whether the prompts that the row names wait from here on. Absent: it changes nothing of that. */
  queued?: boolean
}

export const rowMarkOf = (update: SessionUpdate): RowMark => ({
  request: requestMarkOf(update),
  queued: queuedMarks[update.type],
})

const queuedMarks: Partial<Record<SessionUpdate['type'], boolean>> = {
  prompt_queued: true,
  prompt_dropped: false,
  user_prompt: false,
}
