/*
 * The button that shows and hides the settings. The toggle supplies the state and the action, and
 * `aria-pressed` follows whether the settings are shown.
 */
import { Settings } from 'lucide-react'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import type { TopBarSlot } from '#ui/foundation/slots/slots.ts'
import { useSettingsToggle } from '#ui/shell/commands/settings-toggle.ts'
import { CommandButton, useAriaKeyShortcuts } from './command-button.tsx'

function useSettingsButton() {
  const { isAvailable, isShown, toggle } = useSettingsToggle()
  return {
    isAvailable,
    onClick: toggle,
    pressed: isShown,
    label: useTranslation()('settings.title'),
    ariaKeyshortcuts: useAriaKeyShortcuts('open-settings'),
  }
}

function SettingsButton() {
  const { isAvailable, onClick, pressed, label, ariaKeyshortcuts } = useSettingsButton()
  // The hooks have all run by now, so leaving here keeps their order. `CommandButton` and its
  // glide are not mounted while the settings are unavailable.
  if (!isAvailable) return null
  return (
    <CommandButton
      command="open-settings"
      label={label}
      variant="ghost"
      iconOnly
      aria-pressed={pressed}
      aria-keyshortcuts={ariaKeyshortcuts}
      onClick={onClick}
    >
      <Settings aria-hidden />
    </CommandButton>
  )
}

export default { side: 'end', order: 90, Component: SettingsButton } satisfies TopBarSlot
