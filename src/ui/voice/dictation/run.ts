import type { SpeechPrecision, VoiceModelRecord } from '#common/records/speech-model.ts'
import type { VoiceEngineChoice } from '#contract/voice-models/engines.ts'
import type { EngineClient } from '#ui/voice/engine/engine-client.ts'
import { engineLeases } from '#ui/voice/engine/engines.ts'
import type { EngineLease } from '#ui/voice/engine/leases.ts'
import { createParakeetClient } from '#ui/voice/engine/parakeet-engine.ts'
import { createQwenClient, createQwenEngineAdapter } from '#ui/voice/engine/qwen-engine.ts'
import { prepareSpeechDetector } from '#ui/voice/engine/runtime-assets.ts'
import { createWhisperClient, whisperWorker } from '#ui/voice/engine/whisper-engine.ts'

export interface DictationRunConfig {
  engine: VoiceEngineChoice
  /** The chosen language is used even when the engine hears another one. */
  forceLanguage: boolean
  /** Words from the person's vocabulary. */
  learnedTerms: readonly string[]
  /** The installed Whisper model; only for that engine. */
  model?: Pick<VoiceModelRecord, 'size' | 'modelId' | 'revision'>
  webgpuDtype?: SpeechPrecision | undefined
  /** `streaming` writes while the person speaks; else a finished recording is transcribed. */
  mode: 'streaming' | 'push-to-talk'
}

/** The dictation was stopped, or another has taken its place: no error to show. */
export class RunEndedError extends Error {
  override name = 'RunEndedError'
}

let lastId = 0

/** Holds the engine's lease for one dictation, until `release`. */
export class DictationRun {
  readonly id = ++lastId
  readonly config: Readonly<DictationRunConfig>
  readonly #lease: EngineLease
  #client: EngineClient | undefined
  #isActive = true

  constructor(config: DictationRunConfig) {
    this.config = Object.freeze({ ...config })
    this.#lease = engineLeases.acquireEngineLease(config.engine)
  }

  get active(): boolean {
    return this.#isActive
  }

  get client(): EngineClient {
    this.assertActive()
    if (!this.#client) throw new RunEndedError()
    return this.#client
  }

  assertActive(): void {
    if (!this.#isActive) throw new RunEndedError()
  }

  async wait<Value>(promise: Promise<Value>): Promise<Value> {
    const value = await promise.catch((err: unknown) => {
      this.assertActive()
      throw err
    })
    this.assertActive()
    return value
  }

  /** Makes the engine ready, and answers where the speech detector's files are. */
  async prepare(): Promise<string> {
    const detector = await this.wait(prepareSpeechDetector())
    const activation = this.#lease.activate()
    await this.wait(activation)
    const { engine, model, webgpuDtype, forceLanguage, learnedTerms, mode } = this.config
    if (engine === 'parakeet') {
      this.#client = createParakeetClient()
      return detector
    }
    if (engine !== 'whisper') {
      const adapter = createQwenEngineAdapter(forceLanguage, activation, learnedTerms)
      this.#client = createQwenClient(engine, adapter)
      return detector
    }
    if (!model) throw new Error('No speech model is installed')
    const { size, modelId, revision } = model
    const fields = { size, modelId, revision, webgpuDtype }
    this.#client = createWhisperClient({ model: fields, forceLanguage, learnedTerms })
    if (webgpuDtype) {
      // A failure is ignored here, because the same one comes again, and is shown, with the first speech.
      whisperWorker
        .ask({ type: 'prewarm', ...fields, streaming: mode === 'streaming' }, 'prewarm:done')
        .result.catch(() => {})
    }
    return detector
  }

  release(): void {
    this.#isActive = false
    this.#lease.release()
  }
}
