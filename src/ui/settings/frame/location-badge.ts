/*
 * Works out the host name that a settings page shows as a badge, or undefined when none is due. A
 * name needs a remote binding with a named connection; after that, the page's section ids select
 * its settings from the catalogue, and their scopes decide.
 */
import { settingScope } from '#contract/settings/catalog.ts'
import { settings } from '#contract/settings/values.ts'
import { getHostBridge } from '#ui/foundation/host-bridge.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import type { SettingsSectionEntry } from '#ui/foundation/settings/settings-registry.ts'

/** In a window that shows another machine: whose settings the page changes, when it isn't this device's alone. */
export function useLocationBadge(sections: readonly SettingsSectionEntry[]): string | undefined {
  const t = useTranslation()
  const host = getHostBridge()
  const name = host?.bindingKind === 'remote' ? host.remote?.connection?.name : undefined
  if (name === undefined) return undefined
  const shown = Object.values(settings).filter(({ sectionId }) => sections.some(({ id }) => id === sectionId))
  // `every` is true for an empty list, so the length is checked too: a page without catalogue
  // settings keeps its badge. One setting of another scope among device preferences is enough to
  // show it as well.
  const isDeviceOnly = shown.length > 0 && shown.every((setting) => settingScope(setting) === 'device-preferences')
  return isDeviceOnly ? undefined : t('settings.location.host', { host: name })
}
