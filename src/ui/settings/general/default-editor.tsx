/*
 * Lets the user choose which app opens files. The installed editors and the entry for defaultApp
 * form the targets, and one more option in front stands for the unset setting. Its label names the
 * target that would be taken at present.
 */
import { defaultApp } from '#contract/settings/choices.ts'
import { settings } from '#contract/settings/values.ts'
import { useInstalledEditors } from '#ui/foundation/host/installed-editors.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useLastEditor } from '#ui/shell/hosts/last-editor.ts'
import { SettingSelect } from '../frame/setting-select.tsx'

/** Nothing is stored: the editor that was used last opens the files, or else the first that is found. */
const automatic = 'automatic'

export function DefaultEditorControl() {
  const t = useTranslation()
  const editors = useInstalledEditors()
  const last = useLastEditor()
  const targets = [
    ...editors.map(({ id: value, name: label }) => ({ value, label })),
    { value: defaultApp, label: t('settings.defaultEditor.system') },
  ]
  // The entry for defaultApp is in the list even without editors, so targets[0] exists. With
  // editors a and b, a last editor of b names b, and one that is no longer installed names a.
  const { label: name } = targets.find((target) => target.value === last) ?? targets[0]!
  const options =
    editors.length > 0
      ? [{ value: automatic, label: t('settings.defaultEditor.firstFound', { name }) }, ...targets]
      : targets
  return (
    <SettingSelect
      settingId="general.default-editor"
      settingKey={settings['general.default-editor'].key}
      label={t('settings.defaultEditor.label')}
      hideLabel
      help={t('settings.catalog.general.default-editor.description')}
      unset={automatic}
      options={options}
    />
  )
}
