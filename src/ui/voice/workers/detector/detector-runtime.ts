interface DetectorRuntime {
  env: { logLevel?: string; wasm: { wasmPaths?: unknown; numThreads?: number } }
}

/** Threads need a page that is isolated from other origins. */
export function configureDetectorRuntime({ env }: DetectorRuntime, vadBaseUrl: string): void {
  env.logLevel = 'error'
  env.wasm.wasmPaths = vadBaseUrl
  if (!crossOriginIsolated) env.wasm.numThreads = 1
}
