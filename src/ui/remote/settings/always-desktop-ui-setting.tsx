import { SettingSwitch } from '#ui/settings/frame/setting-controls.tsx'

/** Whether windows on other machines show this desktop's pages, or those of the machine. */
export const AlwaysDesktopUiSetting = () => <SettingSwitch settingId="remote.always-desktop-ui" />
