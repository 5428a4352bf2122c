import {
  useEffect,
  useEffectEvent,
  useImperativeHandle,
  useMemo,
  useRef,
  useState,
  type Ref,
  type RefObject,
} from 'react'
import { toast } from '#ui/components/toasts/toast.tsx'
import { usePageValue } from '#ui/foundation/page-value.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useDictation, useVoiceSettingsPlace, type DictationSink } from '#ui/voice/dictation/use-dictation.ts'
import { micButtonState, type UnavailableReason } from '#ui/voice/dictation-status.ts'
import { modelDownloads } from '#ui/voice/engine/model-installs.ts'
import { useVoiceEngine, type VoiceEngineState } from '#ui/voice/engine/use-voice-engine.ts'
import { useStopBehavior } from '#ui/voice/engine/voice-settings.ts'
import { whisperSetup } from '#ui/voice/engine/whisper-setup.ts'
import { useVocabulary } from '#ui/session/vocabulary/vocabulary-setting.ts'
import { useComposerShortcut } from '../composer-shortcut.ts'
import { ComposerToolButton } from '../composer-tool-button.tsx'
import { MicStatusIcon, VoiceSetupPopover, type MicState } from './mic-status.tsx'
import { VoiceSetup } from './voice-setup.tsx'

export interface HearingState {
  /** The live text of the sentence that is being spoken. */
  text: string
  listening: boolean
}

export type MicHandle = Pick<ReturnType<typeof useDictation>, 'finish'>

interface MicButtonProps {
  ref?: Ref<MicHandle>
  /**
   * The element that gets the words. The dictation key works while the focus is in it, or in the hotkey zone
   * `hotkeyScope` around it.
   */
  root: RefObject<HTMLElement | null>
  hotkeyScope: string | null
  disabled: boolean
  /** Called when a dictation begins; answers where its words go. */
  openSink: () => DictationSink
  /** Called with the live state of a dictation, and with null at its end. */
  onHearing: (state: HearingState | null) => void
  /** Moves the focus from the button to the text at the end of a dictation; null where something else does that. */
  focusText: (() => void) | null
}

/** Starts and stops a dictation. When no speech model is installed, it offers to install one. */
export function MicButton({ ref, root, hotkeyScope, disabled, openSink, onHearing, focusText }: MicButtonProps) {
  const t = useTranslation()
  const [isSetupOpen, setSetupOpen] = useState(false)
  const engine = useVoiceEngine({ probe: isSetupOpen })
  // Once an engine is installed, the setup panel closes: it would only take the next press of the button.
  if (isSetupOpen && engine.dictating) setSetupOpen(false)
  const missing = useMissingReason(engine)
  const dictation = useDictation({
    root,
    engine,
    mode: useStopBehavior() === 'hands-free' ? 'streaming' : 'push-to-talk',
    learnedTerms: useVocabulary().learnedTerms,
  })
  const { status, partial, canRecord, isUnderWay } = dictation
  useImperativeHandle(ref, () => dictation)
  const isReady = !canRecord || Boolean(engine.dictating)
  const button = micButtonState(isReady, status, disabled, missing)
  const settingsPlace = useVoiceSettingsPlace()
  // Kept, because `settingsPlace` looks through all settings and the composer is drawn with each word of the agent.
  const openSettings = useMemo(() => settingsPlace('voice-engine'), [settingsPlace])

  const tell = useEffectEvent(onHearing)
  useEffect(() => {
    tell(isUnderWay ? { text: partial, listening: button.recording } : null)
  }, [isUnderWay, partial, button.recording])

  const element = useRef<HTMLButtonElement>(null)
  const leaveButton = useEffectEvent(() => {
    // A focused text field would bring up a phone's keyboard.
    if (matchMedia('(pointer: coarse)').matches) return
    // Enter is meant to send the words by now. On the focused button, it would begin another dictation.
    if (document.activeElement === element.current) focusText?.()
  })
  useEffect(() => (isUnderWay ? () => leaveButton() : undefined), [isUnderWay])

  const press = () => {
    if (button.action === 'stop-recording') dictation.stop()
    else if (button.action === 'start-recording') dictation.start(openSink())
    else if (button.action === 'open-settings') setSetupOpen(true)
  }
  useComposerShortcut('toggle-dictation', root, !button.disabled, press, hotkeyScope)

  const needsSetup = button.action === 'open-settings'
  const label = t(button.tooltipKey)
  const trigger = (
    <ComposerToolButton
      ref={element}
      iconOnly
      tooltip={label}
      aria-label={label}
      aria-pressed={button.recording}
      aria-disabled={button.disabled}
      // Fingers get no tooltip, so a press tells why nothing can be recorded.
      onClickCapture={() => !canRecord && toast.info({ id: 'dictation', title: label })}
      {...(!needsSetup && { onClick: press })}
    >
      <MicStatusIcon state={micStateOf(button, status.state)} />
    </ComposerToolButton>
  )
  if (!needsSetup && !isSetupOpen) return trigger
  return (
    <VoiceSetupPopover
      open={isSetupOpen}
      onOpenChange={setSetupOpen}
      onOpenSettings={() => openSettings?.()}
      trigger={trigger}
    >
      {(open) => <VoiceSetup onOpenSettings={openSettings && open} />}
    </VoiceSetupPopover>
  )
}

/** Why no engine can dictate, while none can. */
function useMissingReason({ chosen, dictating }: VoiceEngineState): UnavailableReason {
  const setup = usePageValue(whisperSetup)
  const downloads = [usePageValue(modelDownloads.qwen), usePageValue(modelDownloads.parakeet)]
  const isWhisperInstalling = setup?.op === 'install' && setup.phase !== 'error'
  if (isWhisperInstalling || downloads.some(({ phase }) => phase === 'downloading')) return 'downloading'
  return chosen && dictating === undefined ? 'checking' : 'setup'
}

const micStateOf = (button: { recording: boolean; transcribing: boolean }, state: string): MicState =>
  button.recording
    ? 'recording'
    : button.transcribing
      ? 'transcribing'
      : state === 'streaming-starting'
        ? 'loading'
        : 'idle'
