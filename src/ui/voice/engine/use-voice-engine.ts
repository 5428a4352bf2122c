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
  /** The engine that the person chose, or the proposed one; undefined while that is still being read. */
  selected: VoiceEngineChoice | undefined
  /** Whether the person chose `selected` themselves. */
  chosen: boolean
  /** The engine that dictates now; null when none can, undefined while that is still being read. */
  dictating: VoiceEngineChoice | null | undefined
  /** The size of the update for the Qwen model in use; null when that is the newest. */
  qwenUpdateBytes: number | null
  qwenInstalledVariant: QwenVariant | null
  adapter: GpuState
  /** The graphics processor is being probed again. */
  adapterRechecking: boolean
  whisperModel: VoiceModelRecord | null | undefined
  /** @uncalled */
  refreshWhisper: () => Promise<void>
}

const isPinned = (engine: VoiceEngineChoice) => engine === 'whisper' || canDownload(engine)

/**
 * The voice engines of this machine. With `probe: false` it looks for models only if the person's stored choice needs
 * one.
 */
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
