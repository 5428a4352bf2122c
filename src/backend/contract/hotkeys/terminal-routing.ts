import { HotkeyCatalog, type HotkeyBinding, type KeyRouting } from './catalog.ts'
import { isSameChord, parseCombo, type Combo } from './combos.ts'

/** The keys that make control characters together with Control, which shells and terminal programs act on. */
const terminalControlKeys = /^[a-z[\]\\ ]$/
const keysTerminalsGiveUp = /^f[168]$/
/** The keys that a text field uses to move, delete, select all, copy, paste and undo. */
const textFieldKeys = /^(?:arrow(?:up|down|left|right)|home|end|backspace|delete|[acvxyz])$/

/**
 * Whether a focused terminal keeps a combination or gives it up. An entry that uses the combination decides alone,
 * first one of the bindings in force, then one of the built-in defaults; other combinations go by their key.
 */
export function terminalKeyRouting(text: string, bindings: readonly HotkeyBinding[], isMac: boolean): KeyRouting {
  const combo = parseCombo(text)
  const entry = findBinding(bindings, combo, isMac) ?? findBinding(HotkeyCatalog, combo, isMac)
  return onlyTrue(entry ?? routingByKey(combo))
}

function findBinding(bindings: readonly HotkeyBinding[], combo: Combo, isMac: boolean): HotkeyBinding | undefined {
  return bindings.find(
    (binding) =>
      binding.combo !== '' &&
      !(isMac ? binding.nonMacOnly : binding.macOnly) &&
      isSameChord(parseCombo(binding.combo), combo, isMac),
  )
}

function routingByKey({ mod, ctrl, alt, shift, key }: Combo): KeyRouting {
  return {
    terminalKeepsCtrl: (mod || ctrl) && !shift && !alt && terminalControlKeys.test(key),
    terminalYieldsAlways: keysTerminalsGiveUp.test(key) || (ctrl && !mod && !alt && key === 'tab'),
    yieldsToTextField: textFieldKeys.test(key),
  }
}

function onlyTrue({ terminalKeepsCtrl, terminalYieldsAlways, yieldsToTextField }: KeyRouting): KeyRouting {
  return {
    ...(terminalKeepsCtrl && { terminalKeepsCtrl }),
    ...(terminalYieldsAlways && { terminalYieldsAlways }),
    ...(yieldsToTextField && { yieldsToTextField }),
  }
}
