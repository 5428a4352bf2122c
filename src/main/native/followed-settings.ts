/*
 * Connects the theme provider to the database, the theme folder and the backend's events, and
 * hands its record to the windows. A settings change or a finished listing runs `presetThemeBoot`,
 * which asks the provider for its record and presets it on the page of each open window. The
 * provider is also stored in the shared state.
 */
import { windowPresets } from '#contract/desktop-channels/host-bridge.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { BackendRoot } from '#backend/server/backend-root.ts'
import type { Shell } from '#platform/shell.ts'
import { toBootBlob } from '#ui/shell/theme/apply/compose-theme.ts'
import type { DesktopShellState } from '../windows/shell-state.ts'
import { themeBootProvider, type ThemeBootProvider } from './theme-boot.ts'

export interface FollowedSettingsOptions {
  shell: Pick<Shell, 'windows'>
  root: Pick<BackendRoot, 'db' | 'events' | 'userThemes'>
  state: DesktopShellState
  logger: ScopedLogger
}

/** Keeps the first frame's theme in step with the settings. */
export function followSettings({ shell, root, state, logger }: FollowedSettingsOptions): ThemeBootProvider {
  const { db, events } = root
  const onSettingsChanged = (listener: () => void) => {
    events.on('settings-changed', listener)
    return () => events.off('settings-changed', listener)
  }

  const themeBoot = themeBootProvider({
    readSetting: (key) => db.getSetting(key),
    listUserThemes: async () => (await root.userThemes.list()).families.flatMap(({ themes }) => themes.map(toBootBlob)),
    shippedThemeIds: [],
    onSettingsChanged,
    onUserThemesChanged(listener) {
      events.on('user-themes-changed', listener)
      return () => events.off('user-themes-changed', listener)
    },
    onListed: presetThemeBoot,
    logger,
  })
  state.themeBoot = themeBoot
  let known = ''
  // Must come after the provider is created: its own listener for this event drops the cached
  // record, and `current()` then builds one from the new settings.
  onSettingsChanged(presetThemeBoot)
  function presetThemeBoot() {
    const record = themeBoot.current()
    // Settings that have nothing to do with themes end here.
    if (JSON.stringify(record) === known) return
    known = JSON.stringify(record)
    for (const { page } of shell.windows()) page.preset(windowPresets.themeBoot, record)
  }
  return themeBoot
}
