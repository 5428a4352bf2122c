interface DetectorRuntime {
  env: { logLevel?: string; wasm: { wasmPaths?: unknown; numThreads?: number } }
}

/**
 * Sets where the detector's files are, and how many threads it uses: more than one needs a cross-origin isolated page.
 */
export function configureDetectorRuntime({ env }: DetectorRuntime, vadBaseUrl: string): void {
  env.logLevel = 'error'
  env.wasm.wasmPaths = vadBaseUrl
  if (!crossOriginIsolated) env.wasm.numThreads = 1
}
