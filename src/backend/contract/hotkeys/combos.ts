/**
 * A key combination: modifiers and one key, joined by `+`. `Mod` is Command on macOS and Control elsewhere, `Ctrl` is
 * Control everywhere. The space bar is a space after the last `+`.
 */
export interface Combo {
  mod: boolean
  ctrl: boolean
  alt: boolean
  shift: boolean
  /** The key in lower case; empty when the combination has modifiers only. */
  key: string
}

export function parseCombo(text: string): Combo {
  const [modifiers = ''] = /^(?:(?:Mod|Ctrl|Alt|Shift)(?:\+|$))*/.exec(text) ?? []
  const held = new Set(modifiers.split('+'))
  return {
    mod: held.has('Mod'),
    ctrl: held.has('Ctrl'),
    alt: held.has('Alt'),
    shift: held.has('Shift'),
    key: text.slice(modifiers.length).toLowerCase(),
  }
}

/** Whether two combinations are the same keys on the keyboard. Except on macOS, `Mod` and `Ctrl` are one key. */
export function isSameChord(a: Combo, b: Combo, isMac: boolean): boolean {
  const sameControl = isMac ? a.mod === b.mod && a.ctrl === b.ctrl : (a.mod || a.ctrl) === (b.mod || b.ctrl)
  return sameControl && a.alt === b.alt && a.shift === b.shift && a.key === b.key
}
