import {
  qwenEngines,
  voiceEngines,
  type QwenEngine,
  type QwenVariant,
  type VoiceEngineChoice,
} from '#contract/voice-models/engines.ts'

/** What the graphics processor can run. */
export type GpuState = 'checking' | 'unsupported' | 'gpu-unresponsive' | QwenVariant
export type QwenState = 'checking' | 'unreadable' | 'ready' | 'absent' | 'unsupported' | 'gpu-unresponsive'
export type ParakeetState = 'checking' | 'ready' | 'absent' | 'unsupported'
export type WhisperState = 'checking' | 'unreadable' | 'ready' | 'absent'

export interface EngineStates {
  whisper: WhisperState
  qwen: Readonly<Record<QwenEngine, QwenState>>
  parakeet: ParakeetState
}

export interface EngineChoiceInputs extends EngineStates {
  /** The stored setting; null when the person never chose, undefined while it is being read. */
  stored: string | null | undefined
  gpu: GpuState
  /** `auto` or a code of two or three letters; undefined while it is being read. */
  language: string | undefined
  /** Whether every file of the engine is pinned. One that isn't can't be downloaded, so it is never proposed. */
  isPinned: (engine: VoiceEngineChoice) => boolean
}

export const isVoiceEngine = (value: unknown): value is VoiceEngineChoice =>
  voiceEngines.some((engine) => engine === value)

export const isQwenEngine = (engine: VoiceEngineChoice): engine is QwenEngine =>
  qwenEngines.some((each) => each === engine)

/** The larger model keeps up with speech only on a graphics processor with half-precision arithmetic. */
export const preferredQwenEngine = (gpu: GpuState): QwenEngine =>
  gpu === 'q4f16' ? 'qwen3-asr-1.7b' : 'qwen3-asr-0.6b'

/** The languages that Parakeet was trained on. */
const parakeetLanguages = new Set(
  'bg cs da de el en es et fi fr hr hu it lt lv mt nl pl pt ro ru sk sl sv uk'.split(' '),
)

/** The engine that the person chose, or the one to propose; undefined while the inputs are still being read. */
export function chooseVoiceEngine(inputs: EngineChoiceInputs): VoiceEngineChoice | undefined {
  const { stored, gpu, language, whisper, qwen, parakeet } = inputs
  if (stored === undefined) return undefined
  if (isVoiceEngine(stored)) return stored
  if (whisper === 'checking') return undefined
  if (whisper === 'ready' || whisper === 'unreadable') return 'whisper'
  if (gpu === 'checking') return undefined
  if (gpu === 'unsupported') return 'whisper'
  if (gpu === 'gpu-unresponsive') return proposable('qwen3-asr-0.6b', inputs)
  const states = qwenEngines.map((engine) => qwen[engine])
  if (states.includes('checking') || parakeet === 'checking' || language === undefined) return undefined

  const preferred = preferredQwenEngine(gpu)
  const ready = [preferred, ...qwenEngines].find((engine) => qwen[engine] === 'ready')
  if (ready) return ready
  if (states.includes('unreadable')) return proposable(preferred, inputs)
  if (parakeet === 'ready') return 'parakeet'
  const suitsParakeet = gpu === 'q4f16' && (language === 'auto' || parakeetLanguages.has(language))
  return proposable(suitsParakeet && parakeet !== 'unsupported' ? 'parakeet' : preferred, inputs)
}

/** Replaces an engine that can't be downloaded by Parakeet, or else by Whisper. */
function proposable(engine: VoiceEngineChoice, { isPinned, gpu, parakeet }: EngineChoiceInputs): VoiceEngineChoice {
  if (isPinned(engine)) return engine
  return gpu === 'q4f16' && parakeet !== 'unsupported' && isPinned('parakeet') ? 'parakeet' : 'whisper'
}

/**
 * The installed engine that a dictation uses now; null when there is none, undefined while the inputs are still being
 * read.
 */
export function chooseDictatingEngine(
  selected: VoiceEngineChoice | undefined,
  { whisper, qwen, parakeet }: EngineStates,
): VoiceEngineChoice | null | undefined {
  if (selected === undefined) return undefined
  const selectedState = selected === 'whisper' ? whisper : selected === 'parakeet' ? parakeet : qwen[selected]
  if (selectedState === 'ready') return selected
  if (selectedState === 'checking') return undefined
  const readyQwen = qwenEngines.find((engine) => qwen[engine] === 'ready')
  if (readyQwen) return readyQwen
  // A person who chose Whisper may speak a language that Parakeet doesn't know.
  if (parakeet === 'ready' && selected !== 'whisper') return 'parakeet'
  if (whisper === 'ready') return 'whisper'
  return [whisper, parakeet, ...Object.values(qwen)].includes('checking') ? undefined : null
}

/** Neither Qwen nor Parakeet runs without the graphics processor, whatever is installed. */
export function adjustForGpu({ whisper, qwen, parakeet }: EngineStates, gpu: GpuState): EngineStates {
  if (gpu === 'checking' || gpu === 'q4' || gpu === 'q4f16') {
    return { whisper, qwen, parakeet: gpu === 'q4' ? 'unsupported' : parakeet }
  }
  return {
    whisper,
    qwen: { 'qwen3-asr-0.6b': gpu, 'qwen3-asr-1.7b': gpu },
    parakeet: 'unsupported',
  }
}
