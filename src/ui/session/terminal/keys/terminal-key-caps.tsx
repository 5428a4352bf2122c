/*
 * Draws a toolbar of extra terminal keys where the main pointer is coarse, and types their text
 * through `terminal.input`. Each button feeds its pointer events to a gesture, whose callbacks
 * reach the row as a press or an alternate. The row first sends the word that the phone's keyboard
 * is still composing and then the key's own text, which keeps the two in order. Ctrl types nothing
 * itself: it installs a filter for the next text and then switches itself off.
 */
import type { Terminal } from '@xterm/xterm'
import { ChevronDown, Keyboard } from 'lucide-react'
import {
  useCallback,
  useEffect,
  useRef,
  useState,
  useSyncExternalStore,
  type PointerEvent,
  type ReactNode,
} from 'react'
import { IconButton } from '#ui/components/primitives/button/icon-button.tsx'
import { mergeClassNames } from '#ui/components/primitives/class-names.ts'
import { iconClass } from '#ui/components/primitives/icons/icon-class.ts'
import { createPageValue, usePageValue } from '#ui/foundation/page-value.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { createKeyCapGesture, type KeyCapGesture } from './key-cap-gesture.ts'
import styles from './terminal-key-caps.module.css'
import { terminalKeys, withControl, type TerminalKey } from './terminal-keys.ts'

/**
 * Created when the module loads, so `matchMedia` has to exist by then. The object stays live:
 * `matches` follows a change of the main pointer.
 */
const touchScreen = matchMedia('(pointer: coarse)')
/**
 * Defined outside the component to keep its identity: `useSyncExternalStore` would subscribe anew
 * after a render that passed another function.
 */
const watchTouchScreen = (listener: () => void) => {
  touchScreen.addEventListener('change', listener)
  return () => touchScreen.removeEventListener('change', listener)
}
/**
 * Lives outside the components, so the choice to hide the row outlasts a single row.
 */
const areKeysShown = createPageValue(true)

const setTimer = (run: () => void, ms: number) => {
  const timer = setTimeout(run, ms)
  return () => clearTimeout(timer)
}

/** Keeps the focus in the terminal, so that the phone's keyboard stays open. */
const keepFocus = (event: { preventDefault(): void }) => event.preventDefault()

interface TerminalKeyCapsProps {
  terminal: Terminal
  /** Sets a function that changes the next typed text; null removes it. */
  setInputFilter: (filter: ((text: string) => string) | null) => void
}

/** Shows keys that a touch screen's keyboard lacks. */
export function TerminalKeyCaps(props: TerminalKeyCapsProps) {
  const isTouch = useSyncExternalStore(watchTouchScreen, () => touchScreen.matches)
  const isShown = usePageValue(areKeysShown)
  if (!isTouch) return null
  if (isShown) return <KeyRow {...props} />
  return <KeyCapShowButton onPress={() => {}} onClick={() => areKeysShown.set(true)} />
}

export function KeyCapShowButton({ onPress, onClick }: { onPress: () => void; onClick: () => void }) {
  const t = useTranslation()
  return (
    <div className={styles.showButton}>
      <IconButton
        label={t('terminal.keys.show')}
        data-terminal-show-keys
        onPointerDown={(event) => {
          // Cancelling the pointer event suppresses the mouse events that follow it but not the
          // click, so `onClick` still runs after `onPress`.
          event.preventDefault()
          onPress()
        }}
        onMouseDown={keepFocus}
        onContextMenu={keepFocus}
        onClick={onClick}
      >
        <Keyboard className={iconClass('md')} />
      </IconButton>
    </div>
  )
}

function KeyRow({ terminal, setInputFilter }: TerminalKeyCapsProps) {
  const t = useTranslation()
  const [isControlOn, setControlOn] = useState(false)
  useEffect(() => {
    if (!isControlOn) return
    setInputFilter((text) => {
      // Ctrl lasts for one text. Switching it off runs the cleanup below, which removes the
      // filter. A typed `c` becomes `\x03`; a whole word such as `ab` stays as it is, but uses
      // Ctrl up all the same.
      setControlOn(false)
      return withControl(text)
    })
    return () => setInputFilter(null)
  }, [isControlOn, setInputFilter])

  const sendWord = useComposedWord(terminal, isControlOn)
  const type = (text: string) => {
    sendWord()
    terminal.input(text, true)
  }
  // Ctrl is the key without `text`. The composed word goes out before Ctrl changes, so that Ctrl
  // applies to what is typed next and not to that word. A second press takes Ctrl back.
  const press = ({ text }: TerminalKey) => {
    if (text) return type(text(terminal))
    sendWord()
    setControlOn((isOn) => !isOn)
  }
  return (
    <div role="toolbar" aria-label={t('terminal.keys.region')} className={styles.row}>
      {terminalKeys.map((key) => (
        <KeyCap
          key={key.id}
          keyCap={key}
          isOn={key.text === undefined && isControlOn}
          onPress={() => press(key)}
          onAlternate={() => type(key.alternate.text)}
        />
      ))}
      <IconButton label={t('terminal.keys.hide')} onMouseDown={keepFocus} onClick={() => areKeysShown.set(false)}>
        <ChevronDown className={iconClass('md')} />
      </IconButton>
    </div>
  )
}

/**
 * Answers a function that sends the word that is being composed at once. Phone keyboards hold a word back until it is
 * complete; an Escape that overtook it would make an editor read it as commands. While `isLetterAwaited`, the first
 * letter of a word is sent by itself.
 */
function useComposedWord(terminal: Terminal, isLetterAwaited: boolean): () => void {
  const word = useRef('')
  const sendWord = useCallback(() => {
    const { current: text } = word
    if (text === '') return
    // Emptied before anything is sent, so that another call can't send the same word twice.
    word.current = ''
    terminal.input(text, true)
    // A new focus ends the on-screen keyboard's word, which it would otherwise continue and hand over again.
    terminal.blur()
    terminal.focus()
  }, [terminal])
  useEffect(() => {
    const listening = new AbortController()
    const { signal } = listening
    const compose = ({ isComposing, data }: InputEvent) => {
      // During composition `data` holds the whole word so far, so it replaces the old value:
      // typing `l` and `s` gives `l`, then `ls`.
      word.current = isComposing ? (data ?? '') : ''
      // Waiting for the full word would hand the filter several letters, which `withControl`
      // doesn't change.
      if (isLetterAwaited) sendWord()
    }
    terminal.textarea?.addEventListener('input', (event) => compose(event as InputEvent), { signal })
    // xterm.js sends a completed word itself. If it were still kept here, the next key would type
    // it again.
    terminal.textarea?.addEventListener('compositionend', () => (word.current = ''), { signal })
    return () => listening.abort()
  }, [terminal, isLetterAwaited, sendWord])
  return sendWord
}

interface KeyCapProps {
  keyCap: TerminalKey
  isOn: boolean
  onPress: () => void
  onAlternate: () => void
}

function KeyCap({ keyCap, isOn, onPress, onAlternate }: KeyCapProps) {
  const t = useTranslation()
  const { label, symbol, mode, alternate, text } = keyCap
  const [isArmed, setArmed] = useState(false)
  const gesture = useRef<KeyCapGesture | null>(null)
  // Without this, a key that is removed while it is held would go on repeating.
  useEffect(() => () => gesture.current?.cancel(), [])

  // Clearing the ref makes later moves without a press, such as those of a hovering mouse, do
  // nothing.
  const end = (how: 'release' | 'cancel') => () => {
    gesture.current?.[how]()
    gesture.current = null
  }
  const begin = (event: PointerEvent<HTMLButtonElement>) => {
    event.preventDefault()
    // Capture keeps moves and the release coming to this button when the pointer leaves it, as a
    // swipe up easily does.
    event.currentTarget.setPointerCapture(event.pointerId)
    // The gesture keeps the callbacks of the render in which the press began. That is why Ctrl is
    // toggled from its current state and not from a captured value.
    gesture.current = createKeyCapGesture({
      start: { x: event.clientX, y: event.clientY },
      mode,
      setTimer,
      actions: { primary: onPress, armed: setArmed, alternate: onAlternate },
    })
  }
  return (
    <button
      type="button"
      aria-label={t(label)}
      aria-pressed={text ? undefined : isOn}
      className={mergeClassNames(styles.cap, isArmed && styles.armed)}
      onPointerDown={begin}
      onPointerMove={({ clientX, clientY }) => gesture.current?.move(clientX, clientY)}
      onPointerUp={end('release')}
      onPointerCancel={end('cancel')}
      onMouseDown={keepFocus}
      onContextMenu={keepFocus}
      // Only clicks of a keyboard or a screen reader have no `detail`. A finger's press has been handled already.
      onClick={({ detail }) => detail === 0 && onPress()}
    >
      <KeyCapLabel tone={isArmed ? 'armed' : isOn ? 'on' : 'plain'} hint={isArmed ? undefined : alternate.symbol}>
        {isArmed ? alternate.symbol : (symbol ?? t(label))}
      </KeyCapLabel>
    </button>
  )
}

interface KeyCapLabelProps {
  tone: 'plain' | 'on' | 'armed'
  /**
   * The alternate's symbol, left out while the key is armed because it is then the main label.
   */
  hint?: string | undefined
  children: ReactNode
}

/**
 * Hidden from screen readers: in `KeyCap` the button's `aria-label` gives the name, and symbols
 * such as `⇱` would only disturb it.
 */
export const KeyCapLabel = ({ tone, hint, children }: KeyCapLabelProps) => (
  <span aria-hidden className={mergeClassNames(styles.label, styles[tone])}>
    {children}
    {hint && <span className={styles.hint}>{hint}</span>}
  </span>
)
