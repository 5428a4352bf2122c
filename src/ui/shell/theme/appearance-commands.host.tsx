import { themeModes } from '#contract/settings/choices.ts'
import { toast } from '#ui/components/toasts/toast.tsx'
import { useSetSetting } from '#ui/foundation/settings/app-settings.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import type { HostSlot } from '#ui/foundation/slots/slots.ts'
import { useAppCommand } from '#ui/shell/commands/app-command.ts'

/** Light, dark or as the system has it, from the palette or by a key of one's own. */
function AppearanceCommands() {
  const t = useTranslation()
  const { mutateAsync } = useSetSetting()
  for (const mode of themeModes) {
    const choose = () =>
      void mutateAsync({ key: 'themeMode', value: JSON.stringify(mode) }).catch((cause: unknown) =>
        toast.error({ id: 'theme-not-saved', title: t('settings.theme.saveFailed'), cause }),
      )
    // oxlint-disable-next-line react-hooks/rules-of-hooks -- as many on every render
    useAppCommand(`appearance-${mode}`, choose)
  }
  return null
}

export default { windows: ['main'], gates: 'inside', Component: AppearanceCommands } satisfies HostSlot
