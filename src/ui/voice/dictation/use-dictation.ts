import { useRouter } from '@tanstack/react-router'
import { useCallback, useEffect, useRef, useState, type RefObject } from 'react'
import { isDeviceChoice } from '#contract/settings/voice-choices.ts'
import { toast } from '#ui/components/toasts/toast.tsx'
import { logFailure } from '#ui/foundation/diagnostics/page-log.ts'
import { getHostBridge } from '#ui/foundation/host-bridge.ts'
import { useEndsWithView } from '#ui/foundation/kept-view.ts'
import { createPageValue, usePageValue } from '#ui/foundation/page-value.ts'
import { usePages } from '#ui/foundation/routes/page-directory.ts'
import { toPlace } from '#ui/foundation/routes/to-place.ts'
import { useSetSetting, useSettingWithLocal } from '#ui/foundation/settings/app-settings.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { settingsLocation } from '#ui/foundation/settings/settings-entries.ts'
import { voiceErrorNotice, type VoiceStatus } from '#ui/voice/dictation-status.ts'
import type { VoiceEngineState } from '#ui/voice/engine/use-voice-engine.ts'
import { microphoneKey, useDictationLanguage } from '#ui/voice/engine/voice-settings.ts'
import { nowReading } from '#ui/voice/read-aloud/now-reading.ts'
import type { Samples } from '#ui/voice/workers/messages.ts'
import { startDictation, type Dictation, type DictationOptions, type DictationPlace } from './dictation.ts'
import type { DictationRunConfig } from './run.ts'
import { useOnScreen } from './use-on-screen.ts'

const idle = createPageValue<VoiceStatus>({ state: 'idle' })
const nothingHeard = createPageValue('')

/** Why this page can't record at all; a browser gives no microphone to a page that came over an unsafe connection. */
function findObstacle(): VoiceStatus | undefined {
  if (!isSecureContext) return { state: 'insecure-context' }
  const canRecord = navigator.mediaDevices !== undefined && 'AudioWorkletNode' in globalThis
  return canRecord ? undefined : { state: 'unsupported' }
}

export interface DictationField {
  /** The element that shows the text. When the dictation is stopped while this is out of sight, the text isn't sent. */
  root: RefObject<Element | null>
  engine: Pick<VoiceEngineState, 'dictating' | 'whisperModel'>
  mode: DictationRunConfig['mode']
  learnedTerms: readonly string[]
}

/** Where one dictation's words go. It is settled at the start, and stays when the page shows something else. */
export type DictationSink = Pick<DictationPlace, 'target' | 'readDraft' | 'onHeard'>

type EngineOptions = Pick<DictationOptions, 'engine' | 'model' | 'webgpuDtype'>

/** The engine in use now, for speech that an earlier engine could not transcribe. */
let newest: EngineOptions | undefined

/** Runs the dictations of one text field, one after the other. */
export function useDictation({ root, engine, mode, learnedTerms }: DictationField) {
  const t = useTranslation()
  const language = useDictationLanguage()
  const { value: microphone } = useSettingWithLocal(microphoneKey)
  const { mutate: saveSetting } = useSetSetting()
  const settings = useVoiceSettingsPlace()
  const [dictation, setDictation] = useState<Dictation | null>(null)
  const status = usePageValue(dictation?.status ?? idle)
  const partial = usePageValue(dictation?.partial ?? nothingHeard)
  const isOnScreen = useOnScreen(root, isUnderWay(status))
  const latest = useRef<Dictation | null>(null)
  useEndsWithView(isUnderWay(status))

  // Whoever leaves while they speak finds what they said in the draft.
  useEffect(() => () => latest.current?.stop('keep-draft'), [])

  const { whisperModel: model, dictating } = engine
  const obstacle = findObstacle()
  const using: EngineOptions | undefined =
    dictating && (dictating !== 'whisper' || model)
      ? { engine: dictating, model: model ?? undefined, webgpuDtype: model?.dtype ?? undefined }
      : undefined
  useEffect(() => {
    newest = using ?? newest
  })

  function begin(given: DictationOptions, place: DictationPlace, unwritten?: Samples): void {
    toast.dismiss('dictation')
    // The microphone would hear what is being read aloud.
    nowReading.read()?.stop()
    const started = startDictation(given, place, unwritten)
    latest.current = started
    setDictation(started)
    // The person may have left the page by then, and loses no words all the same.
    started.status.subscribe(() => {
      const now = started.status.read()
      const notice = voiceErrorNotice(now, t, openMicrophoneSettings(), settings('voice-engine'))
      if (!notice) return
      const speech = now.state === 'error' ? now.unwritten : undefined
      if (!speech) return void toast.error({ id: 'dictation', ...notice })
      // By then, the person may have installed or chosen another model, on whichever page.
      const retry = () => begin({ ...given, ...newest }, place, speech)
      const others = notice.actions.map((action) => ({
        ...action,
        // The notice stays open, because only it holds the unwritten words.
        onClick() {
          action.onClick()
          return false
        },
      }))
      toast.error({
        ...notice,
        message: `${notice.message} ${t('chat.voice.unwritten')}`,
        actions: [{ label: t('agent.retry'), effect: 'in-place', onClick: retry }, ...others],
        holdsWork: true,
      })
    })
  }
  return {
    status: obstacle ?? status,
    partial,
    /** False when the page has no microphone, so that there is no point in offering an engine. */
    canRecord: obstacle === undefined,
    isUnderWay: isUnderWay(status),
    stop: () => dictation?.stop('follow-setting'),
    /**
     * Stops the dictation, and calls `next` once its words are written. Answers false when nobody is being recorded.
     */
    finish(next: () => void): boolean {
      const state = dictation?.status.read()
      if (!dictation || !state || !isUnderWay(state) || state.state === 'streaming-starting') return false
      const unsubscribe = dictation.status.subscribe(() => {
        const now = dictation.status.read()
        if (isUnderWay(now)) return
        unsubscribe()
        if (now.state === 'idle') next()
      })
      dictation.stop('follow-setting')
      return true
    },
    /** Cancels at once, also while the engine is still loading. */
    cancel(): void {
      dictation?.cancel()
      setDictation(null)
    },
    start(sink: DictationSink): void {
      if (obstacle || isUnderWay(status) || !using) return
      const options: DictationOptions = {
        ...using,
        mode,
        learnedTerms,
        forceLanguage: language !== undefined && language !== 'auto',
        language: language === 'auto' ? undefined : language,
        microphone: {
          readChoice: () => (isDeviceChoice(microphone) ? microphone : null),
          saveChoice: (choice) => saveSetting({ key: microphoneKey, value: JSON.stringify(choice) }),
          notice: (_kind, device) =>
            toast.info({
              id: 'microphone',
              title: t('chat.voice.otherMicrophone'),
              message: t('chat.voice.otherMicrophoneBody', { device }),
            }),
        },
      }
      begin(options, {
        ...sink,
        isOnScreen: () => isOnScreen.current,
        onNothingHeard: () => toast.info({ id: 'dictation', title: t('chat.voice.nothingHeard') }),
      })
    },
  }
}

/** Opens the system's microphone settings; undefined where the system has no such permission. */
function openMicrophoneSettings(): (() => void) | undefined {
  const open = getHostBridge()?.microphone?.openSettings
  return open && (() => logFailure('opening the settings of the microphone', open()))
}

const atRest = new Set<VoiceStatus['state']>(['idle', 'error', 'missing-model', 'insecure-context', 'unsupported'])
const isUnderWay = ({ state }: VoiceStatus) => !atRest.has(state)

/** Answers how to go to a section of the voice settings; nothing in a window that has none. */
export function useVoiceSettingsPlace(): (sectionId: string) => (() => void) | undefined {
  const router = useRouter()
  const pages = usePages()
  return useCallback(
    (sectionId) => {
      const place = settingsLocation(pages, { sectionId })
      if (!place) return undefined
      return () => logFailure('opening the voice settings', toPlace(router, 'settings', place))
    },
    [router, pages],
  )
}
