/*
 * Gathers what the browser tells about its context, processor, graphics and storage. The graphics
 * and storage probes run side by side, and each turns its own failures into report fields, so one
 * cannot spoil the other.
 */
import { gpuInterface } from '../gpu-adapter.ts'
import type { QwenProbeReport } from '../messages.ts'
import { errorMessage } from '#common/text/error-message.ts'

/** Finds out what this machine and browser offer for running a model. It never rejects. */
export async function probeHardware(): Promise<QwenProbeReport> {
  const [webgpu, storage] = await Promise.all([probeGpu(), probeStorage()])
  const { isSecureContext, crossOriginIsolated } = self
  return { isSecureContext, crossOriginIsolated, hardwareConcurrency: navigator.hardwareConcurrency, webgpu, storage }
}

async function probeGpu(): Promise<QwenProbeReport['webgpu']> {
  // Begins with nothing achieved and is filled in step by step, so after an error it still shows
  // how far the probe came.
  const report: QwenProbeReport['webgpu'] = { api: gpuInterface() !== undefined, adapter: false, deviceCreated: false }
  try {
    const adapter = await gpuInterface()?.requestAdapter()
    if (!adapter) return report
    const { vendor, architecture, device, description } = adapter.info ?? {}
    const { maxBufferSize, maxStorageBufferBindingSize } = adapter.limits
    const shaderF16 = adapter.features.has('shader-f16')
    Object.assign(report, { adapter: true, vendor, architecture, device, description })
    Object.assign(report, { shaderF16, maxBufferSize, maxStorageBufferBindingSize })
    // A device request for a feature that the adapter lacks is rejected, so half precision is
    // asked for only where it is offered.
    const created = await adapter.requestDevice({ requiredFeatures: shaderF16 ? ['shader-f16'] : [] })
    // The device was only needed to prove that one can be made.
    created.destroy()
    report.deviceCreated = true
  } catch (err) {
    report.error = errorMessage(err)
  }
  return report
}

async function probeStorage(): Promise<QwenProbeReport['storage']> {
  const ifOffered = <Value>(answer: Promise<Value> | undefined) => answer?.catch(() => undefined)
  // The type promises a storage manager, but browsers leave it out of insecure contexts.
  const storage = navigator.storage as StorageManager | undefined
  const [estimate, persisted] = await Promise.all([ifOffered(storage?.estimate()), ifOffered(storage?.persisted())])
  const { quota, usage } = estimate ?? {}
  // Unknown values get no key at all, while a usage of 0 or a `false` is kept.
  return {
    ...(quota !== undefined && { quota }),
    ...(usage !== undefined && { usage }),
    ...(persisted !== undefined && { persisted }),
  }
}
