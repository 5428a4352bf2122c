import { voiceRuntimeCache } from '#common/remote-access/service-worker.ts'

/**
 * Changes whenever one of the files below does, because browsers keep what lies below it for good. The build compares it
 * with the installed packages.
 */
export const runtimeVersion = 'vad-0.0.31-ort-1.31.1'

/** What hears whether somebody speaks, and what it runs on. The runtime's larger form is for graphics processors. */
export const detectorFiles = [
  'vad.worklet.bundle.min.js',
  'silero_vad_legacy.onnx',
  'ort-wasm-simd-threaded.wasm',
  'ort-wasm-simd-threaded.mjs',
] as const satisfies readonly (typeof voiceRuntimeCache.files)[number][]
export type DetectorFile = (typeof detectorFiles)[number]

/** What the workers run speech models on. */
export const workerRuntimeFiles = [
  'ort-wasm-simd-threaded.asyncify.wasm',
  'ort-wasm-simd-threaded.asyncify.mjs',
] as const

/** Paths on the pages' origin, where the build has put the files. */
export const detectorPath = `${voiceRuntimeCache.path}${runtimeVersion}/`
export const workerRuntimePath = `/voice-runtime/workers/${runtimeVersion}/`

/** The cache in which the library of the Whisper models keeps their files, under the addresses that they came from. */
export const modelLibraryCache = 'transformers-cache'
