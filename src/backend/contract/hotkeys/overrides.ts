/** The user's own combinations by command id, all of a command's at once. Other commands keep their defaults. */
export type HotkeyOverrides = Readonly<Record<string, readonly string[]>>

export const hotkeyOverridesKey = 'hotkeys.overrides'

export function isHotkeyOverrides(value: unknown): value is HotkeyOverrides {
  if (typeof value !== 'object' || value === null || Array.isArray(value)) return false
  return Object.values(value).every(
    (combos) => Array.isArray(combos) && combos.every((combo) => typeof combo === 'string'),
  )
}
