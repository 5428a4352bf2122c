import { toast } from '#ui/components/toasts/toast.tsx'
import { useSetSetting } from '#ui/foundation/settings/app-settings.ts'
import { translate } from '#ui/foundation/settings/locale.tsx'

/** Stores one of the settings that make up the theme, and says when that failed. */
export function useStoreThemeValue(): (key: string, value: string) => void {
  const { mutateAsync } = useSetSetting()
  return (key, value) =>
    void mutateAsync({ key, value: JSON.stringify(value) }).catch((cause: unknown) =>
      toast.error({ id: 'theme-not-saved', title: translate('settings.theme.saveFailed'), cause }),
    )
}
