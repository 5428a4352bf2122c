import { SettingSwitch } from '#ui/components/settings/setting-controls.tsx'

/** Whether windows on other machines show this desktop's pages, or those of the machine. */
export const AlwaysDesktopUiSetting = () => <SettingSwitch settingId="remote.always-desktop-ui" />
