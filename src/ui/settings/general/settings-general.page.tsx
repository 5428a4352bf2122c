/*
 * Lays out the general settings page by putting each control into its section.
 */
import { SettingsSection } from '#ui/components/settings/settings-section.tsx'
import { SettingSwitch } from '#ui/components/settings/setting-controls.tsx'
import { useSettingsSections } from '#ui/shell/hooks/use-settings-sections.ts'
import { DefaultEditorControl } from './default-editor.tsx'
import { InsightsRetentionControl } from './insights-retention.tsx'
import { LanguageControl } from './language.tsx'

export default function GeneralSettingsPage() {
  // The ids passed to section are those listed in settings-general.sections.ts, so renaming one
  // there means renaming it here. The two that depend on the host bridge have their isAvailable
  // check in that list and not on this page.
  const section = useSettingsSections()
  return (
    <>
      <SettingsSection {...section('language')}>
        <LanguageControl />
      </SettingsSection>
      <SettingsSection {...section('windows')}>
        <SettingSwitch settingId="general.restore-windows" />
        <SettingSwitch settingId="general.custom-folder-picker" />
      </SettingsSection>
      <SettingsSection {...section('default-editor')}>
        <DefaultEditorControl />
      </SettingsSection>
      <SettingsSection {...section('insights')}>
        <InsightsRetentionControl />
      </SettingsSection>
    </>
  )
}
