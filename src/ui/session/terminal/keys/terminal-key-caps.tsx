import type { Terminal } from '@xterm/xterm'
import { ChevronDown, Keyboard } from 'lucide-react'
import { useEffect, useRef, useState, useSyncExternalStore, type PointerEvent, type ReactNode } from 'react'
import { IconButton } from '#ui/components/primitives/button/icon-button.tsx'
import { mergeClassNames } from '#ui/components/primitives/class-names.ts'
import { iconClass } from '#ui/components/primitives/icons/icon-class.ts'
import { createPageValue, usePageValue } from '#ui/foundation/page-value.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { createKeyCapGesture, type KeyCapGesture } from './key-cap-gesture.ts'
import styles from './terminal-key-caps.module.css'
import { terminalKeys, withControl, type TerminalKey } from './terminal-keys.ts'

const touchScreen = matchMedia('(pointer: coarse)')
const watchTouchScreen = (listener: () => void) => {
  touchScreen.addEventListener('change', listener)
  return () => touchScreen.removeEventListener('change', listener)
}
const areKeysShown = createPageValue(true)

const setTimer = (run: () => void, ms: number) => {
  const timer = setTimeout(run, ms)
  return () => clearTimeout(timer)
}

/** The terminal keeps the focus, and with it the phone's keyboard. */
const keepFocus = (event: { preventDefault(): void }) => event.preventDefault()

interface TerminalKeyCapsProps {
  terminal: Terminal
  /** Changes the next text that is typed. */
  setInputFilter: (filter: ((text: string) => string) | null) => void
}

/** The keys that a touch screen's keyboard lacks. */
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
      setControlOn(false)
      return withControl(text)
    })
    return () => setInputFilter(null)
  }, [isControlOn, setInputFilter])

  const press = ({ text }: TerminalKey) => {
    if (text) terminal.input(text(terminal), true)
    else setControlOn((isOn) => !isOn)
  }
  return (
    <div role="toolbar" aria-label={t('terminal.keys.region')} className={styles.row}>
      {terminalKeys.map((key) => (
        <KeyCap
          key={key.id}
          keyCap={key}
          isOn={key.text === undefined && isControlOn}
          onPress={() => press(key)}
          onAlternate={() => terminal.input(key.alternate.text, true)}
        />
      ))}
      <IconButton label={t('terminal.keys.hide')} onMouseDown={keepFocus} onClick={() => areKeysShown.set(false)}>
        <ChevronDown className={iconClass('md')} />
      </IconButton>
    </div>
  )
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
  useEffect(() => () => gesture.current?.cancel(), [])

  const end = (how: 'release' | 'cancel') => () => {
    gesture.current?.[how]()
    gesture.current = null
  }
  const begin = (event: PointerEvent<HTMLButtonElement>) => {
    event.preventDefault()
    event.currentTarget.setPointerCapture(event.pointerId)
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
      // Of a keyboard or a screen reader; a finger's press has been followed already.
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
  hint?: string | undefined
  children: ReactNode
}

export const KeyCapLabel = ({ tone, hint, children }: KeyCapLabelProps) => (
  <span aria-hidden className={mergeClassNames(styles.label, styles[tone])}>
    {children}
    {hint && <span className={styles.hint}>{hint}</span>}
  </span>
)
