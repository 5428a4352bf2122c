import { useEffect, useImperativeHandle, useRef, type Ref, type RefObject } from 'react'
import type { Heard } from '#ui/voice/dictation/dictation.ts'
import { useStopBehavior } from '#ui/voice/engine/voice-settings.ts'
import type { PromptDraft } from '../drafts/session-drafts.ts'
import type { ComposerEditorHandle } from '../editor/prompt-composer-editor.tsx'
import { useDictationHotkeyScope } from '../session-draft-composer.tsx'
import { useLatest } from '#ui/foundation/helpers/use-latest.ts'
import type { DictationOutcome } from '#ui/voice/dictation/dictation-ledger.ts'
import { MicButton, type MicHandle } from './mic-button.tsx'
import { showDictation } from './placeholder-field.ts'
import { insertSpoken, planComposerCommand } from './plan-command.ts'
import { useDictationLedger } from './use-dictation-ledger.ts'

export interface DictationButtonHandle {
  /** Calls `send` once the words that are being spoken are written. Answers false when there is nothing to wait for. */
  sendWhenWritten(send: () => void): boolean
}

export interface DictationButtonProps {
  ref: Ref<DictationButtonHandle>
  draft: PromptDraft
  editor: RefObject<ComposerEditorHandle | null>
  root: RefObject<HTMLElement | null>
  /** The name of the place that gets the words, as the person knows it. */
  target: string | null
  /** The composer can't be written in. */
  disabled: boolean
  onSend: () => void
  onDictated: ((outcome: DictationOutcome) => void) | undefined
}

/** The microphone button of a composer. */
export function DictationButton({
  ref,
  draft,
  editor,
  root,
  target,
  disabled,
  onSend,
  onDictated,
}: DictationButtonProps) {
  const learnWhenSent = useLearningWhenSent(draft)
  const stopBehavior = useStopBehavior()
  const hotkeyScope = useDictationHotkeyScope()
  const latest = useLatest({ draft, disabled, onSend, onDictated: onDictated ?? learnWhenSent, stopBehavior })
  const mic = useRef<MicHandle>(null)
  const spokenInto = useRef<PromptDraft>(null)
  /** The send that waits for the end of the dictation. */
  const due = useRef<() => void>(null)

  // The person may have gone to another prompt by now.
  const isHere = () => latest.current.draft === draft && root.current !== null
  const send = () => {
    const chosen = due.current ?? latest.current.onSend
    due.current = null
    chosen()
  }
  useImperativeHandle(ref, () => ({
    sendWhenWritten(chosen) {
      // What was said may have sent the prompt already.
      const sendDue = () => due.current && isHere() && !latest.current.disabled && send()
      if (spokenInto.current !== draft || !mic.current?.finish(sendDue)) return false
      due.current = chosen
      return true
    },
  }))

  function write({ text, command, streaming, keepDraft, draftThen }: Heard, stopListening: () => void): void {
    const composer = latest.current
    const canSubmit = isHere() && !composer.disabled
    const steps = planComposerCommand({
      command,
      outcome: { kind: 'append', inserted: text, next: insertSpoken(text, draft.read().text, draftThen) },
      keepDraft,
      streaming,
      learn: isHere(),
      submitOnStop: composer.stopBehavior === 'send',
      canAutoSubmit: canSubmit,
    })
    for (const step of steps) {
      if (step.kind === 'cancel-stream') stopListening()
      else if (step.kind === 'change') draft.setText(step.next)
      else if (step.kind === 'record') composer.onDictated(step.outcome)
      else if (step.kind === 'command' && step.command === 'clear') draft.setText('')
      else if (canSubmit && (step.kind === 'submit' || step.command === 'send')) send()
    }
  }
  return (
    <MicButton
      ref={mic}
      root={root}
      hotkeyScope={hotkeyScope}
      disabled={disabled}
      openSink={() => {
        spokenInto.current = draft
        due.current = null
        return { target, readDraft: () => draft.read().text, onHeard: write }
      }}
      onHearing={(state) => editor.current && showDictation(editor.current.view, state)}
      focusText={() => editor.current?.focus()}
    />
  )
}

/**
 * Learns from corrections in composers that don't report when a prompt has arrived: an empty draft means that it was
 * sent.
 */
function useLearningWhenSent(draft: PromptDraft): (outcome: DictationOutcome) => void {
  const { onDictated, prepareSend } = useDictationLedger(() => draft.read().text)
  useEffect(() => {
    let { text: before } = draft.read()
    return draft.subscribe(() => {
      const { text } = draft.read()
      if (text === '') prepareSend(before)?.accept()
      before = text
    })
  }, [draft, prepareSend])
  return onDictated
}
