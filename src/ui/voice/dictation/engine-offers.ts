/**
 * Turns the state of three speech engines into the list of those a person can still set up. Each
 * engine has its own function, which answers null when there is nothing to offer; what remains is
 * marked as recommended or not, and sorted by that mark. Nothing is kept between calls, so a
 * running download shows only through the state passed in.
 */
export type VoiceEngine = 'parakeet' | 'whisper' | `qwen3-asr-${string}`

export interface VoiceEngineOffer {
  engine: VoiceEngine
  /** The download's size as text. */
  size: string | null
  /** The download's progress; null while there is none. */
  percent: number | null
  disabled: boolean
  recommended: boolean
}

type QwenModel = Extract<VoiceEngine, `qwen3-asr-${string}`>
type ModelStatus = 'absent' | 'ready' | (string & {})

interface Download {
  phase: string
  percent: number | null
}

/** The state from which the page lists its voice engines. */
export interface VoiceSetupState {
  gpuAdapter: 'unsupported' | (string & {})
  /** Download sizes as text, as far as they are known. */
  sizes: Partial<Record<VoiceEngine, string>>
  parakeet: { applies: boolean; status: ModelStatus; download: Download | null; busy: boolean }
  qwen: {
    available: boolean
    statuses: Partial<Record<QwenModel, ModelStatus>>
    download: (Download & { model: QwenModel }) | null
    busy: boolean
    /** The Qwen model that suits this computer's graphics processor. */
    suited: QwenModel | null
  }
  whisper: {
    setup: (Download & { op: 'install' | 'check' }) | null
    installedModel: string | null
    unreadable: boolean
    automatic: boolean
  }
}

const smallestQwen: QwenModel = 'qwen3-asr-0.6b'

/** The engines that can be set up, the recommended ones first. */
export function voiceEngineOffers(state: VoiceSetupState, recommended: VoiceEngine | null): VoiceEngineOffer[] {
  const offers = [offerParakeet(state), offerQwen(state), offerWhisper(state)]
    .filter((offer) => offer !== null)
    .map((offer) => ({ ...offer, recommended: isRecommended(offer.engine, state, recommended) }))
  // The sort is stable, so ties keep the order Parakeet, Qwen, Whisper; with `whisper` recommended
  // and all three offered, it becomes Whisper, Parakeet, Qwen.
  return offers.toSorted((one, other) => Number(other.recommended) - Number(one.recommended))
}

type Offer = Omit<VoiceEngineOffer, 'recommended'>

function offerParakeet({ parakeet: { applies, status, download, busy }, sizes }: VoiceSetupState): Offer | null {
  // A download keeps the offer listed whatever the status says, so its progress stays visible.
  if (!applies || (status !== 'absent' && !download)) return null
  return {
    engine: 'parakeet',
    size: sizes.parakeet ?? null,
    percent: download?.percent ?? null,
    disabled: download !== null || busy,
  }
}

function offerQwen({ qwen: { available, statuses, download, busy, suited }, sizes }: VoiceSetupState): Offer | null {
  // One ready model of either size ends the offer, even during a download of the other.
  if (!available || Object.values(statuses).includes('ready')) return null
  const engine = download?.model ?? suited ?? smallestQwen
  // A status that isn't known yet is undefined, which also means no offer.
  if (!download && statuses[engine] !== 'absent') return null
  return {
    engine,
    size: sizes[engine] ?? null,
    percent: download?.percent ?? null,
    disabled: download !== null || busy,
  }
}

function offerWhisper({ whisper, sizes }: VoiceSetupState): Offer | null {
  const { setup, installedModel, unreadable, automatic } = whisper
  // Only these phases of an install count as under way; they keep the offer even when a model is
  // already installed.
  const isInstalling = setup?.op === 'install' && ['checking', 'downloading', 'initializing'].includes(setup.phase)
  if (!isInstalling && (installedModel !== null || unreadable)) return null
  return {
    engine: 'whisper',
    size: isInstalling || automatic ? null : (sizes.whisper ?? null),
    percent: isInstalling && setup.phase === 'downloading' ? setup.percent : null,
    disabled: isInstalling || (setup?.op === 'check' && setup.phase === 'checking'),
  }
}

function isRecommended(engine: VoiceEngine, { gpuAdapter }: VoiceSetupState, recommended: VoiceEngine | null): boolean {
  if (recommended === null) return engine === 'whisper' && gpuAdapter === 'unsupported'
  // The sizes of Qwen count as one: with `qwen3-asr-1.7b` recommended, an offered `qwen3-asr-0.6b`
  // is marked too.
  return engine.startsWith('qwen3-asr-') ? recommended.startsWith('qwen3-asr-') : engine === recommended
}
