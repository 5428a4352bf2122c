import type { SpeechBackend, SpeechPrecision } from '#common/records/speech-model.ts'
import { whisperModels, whisperWasmDtype } from '#contract/voice-models/whisper.ts'
import { ModelDownloadError } from '#ui/voice/models/download-files.ts'
import { findGpuAdapter, reportLostGpu, type GpuAdapter } from '../gpu-adapter.ts'
import type { WhisperModelFields, WhisperProgress } from '../messages.ts'
import { withModelFiles, type Library, type Recognizer } from './library.ts'
import { reportModelProgress } from './progress.ts'

export interface LoadedModel {
  size: string
  backend: SpeechBackend
  dtype: SpeechPrecision
  recognizer: Recognizer
  bytes: number
}

interface Candidate {
  device: SpeechBackend
  dtype: SpeechPrecision
}

export interface LoadOptions {
  onProgress: (progress: WhisperProgress) => void
  /** Download missing files; set only while the model is being installed. */
  download: boolean
  isForced?: boolean
  /** The precisions and devices to try in turn. By default the requested precision, and then the processor alone. */
  candidates?: readonly Candidate[]
}

const task = 'automatic-speech-recognition'
const inferenceOptions = { logSeverityLevel: 3 } as const

/** Replaces half precision where the adapter doesn't support it. */
export const fitToAdapter = (dtype: SpeechPrecision, adapter: GpuAdapter): SpeechPrecision =>
  dtype === 'fp16' && !adapter.features.has('shader-f16') ? 'fp32' : dtype

async function listCandidates(webgpuDtype: SpeechPrecision): Promise<Candidate[]> {
  // A model that was installed for the main processor has no files for the graphics processor.
  const adapter = webgpuDtype === whisperWasmDtype ? null : await findGpuAdapter()
  return [
    ...(adapter ? [{ device: 'webgpu', dtype: fitToAdapter(webgpuDtype, adapter) } as const] : []),
    { device: 'wasm', dtype: whisperWasmDtype },
  ]
}

/** The expected download size, used until the files' own sizes are known. */
export const expectedBytes = (size: string, dtype: SpeechPrecision): number =>
  whisperModels.find((model) => model.size === size)?.bytes[dtype] ?? 0

/** Loads a model and keeps it until another one is needed. */
export function createModelHolder() {
  let loaded: LoadedModel | undefined

  async function dispose(): Promise<void> {
    const last = loaded
    loaded = undefined
    await last?.recognizer.dispose()
  }

  return {
    dispose,
    async load(fields: WhisperModelFields, options: LoadOptions): Promise<LoadedModel> {
      const { size, modelId, revision, webgpuDtype } = fields
      if (loaded?.size === size && !options.isForced) return loaded
      await dispose()
      if (!webgpuDtype) throw new Error('voice-worker: model not loaded and no webgpuDtype available')

      const candidates = options.candidates ?? (await listCandidates(webgpuDtype))
      const progress = reportModelProgress(
        expectedBytes(size, candidates[0]?.dtype ?? whisperWasmDtype),
        options.onProgress,
      )
      const tried: string[] = []
      let lastError: unknown
      for (const { device, dtype } of candidates) {
        try {
          const recognizer = await withModelFiles({ revision, download: options.download }, async (library) => {
            const created = await library.pipeline(task, modelId, {
              revision,
              device,
              dtype,
              session_options: inferenceOptions,
              progress_callback: (event) => progress.note(event),
            })
            const { webgpu } = library.env.backends.onnx
            if (device === 'webgpu' && webgpu) void reportLostGpu(webgpu)
            if (options.download) await checkCache(library, modelId, { device, dtype })
            return created
          })
          loaded = { size, backend: device, dtype, recognizer, bytes: progress.finish() }
          return loaded
        } catch (err) {
          // A failed download would fail for the next candidate too.
          if (err instanceof ModelDownloadError) throw err
          lastError = err
          tried.push(`${device}/${dtype}: ${messageOf(err) || 'unknown error'}`)
        }
      }
      const error = new Error(messageOf(lastError) || 'Failed to load the voice model on any backend', {
        cause: lastError,
      })
      throw Object.assign(error, { detail: `tried ${tried.join('; ')}` })
    },
  }
}

/** Throws when a file is missing from the cache: the library ignores a full disk, and the next start would fail. */
async function checkCache({ env, ModelRegistry }: Library, modelId: string, candidate: Candidate): Promise<void> {
  if (!env.useBrowserCache || (await ModelRegistry.is_pipeline_cached(task, modelId, candidate))) return
  throw new ModelDownloadError('no-space', new Error('The browser could not keep the model'))
}

/** The message of an error; the runtime also throws plain numbers and strings. */
const messageOf = (err: unknown): string =>
  err instanceof Error ? err.message : String((err as string | number | null) ?? '')
