/* oxlint-disable import/default -- the bundler answers with a worker's address */
import { modelSourcesMeta } from '#common/voice/model-sources.ts'
import detector from './detector/detector-worker.ts?worker&url'
import kokoro from './kokoro/kokoro-worker.ts?worker&url'
import parakeet from './parakeet/parakeet-worker.ts?worker&url'
import qwen from './qwen/qwen-worker.ts?worker&url'
import whisper from './whisper/whisper-worker.ts?worker&url'

const scripts = { detector, whisper, qwen, parakeet, kokoro }

/** Starts a voice worker. `toAddress` can change its URL, to load models from the application's own cache. */
export function startVoiceWorker(name: keyof typeof scripts, toAddress: (url: string) => string): Worker {
  const sources = document.querySelector<HTMLMetaElement>(`meta[name="${modelSourcesMeta}"]`)?.content ?? ''
  return new Worker(toAddress(scripts[name]), { type: 'module', name: sources })
}
