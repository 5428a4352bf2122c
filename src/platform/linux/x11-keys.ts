import { parseCombo } from '#contract/hotkeys/combos.ts'

/** The bits by which X11 tells which modifiers are held. */
export const modifierBits = { shift: 1, capsLock: 2, control: 4, alt: 8 }

/** The names that X11 has for keys without a character, by ours. */
const specialKeys: Record<string, number> = {
  backspace: 0xff08,
  tab: 0xff09,
  enter: 0xff0d,
  escape: 0xff1b,
  home: 0xff50,
  arrowleft: 0xff51,
  arrowup: 0xff52,
  arrowright: 0xff53,
  arrowdown: 0xff54,
  pageup: 0xff55,
  pagedown: 0xff56,
  end: 0xff57,
  insert: 0xff63,
  delete: 0xffff,
}
const numLock = 0xff7f
const f1 = 0xffbe

/** What a keyboard has: the symbols on each key, and the keys of each modifier. */
export interface Keyboard {
  firstKeycode: number
  symbols: readonly (readonly number[])[]
  modifiers: readonly (readonly number[])[]
}

/** Null when the keyboard lacks the key. */
export function findKey(accelerator: string, keyboard: Keyboard): { keycode: number; modifiers: number } | null {
  const { key, mod, ctrl, alt, shift } = parseCombo(accelerator)
  const symbol = symbolOf(key)
  // The first column is what the key gives by itself; a keyboard of another script has Latin letters further on.
  const at = [0, 1, 2, 3, 4, 5, 6, 7]
    .map((column) => (symbol === null ? -1 : keyboard.symbols.findIndex((symbols) => symbols[column] === symbol)))
    .find((found) => found >= 0)
  if (at === undefined) return null
  const held = [mod || ctrl ? modifierBits.control : 0, alt ? modifierBits.alt : 0, shift ? modifierBits.shift : 0]
  return { keycode: keyboard.firstKeycode + at, modifiers: held.reduce((all, bit) => all | bit) }
}

/** A key is grabbed for one exact state of the keyboard, so each state of the two locks needs a grab of its own. */
export function lockStates({ firstKeycode, symbols, modifiers }: Keyboard): number[] {
  const numLockKey = firstKeycode + symbols.findIndex((each) => each.includes(numLock))
  const row = modifiers.findIndex((keycodes) => keycodes.includes(numLockKey))
  const numLockBit = row < 0 ? 0 : 1 << row
  return [...new Set([0, modifierBits.capsLock, numLockBit, modifierBits.capsLock | numLockBit])]
}

function symbolOf(key: string): number | null {
  const functionKey = /^f(\d{1,2})$/.exec(key)
  if (functionKey) return f1 + Number(functionKey[1]) - 1
  if (key in specialKeys) return specialKeys[key]!
  const code = key.codePointAt(0) ?? 0
  if (key !== String.fromCodePoint(code)) return null
  // Latin characters are their own symbols; the others stand above this mark.
  return code < 0x100 ? code : 0x01000000 + code
}
