/*
 * Shows a tab's page as JPEG frames on a canvas and turns mouse, wheel, key and text events into
 * inputs for the host. A frame for this tab is decoded, drawn and then acknowledged with
 * `takeFrame`. Mouse moves and wheel turns gather in `pending` and leave with the next animation
 * frame; presses and releases flush them first, so the page gets its input in order. The focus
 * stays in a textarea, which receives keys, pasted text and the results of input methods.
 */
import {
  useEffect,
  useEffectEvent,
  useRef,
  type KeyboardEvent,
  type MouseEvent,
  type ReactNode,
  type WheelEvent,
} from 'react'
import type { HostAgentBrowser } from '#contract/desktop-channels/agent-browser.ts'
import type { PageAnswer, PageChoice, PageDialog, PageFrame, PageInput } from '#common/browser/pages.ts'
import { copyTextToClipboard } from '#ui/components/primitives/clipboard/clipboard.ts'
import { useHotkeyManager } from '#ui/components/primitives/hotkeys/hotkeys-context.ts'
import { modifiersOf, pageKeyOf } from './page-keys.ts'
import { PageDialogCard, PageList } from './page-questions.tsx'
import styles from './browser-pane.module.css'

interface PageViewProps {
  host: HostAgentBrowser
  tabId: string
  label: string
  dialog: PageDialog | null
  choice: PageChoice | null
  /** Drawn over the page. */
  children: ReactNode
}

/**
 * The position is the DOM's `button` number, so the order must stay: 0 is left, 1 middle, 2 right.
 */
const buttons = ['left', 'middle', 'right', 'back', 'forward'] as const

const ignore = () => {}

/** Shows the page of a tab as pictures from the embedded browser, and sends the person's input to it. */
export function PageView({ host, tabId, label, dialog, choice, children }: PageViewProps) {
  const box = useRef<HTMLDivElement>(null)
  const canvas = useRef<HTMLCanvasElement>(null)
  const keyboard = useRef<HTMLTextAreaElement>(null)
  // The last frame that could be drawn, null before the first one. Its width and height are the
  // page's measure for fitting and for pointer positions.
  const frame = useRef<PageFrame>(null)
  const hotkeys = useHotkeyManager()
  /** The pointer's last move and the wheel's turns since the last frame. They are sent with the next one. */
  const pending = useRef<{ move?: PageInput; wheel?: Extract<PageInput, { type: 'mouseWheel' }> }>({})

  const send = (input: PageInput) => void host.input(tabId, input).catch(ignore)
  /** Scales the page down when its viewport is larger than the pane, as an agent may have set it. */
  const fit = useEffectEvent(() => {
    const [surface, room, shown] = [canvas.current, box.current, frame.current]
    if (!surface || !room || !shown) return
    // The 1 keeps a small page from being enlarged. A frame of 1600 by 900 in a pane of 800 by 600
    // gets min(1, 0.5, 0.67) = 0.5 and is shown at 800 by 450.
    const scale = Math.min(1, room.clientWidth / shown.width, room.clientHeight / shown.height)
    surface.style.width = `${shown.width * scale}px`
    surface.style.height = `${shown.height * scale}px`
    // `PageList` multiplies its place and size by this property, so that it lies on the scaled
    // picture.
    room.style.setProperty('--page-scale', String(scale))
  })
  const draw = useEffectEvent(async (next: PageFrame) => {
    const image = new Image()
    image.src = `data:image/jpeg;base64,${next.data}`
    await image.decode().catch(ignore)
    const surface = canvas.current
    // An image that failed to decode has no natural width. The previous picture and `frame` then
    // stay as they are.
    if (surface && image.naturalWidth > 0) {
      frame.current = next
      // Setting a canvas's width or height clears it, so the image is drawn after both.
      surface.width = image.naturalWidth
      surface.height = image.naturalHeight
      fit()
      surface.getContext('2d')?.drawImage(image, 0, 0)
    }
    // This is also reached for a frame that could not be decoded, so a bad picture is acknowledged
    // like a good one.
    await host.takeFrame(tabId)
  })

  useEffect(() => {
    const shown = box.current
    if (!shown) return
    const stopListening = host.onFrame((told) => {
      if (told.id === tabId) draw(told.frame).catch(ignore)
    })
    const sizes = new ResizeObserver(([entry]) => {
      const { width, height } = entry!.contentRect
      // The last frame is fitted anew, because a page in a viewport that an agent has set may paint no other one.
      fit()
      // Without a size, the pane is hidden and needs no frames.
      host.show(tabId, width > 0 && height > 0 ? { width, height } : null).catch(ignore)
    })
    // An observer reports once when it starts to observe, so the host learns the first size
    // without a resize.
    sizes.observe(shown)
    return () => {
      sizes.disconnect()
      stopListening()
      // When `tabId` changes, this cleanup still holds the old id and hides the tab that is being
      // left.
      host.show(tabId, null).catch(ignore)
    }
  }, [host, tabId])

  // Turns a place in the window into one on the page. With a page 800 wide shown 400 wide from
  // left 100, a `clientX` of 300 gives 200 * 800 / 400 = 400. Before the first frame the ratio is
  // 1. Places left of or above the picture become 0; there is no upper bound.
  const placeOf = ({ clientX, clientY }: { clientX: number; clientY: number }) => {
    const { left, top, width, height } = canvas.current!.getBoundingClientRect()
    const page = frame.current ?? { width, height }
    return {
      x: Math.max(0, ((clientX - left) * page.width) / width),
      y: Math.max(0, ((clientY - top) * page.height) / height),
    }
  }

  // Empties `pending` before sending. When a press has flushed early, the animation frame that was
  // already requested finds nothing and sends nothing.
  function flush(): void {
    const { move, wheel } = pending.current
    pending.current = {}
    if (move) send(move)
    if (wheel) send(wheel)
  }

  // An animation frame is requested only when nothing is waiting, so ten moves before it cause one
  // flush with the last move. A new move leaves a waiting wheel turn in place, and the other way
  // round.
  function later(fields: typeof pending.current): void {
    if (!pending.current.move && !pending.current.wheel) requestAnimationFrame(flush)
    Object.assign(pending.current, fields)
  }

  // A move has no changed button of its own, so the held buttons decide. For a press or release,
  // `detail` is the click count, which is 2 on the second click of a double click.
  const mouseInput = (type: 'mousePressed' | 'mouseReleased' | 'mouseMoved', event: MouseEvent): PageInput => ({
    type,
    ...placeOf(event),
    button: type === 'mouseMoved' ? pressedButton(event.buttons) : (buttons[event.button] ?? 'none'),
    buttons: event.buttons,
    clickCount: type === 'mouseMoved' ? 0 : event.detail,
    modifiers: modifiersOf(event),
  })

  function press(event: MouseEvent): void {
    event.preventDefault()
    // The history buttons act on release, so their press sends nothing to the page.
    if (isHistoryButton(event)) return
    // The canvas can't take text, so a click on the page gives the focus to the textarea.
    keyboard.current?.focus({ preventScroll: true })
    flush()
    send(mouseInput('mousePressed', event))
  }

  function release(event: MouseEvent): void {
    flush()
    if (isHistoryButton(event)) {
      event.preventDefault()
      host.go(tabId, { action: event.button === 3 ? 'back' : 'forward' }).catch(ignore)
      return
    }
    send(mouseInput('mouseReleased', event))
  }

  function scroll(event: WheelEvent): void {
    // The wheel reports pixels, lines or pages. A line counts as 16 pixels and a page as the
    // frame's height, so 3 lines become 48.
    const unit = event.deltaMode === 0 ? 1 : event.deltaMode === 1 ? 16 : (frame.current?.height ?? 0)
    // Turns add up until the flush: 100 and then 50 are sent as 150, at the place of the latest
    // event.
    const before = pending.current.wheel
    later({
      wheel: {
        type: 'mouseWheel',
        ...placeOf(event),
        deltaX: (before?.deltaX ?? 0) + event.deltaX * unit,
        deltaY: (before?.deltaY ?? 0) + event.deltaY * unit,
        modifiers: modifiersOf(event),
      },
    })
  }

  // The order of the exits matters: input methods first, then the app's own hotkeys, then paste.
  // What remains belongs to the page.
  function pressKey(event: KeyboardEvent): void {
    const { nativeEvent: native } = event
    const isCommand = native.ctrlKey || native.metaKey || native.altKey
    // An input method writes into the field, which passes on the result.
    if (native.isComposing || native.keyCode === 229 || native.key === 'Dead') return
    if ((isCommand && hotkeys?.wouldHandle(native)) || hotkeys?.wouldHandleAlways(native)) return
    // True when exactly one of Ctrl and Meta is held, without Alt. Otherwise `letter` is false and
    // matches none of the letters below.
    const isModified = native.ctrlKey !== native.metaKey && !native.altKey
    const letter = isModified && native.key.toLowerCase()
    // The browser answers this key with a paste event.
    if (letter === 'v') return
    // Keeps the character out of the textarea, where `onInput` would send it as text on top of the
    // key.
    event.preventDefault()
    if (letter !== 'c' && letter !== 'x') return send(pageKeyOf(native))
    // The page's browser has a clipboard of its own, so the selection is copied to the person's.
    host
      .readSelection(tabId)
      .then((text) => (text === '' ? false : copyTextToClipboard(text)))
      .catch(ignore)
    // Sent after the selection has been requested, because a cut removes it from the page.
    send(pageKeyOf(native))
  }

  function answer(given: PageAnswer): void {
    host.answer(tabId, given).catch(ignore)
    // The card or list held the focus while it was open; the next keys should reach the page
    // again.
    keyboard.current?.focus({ preventScroll: true })
  }

  return (
    <div ref={box} className={styles.page}>
      <div className={styles.surface}>
        <canvas
          ref={canvas}
          aria-hidden
          onPointerDown={(event) => event.currentTarget.setPointerCapture(event.pointerId)}
          onMouseDown={press}
          onMouseUp={release}
          onMouseMove={(event) => later({ move: mouseInput('mouseMoved', event) })}
          onWheel={scroll}
          onContextMenu={(event) => event.preventDefault()}
        />
        {choice && <PageList asked={choice} onAnswer={answer} />}
      </div>
      <textarea
        ref={keyboard}
        aria-label={label}
        className={styles.keyboard}
        autoCapitalize="off"
        autoComplete="off"
        spellCheck={false}
        onKeyDown={pressKey}
        onKeyUp={(event) => send(pageKeyOf(event.nativeEvent))}
        onPaste={(event) => {
          // Without this the pasted text would also enter the field and be sent a second time by
          // `onInput`.
          event.preventDefault()
          send({ type: 'text', text: event.clipboardData.getData('text/plain') })
        }}
        onInput={(event) => {
          const { value } = event.currentTarget
          // During a composition the field keeps its unfinished text, and `onCompositionEnd` sends
          // the result.
          if ((event.nativeEvent as InputEvent).isComposing || value === '') return
          event.currentTarget.value = ''
          send({ type: 'text', text: value })
        }}
        onCompositionEnd={(event) => {
          // The field is emptied before sending, so an input event that follows finds an empty
          // value and doesn't repeat the text.
          const { value } = event.currentTarget
          event.currentTarget.value = ''
          if (value !== '') send({ type: 'text', text: value })
        }}
      />
      {dialog && <PageDialogCard asked={dialog} onAnswer={answer} />}
      {children}
    </div>
  )
}

const isHistoryButton = ({ button }: MouseEvent) => button === 3 || button === 4

/**
 * Tests a bit mask, whose order differs from `buttons`: 2 is right and 4 is middle. With left and
 * right held the value is 3, which gives left.
 */
const pressedButton = (pressed: number) =>
  pressed & 1 ? 'left' : pressed & 2 ? 'right' : pressed & 4 ? 'middle' : 'none'
