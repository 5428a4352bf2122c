import type { Terminal } from '@xterm/xterm'
import { HotkeyCatalog } from '#contract/hotkeys/catalog.ts'
import { copyTextToClipboard, hasClipboard } from '#ui/components/primitives/clipboard/clipboard.ts'
import { commandOf } from '#ui/components/primitives/hotkeys/bindings.ts'
import type { HotkeyManager } from '#ui/components/primitives/hotkeys/hotkey-manager.ts'
import { matchesCombo } from '#ui/components/primitives/hotkeys/key-combo.ts'
import { logFailure } from '#ui/foundation/diagnostics/page-log.ts'
import { pasteFromClipboard, pasteText, type TerminalPasteHandlers } from './paste.ts'
import type { TypingOrder } from './typing-order.ts'

export interface TerminalKeyOptions extends TerminalPasteHandlers {
  appHotkeys: Pick<HotkeyManager, 'wouldHandle' | 'wouldHandleAlways'> | null
  /** A Windows shell runs in the terminal, whichever system shows the page. */
  windowsShell: boolean
  /** Tab moves the focus instead of being typed. */
  tabLeavesTerminal: boolean
  /** Ignore Ctrl+Z, which would suspend a program that nothing can resume. */
  swallowCtrlZ: boolean
  /** The program distinguishes Shift+Enter, with which agents begin a new line, from Enter, which sends the prompt. */
  tellsKeysApart: boolean
  reservePaste: TypingOrder['reserve']
}

export type LiveKeyOptions = Omit<TerminalKeyOptions, 'appHotkeys'>

/** Makes options whose values are read for each key. */
export const terminalKeyOptions = (
  appHotkeys: TerminalKeyOptions['appHotkeys'],
  read: () => LiveKeyOptions,
): TerminalKeyOptions => ({
  appHotkeys,
  get windowsShell() {
    return read().windowsShell
  },
  get tabLeavesTerminal() {
    return read().tabLeavesTerminal
  },
  get swallowCtrlZ() {
    return read().swallowCtrlZ
  },
  get tellsKeysApart() {
    return read().tellsKeysApart
  },
  get reservePaste() {
    return read().reservePaste
  },
  get onImagePaste() {
    return read().onImagePaste
  },
  get onNativeFilePaste() {
    return read().onNativeFilePaste
  },
  get onTextPaste() {
    return read().onTextPaste
  },
})

interface PageHotkeys {
  closeTab: readonly string[]
  /** Keys that, together with Control, belong to the shell. */
  keptForShell: readonly string[]
}

const hotkeys: PageHotkeys = {
  closeTab: HotkeyCatalog.filter(({ id }) => commandOf(id) === 'close-tab').map(({ combo }) => combo),
  keptForShell: HotkeyCatalog.filter(({ terminalKeepsCtrl }) => terminalKeepsCtrl).map(({ combo }) => combo),
}

const shiftEnter = { combo: 'Shift+Enter', text: '\x1b[13;2u' }

/** The editing keys of macOS text fields, with the sequences that do the same in a shell. */
const macEditingKeys = [
  { combo: 'Mod+ArrowLeft', text: '\x01' },
  { combo: 'Mod+ArrowRight', text: '\x05' },
  { combo: 'Mod+Backspace', text: '\x15' },
  { combo: 'Alt+ArrowLeft', text: '\x1bb' },
  { combo: 'Alt+ArrowRight', text: '\x1bf' },
  { combo: 'Alt+Backspace', text: '\x1b\x7f' },
  { combo: 'Alt+Delete', text: '\x1bd' },
]

/**
 * Decides for each key whether the program or the page gets it. The options are read for each key, so changes count at
 * once.
 */
export function attachTerminalKeyHandler(terminal: Terminal, options: TerminalKeyOptions): { dispose(): void } {
  const platform = globalThis.navigator?.platform ?? ''
  const [isMac, isWindows] = [platform.startsWith('Mac'), platform.startsWith('Win')]
  const matchesAny = (event: KeyboardEvent, combos: readonly string[]) =>
    combos.some((combo) => matchesCombo(event, combo, isMac))
  /** The held key has copied text. Its repetitions must not reach the program, which they would interrupt. */
  let hasCopied = false

  /** Answers true when the program gets the key. */
  function handle(event: KeyboardEvent): boolean {
    const { ctrlKey, shiftKey, altKey, metaKey, code, key, type, repeat } = event
    const onlyCtrl = ctrlKey && !shiftKey && !altKey && !metaKey
    const isFirstPress = type === 'keydown' && !repeat

    if (options.swallowCtrlZ && onlyCtrl && key.toLowerCase() === 'z') {
      event.preventDefault()
      return false
    }
    if (options.tabLeavesTerminal && key === 'Tab' && !ctrlKey && !altKey && !metaKey) return false
    // Cmd+A stays with the widget: the browser would select nothing but the widget's hidden field.
    if (isMac && metaKey && !ctrlKey && !altKey && /^[cvx]$/i.test(key)) return false

    if (onlyCtrl && code === 'KeyV' && (isWindows || options.windowsShell)) return false
    if (onlyCtrl && code === 'KeyC' && isWindows) {
      if (isFirstPress) hasCopied = terminal.hasSelection()
      if (hasCopied) return false
    }
    if (!isMac && key === 'Insert') {
      if (onlyCtrl && terminal.hasSelection()) return false
      if (shiftKey && !ctrlKey && !altKey && !metaKey) return false
    }

    if (ctrlKey && shiftKey && !altKey && !metaKey && (code === 'KeyC' || code === 'KeyV')) {
      if (code === 'KeyV' && !hasClipboard()) return false
      event.preventDefault()
      if (isFirstPress && code === 'KeyC' && terminal.hasSelection()) {
        logFailure('copying from a terminal', copyTextToClipboard(terminal.getSelection()))
      }
      if (isFirstPress && code === 'KeyV') {
        const paste = options.reservePaste()
        logFailure(
          'pasting into a terminal',
          pasteFromClipboard(options, (text) => paste(text ? () => pasteText(terminal, text) : undefined)),
        )
      }
      return false
    }

    const ownKeys = [...(isMac ? macEditingKeys : []), ...(options.tellsKeysApart ? [shiftEnter] : [])]
    const editing = ownKeys.find(({ combo }) => matchesCombo(event, combo, isMac))
    if (editing) {
      if (type === 'keydown') {
        event.preventDefault()
        terminal.input(editing.text, true)
      }
      return false
    }
    if (ctrlKey && matchesAny(event, hotkeys.keptForShell)) return true
    const isCommand = isMac ? metaKey : ctrlKey
    return !(
      (isCommand && options.appHotkeys?.wouldHandle(event)) ||
      (isMac && matchesAny(event, hotkeys.closeTab)) ||
      options.appHotkeys?.wouldHandleAlways(event)
    )
  }

  terminal.attachCustomKeyEventHandler(handle)
  const listening = new AbortController()
  const { signal } = listening
  // On Windows, Ctrl+C copies while something is selected. The selection is cleared, so that the next press stops the
  // program.
  if (isWindows) terminal.element?.addEventListener('copy', () => terminal.clearSelection(), { signal })
  return {
    dispose() {
      listening.abort()
      terminal.attachCustomKeyEventHandler(() => true)
    },
  }
}
