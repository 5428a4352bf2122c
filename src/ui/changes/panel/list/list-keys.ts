import type { Translator } from '#contract/messages/translator.ts'
import { comboKeycaps } from '#ui/components/primitives/hotkeys/combo-text.ts'
import { isMacPlatform } from '#ui/components/primitives/hotkeys/key-combo.ts'

/** While a row of changes has the focus. A letter would look for a name. */
export const listKeys = { toggleStage: ['Mod+Shift+Enter'], discard: ['Delete', 'Mod+Backspace'] } as const

export function listKeyText(t: Translator, name: keyof typeof listKeys): string {
  const isMac = isMacPlatform()
  return comboKeycaps(listKeys[name][0], { isMac, t })
    .map(({ symbol }) => symbol)
    .join(isMac ? '' : '+')
}
