import type { AutomaticSpeechRecognitionPipeline } from '@huggingface/transformers'
import { servedOrigin, voiceModelsHost } from '#contract/desktop-channels/host-bridge.ts'
import { ModelDownloadError } from '#ui/voice/models/download-files.ts'
import { modelLibraryCache, workerRuntimePath } from '#ui/voice/models/runtime-files.ts'
import { hasHostModels, readWorkerSources } from '../worker-sources.ts'

export type Library = typeof import('@huggingface/transformers')
export type Recognizer = AutomaticSpeechRecognitionPipeline

let loading: Promise<Library> | undefined
let mayDownload = false

/** Loads the model library once. A failed load is forgotten, so that the next call tries again. */
export function loadLibrary(): Promise<Library> {
  loading ??= import('@huggingface/transformers').then(configure).catch((err: unknown) => {
    loading = undefined
    throw err
  })
  return loading
}

function configure(library: Library): Library {
  const { env } = library
  const isFromHost = hasHostModels()
  env.allowLocalModels = false
  env.useWasmCache = false
  env.useBrowserCache = !isFromHost
  env.cacheKey = modelLibraryCache
  env.remoteHost = `${isFromHost ? servedOrigin(voiceModelsHost) : readWorkerSources().hub}/`
  env.fetch = async (address: string | URL, init?: RequestInit) => {
    if (!mayDownload && !isFromHost) return new Response(null, { status: 404 })
    try {
      return await fetch(mayDownload && isFromHost ? `${address}?download=1` : address, init)
    } catch (err) {
      throw new ModelDownloadError('unreachable', err)
    }
  }
  const { wasm } = env.backends.onnx
  if (wasm) {
    wasm.wasmPaths = new URL(workerRuntimePath, self.location.origin).href
    if (!self.crossOriginIsolated) wasm.numThreads = 1
  }
  return library
}

/**
 * Runs a task of the model library on the files of one revision. The library requests some files without naming the
 * revision, so it is set in the library's address template. Missing files are fetched only with `download`.
 */
export async function withModelFiles<Result>(
  { revision, download }: { revision: string; download: boolean },
  task: (library: Library) => Promise<Result>,
): Promise<Result> {
  const library = await loadLibrary()
  library.env.remotePathTemplate = `{model}/resolve/${encodeURIComponent(revision)}/`
  mayDownload = download
  try {
    return await task(library)
  } finally {
    mayDownload = false
  }
}
