/*
 * Draws the notification settings in two sections: the grid with its further switches, and the
 * notices on phones. Titles and ids come from the sections file, looked up by id.
 */
import { SettingsSection } from '#ui/components/settings/settings-section.tsx'
import { PhoneNotices } from '#ui/remote/access/phone-notices.tsx'
import { SettingSwitch } from '#ui/components/settings/setting-controls.tsx'
import { useSettingsSections } from '#ui/shell/hooks/use-settings-sections.ts'
import { hasAppIcon } from './has-app-icon.ts'
import { NotificationGridConnected } from './notification-grid.tsx'

export default function NotificationSettingsPage() {
  const section = useSettingsSections()
  // The badge switch is drawn under the same test that the section's draws function uses, so both
  // must change together.
  return (
    <>
      <SettingsSection {...section('system-notifications')}>
        <NotificationGridConnected />
        <SettingSwitch settingId="notifications.sound" />
        <SettingSwitch settingId="notifications.watched-task" />
        {hasAppIcon() && <SettingSwitch settingId="notifications.app-icon-badge" />}
      </SettingsSection>
      <SettingsSection {...section('phone-notifications')}>
        <PhoneNotices />
      </SettingsSection>
    </>
  )
}
