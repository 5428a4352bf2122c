/*
 * Works out, without React or side effects, what the voice check panel shows and lets a person do.
 * trialStateOf first reduces the dictation's status to a trial step, and checkPanelState then
 * combines that step with the error, the model and the playing reply. A running trial goes before
 * an error, an error before a finished trial, and that before a playing reply.
 */
import type { VoiceStatus } from '#ui/voice/dictation-status.ts'

export type TrialState = 'loading' | 'listening' | 'hearing' | 'finishing' | 'done' | null

interface CheckPanelInputs {
  trial: TrialState
  /** What went wrong with the last one. */
  error: 'failed' | null
  model: 'ready' | 'missing' | 'other'
  isReplyPlaying: boolean
  isStartBlocked: boolean
  canSpeak: boolean
}

export interface CheckPanelState {
  detail: Exclude<TrialState, null> | 'playing' | 'failed' | null
  dictationAction: 'try' | 'cancel' | 'stop' | 'again'
  dictationDisabled: boolean
  dictationBusy: boolean
  needsModel: boolean
  replyAction: 'play' | 'stop'
  replyDisabled: boolean
}

/** What can be tried on the settings page now, and what is going on. */
export function checkPanelState(inputs: CheckPanelInputs): CheckPanelState {
  const { trial, error, model, isReplyPlaying, isStartBlocked, canSpeak } = inputs
  // The answer at rest; the cases below override only what differs. A reply that plays can be
  // stopped even when canSpeak is false.
  const base = {
    dictationAction: 'try',
    dictationDisabled: model !== 'ready' || isStartBlocked,
    dictationBusy: false,
    needsModel: model === 'missing',
    replyAction: isReplyPlaying ? 'stop' : 'play',
    replyDisabled: !canSpeak && !isReplyPlaying,
  } as const
  // A running trial sets dictationDisabled back to false, because a model that isn't ready or a
  // blocked start mustn't lock the way out.
  switch (trial) {
    case 'loading':
      return { ...base, detail: trial, dictationAction: 'cancel', dictationDisabled: false }
    case 'listening':
    case 'hearing':
      return { ...base, detail: trial, dictationAction: 'stop', dictationDisabled: false }
    case 'finishing':
      return { ...base, detail: trial, dictationAction: 'stop', dictationDisabled: false, dictationBusy: true }
  }
  // Comes before 'done', so a failure after some heard text offers 'try' and not 'again'.
  if (error) return { ...base, detail: error }
  if (trial === 'done')
    return { ...base, detail: trial, dictationAction: 'again', dictationDisabled: model !== 'ready' }
  return { ...base, detail: isReplyPlaying ? 'playing' : null }
}

/** How far the trial dictation is. */
export function trialStateOf({ state }: VoiceStatus, partial: string, heard: string | null): TrialState {
  switch (state) {
    case 'streaming-starting':
      return 'loading'
    case 'recording':
    case 'streaming-listening':
    case 'streaming-paused-backpressure':
      return partial === '' ? 'listening' : 'hearing'
    case 'transcribing':
    case 'streaming-stopping':
      return 'finishing'
    default:
      // An empty text still counts as heard; only null means that there is no result.
      return heard === null ? null : 'done'
  }
}
