import type { QwenEngine } from '#contract/voice-models/engines.ts'
import type { ParakeetReply, ParakeetRequest, QwenReply, QwenRequest } from '#ui/voice/workers/messages.ts'
import { EngineBusyError, VoiceCancelledError } from './engine-client.ts'
import { findInstalledCopy, type ModelEngine } from './model-copies.ts'
import { createWorkerClient } from './worker-client.ts'

/** The workers that dictations use, one for each engine family. */
export const qwenWorker = createWorkerClient<QwenRequest, QwenReply>('qwen')
export const parakeetWorker = createWorkerClient<ParakeetRequest, ParakeetReply>('parakeet')

/**
 * How long a loading worker may say nothing. Reading gigabytes and preparing the graphics processor takes long; the
 * worker reports each step.
 */
const loadPatienceMs = 180_000

type Family = 'qwen' | 'parakeet'
const slots = new Map<Family, object>()

/**
 * Loads a model under a lock that all windows share: two models at once would fill the graphics memory. The second
 * window gets an `EngineBusyError`.
 */
async function loadExclusively(
  family: Family,
  engine: ModelEngine,
  load: (copy: NonNullable<Awaited<ReturnType<typeof findInstalledCopy>>>) => Promise<unknown>,
  dispose: () => void,
): Promise<void> {
  const slot = {}
  slots.set(family, slot)
  const assertCurrent = () => {
    if (slots.get(family) !== slot) throw new VoiceCancelledError()
  }
  // Without locks, nothing tells whether another window is loading the model.
  if (!navigator.locks) throw new VoiceCancelledError()
  try {
    await navigator.locks.request(`orvane-voice-${family}`, { ifAvailable: true }, async (lock) => {
      if (!lock) throw new EngineBusyError('Another window is loading this speech model')
      const copy = await findInstalledCopy(engine)
      assertCurrent()
      if (!copy) throw new Error('The speech model is not installed')
      await load(copy)
      assertCurrent()
    })
  } catch (err) {
    if (slots.get(family) === slot) {
      slots.delete(family)
      dispose()
    }
    throw err
  }
}

export const loadQwenModel = (engine: QwenEngine): Promise<void> =>
  loadExclusively(
    'qwen',
    engine,
    ({ revision, variant }) =>
      qwenWorker.ask(
        {
          type: 'load',
          model: engine,
          variant: variant!,
          backend: 'webgpu',
          options: { offlineOnly: true, revision },
        },
        'load:done',
        { patienceMs: loadPatienceMs },
      ).result,
    qwenWorker.dispose,
  )

export const loadParakeetModel = (): Promise<void> =>
  loadExclusively(
    'parakeet',
    'parakeet',
    ({ revision }) =>
      parakeetWorker.ask({ type: 'load', revision }, 'load:done', { patienceMs: loadPatienceMs }).result,
    parakeetWorker.dispose,
  )
