/*
 * Turns a keydown event into the search action it stands for, or into nothing. findActionFor rules
 * out events that aren't for it, then takes Escape, then walks a fixed table of commands whose
 * combos come from the given bindings, and last holds back the browser's own search key. It only
 * decides; the caller stops the event and carries the action out.
 */
import type { HotkeyBindings } from '#ui/components/primitives/hotkeys/bindings.ts'
import { indexHotkeyDefinitions } from '#ui/components/primitives/hotkeys/bindings.ts'
import { isMacPlatform, matchesCombo } from '#ui/components/primitives/hotkeys/key-combo.ts'

export type FindAction =
  | 'close'
  | 'open'
  | 'next'
  | 'previous'
  | 'matchCase'
  | 'wholeWord'
  | 'regex'
  | 'onlyInChanges'
  | 'swallow'

interface TableEntry {
  command: string
  action: FindAction
  needsOpenBar?: boolean
  repeats?: boolean
}

const table: readonly TableEntry[] = [
  { command: 'code-find', action: 'open' },
  { command: 'code-find-next', action: 'next', repeats: true },
  { command: 'code-find-previous', action: 'previous', repeats: true },
  { command: 'code-find-match-case', action: 'matchCase', needsOpenBar: true },
  { command: 'code-find-whole-word', action: 'wholeWord', needsOpenBar: true },
  { command: 'code-find-regex', action: 'regex', needsOpenBar: true },
  { command: 'code-find-only-in-changes', action: 'onlyInChanges', needsOpenBar: true },
]

/** The browser's own search sees only the few lines that are drawn. */
const browserFind = 'Mod+F'

interface KeyContext {
  isOpen: boolean
  offersScope: boolean
  bindings: HotkeyBindings
  isMac?: boolean
}

export function findActionFor(event: KeyboardEvent, context: KeyContext): FindAction | undefined {
  const { isOpen, offersScope, bindings, isMac = isMacPlatform() } = context
  // While an input method composes text, keys such as Escape belong to it and must not close the
  // bar.
  if (event.defaultPrevented || event.isComposing) return undefined
  if (isOpen && event.key === 'Escape') return 'close'
  const { rowsByCommand } = indexHotkeyDefinitions(bindings, isMac)
  const entry = table.find(({ command, action, needsOpenBar, repeats }) => {
    // An entry that doesn't apply now is passed over, so a later one with the same combo can still
    // match.
    if ((needsOpenBar && !isOpen) || (action === 'onlyInChanges' && !offersScope)) return false
    if (event.repeat && !repeats) return false
    return rowsByCommand.get(command)?.some(({ combo }) => combo !== '' && matchesCombo(event, combo, isMac))
  })
  if (entry) return entry.action
  // Reached when no usable entry has the combo, for example once code-find is bound to another
  // key.
  return !event.repeat && matchesCombo(event, browserFind, isMac) ? 'swallow' : undefined
}
