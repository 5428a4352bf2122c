import { HotkeyCatalog, type HotkeyBinding, type HotkeyDefinition } from '#contract/hotkeys/catalog.ts'
import { isSameChord, parseCombo } from '#contract/hotkeys/combos.ts'
import type { HotkeyOverrides } from '#contract/hotkeys/overrides.ts'
import { isMacPlatform } from './key-combo.ts'

/** The combinations in force. A command may have several rows: its own and its aliases. */
export type HotkeyBindings = readonly HotkeyBinding[]

const definitions = new Map<string, HotkeyDefinition>(HotkeyCatalog.map((definition) => [definition.id, definition]))

export const findHotkeyDefinition = (id: string) => definitions.get(id)
export const commandOf = (id: string): string => definitions.get(id)?.aliasOf ?? id

export const appliesOnPlatform = ({ macOnly, nonMacOnly }: HotkeyBinding, isMac: boolean) =>
  !(isMac ? nonMacOnly : macOnly)

/** The catalogue with the user's own combinations, which take the place of all that a command had. */
export function mergeOverrides(overrides: HotkeyOverrides): HotkeyBindings {
  if (Object.keys(overrides).length === 0) return HotkeyCatalog
  return HotkeyCatalog.flatMap((definition): HotkeyBindings => {
    const command = commandOf(definition.id)
    const combos = overrides[command]
    if (!combos || definitions.get(command)?.fixed) return [definition]
    if (definition.aliasOf) return []
    const { macOnly: _mac, nonMacOnly: _nonMac, ...binding } = definition
    return combos.length === 0 ? [{ ...binding, combo: '' }] : combos.map((combo) => ({ ...binding, combo }))
  })
}

export interface HotkeyIndex {
  byId: ReadonlyMap<string, HotkeyBinding>
  rowsByCommand: ReadonlyMap<string, HotkeyBindings>
}

const indexes = { mac: new WeakMap<HotkeyBindings, HotkeyIndex>(), other: new WeakMap<HotkeyBindings, HotkeyIndex>() }

export function indexHotkeyDefinitions(bindings: HotkeyBindings, isMac: boolean): HotkeyIndex {
  const known = indexes[isMac ? 'mac' : 'other']
  const index = known.get(bindings) ?? buildIndex(bindings.filter((binding) => appliesOnPlatform(binding, isMac)))
  known.set(bindings, index)
  return index
}

function buildIndex(bindings: HotkeyBindings): HotkeyIndex {
  const byId = new Map<string, HotkeyBinding>()
  for (const binding of bindings) if (!byId.has(binding.id)) byId.set(binding.id, binding)
  return { byId, rowsByCommand: Map.groupBy(bindings, ({ id }) => commandOf(id)) }
}

export interface EffectiveComboOptions {
  isMac?: boolean
  isDesktop: boolean
  definitions?: HotkeyBindings
}

/** The combination to show for a command or one of its aliases; null when none would work here. */
export function effectiveCombo(
  id: string,
  { isMac = isMacPlatform(), isDesktop, definitions: bindings = HotkeyCatalog }: EffectiveComboOptions,
): string | null {
  const command = definitions.get(commandOf(id))
  if (!command) return null

  const { byId, rowsByCommand } = indexHotkeyDefinitions(bindings, isMac)
  const rows = rowsByCommand.get(command.id) ?? []
  const alias = id === command.id ? undefined : definitions.get(id)
  const sameChord = alias && rows.find((row) => isSameChord(parseCombo(row.combo), parseCombo(alias.combo), isMac))
  const row = byId.get(id) ?? sameChord ?? rows[0]

  if (!row?.combo || command.unlisted || definitions.get(row.id)?.unlisted) return null
  if (!isDesktop && (command.layer === 'main' || command.desktopOnly)) return null
  return row.combo
}

export interface ShortcutContext {
  isMac: boolean
  isDesktop: boolean
  isDevelopment: boolean
}

export interface ShortcutRow extends Pick<HotkeyDefinition, 'id' | 'label' | 'group'> {
  /** The combinations that the command has unless the user changes them. */
  defaults: readonly string[]
  fixed: boolean
  layer: 'main' | 'renderer'
  global: boolean
  desktopOnly: boolean
}

/** Nothing answers them, so nobody is offered a key for one. `npm run check` tells when that changes. */
export const unansweredCommands: ReadonlySet<string> = new Set(['terminal-transcript-toggle'])

/** Commands without a key of their own that the desktop runs, whatever its pages can do. */
export const hostCommands: ReadonlySet<string> = new Set([
  'bring-all-to-front',
  'force-reload-window',
  'new-local-window',
  'quit-and-end-sessions',
  'show-all-apps',
  'show-logs',
  'zoom-window',
])

/** The commands of the shortcut settings, in the catalogue's order. */
export function listShortcutRows({ isMac, isDesktop, isDevelopment }: ShortcutContext): ShortcutRow[] {
  const { rowsByCommand } = indexHotkeyDefinitions(HotkeyCatalog, isMac)
  return HotkeyCatalog.flatMap(({ aliasOf, unlisted, desktopOnly, devOnly, ...definition }): ShortcutRow[] => {
    const { id, label, group, fixed, layer, global } = definition
    const rows = rowsByCommand.get(id)
    if (
      aliasOf ||
      unlisted ||
      unansweredCommands.has(id) ||
      !rows ||
      (desktopOnly && !isDesktop) ||
      (devOnly && !isDevelopment)
    )
      return []
    // The catalogue may name an alias before its command.
    const ordered = [...rows.filter((row) => row.id === id), ...rows.filter((row) => row.id !== id)]
    return [
      {
        id,
        label,
        group,
        defaults: ordered.filter((row) => row.combo && !definitions.get(row.id)?.unlisted).map(({ combo }) => combo),
        fixed: fixed === true,
        layer: layer ?? 'renderer',
        global: global === true,
        desktopOnly: desktopOnly === true,
      },
    ]
  })
}
