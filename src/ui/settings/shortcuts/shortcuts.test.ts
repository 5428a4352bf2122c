/*
 * Checks the way from a key press to the stored overrides: how a press is written on either
 * platform, which combinations are reserved, and what happens when another command already has the
 * keys. The later tests use the app's own command list for a desktop page outside a Mac, so the
 * ids and default keys they expect have to agree with that list.
 */
import { expect, test } from 'vitest'
import type { HotkeyOverrides } from '#contract/hotkeys/overrides.ts'
import { listShortcutRows } from '#ui/components/primitives/hotkeys/bindings.ts'
import type { CapturedKey } from './key-capture.ts'
import { findReservedReason, toComboText } from './recorded-combo.ts'
import { changeShortcut, takeShortcut } from './shortcut-changes.ts'

/**
 * Builds a captured press. Each letter in held presses one modifier: c for Control, m for Meta, a
 * for Alt and s for Shift, so 'cs' holds Control and Shift.
 */
const press = (key: string, code: string, held = ''): CapturedKey => ({
  key,
  code,
  ctrlKey: held.includes('c'),
  metaKey: held.includes('m'),
  altKey: held.includes('a'),
  shiftKey: held.includes('s'),
  repeat: false,
})

// Where the character differs from the key, the physical key gives the name: '{' from BracketLeft
// is written '['. Control becomes Mod outside a Mac and Ctrl on one, and Meta is Mod on a Mac but
// is left out elsewhere. A modifier alone gives null.
test.each([
  { pressed: press('Control', 'ControlLeft', 'c'), other: null, mac: null },
  { pressed: press('k', 'KeyK', 'c'), other: 'Mod+K', mac: 'Ctrl+K' },
  { pressed: press('{', 'BracketLeft', 'cs'), other: 'Mod+Shift+[', mac: 'Ctrl+Shift+[' },
  { pressed: press('å', 'KeyA', 'a'), other: 'Alt+A', mac: 'Alt+A' },
  { pressed: press('!', 'Digit1', 'cs'), other: 'Mod+Shift+1', mac: 'Ctrl+Shift+1' },
  // On a Russian keyboard; it copies there too.
  { pressed: press('с', 'KeyC', 'c'), other: 'Mod+C', mac: 'Ctrl+C' },
  { pressed: press(' ', 'Space', 'm'), other: ' ', mac: 'Mod+ ' },
  { pressed: press('F7', 'F7', 's'), other: 'Shift+F7', mac: 'Shift+F7' },
])('$pressed.code is written as $other, on a Mac as $mac', ({ pressed, other, mac }) => {
  expect([toComboText(pressed, false), toComboText(pressed, true)]).toEqual([other, mac])
})

// A reason of null means that the combination may be recorded. Shift alone is not enough of a
// modifier for J, while F9 needs none.
test.each([
  ['J', 'needs-modifier'],
  ['Shift+J', 'needs-modifier'],
  ['Shift+Tab', 'focus'],
  ['Mod+Enter', 'send'],
  ['Ctrl+C', 'text-editing'],
  ['Alt+F4', 'system'],
  // A command that the settings don't list has it.
  ['Alt+3', 'system'],
  ['Mod+Shift+U', null],
  ['F9', null],
])('%s is reserved: %s', (combo, reason) => {
  expect(findReservedReason(combo, false)).toBe(reason)
})

const rows = listShortcutRows({ isMac: false, isDesktop: true, isDevelopment: false })
const row = (id: string) => rows.find((each) => each.id === id)!
const stateOf = (overrides: HotkeyOverrides) => ({ rows, overrides, isMac: false })

test('keys that another command has change hands only when the person says so', () => {
  const newTask = row('new-task')
  const change = changeShortcut(newTask, ['Ctrl+,'], stateOf({}))
  // The throw also narrows the type, so that the clashes can be read below.
  if (!('clashes' in change)) throw new Error('There should be a clash')
  expect(change.clashes.map(({ command }) => command.id)).toEqual(['open-settings'])
  // The command that loses its keys gets an empty list. Without an entry it would fall back to its
  // defaults and have Ctrl+, again.
  const taken = takeShortcut(newTask, ['Ctrl+,'], change.clashes, stateOf({}))
  expect(taken).toEqual({ 'open-settings': [], 'new-task': ['Ctrl+,'] })

  // The defaults are in use elsewhere by now.
  const settings = row('open-settings')
  // Going back to the defaults is held against the current overrides too: new-task has Ctrl+, now,
  // so this clashes the other way round.
  expect(changeShortcut(settings, settings.defaults, stateOf(taken))).toMatchObject({
    clashes: [{ command: { id: 'new-task' } }],
  })
  // A command that returns to its defaults loses its entry instead of having the defaults written
  // out, and the empty list of open-settings stays as it is.
  expect(changeShortcut(newTask, newTask.defaults, stateOf(taken))).toEqual({ overrides: { 'open-settings': [] } })
})

test.each([
  { name: 'commands of different places', id: 'chat-search', combo: 'Mod+Shift+G' },
  { name: 'commands that share them from the start', id: 'toggle-side-panel', combo: 'Mod+B' },
])('$name may have the same keys', ({ id, combo }) => {
  // A result has either overrides or clashes, so finding overrides means that nobody has to be
  // asked.
  expect(changeShortcut(row(id), [combo], stateOf({}))).toHaveProperty('overrides')
})
