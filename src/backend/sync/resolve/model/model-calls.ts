/*
 * Calls the model with a time limit and tries again after failures that may pass.
 * callModelWithTimeout makes one try and aborts the controller it is given when time runs out;
 * callModelWithRetries makes a new controller for each try and uses it to tell a time-out from
 * other errors.
 */
import { errorMessage } from '#common/text/error-message.ts'
import { abortError, sleep, timerDelay } from '#backend/foundation/processes/sleep.ts'
import { QuillmereApiError, type ToolModelRequest, type ToolModelSession } from '#backend/sync/ai/model-session.ts'

const defaultTimeoutMs = 5 * 60_000
/**
 * The length sets the number of retries too: a third failure finds no delay here and is thrown.
 */
const retryDelaysMs = [1000, 5000]
const retriedStatuses = [0, 200, 408, 429, 500, 502, 503, 504, 529]
const maxReasonLength = 200

type Answer = Awaited<ReturnType<ToolModelSession['generate']>>

/** An endpoint that is busy, unreachable or garbles an answer may do better soon; one that refuses won't. */
const isRetryable = (err: unknown): boolean =>
  err instanceof QuillmereApiError && !err.quota && retriedStatuses.includes(err.status)

/** At most four tries: one more after a time-out, and two more after other failures. */
export async function callModelWithRetries(
  session: ToolModelSession,
  request: ToolModelRequest,
  timeoutMs: number | undefined,
  onRetry: (retry: { attempt: number; reason: string }) => void,
): Promise<Answer> {
  let [timeOuts, failures] = [0, 0]
  for (;;) {
    const controller = new AbortController()
    try {
      return await callModelWithTimeout(session, request, timeoutMs, controller)
    } catch (err) {
      // Goes first, so that a caller's abort isn't taken for a failure worth a retry.
      if (request.signal?.aborted) throw abortError(request.signal)
      // Compares the error object itself, so only the reason set by this try's own timer counts as
      // a time-out.
      const isTimeOut = controller.signal.aborted && err === controller.signal.reason
      const delayMs = isTimeOut ? 0 : isRetryable(err) ? retryDelaysMs[failures] : undefined
      if (delayMs === undefined || (isTimeOut && timeOuts > 0)) throw err
      if (isTimeOut) timeOuts++
      else failures++
      onRetry({ attempt: timeOuts + failures, reason: errorMessage(err).slice(0, maxReasonLength) })
      await sleep(delayMs, { signal: request.signal, onAbort: 'reject' })
    }
  }
}

export async function callModelWithTimeout(
  session: ToolModelSession,
  request: ToolModelRequest,
  timeoutMs: number | undefined,
  controller: AbortController,
): Promise<Answer> {
  // A missing, infinite, zero or negative limit falls back to the default of five minutes.
  const limitMs = Number.isFinite(timeoutMs) && timeoutMs! > 0 ? timeoutMs! : defaultTimeoutMs
  const signal = request.signal ? AbortSignal.any([request.signal, controller.signal]) : controller.signal
  if (signal.aborted) throw abortError(signal)
  const { promise: aborted, reject } = Promise.withResolvers<never>()
  const abort = () => reject(abortError(signal))
  signal.addEventListener('abort', abort, { once: true })
  let timer: NodeJS.Timeout | undefined
  const wait = (leftMs: number) => {
    // A timer in Node can't hold more than 2^31 - 1 ms, so a longer wait is made of several
    // timers, each starting the next with what is left.
    const delayMs = timerDelay(leftMs)
    timer = setTimeout(() => {
      if (leftMs > delayMs) return wait(leftMs - delayMs)
      const late = new Error(`Model call timed out after ${limitMs} ms`)
      late.name = 'TimeoutError'
      controller.abort(late)
    }, delayMs)
  }
  wait(limitMs)
  try {
    // The race ends the wait even if the session ignores the signal and its promise stays open.
    return await Promise.race([session.generate({ ...request, signal }), aborted])
  } finally {
    // A timer left running would keep the process alive, and the listener would stay on the
    // signal.
    clearTimeout(timer)
    signal.removeEventListener('abort', abort)
  }
}
