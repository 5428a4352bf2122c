/*
 * Turns speech from the microphone button into input for the agent's program in a terminal. What
 * is heard is planned into actions: some act at once, such as stopping the stream or cancelling
 * the turn, while inserts and submits go through a queue that keeps their order. Words that the
 * program refuses go into the composer's draft. While speech is heard or typed, Escape is caught
 * on the window, and the focus is settled once that ends.
 */
import { useEffect, useMemo, useRef, useState, type RefObject } from 'react'
import { hasOpenDialog } from '#ui/components/primitives/hotkeys/hotkeys-provider.tsx'
import { toast } from '#ui/components/toasts/toast.tsx'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { MicButton, type HearingState } from '#ui/session/composer/dictation/mic-button.tsx'
import { useLatest } from '#ui/foundation/helpers/use-latest.ts'
import { DictationStrip } from '#ui/session/status/dictation-strip.tsx'
import { useCancelTurn } from '#ui/session/view/actions/turns.ts'
import { isTurnActive } from '#ui/session/view/status/session-facts.ts'
import type { Heard } from '#ui/voice/dictation/dictation.ts'
import { dictationController } from '#ui/voice/dictation/registration.ts'
import { useStopBehavior } from '#ui/voice/engine/voice-settings.ts'
import { refusesTerminalSend } from '../delivery/delivery-phase.ts'
import type { TerminalPrompting } from '../delivery/use-terminal-prompts.ts'
import { createDictationFocus } from './dictation-focus.ts'
import { composerActionList, createComposerActionQueue } from './dictation-plan.ts'

interface TerminalDictationProps {
  prompting: TerminalPrompting
  /** The element of the view that holds the terminal. */
  root: RefObject<HTMLElement | null>
  focusTerminal: () => void
}

/** Types dictated text into the input line of the agent's program. */
export function TerminalDictation({ prompting, root, focusTerminal }: TerminalDictationProps) {
  const t = useTranslation()
  const { agent } = useBackendClient()
  const { mutate: cancelTurn } = useCancelTurn()
  const { draft, prompts, session } = prompting
  const { id: sessionId } = session
  const [hearing, setHearing] = useState<HearingState | null>(null)
  const [isTyping, setTyping] = useState(false)
  // Speech may arrive after later renders, so `type` reads the session and the stop setting from
  // here instead of from its own render.
  const latest = useLatest({ session, stopBehavior: useStopBehavior(), focusTerminal })
  // Tells whether dictated words still wait on the program's line, so that the next ones begin
  // with a space: ' fix it' instead of 'fix it'. A ref is enough, since nothing drawn depends on
  // it.
  const hasText = useRef(false)
  const turnActive = isTurnActive(session)
  useEffect(() => {
    // A turn begins when the program's line is sent, so the line is empty again.
    if (turnActive) hasText.current = false
  }, [turnActive])

  // A change of session makes a new queue. The functions inside keep the session id they were made
  // with, so words already queued still go to the session they were spoken for.
  const queue = useMemo(
    () =>
      createComposerActionQueue({
        async insert(text) {
          setTyping(true)
          // The answer or the error still reaches the queue through `finally`, and the flag is
          // cleared in both cases.
          return agent.dictateToTerminal(sessionId, text).finally(() => setTyping(false))
        },
        submit: () => agent.submitTerminalInput(sessionId),
        onRefused(text) {
          if (text === '') return
          // Refused words go to the composer, where the person sees them and can send them later.
          const { text: before } = draft.read()
          draft.setText(before === '' ? text : `${before} ${text}`)
        },
      }),
    [agent, draft, sessionId],
  )
  // An Enter that overtook the words would send the line without them.
  useEscapeEndsDictation(hearing !== null || isTyping, focusTerminal)

  function type({ text, command, streaming, keepDraft }: Heard, stopListening: () => void): void {
    const { session: now, stopBehavior } = latest.current
    // The view may have closed or moved to another session while the person spoke. Then keepDraft
    // is true and canAutoSubmit is false, so the words are not sent by themselves.
    const isHere = now.id === sessionId && root.current !== null
    const actions = composerActionList({
      text,
      command,
      streaming,
      keepDraft: keepDraft || !isHere,
      submitOnStop: stopBehavior === 'send',
      canAutoSubmit: isHere && !refusesTerminalSend(now) && !prompts.state.read().isPreparing,
      followsDictation: hasText.current,
    })
    for (const action of actions) {
      if (action.kind === 'stop-stream') stopListening()
      else if (action.kind === 'cancel-turn') cancelTurn({ sessionId })
      else if (action.kind === 'clear-unsupported') {
        toast.info({ id: 'dictation', title: t('chat.terminalMode.dictation.clearUnsupported') })
      } else if (action.kind === 'send-text') void prompts.sendSpokenPrompt(action.text)
      else queue.push('text' in action ? { kind: 'insert', text: action.text } : { kind: 'submit' })
      // The last action decides. An insert followed by a submit ends with false, because the line
      // is being sent; an insert alone ends with true.
      hasText.current = action.kind === 'insert'
    }
  }
  return (
    <>
      {hearing && (hearing.listening || hearing.text !== '') && <DictationStrip text={hearing.text} />}
      <MicButton
        root={root}
        hotkeyScope="chat"
        disabled={false}
        openSink={() => ({
          target: session.label,
          readDraft: () => '',
          onHeard: type,
        })}
        onHearing={setHearing}
        focusText={null}
      />
    </>
  )
}

/** Makes Escape stop the dictation instead of the agent's turn, and then focuses the terminal. */
function useEscapeEndsDictation(isHearing: boolean, focusTerminal: () => void): void {
  const focus = useLatest(focusTerminal)
  const controls = useMemo(
    () =>
      createDictationFocus({
        stopDictation: () => dictationController.stop(),
        clearError: () => toast.dismiss('dictation'),
        focusTerminal: () => focus.current(),
        isVisible: () => document.visibilityState === 'visible',
        isFocusHeld: hasOpenDialog,
      }),
    [focus],
  )
  useEffect(() => {
    if (!isHearing) return
    // Follows keydown and keyup, so that the cleanup can tell whether Escape is still held when
    // the listening ends.
    let isEscapeDown = false
    const follow = (event: KeyboardEvent) => {
      if (event.key !== 'Escape') return
      isEscapeDown = event.type === 'keydown'
      if (!isEscapeDown || event.repeat) return
      event.preventDefault()
      event.stopPropagation()
      controls.settleTerminalDictationFocus(true)
    }
    // The capture phase on the window runs before handlers on the terminal's elements, so
    // stopPropagation keeps this Escape from them.
    window.addEventListener('keydown', follow, true)
    window.addEventListener('keyup', follow, true)
    return () => {
      window.removeEventListener('keydown', follow, true)
      window.removeEventListener('keyup', follow, true)
      // The person may be speaking into another prompt by now.
      if (!dictationController.read()) controls.settleTerminalDictationFocus(isEscapeDown)
    }
  }, [isHearing, controls])
  // Kept apart from the effect above, whose cleanup runs whenever hearing ends: the controls must
  // last for the next dictation and are disposed of only when they are replaced or the component
  // unmounts.
  useEffect(() => () => controls.dispose(), [controls])
}
