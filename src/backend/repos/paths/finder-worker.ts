// The file-finder worker: reading the folders of many worktrees and searching their paths would stop the event loop.
import { parentPort, workerData } from 'node:worker_threads'
import { toError } from '#common/async/cancellation.ts'
import { createFileFinder, type FileFinder } from './file-finder.ts'

export interface FinderRequest {
  id: number
  name: keyof FileFinder
  args: unknown[]
}

export interface FinderReply {
  id: number
  result?: unknown
  error?: Error
}

const finder = createFileFinder(workerData as { maxPaths: number })

parentPort?.on('message', async ({ id, name, args }: FinderRequest) => {
  const reply = (answer: Omit<FinderReply, 'id'>) =>
    parentPort?.postMessage({ id, ...answer } satisfies FinderReply, [])
  try {
    reply({ result: await (finder[name] as (...given: unknown[]) => Promise<unknown>)(...args) })
  } catch (err) {
    reply({ error: toError(err) })
  }
})
