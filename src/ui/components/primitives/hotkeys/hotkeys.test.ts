/*
 * Checks the plain functions behind the hotkeys without a page: how a press matches a combination,
 * which combination a command shows, how overrides replace defaults, and what assistive technology
 * is told. The platform is passed in as an argument throughout, so each case can state its result
 * for macOS and for other systems side by side.
 */
import { expect, test } from 'vitest'
import { effectiveCombo, indexHotkeyDefinitions, listShortcutRows, mergeOverrides } from './bindings.ts'
import { ariaKeyShortcuts } from './combo-text.ts'
import { matchesCombo, type KeyPress } from './key-combo.ts'

/**
 * `held` lists the modifiers in one text, such as `ctrl shift`; a press without it holds none.
 */
const press = (key: string, code: string, held = ''): KeyPress => ({
  key,
  code,
  metaKey: held.includes('meta'),
  ctrlKey: held.includes('ctrl'),
  altKey: held.includes('alt'),
  shiftKey: held.includes('shift'),
})

// Modifiers have to match exactly, so Ctrl and Meta together are not `Mod+K` on either platform.
// Shift is let through for `?` and `/`, where it may be what produces the character, but not for
// the letter `K`. The physical key decides when the layout yields a character such as `л`, yet a
// Latin `t` on that same key stays a `t`.
test.each([
  { combo: 'Mod+K', event: press('k', 'KeyK', 'meta'), mac: true, other: false },
  { combo: 'Mod+K', event: press('k', 'KeyK', 'ctrl'), mac: false, other: true },
  { combo: 'Mod+K', event: press('k', 'KeyK', 'ctrl meta'), mac: false, other: false },
  { combo: 'Ctrl+Tab', event: press('Tab', 'Tab', 'ctrl'), mac: true, other: true },
  { combo: 'Mod+Shift+K', event: press('K', 'KeyK', 'ctrl shift'), mac: false, other: true },
  { combo: 'K', event: press('K', 'KeyK', 'shift'), mac: false, other: false },
  { combo: '?', event: press('?', 'Slash', 'shift'), mac: true, other: true },
  // Spanish and German keyboards have it there.
  { combo: '/', event: press('/', 'Digit7', 'shift'), mac: true, other: true },
  // A Russian layout has no K, a Dvorak layout has it elsewhere.
  { combo: 'Mod+K', event: press('л', 'KeyK', 'ctrl'), mac: false, other: true },
  { combo: 'Mod+K', event: press('t', 'KeyK', 'ctrl'), mac: false, other: false },
  // Shift changes the character of these, and French keyboards need it for digits.
  { combo: 'Mod+Shift+[', event: press('{', 'BracketLeft', 'ctrl shift'), mac: false, other: true },
  { combo: 'Mod+1', event: press('&', 'Digit1', 'ctrl'), mac: false, other: true },
  { combo: 'Mod+Alt+P', event: press('π', 'KeyP', 'meta alt'), mac: true, other: false },
  { combo: 'Mod+Shift+ ', event: press(' ', 'Space', 'ctrl shift'), mac: false, other: true },
])('$event.key ($event.code) is $combo: on macOS $mac, elsewhere $other', ({ combo, event, mac, other }) => {
  expect([matchesCombo(event, combo, true), matchesCombo(event, combo, false)]).toEqual([mac, other])
})

// `onDesktop` and `onMac` are given only where they differ from `expected`. A command without a
// combination, an unknown one and one whose combination was emptied all show null. `close-tab` has
// a key only on the desktop.
test.each([
  { id: 'new-task', expected: 'Mod+N' },
  { id: 'send-feedback', expected: null },
  { id: 'unknown', expected: null },
  { id: 'new-window', expected: null, onDesktop: 'Mod+Shift+N' },
  { id: 'close-tab', expected: null, onDesktop: 'Mod+W' },
  { id: 'switch-tab-1', expected: null },
  { id: 'code-find-next-mac', expected: 'F3', onMac: 'Mod+G' },
  { id: 'new-task', definitions: [{ id: 'new-task', combo: '' }], expected: null },
  {
    id: 'toggle-ask-orvane-alt',
    definitions: [
      { id: 'toggle-ask-orvane', combo: 'Mod+K' },
      { id: 'toggle-ask-orvane', combo: 'Ctrl+L' },
    ],
    expected: 'Ctrl+L',
    onMac: 'Mod+K',
  },
])('$id shows $expected', ({ id, definitions, expected, onDesktop = expected, onMac = expected }) => {
  // Without definitions nothing is spread below, and the function falls back to its own default.
  const given = definitions && { definitions }
  expect(effectiveCombo(id, { isMac: false, isDesktop: false, ...given })).toBe(expected)
  expect(effectiveCombo(id, { isMac: false, isDesktop: true, ...given })).toBe(onDesktop)
  expect(effectiveCombo(id, { isMac: true, isDesktop: false, ...given })).toBe(onMac)
})

// Two keys take the place of all the defaults. An empty list leaves one row with an empty
// combination, so the command remains known but has no key. Escape is fixed, and its override is
// ignored.
test('the user’s combinations replace all that a command had, except for fixed ones', () => {
  const bindings = mergeOverrides({ 'toggle-ask-orvane': ['F9', 'F10'], 'new-task': [], escape: ['F2'] })
  const { rowsByCommand, byId } = indexHotkeyDefinitions(bindings, false)
  const combosOf = (command: string) => rowsByCommand.get(command)?.map(({ combo }) => combo)
  expect(combosOf('toggle-ask-orvane')).toEqual(['F9', 'F10'])
  expect(combosOf('new-task')).toEqual([''])
  expect(byId.get('escape')?.combo).toBe('Escape')
  // Compares identity, not content: asking again with the same bindings and platform has to give
  // the same object.
  expect(indexHotkeyDefinitions(bindings, false)).toBe(indexHotkeyDefinitions(bindings, false))
})

// An empty list and undefined mean different things here: `send-feedback` has a row without
// defaults, while `close-tab` has no row at all in a browser.
test('the shortcut settings list commands with the defaults of the platform', () => {
  const browser = { isMac: false, isDesktop: false, isDevelopment: false }
  const defaultsOf = (id: string, context = browser) => listShortcutRows(context).find((row) => row.id === id)?.defaults
  expect(defaultsOf('toggle-ask-orvane')).toEqual(['Mod+K', 'Mod+L'])
  expect(defaultsOf('move-panel-left')).toEqual(['Mod+Alt+Shift+ArrowLeft'])
  expect(defaultsOf('send-feedback')).toEqual([])
  expect(defaultsOf('code-find-match-case', { ...browser, isMac: true })).toEqual(['Mod+Alt+C'])
  expect(defaultsOf('close-tab')).toBeUndefined()
  // The desktop adds the row, with both of its defaults in order.
  expect(defaultsOf('close-tab', { ...browser, isDesktop: true })).toEqual(['Mod+W', 'Ctrl+F4'])
})

// `Mod` becomes Meta on macOS and Control elsewhere, where `Mod+Ctrl+F` names Control just once. A
// space is spelled out as `Space`, because in this attribute a space separates one shortcut from
// the next.
test.each([
  { combo: 'Mod+Shift+K', mac: 'Shift+Meta+K', other: 'Control+Shift+K' },
  { combo: 'Mod+Shift+ ', mac: 'Shift+Meta+Space', other: 'Control+Shift+Space' },
  { combo: 'Mod+Ctrl+F', mac: 'Control+Meta+F', other: 'Control+F' },
])('assistive technology hears of $combo', ({ combo, mac, other }) => {
  expect([ariaKeyShortcuts(combo, true), ariaKeyShortcuts(combo, false)]).toEqual([mac, other])
})
