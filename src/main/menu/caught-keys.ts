import type { CaughtKey, KeyPress } from '#platform/page.ts'
import { matchesCombo, readKeyCombo, typedWithShift } from '#ui/components/primitives/hotkeys/key-combo.ts'

/** The key presses that a page has to hand over for a combination: exactly those that `isPressOf` takes for it. */
export function toCaughtKeys(combo: string, isMac: boolean): CaughtKey[] {
  const { mod, ctrl, alt, shift, key, code, isCharacter } = readKeyCombo(combo)
  const held = { ...(isMac ? { meta: mod, control: ctrl } : { control: mod || ctrl }), alt, shift }
  const shifted = isCharacter && !shift && typedWithShift.test(key) ? [{ ...held, key, shift: true }] : []
  if (!code) return [{ ...held, key }, ...shifted]
  return isCharacter
    ? [{ ...held, key, code }, ...shifted]
    : [
        { ...held, key },
        { ...held, code },
      ]
}

export function isPressOf(combo: string, press: KeyPress, isMac: boolean): boolean {
  const { key, code, meta: metaKey, control: ctrlKey, alt: altKey, shift: shiftKey } = press
  return matchesCombo({ key, code, metaKey, ctrlKey, altKey, shiftKey }, combo, isMac)
}
