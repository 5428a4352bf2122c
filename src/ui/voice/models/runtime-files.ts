import { voiceRuntimeCache } from '#common/remote-access/service-worker.ts'

/**
 * Change this version whenever a file below changes, because browsers cache the files for good. The build compares it
 * with the installed packages.
 */
export const runtimeVersion = 'vad-0.0.31-ort-1.31.1'

/**
 * The files of the speech detector and its runtime. The workers use the runtime's larger form, which can use graphics
 * processors.
 */
export const detectorFiles = [
  'vad.worklet.bundle.min.js',
  'silero_vad_legacy.onnx',
  'ort-wasm-simd-threaded.wasm',
  'ort-wasm-simd-threaded.mjs',
] as const satisfies readonly (typeof voiceRuntimeCache.files)[number][]
export type DetectorFile = (typeof detectorFiles)[number]

/** The files of the runtime on which the workers run speech models. */
export const workerRuntimeFiles = [
  'ort-wasm-simd-threaded.asyncify.wasm',
  'ort-wasm-simd-threaded.asyncify.mjs',
] as const

/** The path on the pages' origin where the build puts the detector's files. */
export const detectorPath = `${voiceRuntimeCache.path}${runtimeVersion}/`
export const workerRuntimePath = `/voice-runtime/workers/${runtimeVersion}/`

/** The cache in which the library of the Whisper models keeps their files, under the addresses that they came from. */
export const modelLibraryCache = 'transformers-cache'
