import { NonRealTimeVAD } from '@ricky0123/vad-web'
import type { PinnedFile } from '#contract/voice-models/pinned-file.ts'
import { detectorPath } from '#ui/voice/models/runtime-files.ts'
import { fetchVerifiedFile } from '#ui/voice/models/verified-cache.ts'
import { decodeVerificationRecording } from '#ui/voice/uncalled/verification-recording.ts'
import { startVoiceWorker } from '#ui/voice/workers/start-worker.ts'

// What tests ask of the voice workers and the speech detector, without the interface around them.

export interface VoiceReply {
  type: string
  requestId?: string
  [field: string]: unknown
}

const samplesOf = (recording: string) => decodeVerificationRecording(Uint8Array.fromBase64(recording))
let detector: NonRealTimeVAD | undefined
const stillGoing = new Set(['progress', 'heartbeat', 'partial'])
const workers = new Map<string, Worker>()
const replies: VoiceReply[] = []

export const voicePage = {
  replies,
  start(name: Parameters<typeof startVoiceWorker>[0], hasHost: boolean): void {
    workers.get(name)?.terminate()
    const worker = startVoiceWorker(name, (url) => (hasHost ? `${url}?host-model-cache=1` : url))
    worker.addEventListener('message', ({ data }) => replies.push(data))
    workers.set(name, worker)
  },
  /** `recording` is a WAV file in base64; the request gets its samples as `audio`. */
  send(name: string, request: object, recording?: string): void {
    workers.get(name)!.postMessage({ ...request, ...(recording && { audio: samplesOf(recording) }) })
  },
  /** Answers all replies to the request, once the last has come. */
  ask(name: string, request: { requestId: string }, recording?: string): Promise<VoiceReply[]> {
    const worker = workers.get(name)!
    const own: VoiceReply[] = []
    return new Promise((resolve, reject) => {
      worker.addEventListener('error', (event) => reject(new Error(event.message || 'The worker did not start')))
      worker.addEventListener('message', ({ data }: MessageEvent<VoiceReply>) => {
        if (data.requestId !== request.requestId) return
        const { waveform } = data
        // A test gets the loudest sample and the length, and not a million numbers.
        if (waveform instanceof Float32Array) {
          data.waveform = { length: waveform.length, peak: waveform.reduce((peak, each) => Math.max(peak, each), 0) }
        }
        own.push(data)
        if (!stillGoing.has(data.type)) resolve(own)
      })
      voicePage.send(name, request, recording)
    })
  },
  /** Milliseconds until a file lies in a cache, checked or as it comes. */
  async timeDownload(address: string, file: PinnedFile, isChecked: boolean): Promise<number> {
    const cache = await caches.open('timed')
    const start = performance.now()
    if (isChecked) await fetchVerifiedFile(cache, address, file, new AbortController().signal, () => {})
    else await cache.put(address, await fetch(address, { cache: 'no-store' }))
    const took = performance.now() - start
    await caches.delete('timed')
    return took
  },
  /** The seconds from and to which the real detector hears speech. */
  async detectSpeech(recording: string): Promise<[number, number][]> {
    detector ??= await NonRealTimeVAD.new({
      modelURL: `${detectorPath}silero_vad_legacy.onnx`,
      ortConfig(runtime) {
        runtime.env.logLevel = 'error'
        runtime.env.wasm.wasmPaths = new URL(detectorPath, location.origin).href
        runtime.env.wasm.numThreads = 1
      },
    })
    const found: [number, number][] = []
    for await (const { start, end } of detector.run(samplesOf(recording), 16_000))
      found.push([start / 1000, end / 1000])
    return found
  },
}

Object.assign(window, { voicePage })
