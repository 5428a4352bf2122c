/** The parts of the browser's GPU interface that we use; TypeScript's own library has none yet. */
export interface GpuAdapter {
  info?: { vendor: string; architecture: string; device: string; description: string }
  features: ReadonlySet<string>
  limits: { maxBufferSize: number; maxStorageBufferBindingSize: number }
  requestDevice(options?: { requiredFeatures?: string[] }): Promise<{ destroy(): void }>
}

export const gpuInterface = (): { requestAdapter(): Promise<GpuAdapter | null> } | undefined =>
  (navigator as { gpu?: { requestAdapter(): Promise<GpuAdapter | null> } }).gpu

/** Nothing where models can't run on a graphics processor. */
export async function findGpuAdapter(): Promise<GpuAdapter | null> {
  try {
    return (await gpuInterface()?.requestAdapter()) ?? null
  } catch {
    return null
  }
}
