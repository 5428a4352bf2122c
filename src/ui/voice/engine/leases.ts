import { createPageValue } from '#ui/foundation/page-value.ts'
import type { VoiceEngineChoice } from '#contract/voice-models/engines.ts'
import { isQwenEngine } from './choose-engine.ts'
import type { ModelEngine } from './model-copies.ts'
import { EngineBusyError, VoiceCancelledError } from './engine-client.ts'

/** A loaded engine, usable until its lease is released. */
export interface EngineDescriptor {
  engine: VoiceEngineChoice
}

export interface EngineLease {
  /** Loads the engine's model; each call answers the same promise. */
  activate(): Promise<EngineDescriptor>
  release(): void
}

export interface ModelLoads {
  load: (engine: ModelEngine) => Promise<unknown>
  unload: (engine: ModelEngine) => void
}

/** The name of an engine's worker. All Qwen models share one, which ends only when nobody uses any of them. */
const workerOf = (engine: VoiceEngineChoice) => (isQwenEngine(engine) ? 'qwen' : engine)

/**
 * Counts the leases of each worker, and unloads its model when the last one is released. Whisper's worker keeps its
 * model loaded.
 */
export function createEngineLeases({ load, unload }: ModelLoads) {
  const book = new Map<ReturnType<typeof workerOf>, { live: number; isUsed: boolean }>()
  const current = createPageValue<VoiceEngineChoice | undefined>(undefined)
  let suspensions = 0
  let activations: Promise<unknown> = Promise.resolve()

  return {
    /** The engine that was activated last. */
    current,
    /** Refuses new leases while model files change on the disk, until the answered function is called. */
    suspend(this: void): () => void {
      suspensions += 1
      let isOver = false
      return () => {
        if (!isOver) suspensions -= 1
        isOver = true
      }
    },
    acquireEngineLease(this: void, engine: VoiceEngineChoice): EngineLease {
      if (suspensions > 0) return { activate: () => Promise.reject(new EngineBusyError()), release: () => {} }
      const entry = book.getOrInsertComputed(workerOf(engine), () => ({ live: 0, isUsed: false }))
      entry.live += 1
      let isReleased = false
      let activation: Promise<EngineDescriptor> | undefined
      const assertLive = () => {
        if (isReleased) throw new VoiceCancelledError()
      }

      async function activate(): Promise<EngineDescriptor> {
        assertLive()
        current.set(engine)
        if (engine === 'whisper') {
          entry.isUsed = true
          return { engine }
        }
        const turn = activations.then(async () => {
          assertLive()
          entry.isUsed = true
          await load(engine)
          assertLive()
          return { engine }
        })
        activations = turn.catch(() => {})
        return turn
      }
      return {
        activate: () => (activation ??= activate()),
        release() {
          if (isReleased) return
          isReleased = true
          entry.live -= 1
          if (entry.live > 0 || engine === 'whisper' || !entry.isUsed) return
          entry.isUsed = false
          unload(engine)
        },
      }
    },
  }
}
