import { createPageValue } from '#ui/foundation/page-value.ts'
import { gpuInterface, type GpuAdapter } from '#ui/voice/workers/gpu-adapter.ts'
import type { GpuState } from './choose-engine.ts'

/** The model variant that fits this graphics processor, or why no model can run here. */
export type GpuProbeResult = Exclude<GpuState, 'checking'>

const answersWithinMs = 8000

export interface GpuProbeState {
  /** The result of the last finished probe. */
  result: GpuProbeResult | undefined
  isProbing: boolean
}

export const gpuProbe = createPageValue<GpuProbeState>({ result: undefined, isProbing: false })

let lastProbe = 0
let asked: Promise<GpuAdapter | null> | undefined

/** The half-precision variant needs an adapter with the feature `shader-f16`. */
const variantOf = (adapter: GpuAdapter): GpuProbeResult => (adapter.features.has('shader-f16') ? 'q4f16' : 'q4')

/** Asks the browser for a graphics processor. A request that hangs is waited for again, and not repeated. */
export async function probeSpeechGpu(timeoutMs = answersWithinMs): Promise<GpuProbeResult> {
  const own = ++lastProbe
  gpuProbe.set({ ...gpuProbe.read(), isProbing: true })
  await Promise.resolve()
  const result = await findVariant(timeoutMs)
  if (own !== lastProbe) return gpuProbe.read().result ?? result
  gpuProbe.set({ result, isProbing: false })
  return result
}

async function findVariant(timeoutMs: number): Promise<GpuProbeResult> {
  const gpu = gpuInterface()
  if (!gpu) return 'unsupported'
  asked ??= gpu
    .requestAdapter()
    .catch(() => null)
    .finally(() => (asked = undefined))
  const { promise: silence, resolve } = Promise.withResolvers<'silence'>()
  const timer = setTimeout(() => resolve('silence'), timeoutMs)
  const adapter = await Promise.race([asked, silence])
  clearTimeout(timer)
  if (adapter === 'silence') return 'gpu-unresponsive'
  return adapter ? variantOf(adapter) : 'unsupported'
}
