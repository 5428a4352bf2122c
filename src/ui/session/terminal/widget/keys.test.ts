/*
 * Checks which keys reach the program in a terminal and which are kept from it, for a given
 * platform and set of options. Each case attaches the real key handler to a minimal terminal
 * object that captures the handler and records the text it sends. Events built from short strings
 * then go straight to that handler, whose answer is true when the program gets the key.
 */
import type { Terminal } from '@xterm/xterm'
import { afterEach, expect, test, vi } from 'vitest'
import { attachTerminalKeyHandler, type TerminalKeyOptions } from './keys.ts'

afterEach(() => vi.unstubAllGlobals())

const names = { ctrl: 'ctrlKey', shift: 'shiftKey', alt: 'altKey', meta: 'metaKey' } as const
type Held = keyof typeof names

/** `ctrl+shift+c` */
function press(text: string, type = 'keydown'): KeyboardEvent {
  const parts = text.split('+')
  const key = parts.pop()!
  const held = Object.fromEntries(Object.entries(names).map(([name, field]) => [field, parts.includes(name as Held)]))
  // The handler compares some keys by `code` and others by `key`, so both are filled in:
  // `ctrl+shift+c` gives key `c` and code `KeyC`. This form is right for letters only, and `key`
  // stays lower-case even with Shift held.
  const code = key.length === 1 ? `Key${key.toUpperCase()}` : key
  return { ...held, key, code, type, repeat: false, preventDefault() {} } as KeyboardEvent
}

function openTerminal(
  platform: string,
  { selected = false, ...options }: Partial<TerminalKeyOptions> & { selected?: boolean },
) {
  // This has to happen before the handler is attached, because the platform is read once at that
  // moment.
  vi.stubGlobal('navigator', { platform, clipboard: { writeText: async () => {} } })
  let handle: (event: KeyboardEvent) => boolean = () => true
  const typed: string[] = []
  const terminal = {
    attachCustomKeyEventHandler: (handler: typeof handle) => void (handle = handler),
    hasSelection: () => selected,
    getSelection: () => 'selected',
    input: (text: string) => typed.push(text),
  } as unknown as Terminal
  const appHotkeys = {
    // Both K and W are claimed here, yet on Linux Ctrl+W still reaches the program: the combos
    // that the hotkey catalog keeps for the shell are checked first. On macOS this is asked only
    // while Cmd is held, so Ctrl+K passes.
    wouldHandle: ({ key }: KeyboardEvent) => 'kw'.includes(key),
    wouldHandleAlways: ({ key }: KeyboardEvent) => key === 'F8',
  }
  const reservePaste = () => () => {}
  const off = { windowsShell: false, tabLeavesTerminal: false, swallowCtrlZ: false, tellsKeysApart: false }
  const defaults = { appHotkeys, reservePaste, ...off }
  attachTerminalKeyHandler(terminal, { ...defaults, ...options })
  return { handle: (event: KeyboardEvent) => handle(event), typed }
}

const [mac, windows, linux] = ['MacIntel', 'Win32', 'Linux x86_64'] as const

test.each([
  { on: linux, keys: 'ctrl+c', selected: true, program: true },
  { on: windows, keys: 'ctrl+c', selected: true, program: false },
  { on: windows, keys: 'ctrl+c', program: true },
  { on: linux, keys: 'ctrl+v', program: true },
  { on: linux, keys: 'ctrl+v', windowsShell: true, program: false },
  { on: linux, keys: 'shift+Insert', program: false },
  { on: linux, keys: 'ctrl+shift+c', selected: true, program: false },
  { on: mac, keys: 'meta+c', program: false },
  // The widget selects all, and the program hears nothing of it.
  { on: mac, keys: 'meta+a', program: true },
  { on: mac, keys: 'meta+w', program: false },
  { on: mac, keys: 'ctrl+w', program: true },
  { on: linux, keys: 'ctrl+w', program: true },
  { on: linux, keys: 'ctrl+k', program: false },
  { on: mac, keys: 'ctrl+k', program: true },
  { on: linux, keys: 'F8', program: false },
  { on: linux, keys: 'ctrl+z', program: true },
  { on: linux, keys: 'ctrl+z', swallowCtrlZ: true, program: false },
  { on: linux, keys: 'shift+Tab', tabLeavesTerminal: true, program: false },
  { on: linux, keys: 'ctrl+Tab', tabLeavesTerminal: true, program: true },
  { on: linux, keys: 'x', program: true },
])('on $on the program gets $keys: $program', ({ on, keys, program, ...options }) => {
  expect(openTerminal(on, options).handle(press(keys))).toBe(program)
})

test('on macOS the keys that edit a text field edit the shell’s line', () => {
  const { handle, typed } = openTerminal(mac, {})
  expect(['meta+ArrowLeft', 'alt+Backspace'].map((keys) => handle(press(keys)))).toEqual([false, false])
  // Releasing the key is refused too but sends nothing, so two texts are recorded, not three.
  expect(handle(press('meta+ArrowLeft', 'keyup'))).toBe(false)
  expect(typed).toEqual(['\x01', '\x1b\x7f'])
})
