/*
 * Loads a Whisper model through the given holder, transcribes a generated hum twice and reports
 * the time of the second run for each second of sound. The adapter is looked up first, since its
 * facts are part of the answer in either case and it decides the number format. The holder is
 * disposed at the end, so a model loaded in it before has to be loaded again.
 */
import { whisperModels } from '#contract/voice-models/whisper.ts'
import { findGpuAdapter, type GpuAdapter } from '../gpu-adapter.ts'
import type { GpuBenchmark, WhisperProgress } from '../messages.ts'
import { createLanguageDetector } from './language.ts'
import { fitToAdapter, type createModelHolder, type LoadedModel } from './model.ts'
import { transcribeRecording } from './transcribe.ts'

const sampleRate = 16_000
const measuredSeconds = 10

/**
 * Measures how fast the smallest model runs on the graphics processor. It downloads that model, so run it only when
 * somebody asks for it.
 */
export async function benchmarkGpu(
  holder: ReturnType<typeof createModelHolder>,
  onProgress: (progress: WhisperProgress) => void,
): Promise<GpuBenchmark> {
  const adapter = await findGpuAdapter()
  const fingerprint = readFingerprint(adapter)
  // Without an adapter nothing is downloaded, and the fingerprint consists of empty strings.
  if (!adapter) return { fingerprint, tinyMsPerSecondOfAudio: null, candidates: [] }

  const { size, modelId, revision } = whisperModels[0]!
  const dtype = fitToAdapter('fp16', adapter)
  const candidate = { device: 'webgpu', dtype } as const
  try {
    const model = await holder.load(
      { size, modelId, revision, webgpuDtype: dtype },
      { onProgress, download: true, isForced: true, candidates: [candidate] },
    )
    // The first run prepares the graphics processor, which happens once.
    await measure(model)
    const msPerSecondOfAudio = await measure(model)
    return {
      fingerprint,
      tinyMsPerSecondOfAudio: msPerSecondOfAudio,
      candidates: [{ dtype, backend: 'webgpu', msPerSecondOfAudio }],
    }
  } finally {
    // Runs after a failed load or measurement too.
    await holder.dispose()
  }
}

async function measure(model: LoadedModel): Promise<number> {
  const hum = Float32Array.from(
    { length: measuredSeconds * sampleRate },
    (_, index) => 0.1 * Math.sin((2 * Math.PI * 220 * index) / sampleRate),
  )
  // Each run gets a new detector, so no language remembered from the first can affect the second.
  const { elapsedMs } = await transcribeRecording(model, { audio: hum, sampleRate }, createLanguageDetector())
  // 500 ms for the 10 seconds of sound gives 50.
  return elapsedMs / measuredSeconds
}

function readFingerprint(adapter: GpuAdapter | null): GpuBenchmark['fingerprint'] {
  const { vendor = '', architecture = '', device = '' } = adapter?.info ?? {}
  return { vendor, architecture, device }
}
