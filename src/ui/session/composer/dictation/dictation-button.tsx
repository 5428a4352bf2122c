import { useEffect, useState, type RefObject } from 'react'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { usePageValue } from '#ui/foundation/page-value.ts'
import { useDictation, useVoiceSettingsPlace } from '#ui/voice/dictation/use-dictation.ts'
import { micButtonState, type UnavailableReason } from '#ui/voice/dictation-status.ts'
import { useVoiceEngine } from '#ui/voice/engine/use-voice-engine.ts'
import { useStopBehavior } from '#ui/voice/engine/voice-settings.ts'
import { whisperSetup } from '#ui/voice/engine/whisper-setup.ts'
import { useComposerShortcut } from '../composer-shortcut.ts'
import { ComposerToolButton } from '../composer-tool-button.tsx'
import type { PromptDraft } from '../drafts/session-drafts.ts'
import type { ComposerEditorHandle } from '../editor/prompt-composer-editor.tsx'
import { useDictationHotkeyScope } from '../session-draft-composer.tsx'
import { useLatest } from '../use-latest.ts'
import type { DictationOutcome } from './dictation-ledger.ts'
import { MicStatusIcon, VoiceSetupPopover, type MicState } from './mic-status.tsx'
import { showDictation } from './placeholder-field.ts'
import { planComposerCommand } from './plan-command.ts'
import { VoiceSetup } from './voice-setup.tsx'

export interface DictationButtonProps {
  draft: PromptDraft
  editor: RefObject<ComposerEditorHandle | null>
  root: RefObject<HTMLElement | null>
  /** Nothing can be written. */
  disabled: boolean
  onSend: () => void
  onDictated: ((outcome: DictationOutcome) => void) | undefined
}

/** Lets a person speak into a prompt. */
export function DictationButton({ draft, editor, root, disabled, onSend, onDictated }: DictationButtonProps) {
  const t = useTranslation()
  const [isSetupOpen, setSetupOpen] = useState(false)
  const engine = useVoiceEngine({ probe: isSetupOpen })
  const stopBehavior = useStopBehavior()
  const dictation = useDictation({
    root,
    engine,
    mode: stopBehavior === 'hands-free' ? 'streaming' : 'push-to-talk',
    learnedTerms: [],
  })
  const { status, partial, canRecord, isUnderWay } = dictation
  const button = micButtonState(!canRecord || Boolean(engine.dictating), status, disabled, useUnavailableReason())
  const openSettings = useVoiceSettingsPlace()('voice-engine')
  const latest = useLatest({ draft, disabled, onSend, onDictated, stopBehavior })

  useEffect(() => {
    const { view } = editor.current ?? {}
    if (view) showDictation(view, isUnderWay ? { text: partial, listening: button.recording } : null)
  }, [editor, draft, isUnderWay, partial, button.recording])

  const start = () =>
    dictation.start({
      target: null,
      readDraft: () => draft.read().text,
      onHeard({ text, command, streaming, keepDraft }, { cancel }) {
        const { draft: shown, stopBehavior: behavior, ...composer } = latest.current
        // The person may be writing to somebody else by now.
        const isHere = shown === draft && root.current !== null
        const before = draft.read().text
        const separator = before === '' || /\s$/.test(before) ? '' : ' '
        const steps = planComposerCommand({
          command,
          outcome: { kind: 'append', inserted: text, next: before + separator + text },
          keepDraft,
          streaming,
          learn: isHere,
          submitOnStop: behavior === 'send',
          canAutoSubmit: isHere && !composer.disabled,
        })
        for (const step of steps) {
          if (step.kind === 'cancel-stream') cancel()
          else if (step.kind === 'change') draft.setText(step.next)
          else if (step.kind === 'record') composer.onDictated?.(step.outcome)
          else if (step.kind === 'submit' || step.command === 'send') {
            if (isHere && !composer.disabled) composer.onSend()
          } else if (step.command === 'clear') draft.setText('')
        }
      },
    })
  const press = () => {
    if (button.action === 'stop-recording') dictation.stop()
    else if (button.action === 'start-recording') start()
    else if (button.action === 'open-settings') setSetupOpen(true)
  }
  useComposerShortcut('toggle-dictation', root, !button.disabled, press, useDictationHotkeyScope())

  const needsSetup = button.action === 'open-settings'
  const label = t(button.tooltipKey)
  const trigger = (
    <ComposerToolButton
      iconOnly
      tooltip={label}
      aria-label={label}
      aria-pressed={button.recording}
      aria-disabled={button.disabled}
      data-tone={button.tone}
      {...(!needsSetup && { onClick: press })}
    >
      <MicStatusIcon state={micStateOf(button.recording, button.transcribing, status.state)} />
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

function useUnavailableReason(): UnavailableReason {
  const setup = usePageValue(whisperSetup)
  return setup && setup.phase !== 'error' ? 'downloading' : 'setup'
}

const micStateOf = (isRecording: boolean, isTranscribing: boolean, state: string): MicState =>
  isRecording ? 'recording' : isTranscribing ? 'transcribing' : state === 'streaming-starting' ? 'loading' : 'idle'
