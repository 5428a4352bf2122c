/*
 * Lets the person choose the folder for tasks. The stored key and both texts come from the same
 * settings entry whose id the anchor carries, so the control and the links to it mean the same
 * setting.
 */
import { settings } from '#contract/settings/values.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { FolderControl } from '../frame/folder-control.tsx'
import { SettingAnchor } from '#ui/components/settings/setting-anchor.tsx'

export function TasksFolderControl() {
  const t = useTranslation()
  const { key, labelKey, descriptionKey } = settings['defaults.tasks-root']
  return (
    <SettingAnchor settingId="defaults.tasks-root">
      <FolderControl settingKey={key} label={t(labelKey)} help={t(descriptionKey)} />
    </SettingAnchor>
  )
}
