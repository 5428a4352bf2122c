import { keyOf, type DraftRef } from '#ui/foundation/drafts/local-drafts.ts'
import { createPageValue, usePageValue } from '#ui/foundation/page-value.ts'

/** The running attempts to start a session from a draft, by the draft's key. */
const attempts = createPageValue<ReadonlyMap<string, AbortController>>(new Map())

function change(key: string, attempt: AbortController | undefined): void {
  const next = new Map(attempts.read())
  if (attempt) next.set(key, attempt)
  else next.delete(key)
  attempts.set(next)
}

export const draftStarts = {
  /** Begins an attempt. Answers its abort signal, which also identifies it, or false while another attempt runs. */
  begin(ref: DraftRef): AbortSignal | false {
    if (draftStarts.isUnderWay(ref)) return false
    const attempt = new AbortController()
    change(keyOf(ref), attempt)
    return attempt.signal
  },

  isUnderWay: (ref: DraftRef): boolean => attempts.read().has(keyOf(ref)),

  isStarting: (ref: DraftRef, attempt: AbortSignal): boolean => attempts.read().get(keyOf(ref))?.signal === attempt,

  /** Ends the attempt, so that the draft can be started again. */
  end(ref: DraftRef, attempt: AbortSignal): void {
    if (draftStarts.isStarting(ref, attempt)) change(keyOf(ref), undefined)
  },

  /** Aborts the attempt of a draft, so that whatever waits for it gives up. */
  abort(ref: DraftRef): void {
    const key = keyOf(ref)
    const attempt = attempts.read().get(key)
    change(key, undefined)
    attempt?.abort()
  },
}

export const useIsDraftStarting = (ref: DraftRef): boolean => usePageValue(attempts).has(keyOf(ref))
