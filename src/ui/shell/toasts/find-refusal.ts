import { isRecord } from '#common/json/read.ts'

const longestCauseChain = 8

/** What the back end told beside a refusal of this code, however deep the error wraps it. */
export function findRefusal(error: unknown, code: string): unknown {
  let cause = error
  for (let depth = 0; depth < longestCauseChain && isRecord(cause); depth += 1) {
    if (cause.code === code) return cause.data
    cause = cause.cause
  }
  return undefined
}
