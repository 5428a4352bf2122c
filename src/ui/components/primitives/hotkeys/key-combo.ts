import { parseCombo, type Combo } from '#contract/hotkeys/combos.ts'

export type KeyPress = Pick<KeyboardEvent, 'key' | 'code' | 'metaKey' | 'ctrlKey' | 'altKey' | 'shiftKey'>

interface KeyCombo extends Combo {
  /** The physical key on a US keyboard; null for keys that are named the same everywhere. */
  code: string | null
  /** Meant is the character, wherever a keyboard has it, and not the place of the key. */
  isCharacter: boolean
}

const punctuationCodes: Readonly<Record<string, string>> = {
  ' ': 'Space',
  ',': 'Comma',
  '.': 'Period',
  '/': 'Slash',
  ';': 'Semicolon',
  "'": 'Quote',
  '[': 'BracketLeft',
  ']': 'BracketRight',
  '\\': 'Backslash',
  '`': 'Backquote',
  '-': 'Minus',
  '=': 'Equal',
}

/** On some keyboard at least: many a European one has `/` on a digit's key, and a French one `.` beside it. */
export const typedWithShift = /^[~!@#$%^&*()_+{}|:"<>?/.]$/
const printableAscii = /^[!-~]$/

export const isMacPlatform = () => navigator.platform.startsWith('Mac')
export const isWindowsPlatform = () => navigator.platform.startsWith('Win')

/** Whether a key press is this combination; see the contract's `combos.ts` for how it is written. */
export function matchesCombo(event: KeyPress, text: string, isMac = isMacPlatform()): boolean {
  const combo = readKeyCombo(text)
  if (isMac) {
    if (combo.mod !== event.metaKey || combo.ctrl !== event.ctrlKey) return false
  } else if ((combo.mod || combo.ctrl) !== event.ctrlKey || event.metaKey) return false
  if (combo.alt !== event.altKey) return false

  if (combo.shift !== event.shiftKey) {
    return !combo.shift && combo.isCharacter && typedWithShift.test(combo.key) && event.key === combo.key
  }
  if (event.key.toLowerCase() === combo.key) return true
  // Where the layout yields a Latin character, that alone counts: another key has the one that is meant.
  return event.code === combo.code && !(combo.isCharacter && printableAscii.test(event.key))
}

const keyCombos = new Map<string, KeyCombo>()

export function readKeyCombo(text: string): KeyCombo {
  const known = keyCombos.get(text)
  if (known) return known
  const combo = parseCombo(text)
  const isLetter = /^[a-z]$/.test(combo.key)
  const isDigit = /^\d$/.test(combo.key)
  const keyCombo = {
    ...combo,
    code: codeOf(combo.key),
    // Digits are typed with Shift on some keyboards, and Shift turns `[` into `{`: there the place of the key is meant.
    isCharacter: isLetter || (combo.key.length === 1 && !isDigit && !combo.shift),
  }
  keyCombos.set(text, keyCombo)
  return keyCombo
}

function codeOf(key: string): string | null {
  if (/^[a-z]$/.test(key)) return `Key${key.toUpperCase()}`
  if (/^\d$/.test(key)) return `Digit${key}`
  return punctuationCodes[key] ?? null
}
