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

/**
 * No model of this worker gets a graphics processor back that was lost, as after a sleep of the machine. Whoever started
 * the worker hears of the error, and asks a new one from then on.
 */
export async function reportLostGpu({ device }: { device: Promise<unknown> }): Promise<void> {
  const { lost } = (await device) as { lost: Promise<{ reason: string; message: string }> }
  const { reason, message } = await lost
  if (reason !== 'destroyed') reportError(new Error(`The graphics processor was lost: ${message}`))
}
