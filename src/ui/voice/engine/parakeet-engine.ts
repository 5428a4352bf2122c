/*
 * Turns one recording into one request to the Parakeet worker. Streams reuse the same function
 * through a queue, so a stream's segments are transcribed one after the other.
 */
import type { EngineClient, SpokenText, VoiceRequest } from './engine-client.ts'
import { parakeetWorker } from './model-loads.ts'
import { createQueuedStream } from './queued-stream.ts'

const patienceMs = 60_000

/** Parakeet detects the language itself and takes no hints, so neither is passed on. */
export function createParakeetClient(): EngineClient {
  const transcribe: EngineClient['transcribe'] = (audio): VoiceRequest<SpokenText> => {
    const request = parakeetWorker.ask({ type: 'transcribe', audio }, 'transcribe:done', { patienceMs })
    const toText = async (): Promise<SpokenText> => {
      const { text, totalMs } = (await request.result).result
      return { text, backend: 'webgpu', elapsedMs: totalMs }
    }
    // The spread keeps the request's other fields; only `result` is replaced by the converted
    // text.
    return { ...request, result: toText() }
  }
  return { engine: 'parakeet', transcribe, startStream: createQueuedStream(transcribe) }
}
