/*
 * Keeps one terminal in the page and connects its widget to the back end. `update` brings the
 * facts of the surrounding component: as soon as they allow it, the terminal is attached with a
 * new or a parked widget, and later calls apply only what changed. Typed text runs from the widget
 * through the typing order and `#write` to the session, or to the legacy view that replaces it;
 * progress comes back through `#changed` into `state`. `dispose` ends the connection and releases
 * the widget together with the session's cursor, from which a later view can go on.
 */
import type { HotkeyManager } from '#ui/components/primitives/hotkeys/hotkey-manager.ts'
import { isBehindOpenLayer } from '#ui/components/primitives/layers/focused-element.ts'
import { isWritingOutside } from '#ui/components/primitives/layers/writing-place.ts'
import { pageVisibility } from '#ui/foundation/cache/page-visibility.ts'
import type { BackendClient } from '#ui/foundation/client/backend-client.ts'
import { pageLog } from '#ui/foundation/diagnostics/page-log.ts'
import { createPageValue } from '#ui/foundation/page-value.ts'
import { isWritingOn, keepEarlyWords, takeEarlyWords } from '#ui/session/composer/early-words.ts'
import type { ThemeOnScreen } from '#ui/shell/theme/apply/theme-provider.tsx'
import { describeDroppedInput, reasonOf, type DroppedTerminalInput } from './channel/dropped-input.ts'
import { installTerminalLinks, type TerminalLinkOptions } from './links/terminal-links.ts'
import { publishDroppedInput } from './notices/dropped-input-notices.ts'
import { adoptParkedTerminal, parkedTerminals, type AdoptedTerminal } from './parking/adopt.ts'
import {
  consumeTerminalFocusIntent,
  decideTerminalFocusOnMount,
  hasTerminalFocusIntent,
  markTerminalFocusIntent,
} from './parking/focus-intent.ts'
import { attachLegacyTerminalView, supportsTerminalViewProtocol, type LegacyAttach } from './protocol/legacy-attach.ts'
import type { TerminalSurface } from './protocol/surface.ts'
import { TerminalViewSession, type TerminalViewState } from './protocol/view-session.ts'
import type { TerminalFont } from './settings/use-terminal-font.ts'
import { createTerminalWidget, type TerminalWidget } from './widget/create-widget.ts'
import { createTerminalFocus, watchOutsideInteraction, type TerminalFocus } from './widget/focus.ts'
import { attachTerminalKeyHandler, terminalKeyOptions } from './widget/keys.ts'
import { selectWithOption } from './widget/option-selection.ts'
import { handleTerminalPaste, pasteText, type TerminalPasteHandlers } from './widget/paste.ts'
import { guardTerminalQueries } from './widget/queries.ts'
import { terminalTheme } from './widget/terminal-theme.ts'
import { captureTouchPoint } from './widget/touch-point.ts'
import { scrollByTouch } from './widget/touch-scroll.ts'
import { createTypingOrder } from './widget/typing-order.ts'
import { createWebglRenderer } from './widget/webgl-renderer.ts'
import { translateWheelToLineSteps } from './widget/wheel.ts'

/** The current facts about a terminal's surroundings in the page. */
export interface TerminalPlace {
  exited: boolean
  active: boolean
  /** The terminal is out of sight. */
  hidden: boolean
  /** The terminal must not be attached yet. */
  attachDeferred: boolean
  autoFocus: boolean
  autoFocusAllowed: boolean
  /**
   * A change to another defined value asks for the focus: 1 to 2 does, 2 to undefined doesn't. The
   * value that is there when the terminal is attached asks for nothing.
   */
  focusRequest: number | undefined
  windowsShell: boolean
  /** The id of the session whose program runs in the terminal. */
  sessionId: string | undefined
  appHotkeys: HotkeyManager | null
  paste: TerminalPasteHandlers
  links: TerminalLinkOptions
  theme: ThemeOnScreen
  font: TerminalFont
  onDrawn: () => void
}

export interface MountedState extends TerminalViewState {
  /** Older output is missing at the beginning. */
  isTruncated: boolean
  widget: TerminalWidget | null
  /** The terminal background of the theme. */
  background?: string | undefined
}

/**
 * The state before the terminal is attached and again after it was disposed.
 */
export const notAttached: MountedState = {
  phase: 'loading',
  role: 'passive',
  catchingUp: false,
  painted: false,
  input: 'open',
  isTruncated: false,
  widget: null,
}

interface Attached {
  widget: TerminalWidget
  session: TerminalViewSession
  /**
   * Once this is set, it gets the input and the size changes in place of `session`, which has been
   * disposed by then.
   */
  legacy?: LegacyAttach
  focus: TerminalFocus
  release: AdoptedTerminal['release']
}

/** A terminal in the page: its widget, its connection to the back end, and its links, keys and pastes. */
export class MountedTerminal {
  readonly state = createPageValue(notAttached)
  readonly #client: BackendClient
  readonly #terminalId: string
  readonly #scope: string
  readonly #element: HTMLElement
  /**
   * Unset until the first `update`, so `focusTerminalWhenAllowed` must not be called before that.
   */
  #place!: TerminalPlace
  #attached: Attached | undefined
  /**
   * Whether the terminal was active at the moment it was attached. It isn't kept up to date,
   * because `#focusOnMount` asks about that moment.
   */
  #wasActive = false
  #hasDrawn = false
  #isDisposed = false
  /** The person does something else in the page, so the terminal must not take the focus unasked. */
  #isElsewhere = false
  #stopWatching: (() => void) | undefined
  #inputFilter: ((text: string) => string) | null = null
  readonly #typing = createTypingOrder((text) => this.#write(text, true))

  constructor(element: HTMLElement, client: BackendClient, terminal: { terminalId: string; scope: string }) {
    this.#element = element
    this.#client = client
    this.#terminalId = terminal.terminalId
    this.#scope = terminal.scope
  }

  /** Takes the current facts. The first call without `attachDeferred` attaches the terminal. */
  update(place: TerminalPlace): void {
    // The component may still call this after the terminal was disposed.
    if (this.#isDisposed) return
    // Stays undefined in the call that attaches the terminal, so that the comparisons below then
    // apply the theme and the exited state for the first time.
    const before = this.#attached && this.#place
    this.#place = place
    if (!this.#attached) {
      // The font has to be there first, because `#attach` creates the widget with it.
      if (place.attachDeferred || !place.font.isLoaded) return
      // Has to be set before `#attach`, which can reach `#focusOnMount` before it returns when it
      // falls back to the legacy view.
      this.#wasActive = place.active
      this.#attach()
    }
    const { widget, session } = this.#attached!
    const { theme, font, exited, active, hidden, focusRequest, windowsShell } = place
    // The back end's emulator has the same setting.
    if (windowsShell && !before?.windowsShell) widget.terminal.options.windowsPty = { backend: 'conpty' }
    if (before?.theme !== theme) {
      const colours = terminalTheme(theme)
      widget.terminal.options.theme = colours
      this.#changed({ background: colours.background })
    }
    // Skipped in the call that attaches, since `#attach` has already given the widget its font.
    // Another font changes how many cells fit, so the size is reported again.
    if (before && before.font !== font) {
      widget.setFont(font)
      this.#resized()
    }
    if (before?.exited !== exited) {
      Object.assign(widget.terminal.options, { cursorBlink: !exited, disableStdin: exited })
    }
    // A hidden terminal can't be measured, so changes of size during that time are made up for
    // here.
    if (before?.hidden && !hidden) this.#resized()
    const isWorkedIn = active && !hidden
    // Runs only when the terminal begins or ceases to be worked in. Beginning again clears
    // `#isElsewhere`, so what the person did elsewhere before that no longer keeps the focus away.
    if (isWorkedIn !== (before !== undefined && before.active && !before.hidden)) {
      this.#stopWatching?.()
      this.#isElsewhere = false
      this.#stopWatching = isWorkedIn
        ? watchOutsideInteraction(this.#element, () => (this.#isElsewhere = true))
        : undefined
      if (isWorkedIn) session.attentionChanged()
    }
    if (before && focusRequest !== undefined && before.focusRequest !== focusRequest)
      this.focusTerminalWhenAllowed(true)
  }

  type = (text: string): void => this.#attached?.widget.terminal.input(text, true)

  selection = (): string => this.#attached?.widget.terminal.getSelection() ?? ''

  /** Sets a function that changes the next typed text; null removes it. */
  setInputFilter = (filter: ((text: string) => string) | null): void => {
    this.#inputFilter = filter
  }

  retry = (): void => this.#attached?.session.retry()

  takeControl = (): void => {
    this.#attached?.session.attentionChanged(true)
    this.#attached?.focus.request()
  }

  /** Focuses the terminal. Unless `isAsked`, that happens only when it interrupts nothing. */
  focusTerminalWhenAllowed = (isAsked: boolean): void => {
    const { active, hidden, autoFocusAllowed } = this.#place
    // Holds for a focus that was asked for too: a terminal that is loading, inactive or out of
    // sight doesn't get it.
    const isShown = this.state.read().phase === 'ready' && active && !hidden
    const isWelcome = autoFocusAllowed && document.hasFocus() && !this.#isElsewhere
    if (isShown && (isAsked || isWelcome)) this.#attached?.focus.request()
  }

  dispose(): void {
    // Text that this still passes on has to reach `#write` while `#attached` is set; after that
    // `#write` drops it.
    this.#typing.release()
    const attached = this.#attached
    this.#isDisposed = true
    // Cleared before the widget is released, so that late calls of `#write`, `#resized` or
    // `#fallBack` find nothing to act on.
    this.#attached = undefined
    this.#stopWatching?.()
    if (!attached) return
    const { widget, session, legacy, release } = attached
    // The released widget may live on in the pool, and must not call this object any more.
    widget.onInput = null
    // The cursor goes to the session of a later view, so that it can continue where this one
    // stopped. After a fallback there is none to give: the session ended at that point, while the
    // legacy view went on writing to the widget.
    release(() => {
      const cursor = session.dispose()
      legacy?.dispose()
      return legacy ? undefined : cursor
    })
    this.state.set(notAttached)
  }

  #attach(): void {
    const { font, appHotkeys } = this.#place
    const adoption = adoptParkedTerminal({
      pool: parkedTerminals,
      terminalId: this.#terminalId,
      scope: this.#scope,
      exited: () => this.#place.exited,
      container: this.#element,
      createWidget: () => createTerminalWidget(font),
      createRenderer: ({ terminal }) => createWebglRenderer(terminal),
    })
    const { widget, cursor } = adoption
    // A parked widget may still have the font of an earlier time; a new one was just created with
    // this font.
    if (adoption.adopted) widget.setFont(font)
    // Handlers and listeners installed below have to be handed over with this, because `dispose`
    // of this class doesn't stop them itself.
    const own = (disposable: { dispose(): void }) => adoption.own(disposable)
    const { terminal } = widget
    // The widget's own surface, except that nothing is measured while the terminal or the page is
    // out of sight.
    const surface: TerminalSurface = { ...widget, measure: () => (this.#isVisible() ? widget.measure() : undefined) }
    const session = new TerminalViewSession({
      client: this.#client,
      terminalId: this.#terminalId,
      surface,
      exited: () => this.#place.exited,
      isActive: () => this.#place.active && !this.#place.hidden,
      isAttended: () => pageVisibility.isVisible() && document.hasFocus(),
      isVisible: () => this.#isVisible(),
      cursor,
      onState: (state) => this.#changed(state),
      onTruncated: () => this.#changed({ isTruncated: true }),
      onPainted: () => this.#painted(),
      onLiveOutput: () => this.#drawn(),
      onInputDropped: (dropped) => this.#dropped(dropped),
      // Input that this view could not send is typed by the next one.
      onInputLeft: (text) => {
        // Both calls are needed: `#focusEarly` of the next view returns before it types the kept
        // words if there is no focus intent.
        markTerminalFocusIntent(this.#terminalId)
        keepEarlyWords(this.#terminalId, text)
      },
      onFallback: () => this.#fallBack(surface),
      trace: (stage, fields) => pageLog('terminal', stage, { terminalId: this.#terminalId, ...fields }, 'debug'),
    })
    const focus = createTerminalFocus(terminal)
    // Has to be set before the session starts, because `#painted` relies on it and `#fallBack`
    // does nothing without it.
    this.#attached = { widget, session, focus, release: (takeCursor) => adoption.release(takeCursor) }
    this.#changed({ widget })

    // Only typed text goes through the typing order and the input filter. Anything else that the
    // widget sends is written directly and unchanged.
    widget.onInput = (text, typed) => (typed ? this.#typing.type(text) : this.#write(text, typed))
    own(focus)
    own(
      attachTerminalKeyHandler(
        terminal,
        terminalKeyOptions(appHotkeys, () => this.#keyOptions()),
      ),
    )
    own(guardTerminalQueries(terminal))
    own(selectWithOption(terminal))
    own(translateWheelToLineSteps(terminal))
    own(scrollByTouch(terminal))
    own({ dispose: captureTouchPoint(terminal) })
    own(installTerminalLinks(widget, () => this.#place.links))
    own(this.#listen())
    own({ dispose: pageVisibility.onVisible(() => session.shown()) })

    // A back end without the view protocol gets the legacy view at once, and the session is never
    // started. With the protocol, the session can still ask for the fallback later.
    if (supportsTerminalViewProtocol(this.#client)) session.start()
    else this.#fallBack(surface)
    this.#focusEarly()
  }

  #listen(): { dispose(): void } {
    const listening = new AbortController()
    const { signal } = listening
    const element = this.#element
    // Capturing lets `#paste` see the event before the listeners of the widget, which sit deeper
    // in the element.
    element.addEventListener('paste', (event) => this.#paste(event), { capture: true, signal })
    const attend = () => this.#attached?.session.attentionChanged()
    element.addEventListener('focusin', attend, { signal })
    addEventListener('focus', attend, { signal })
    // The observer also reports once when it begins to observe, so a size is sent without waiting
    // for a change.
    const sizes = new ResizeObserver(() => this.#resized())
    sizes.observe(element)
    signal.addEventListener('abort', () => sizes.disconnect())
    return { dispose: () => listening.abort() }
  }

  #isVisible = () => !this.#place.hidden && pageVisibility.isVisible()

  #keyOptions() {
    const { paste, windowsShell, exited, sessionId } = this.#place
    // Ctrl+Z is swallowed in sessions, where no shell could wake the agent's program again.
    return {
      ...paste,
      reservePaste: this.#typing.reserve,
      windowsShell,
      tabLeavesTerminal: exited,
      swallowCtrlZ: sessionId !== undefined,
      tellsKeysApart: this.#attached?.widget.tellsKeysApart() ?? false,
    }
  }

  /**
   * Drops input before the terminal is attached, after it was disposed and once its program has
   * exited.
   */
  #write(given: string, typed: boolean): void {
    if (!this.#attached || this.#place.exited) return
    const { legacy, session } = this.#attached
    const text = typed && this.#inputFilter ? this.#inputFilter(given) : given
    if (legacy) legacy.writeInput(text, typed)
    else session.writeInput(text, typed)
  }

  #paste(event: ClipboardEvent): void {
    // A paste that `handleTerminalPaste` takes needs nothing more. Any other is stopped below even
    // when it has no plain text, so that the widget and the browser don't handle it as well.
    if (!this.#attached || handleTerminalPaste(event, this.#place.paste)) return
    const text = event.clipboardData?.getData('text/plain')
    event.preventDefault()
    event.stopPropagation()
    if (text) pasteText(this.#attached.widget.terminal, text)
  }

  #resized(): void {
    const { legacy, session } = this.#attached ?? {}
    if (legacy) legacy.resized()
    else session?.resized()
  }

  #fallBack(surface: TerminalSurface): void {
    // A second call must not attach another legacy view to the same widget.
    if (!this.#attached || this.#attached.legacy) return
    pageLog('terminal', 'legacy', { terminalId: this.#terminalId }, 'debug')
    // Two views would write the same output twice.
    this.#attached.session.dispose()
    this.#attached.legacy = attachLegacyTerminalView({
      client: this.#client,
      terminalId: this.#terminalId,
      surface,
      onPainted: () => this.#painted(),
    })
    // The legacy view reports no phase or role, so they are set here once and for all. Becoming
    // ready this way can also set off `#focusOnMount`.
    this.#changed({ phase: 'ready', role: 'control', painted: true })
  }

  #changed(change: Partial<MountedState>): void {
    const before = this.state.read()
    this.state.set({ ...before, ...change })
    // Only a view that becomes ready without having been painted may take the focus. One that was
    // painted, lost its connection and is ready again leaves the focus where it is.
    if (before.phase !== 'ready' && change.phase === 'ready' && !before.painted) this.#focusOnMount()
  }

  /** Focuses the terminal before it is ready. What is typed then is kept for it, and doesn't end up in a prompt. */
  #focusEarly(): void {
    if (!hasTerminalFocusIntent(this.#terminalId)) return
    const typeEarlyWords = () => {
      const words = takeEarlyWords(this.#terminalId)
      // The Enter key sends a carriage return to a terminal, so the kept words "ls\n" are typed as
      // "ls\r".
      if (words !== '') this.type(words.replaceAll('\n', '\r'))
    }
    const { active, hidden } = this.#place
    const isElsewhere = !isWritingOn() && isWritingOutside(this.#element, { isAwaited: true })
    // Where taking the focus would interrupt something, the kept words are still typed and the
    // focus stays where it is.
    if (!active || hidden || isElsewhere || isBehindOpenLayer(this.#element)) return typeEarlyWords()
    // The focus comes a moment later, and keys are held back until then.
    this.#element.addEventListener('focusin', typeEarlyWords, { once: true })
    this.#attached?.focus.request()
  }

  #focusOnMount(): void {
    const isIntended = consumeTerminalFocusIntent(this.#terminalId)
    const isMeant = isIntended || this.#place.autoFocus
    // Without a wish of its own, the terminal takes the focus only from the row or tab that was clicked to come here,
    // and never from a text field, a menu or the keyboard's way through tabs.
    const isFree = !document.activeElement?.matches(':focus-visible') && !isBehindOpenLayer(this.#element)
    const mode = decideTerminalFocusOnMount(!this.#wasActive, isMeant)
    if (isWritingOutside(this.#element, { isAwaited: isIntended })) return
    // A focus intent counts as asked for, so it passes even without `autoFocusAllowed`.
    // `autoFocus` alone only makes up for a missing `isFree`.
    if (mode === 'take' && (isMeant || isFree)) this.focusTerminalWhenAllowed(isIntended)
  }

  #painted(): void {
    pageLog('task-launch', 'session view painted', { sessionId: this.#place.sessionId, view: 'terminal' }, 'debug')
    const { cursorX, cursorY, baseY } = this.#attached!.widget.terminal.buffer.active
    // On an empty screen all three are 0, and `onDrawn` waits for live output. A prompt of two
    // characters in the first row gives 2 + 0 + 0, which counts as drawn.
    if (cursorX + cursorY + baseY > 0) this.#drawn()
  }

  #drawn(): void {
    // Painting and live output both lead here, and `onDrawn` is called only for whichever comes
    // first.
    if (this.#hasDrawn) return
    this.#hasDrawn = true
    this.#place.onDrawn()
  }

  #dropped(dropped: DroppedTerminalInput): void {
    console.warn(`[TerminalSessionView.inputDropped] ${describeDroppedInput(dropped)}`)
    // A terminal without a session has its notice filed under its own id.
    publishDroppedInput(this.#place.sessionId ?? this.#terminalId, reasonOf(dropped))
  }
}
