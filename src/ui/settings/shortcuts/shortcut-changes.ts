import { isSameChord, parseCombo } from '#contract/hotkeys/combos.ts'
import type { HotkeyOverrides } from '#contract/hotkeys/overrides.ts'
import type { ShortcutRow } from '#ui/components/primitives/hotkeys/bindings.ts'

/** A command that already has one of the combinations that a change needs. */
export interface ShortcutClash {
  command: ShortcutRow
  combo: string
}

export type ShortcutChange = { overrides: HotkeyOverrides } | { clashes: readonly ShortcutClash[] }

export const combosOf = ({ id, defaults, fixed }: ShortcutRow, overrides: HotkeyOverrides): readonly string[] =>
  (fixed ? undefined : overrides[id]) ?? defaults

const hasChord = (combos: readonly string[], combo: string, isMac: boolean) =>
  combos.some((each) => isSameChord(parseCombo(each), parseCombo(combo), isMac))

/** Commands of these run wherever the person is. */
const everywhere: readonly ShortcutRow['group'][] = ['general', 'navigation']

/** Commands of different places may have the same keys, and so may those that share them from the start. */
function findClashes(
  command: ShortcutRow,
  combos: readonly string[],
  { rows, overrides, isMac }: ShortcutState,
): ShortcutClash[] {
  return rows.flatMap((other) => {
    const meets =
      other.group === command.group || everywhere.includes(other.group) || everywhere.includes(command.group)
    if (other === command || !meets) return []
    const combo = combos.find((each) => hasChord(combosOf(other, overrides), each, isMac))
    if (combo === undefined) return []
    const isShared = hasChord(command.defaults, combo, isMac) && hasChord(other.defaults, combo, isMac)
    return isShared ? [] : [{ command: other, combo }]
  })
}

export interface ShortcutState {
  rows: readonly ShortcutRow[]
  overrides: HotkeyOverrides
  isMac: boolean
}

/** Gives a command other combinations, unless commands that it meets have them. */
export function changeShortcut(command: ShortcutRow, combos: readonly string[], state: ShortcutState): ShortcutChange {
  const clashes = findClashes(command, combos, state)
  return clashes.length > 0 ? { clashes } : { overrides: withCombos(state, command, combos) }
}

/** Sets a shortcut, and takes its combinations away from the commands that had them. */
export function takeShortcut(
  command: ShortcutRow,
  combos: readonly string[],
  clashes: readonly ShortcutClash[],
  state: ShortcutState,
): HotkeyOverrides {
  const { isMac } = state
  const overrides = clashes.reduce((before, { command: other, combo }) => {
    const kept = combosOf(other, before).filter((each) => !hasChord([combo], each, isMac))
    return withCombos({ ...state, overrides: before }, other, kept)
  }, state.overrides)
  return withCombos({ ...state, overrides }, command, combos)
}

function withCombos(
  { overrides }: Pick<ShortcutState, 'overrides'>,
  { id, defaults }: ShortcutRow,
  combos: readonly string[],
): HotkeyOverrides {
  const { [id]: _old, ...others } = overrides
  const isDefault = combos.length === defaults.length && combos.every((combo, index) => combo === defaults[index])
  return isDefault ? others : { ...others, [id]: combos }
}
