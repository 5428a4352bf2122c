/** The parts of the browser's GPU interface that we use; TypeScript's own library has none yet. */
export interface GpuAdapter {
  info?: { vendor: string; architecture: string; device: string; description: string }
  features: ReadonlySet<string>
  limits: { maxBufferSize: number; maxStorageBufferBindingSize: number }
  requestDevice(options?: { requiredFeatures?: string[] }): Promise<{ destroy(): void }>
}

export const gpuInterface = (): { requestAdapter(): Promise<GpuAdapter | null> } | undefined =>
  (navigator as { gpu?: { requestAdapter(): Promise<GpuAdapter | null> } }).gpu

/** The graphics adapter, or null where models can't run on one. */
export async function findGpuAdapter(): Promise<GpuAdapter | null> {
  try {
    return (await gpuInterface()?.requestAdapter()) ?? null
  } catch {
    return null
  }
}

/**
 * Reports an error when the graphics device is lost, as happens when the machine sleeps. The models of this worker
 * don't get it back, so the page starts a new worker for its next request.
 */
export async function reportLostGpu({ device }: { device: Promise<unknown> }): Promise<void> {
  const { lost } = (await device) as { lost: Promise<{ reason: string; message: string }> }
  const { reason, message } = await lost
  if (reason !== 'destroyed') reportError(new Error(`The graphics processor was lost: ${message}`))
}
