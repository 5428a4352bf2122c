import { keyOf, type DraftRef } from '#ui/foundation/drafts/local-drafts.ts'
import { createPageValue, usePageValue } from '#ui/foundation/page-value.ts'

/** By draft, the attempt to start a session from it that is under way. */
const attempts = createPageValue<ReadonlyMap<string, AbortController>>(new Map())

function change(key: string, attempt: AbortController | undefined): void {
  const next = new Map(attempts.read())
  if (attempt) next.set(key, attempt)
  else next.delete(key)
  attempts.set(next)
}

export const draftStarts = {
  /** Answers the attempt's abort signal, by which it is known from then on; false while another attempt runs. */
  begin(ref: DraftRef): AbortSignal | false {
    if (draftStarts.isUnderWay(ref)) return false
    const attempt = new AbortController()
    change(keyOf(ref), attempt)
    return attempt.signal
  },

  isUnderWay: (ref: DraftRef): boolean => attempts.read().has(keyOf(ref)),

  isStarting: (ref: DraftRef, attempt: AbortSignal): boolean => attempts.read().get(keyOf(ref))?.signal === attempt,

  /** The draft can be started again. */
  end(ref: DraftRef, attempt: AbortSignal): void {
    if (draftStarts.isStarting(ref, attempt)) change(keyOf(ref), undefined)
  },

  /** Whatever still waits for the attempt gives up. */
  abort(ref: DraftRef): void {
    const key = keyOf(ref)
    const attempt = attempts.read().get(key)
    change(key, undefined)
    attempt?.abort()
  },
}

export const useIsDraftStarting = (ref: DraftRef): boolean => usePageValue(attempts).has(keyOf(ref))
