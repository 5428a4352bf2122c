import * as runtime from 'onnxruntime-web/webgpu'
import { workerRuntimePath } from '#ui/voice/models/runtime-files.ts'

/** The runtime that runs the models. Its files are served with the pages. */
runtime.env.logLevel = 'error'
runtime.env.wasm.wasmPaths = new URL(workerRuntimePath, self.location.origin).href
if (!self.crossOriginIsolated) runtime.env.wasm.numThreads = 1

/** Session options without the warning for each node that runs on the processor. */
export const quiet = { logSeverityLevel: 3 } as const

export { runtime }
export type { InferenceSession, Tensor } from 'onnxruntime-web/webgpu'
