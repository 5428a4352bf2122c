import { minuteMs } from '#common/schedules/time-zones.ts'
import { maxWaitSeconds } from './waiting.ts'

/**
 * Runs calls by their keys. Several agent programs give a call up after a minute, and the agent then repeats it. A call
 * that has taken that long is not carried out a second time: both get the same answer.
 */
export function createRepeatedCalls<Answer>({ mayRepeat }: { mayRepeat: (answer: Answer) => boolean }) {
  const calls = new Map<string, { startedAt: number; answer: Promise<Answer> }>()
  const isSlow = ({ startedAt }: { startedAt: number }) => Date.now() - startedAt >= maxWaitSeconds * 1000

  return function run(key: string, work: () => Promise<Answer>): Promise<Answer> {
    const before = calls.get(key)
    if (before && isSlow(before)) return before.answer
    const call = { startedAt: Date.now(), answer: work() }
    calls.set(key, call)
    const forget = () => {
      if (calls.get(key) === call) calls.delete(key)
    }
    call.answer.then((answer) => {
      if (isSlow(call) && !mayRepeat(answer)) setTimeout(forget, minuteMs).unref()
      else forget()
    }, forget)
    return call.answer
  }
}
