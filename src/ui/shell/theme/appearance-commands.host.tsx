import { themeModes } from '#contract/settings/choices.ts'
import type { HostSlot } from '#ui/foundation/slots/slots.ts'
import { useAppCommand } from '#ui/shell/commands/app-command.ts'
import { useStoreThemeValue } from './settings/use-store-theme-value.ts'

/** Light, dark or as the system has it, from the palette or by a key of one's own. */
function AppearanceCommands() {
  const store = useStoreThemeValue()
  for (const mode of themeModes) {
    // oxlint-disable-next-line react-hooks/rules-of-hooks -- as many on every render
    useAppCommand(`appearance-${mode}`, () => store('themeMode', mode))
  }
  return null
}

export default { windows: ['main'], gates: 'inside', Component: AppearanceCommands } satisfies HostSlot
