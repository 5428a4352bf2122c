/*
 * Draws the settings panel on which a person tries dictation and listens to a sample of the
 * reading voice. Each render turns the dictation's status, the text heard so far, the engine and
 * the sample into one CheckPanelState, from which the labels, the disabled marks and the status
 * line follow. The heard text is kept in this component and goes into no draft. A new trial stops
 * the sample, and the sample's button is marked disabled during a trial.
 */
import { Check, Mic, Play, Square, TriangleAlert } from 'lucide-react'
import { useRef, useState } from 'react'
import { IconButton } from '#ui/components/primitives/button/icon-button.tsx'
import { iconClass } from '#ui/components/primitives/icons/icon-class.ts'
import { Spinner } from '#ui/components/primitives/status/spinner.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useDictation } from '#ui/voice/dictation/use-dictation.ts'
import type { VoiceEngineState } from '#ui/voice/engine/use-voice-engine.ts'
import { useStopBehavior } from '#ui/voice/engine/voice-settings.ts'
import { canSpeak } from '#ui/session/read-aloud/use-read-aloud-engine.ts'
import { checkPanelState, trialStateOf, type CheckPanelState } from './check-panel-state.ts'
import { useVoiceSample } from './use-voice-sample.ts'
import styles from './voice.module.css'

/**
 * Has a message key for each detail but null, so a new trial state fails to compile in StatusLine
 * until it gets one here.
 */
const details = {
  loading: 'settings.voice.check.loading',
  listening: 'settings.voice.check.listening',
  hearing: 'settings.voice.check.hearing',
  finishing: 'settings.voice.check.finishing',
  done: 'settings.voice.check.done',
  playing: 'settings.voice.check.playing',
  failed: 'settings.voice.check.failed',
} as const

/** Lets a person hear themselves understood, and the voice that reads to them. */
export function CheckPanel({ engine }: { engine: VoiceEngineState }) {
  const t = useTranslation()
  const root = useRef<HTMLDivElement>(null)
  // Null until the trial gives its first text. trialStateOf relies on it to tell 'done' from a
  // trial that gave nothing.
  const [heard, setHeard] = useState<string | null>(null)
  const mode = useStopBehavior() === 'hands-free' ? 'streaming' : 'push-to-talk'
  const dictation = useDictation({ root, engine, mode, learnedTerms: [] })
  const { status, partial, canRecord, isUnderWay } = dictation
  const sample = useVoiceSample('check')
  // Only a null engine.dictating counts as a missing model and brings up the warning; undefined
  // becomes 'other', which disables the start without that warning.
  const state = checkPanelState({
    trial: trialStateOf(status, partial, heard),
    error: status.state === 'error' ? 'failed' : null,
    model: engine.dictating ? 'ready' : engine.dictating === null ? 'missing' : 'other',
    isReplyPlaying: sample.text !== null,
    isStartBlocked: !canRecord,
    canSpeak: canSpeak(),
  })

  // One button starts, stops and cancels. While loading, and again while finishing, a press
  // cancels; while listening it stops, so that the words spoken so far can still be written out.
  const press = () => {
    // What is already being written can only be given up.
    if (isUnderWay)
      return state.dictationAction === 'cancel' || state.dictationBusy ? dictation.cancel() : dictation.stop()
    // Cleared before the start, since onHeard appends: 'Good' and then 'morning' become 'Good
    // morning', and an old result would stay in front of them.
    setHeard(null)
    sample.stop()
    dictation.start({
      target: t('settings.page.voice'),
      readDraft: () => '',
      // Hands-free, each sentence comes by itself.
      onHeard: ({ text }) => setHeard((before) => (before === null ? text : `${before} ${text}`)),
    })
  }
  return (
    <div ref={root} role="group" aria-label={t('settings.voice.check.title')} className={styles.check}>
      <IconButton
        variant={isUnderWay ? 'brand-outline' : 'secondary'}
        label={t(`settings.voice.check.${state.dictationAction}`)}
        aria-pressed={isUnderWay}
        aria-busy={state.dictationBusy}
        aria-disabled={state.dictationDisabled}
        onClick={press}
      >
        {isUnderWay ? <Square aria-hidden /> : <Mic aria-hidden />}
      </IconButton>
      <IconButton
        variant={sample.text === null ? 'secondary' : 'brand-outline'}
        label={t(`settings.voice.check.${state.replyAction}Reply`)}
        aria-pressed={sample.text !== null}
        aria-disabled={state.replyDisabled || isUnderWay}
        onClick={() => (sample.text === null ? sample.play() : sample.stop())}
      >
        {sample.text === null ? <Play aria-hidden /> : <Square aria-hidden />}
      </IconButton>
      <div className={styles.checkTexts}>
        <StatusLine state={state} />
        {heard !== null && !isUnderWay && <q>{heard}</q>}
        {sample.text !== null && <q>{sample.text}</q>}
      </div>
    </div>
  )
}

function StatusLine({ state: { detail, needsModel } }: { state: CheckPanelState }) {
  const t = useTranslation()
  // The warning shows only at rest; a sample that plays without a dictation model gets its own
  // line.
  if (needsModel && detail === null) {
    return (
      <p className={styles.warning}>
        <TriangleAlert aria-hidden className={iconClass('sm')} />
        {t('settings.voice.check.needsModel')}
      </p>
    )
  }
  const isBusy = detail === 'loading' || detail === 'finishing'
  return (
    <p role="status" className={detail === 'done' ? styles.ok : styles.muted}>
      {detail === 'done' && <Check aria-hidden className={iconClass('sm')} />}
      {isBusy && <Spinner />}
      {t(detail === null ? 'settings.voice.check.idle' : details[detail])}
    </p>
  )
}
