// The swap-files worker: replacing thousands of files one by one would stop the event loop.
import { parentPort } from 'node:worker_threads'
import { toError } from '#common/async/cancellation.ts'
import { swapJobs, type SwapJobs } from './swap-jobs.ts'

export interface SwapRequest {
  id: number
  name: keyof SwapJobs
  input: unknown
}

export interface SwapReply {
  id: number
  result?: unknown
  error?: Error
}

parentPort?.on('message', ({ id, name, input }: SwapRequest) => {
  try {
    parentPort?.postMessage(
      { id, result: (swapJobs[name] as (given: unknown) => unknown)(input) } satisfies SwapReply,
      [],
    )
  } catch (err) {
    parentPort?.postMessage({ id, error: toError(err) } satisfies SwapReply, [])
  }
})
