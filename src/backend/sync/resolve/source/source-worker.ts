// The source-parser worker: reading the files of a large merge would stop the event loop.
import { parentPort } from 'node:worker_threads'
import { errorMessage } from '#common/text/error-message.ts'
import { analyzeSources } from './analyze-sources.ts'
import type { SourceJob, SourceReply } from './source-messages.ts'

parentPort?.on('message', async ({ id, files }: SourceJob) => {
  const reply: SourceReply = await analyzeSources(files).then(
    (analyses) => ({ id, files: analyses }),
    (err: unknown) => ({ id, error: errorMessage(err) }),
  )
  parentPort?.postMessage(reply, [])
})
