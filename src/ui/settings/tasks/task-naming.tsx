import { useModelStatus } from '#ui/work/git/sync-reads.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { SettingSwitch } from '#ui/components/settings/setting-controls.tsx'

/** A model writes the names, and until one is set, the switch changes nothing. */
export function TaskNamingControl() {
  const t = useTranslation()
  const needsModel = useModelStatus().data?.configured === false
  const note = t('settings.features.aiTaskNaming.needsModel', { page: t('settings.page.agent-tools') })
  return (
    <SettingSwitch
      settingId="tasks.ai-naming"
      disabled={needsModel}
      description={needsModel ? `${t('settings.features.aiTaskNaming.description')} ${note}` : undefined}
    />
  )
}
