import { useEffect } from 'react'
import type { VoiceModelRecord } from '#common/records/speech-model.ts'
import type { VoiceEngineChoice } from '#contract/voice-models/engines.ts'
import { usePageValue } from '#ui/foundation/page-value.ts'
import { useSettingWithLocal } from '#ui/foundation/settings/app-settings.ts'
import {
  adjustForGpu,
  chooseDictatingEngine,
  chooseVoiceEngine,
  isVoiceEngine,
  type EngineStates,
  type GpuState,
} from './choose-engine.ts'
import { gpuProbe, probeSpeechGpu } from './gpu-probe.ts'
import { useDictationLanguage, voiceEngineKey } from './voice-settings.ts'
import { useWhisperModel, whisperModel, type WhisperModelState } from './whisper-model.ts'

export interface VoiceEngineState extends EngineStates {
  /** What the person chose, or what is proposed; nothing while that can't be told. */
  selected: VoiceEngineChoice | undefined
  /** The person chose it. */
  chosen: boolean
  /** What a dictation uses now; null when nothing can, and nothing while that can't be told. */
  dictating: VoiceEngineChoice | null | undefined
  adapter: GpuState
  /** The graphics processor is looked at again. */
  adapterRechecking: boolean
  whisperModel: VoiceModelRecord | null | undefined
  refreshWhisper: () => Promise<void>
}

/** Nothing downloads the other engines yet. */
const isPinned = (engine: VoiceEngineChoice) => engine === 'whisper'

/** The engines of this machine. Whoever only shows their state passes `probe: false`, and starts nothing. */
export function useVoiceEngine({ probe = true } = {}): VoiceEngineState {
  const { loaded, value: stored } = useSettingWithLocal(voiceEngineKey)
  const language = useDictationLanguage()
  const whisper = useWhisperModel()
  const { result, isProbing } = usePageValue(gpuProbe)
  useEffect(() => {
    if (probe && !gpuProbe.read().isProbing && !gpuProbe.read().result) void probeSpeechGpu()
  }, [probe])

  const adapter: GpuState = result ?? 'checking'
  const states = adjustForGpu(
    {
      whisper: whisperStateOf(whisper),
      qwen: { 'qwen3-asr-0.6b': 'absent', 'qwen3-asr-1.7b': 'absent' },
      parakeet: 'absent',
    },
    adapter,
  )
  const storedChoice = loaded ? (typeof stored === 'string' ? stored : null) : undefined
  const selected = chooseVoiceEngine({ ...states, stored: storedChoice, gpu: adapter, language, isPinned })
  return {
    ...states,
    selected,
    chosen: isVoiceEngine(stored),
    dictating: chooseDictatingEngine(selected, states),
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
