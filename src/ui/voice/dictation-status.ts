/*
 * Turns the state of a dictation into what a composer shows for it: the look and action of the
 * microphone button, and the notice after a failure. Both functions keep nothing between calls and
 * read the same status union, one for its state and the other only for its error. The button gets
 * message keys, whereas the notice comes out already translated by the function passed in. The
 * text tables are records over their unions, so a new kind or reason without a text doesn't
 * compile.
 */
import type { PlainMessageKey } from '#contract/messages/english.ts'
import type { Samples } from '#ui/voice/workers/messages.ts'

export type VoiceErrorKind =
  | 'permission-denied'
  | 'no-microphone'
  | 'microphone-busy'
  | 'microphone-lost'
  | 'too-long'
  | 'model-missing'
  | 'model-failed'
  | 'engine-busy'
  | 'timed-out'

export type VoiceStatus =
  | { state: 'idle' }
  | { state: 'recording' }
  | { state: 'transcribing' }
  | { state: 'streaming-starting' }
  | { state: 'streaming-listening' }
  | { state: 'streaming-paused-backpressure' }
  | { state: 'streaming-stopping' }
  | { state: 'missing-model' }
  /** The page was not loaded over a safe connection, so the browser keeps the microphone from it. */
  | { state: 'insecure-context' }
  | { state: 'unsupported' }
  /** `unwritten` is what was said, at 16 kHz, and can still be written. */
  | { state: 'error'; error: string; errorKind?: VoiceErrorKind; unwritten?: Samples | undefined }

/** Why no engine can dictate now. */
export type UnavailableReason = 'setup' | 'downloading' | 'checking'

export interface MicButtonState {
  action: 'disabled' | 'start-recording' | 'stop-recording' | 'open-settings'
  tone: 'default' | 'recording' | 'muted'
  tooltipKey: PlainMessageKey
  disabled: boolean
  recording: boolean
  transcribing: boolean
}

const unavailableTexts: Record<UnavailableReason, PlainMessageKey> = {
  setup: 'chat.voice.setUp',
  downloading: 'chat.voice.downloading',
  checking: 'chat.voice.checking',
}

/** The microphone of a composer. What is being recorded can be stopped, whatever became of the model. */
export function micButtonState(
  modelReady: boolean,
  { state }: VoiceStatus,
  disabled: boolean,
  unavailableReason: UnavailableReason = 'setup',
): MicButtonState {
  // Spread first in the results below, so that a later field such as the muted tone overrides it.
  const idle = { tone: 'default', recording: false, transcribing: false } as const
  const inert = (tooltipKey: PlainMessageKey, transcribing = false): MicButtonState => ({
    ...idle,
    action: 'disabled',
    disabled: true,
    tooltipKey,
    transcribing,
  })
  // A dictation under way is decided first, so `disabled` doesn't count here: even with it true
  // and no model ready, `recording` still gives an enabled stop button.
  switch (state) {
    case 'transcribing':
    case 'streaming-stopping':
      return inert('chat.voice.transcribing', true)
    case 'streaming-starting':
      return inert('chat.voice.loadingModel')
    case 'recording':
    case 'streaming-listening':
    case 'streaming-paused-backpressure':
      return {
        action: 'stop-recording',
        tone: 'recording',
        tooltipKey: 'chat.voice.stop',
        disabled: false,
        recording: true,
        transcribing: false,
      }
  }
  // The model comes before the page's own limits: in an insecure context with no model ready, the
  // button still leads to the settings.
  if (!modelReady || state === 'missing-model') {
    const tooltipKey = state === 'missing-model' ? 'chat.voice.missingModel' : unavailableTexts[unavailableReason]
    return { ...idle, action: disabled ? 'disabled' : 'open-settings', tone: 'muted', tooltipKey, disabled }
  }
  if (state === 'insecure-context') return inert('chat.voice.insecureContext')
  if (state === 'unsupported') return inert('chat.voice.unsupported')
  // Both `idle` and `error` end up here, so after a failure a new dictation can be started.
  return { ...idle, action: disabled ? 'disabled' : 'start-recording', tooltipKey: 'chat.voice.start', disabled }
}

const errorTexts: Record<Exclude<VoiceErrorKind, 'permission-denied'>, PlainMessageKey> = {
  'no-microphone': 'chat.voice.noMicrophone',
  'microphone-busy': 'chat.voice.microphoneBusy',
  'microphone-lost': 'chat.voice.microphoneLost',
  'too-long': 'chat.voice.tooLong',
  'model-missing': 'chat.voice.modelMissing',
  'model-failed': 'chat.voice.modelFailed',
  'engine-busy': 'chat.voice.engineBusy',
  'timed-out': 'chat.voice.timedOut',
}
/**
 * Only these kinds get a button to the voice settings; `engine-busy`, for one, shows its message
 * alone.
 */
const fixedInSettings = new Set<VoiceErrorKind>(['no-microphone', 'model-missing', 'model-failed', 'timed-out'])

export interface VoiceNotice {
  title: string
  message: string
  actions: { label: string; effect: 'in-place' | 'leaves'; onClick: () => void }[]
}

export function voiceErrorNotice(
  status: VoiceStatus,
  translate: (key: PlainMessageKey) => string,
  /** Nothing where pages can't lead there. */
  openMicSettings: (() => void) | undefined,
  openVoiceSettings: (() => void) | undefined,
): VoiceNotice | undefined {
  // An error with an empty text gives no notice either, whatever its kind.
  if (status.state !== 'error' || !status.error) return undefined
  const { error, errorKind } = status
  if (errorKind === 'permission-denied') {
    return {
      title: translate('chat.voice.permissionDeniedTitle'),
      message: translate('chat.voice.permissionDeniedBody'),
      actions: openMicSettings
        ? [{ label: translate('chat.voice.openMicSettings'), effect: 'in-place', onClick: openMicSettings }]
        : [],
    }
  }
  const title = translate('chat.voice.error')
  // With no kind there is no text to look up, so the raw error is shown untranslated.
  if (!errorKind) return { title, message: error, actions: [] }
  // Checking the callback here also narrows its type for `onClick`, since TypeScript follows a
  // condition kept in a constant.
  const leads = openVoiceSettings && fixedInSettings.has(errorKind)
  return {
    title,
    message: translate(errorTexts[errorKind]),
    actions: leads
      ? [{ label: translate('chat.voice.openVoiceSettings'), effect: 'leaves', onClick: openVoiceSettings }]
      : [],
  }
}
