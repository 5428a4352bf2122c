import { useEffect } from 'react'
import type { VoiceModelRecord } from '#common/records/speech-model.ts'
import type { QwenEngine, QwenVariant, VoiceEngineChoice } from '#contract/voice-models/engines.ts'
import { usePageValue } from '#ui/foundation/page-value.ts'
import { useSettingWithLocal } from '#ui/foundation/settings/app-settings.ts'
import {
  adjustForGpu,
  chooseDictatingEngine,
  chooseVoiceEngine,
  isQwenEngine,
  isVoiceEngine,
  type EngineStates,
  type GpuState,
} from './choose-engine.ts'
import { gpuProbe } from './gpu-probe.ts'
import { canDownload, modelEngines } from './model-copies.ts'
import { modelStates, refreshModel } from './model-status.ts'
import { useDictationLanguage, voiceEngineKey } from './voice-settings.ts'
import { useWhisperModel, whisperModel, type WhisperModelState } from './whisper-model.ts'

export interface VoiceEngineState extends EngineStates {
  /** What the person chose, or what is proposed; nothing while that can't be told. */
  selected: VoiceEngineChoice | undefined
  /** The person chose it. */
  chosen: boolean
  /** What a dictation uses now; null when nothing can, and nothing while that can't be told. */
  dictating: VoiceEngineChoice | null | undefined
  /** Of the Qwen model that is selected or dictates; null when it is the newest. */
  qwenUpdateBytes: number | null
  qwenInstalledVariant: QwenVariant | null
  adapter: GpuState
  /** The graphics processor is looked at again. */
  adapterRechecking: boolean
  whisperModel: VoiceModelRecord | null | undefined
  /** @uncalled */
  refreshWhisper: () => Promise<void>
}

const isPinned = (engine: VoiceEngineChoice) => engine === 'whisper' || canDownload(engine)

/** The engines of this machine. Whoever only shows their state passes `probe: false`, and starts nothing. */
export function useVoiceEngine({ probe = true } = {}): VoiceEngineState {
  const { loaded, value: stored } = useSettingWithLocal(voiceEngineKey)
  const language = useDictationLanguage()
  const whisper = useWhisperModel()
  const { result, isProbing } = usePageValue(gpuProbe)
  const models = usePageValue(modelStates)
  // Whoever chose another engine has installed it. Whisper, chosen on another device, may be missing on this one.
  const isNeeded = probe || (isVoiceEngine(stored) && (stored !== 'whisper' || whisper.model === null))
  useEffect(() => {
    if (isNeeded) for (const engine of modelEngines) void refreshModel(engine)
  }, [isNeeded])

  const adapter: GpuState = result ?? 'checking'
  const states = adjustForGpu(
    {
      whisper: whisperStateOf(whisper),
      qwen: {
        'qwen3-asr-0.6b': models.qwen['qwen3-asr-0.6b'].readiness,
        'qwen3-asr-1.7b': models.qwen['qwen3-asr-1.7b'].readiness,
      },
      parakeet: models.parakeet,
    },
    adapter,
  )
  const storedChoice = loaded ? (typeof stored === 'string' ? stored : null) : undefined
  const selected = chooseVoiceEngine({ ...states, stored: storedChoice, gpu: adapter, language, isPinned })
  const dictating = chooseDictatingEngine(selected, states)
  const qwen = [dictating, selected].find((each) => each != null && isQwenEngine(each)) as QwenEngine | undefined
  return {
    ...states,
    qwenUpdateBytes: qwen ? models.qwen[qwen].updateBytes : null,
    qwenInstalledVariant: qwen ? models.qwen[qwen].installedVariant : null,
    selected,
    chosen: isVoiceEngine(stored),
    dictating,
    adapter,
    adapterRechecking: isProbing && result !== undefined,
    whisperModel: whisper.model,
    refreshWhisper: whisperModel.refresh,
  }
}

function whisperStateOf({ model, unreadable }: WhisperModelState): EngineStates['whisper'] {
  if (unreadable) return 'unreadable'
  return model === undefined ? 'checking' : model ? 'ready' : 'absent'
}
