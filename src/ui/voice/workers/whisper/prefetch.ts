/*
 * Fetches the files of a model for the graphics processor ahead of loading, so that a later load
 * finds them in the cache. The library's registry names the files, each missing one is streamed
 * from the hub through a counter into the browser cache, and the counter feeds the progress
 * report.
 */
import type { SpeechPrecision } from '#common/records/speech-model.ts'
import { ModelDownloadError } from '#ui/voice/models/download-files.ts'
import { modelLibraryCache } from '#ui/voice/models/runtime-files.ts'
import { findGpuAdapter } from '../gpu-adapter.ts'
import type { WhisperModelFields, WhisperProgress } from '../messages.ts'
import { withModelFiles } from './library.ts'
import { expectedBytes, fitToAdapter } from './model.ts'
import { reportModelProgress } from './progress.ts'

/**
 * Downloads a model's files into the cache in pieces, because loading the model would hold each file whole in memory.
 * Answers their size.
 */
export async function prefetchModel(
  { size, modelId, revision, webgpuDtype = 'fp32' }: WhisperModelFields,
  onProgress: (progress: WhisperProgress) => void,
): Promise<number> {
  const adapter = await findGpuAdapter()
  // Without a graphics processor nothing is fetched, and 0 is the answer.
  if (!adapter) return 0
  // Must be the precision that loading picks, or the load looks for other files: fp16 becomes fp32
  // here as it does there.
  const dtype: SpeechPrecision = fitToAdapter(webgpuDtype, adapter)
  return withModelFiles({ revision, download: true }, async ({ env, ModelRegistry }) => {
    const options = { device: 'webgpu', dtype } as const
    const files = await ModelRegistry.get_pipeline_files('automatic-speech-recognition', modelId, options)
    const cache = env.useBrowserCache ? await caches.open(modelLibraryCache) : null
    const progress = reportModelProgress(expectedBytes(size, dtype), onProgress)
    for (const file of new Set(files)) {
      const address = `${env.remoteHost}${modelId}/resolve/${revision}/${file}`
      // A file that is already stored is skipped, so a repeated run fetches only what is missing.
      if (await cache?.match(address)) continue
      const response: Response = await env.fetch(address)
      if (response.status === 404) continue
      if (!response.ok || !response.body) throw new Error(`${file}: HTTP ${response.status}`)
      const total = Number(response.headers.get('content-length') ?? 0)
      let loaded = 0
      const counted = response.body.pipeThrough(
        new TransformStream<Uint8Array, Uint8Array>({
          transform(chunk, controller) {
            loaded += chunk.byteLength
            progress.note({ status: 'progress', file, loaded, total })
            controller.enqueue(chunk)
          },
        }),
      )
      // The counter runs only while something reads the stream; `put` does that here, and the
      // empty sink does it when there is no cache.
      if (cache) await storeFile(cache, address, new Response(counted, { headers: response.headers }))
      else await counted.pipeTo(new WritableStream())
    }
    return progress.finish()
  })
}

async function storeFile(cache: Cache, address: string, response: Response): Promise<void> {
  try {
    await cache.put(address, response)
  } catch (err) {
    // `put` also reads the network, so a connection that breaks midway ends up here, as does a
    // full disk.
    throw new ModelDownloadError((err as Error).name === 'QuotaExceededError' ? 'no-space' : 'unreachable', err)
  }
}
