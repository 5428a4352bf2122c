/*
 * Checks the catalogue for mistakes that its types let through, then how combinations compare and
 * which routing hints a terminal gets. The routing table passes no bindings, so its results come
 * from the built-in entries or, where none fits, from the key. Changing an entry's order,
 * combination or hints can therefore change an expected value here.
 */
import { expect, test } from 'vitest'
import { HotkeyCatalog } from './catalog.ts'
import { isSameChord, parseCombo } from './combos.ts'
import { terminalKeyRouting } from './terminal-routing.ts'

const mac = true
const other = false

test('every entry can be pressed, and points only at entries that fit it', () => {
  const keys =
    /^(?:[a-z0-9,./[\]=`-]| |delete|backspace|escape|enter|tab|page(?:up|down)|arrow(?:left|right|up|down)|f\d+)$/
  const byId = new Map(HotkeyCatalog.map((entry) => [entry.id, entry]))
  // A map keeps one entry per id, so a repeated id makes it smaller than the catalogue.
  expect(byId.size).toBe(HotkeyCatalog.length)

  // An empty combination means no default and is passed over. `parseCombo` lowers the key's case,
  // hence the lower-case pattern.
  const unpressable = HotkeyCatalog.filter(({ combo }) => combo && !keys.test(parseCombo(combo).key))
  const strayAliases = HotkeyCatalog.filter(({ aliasOf, label, group }) => {
    const command = aliasOf === undefined ? undefined : byId.get(aliasOf)
    return aliasOf && (!command || command.aliasOf || command.label !== label || command.group !== group)
  })
  const strayYields = HotkeyCatalog.filter(({ yieldsTo, combo }) => yieldsTo && byId.get(yieldsTo)?.combo !== combo)
  expect({ unpressable, strayAliases, strayYields }).toEqual({ unpressable: [], strayAliases: [], strayYields: [] })
})

// In the third row the first key is a space and the second is empty, so they differ on both
// platforms.
test.each([
  { a: 'Mod+L', b: 'Ctrl+L', onMac: false, elsewhere: true },
  { a: 'Shift+Mod+K', b: 'Mod+Shift+K', onMac: true, elsewhere: true },
  { a: 'Mod+Shift+ ', b: 'Mod+Shift', onMac: false, elsewhere: false },
  { a: 'Alt+S', b: 'S', onMac: false, elsewhere: false },
])('$a and $b are one chord: on macOS $onMac, elsewhere $elsewhere', ({ a, b, onMac, elsewhere }) => {
  expect(isSameChord(parseCombo(a), parseCombo(b), mac)).toBe(onMac)
  expect(isSameChord(parseCombo(a), parseCombo(b), other)).toBe(elsewhere)
})

test.each([
  { combo: 'Mod+L', isMac: other, expected: { terminalKeepsCtrl: true } },
  { combo: 'Ctrl+L', isMac: other, expected: { terminalKeepsCtrl: true } },
  { combo: 'F8', isMac: other, expected: { terminalYieldsAlways: true } },
  { combo: 'F2', isMac: other, expected: {} },
  { combo: 'Ctrl+Tab', isMac: mac, expected: { terminalYieldsAlways: true } },
  { combo: 'Alt+S', isMac: mac, expected: {} },
  { combo: 'Alt+ArrowUp', isMac: other, expected: { yieldsToTextField: true } },
  // The first of the two entries on this chord decides, and it sets no hint.
  { combo: 'Mod+B', isMac: other, expected: {} },
  // No entry has these: their keys decide.
  { combo: 'Ctrl+D', isMac: other, expected: { terminalKeepsCtrl: true } },
  { combo: 'Ctrl+Shift+Z', isMac: other, expected: { yieldsToTextField: true } },
  { combo: 'Ctrl+Alt+Tab', isMac: other, expected: {} },
])('a terminal treats $combo (macOS: $isMac) as $expected', ({ combo, isMac, expected }) => {
  expect(terminalKeyRouting(combo, [], isMac)).toEqual(expected)
})

// `Alt+F8` differs by its modifier and the empty combination is skipped, so `new-task` matches. It
// has no hints, and the search stops there without reaching the catalogue's `F8` entry, which sets
// `terminalYieldsAlways`.
test('a binding in force wins over the built-in default of the same chord', () => {
  const bindings = [
    { id: 'rename-task', combo: 'Alt+F8' },
    { id: 'new-task', combo: 'F8' },
    { id: 'go-to-next-needs-you-task', combo: '', terminalYieldsAlways: true },
  ]
  expect(terminalKeyRouting('F8', bindings, other)).toEqual({})
})
