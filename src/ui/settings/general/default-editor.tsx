import { defaultApp } from '#contract/settings/choices.ts'
import { settings } from '#contract/settings/values.ts'
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from '#ui/components/inputs/select.tsx'
import { SettingField } from '#ui/components/settings/setting-field.tsx'
import { useInstalledEditors } from '#ui/foundation/host/installed-editors.ts'
import { useClearSetting, useSetSetting, useSettingWithLocal } from '#ui/foundation/settings/app-settings.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useLastEditor } from '#ui/shell/hosts/last-editor.ts'
import { SettingAnchor } from '../frame/setting-anchor.tsx'

const { key } = settings['general.default-editor']
const id = 'default-editor-select'
/** Nothing is stored: the editor that was used last opens the files, or else the first that is found. */
const automatic = 'automatic'

export function DefaultEditorControl() {
  const t = useTranslation()
  const editors = useInstalledEditors()
  const { value: stored } = useSettingWithLocal(key)
  const { mutate: store } = useSetSetting()
  const { mutate: clear } = useClearSetting()
  const last = useLastEditor()
  const targets = [
    ...editors.map(({ id: value, name: label }) => ({ value, label })),
    { value: defaultApp, label: t('settings.defaultEditor.system') },
  ]
  const { label: name } = targets.find((target) => target.value === last) ?? targets[0]!
  const options =
    editors.length > 0
      ? [{ value: automatic, label: t('settings.defaultEditor.firstFound', { name }) }, ...targets]
      : targets
  const fallback = options[0]!.value
  const value = options.some((option) => option.value === stored) ? (stored as string) : fallback
  return (
    <SettingAnchor settingId="general.default-editor">
      <SettingField
        label={t('settings.defaultEditor.label')}
        hideLabel
        htmlFor={id}
        help={t('settings.catalog.general.default-editor.description')}
        settingKey={key}
      >
        <Select
          value={value}
          onValueChange={(next) => (next === automatic ? clear(key) : store({ key, value: JSON.stringify(next) }))}
        >
          <SelectTrigger id={id}>
            <SelectValue />
          </SelectTrigger>
          <SelectContent>
            {options.map((option) => (
              <SelectItem key={option.value} value={option.value}>
                {option.label}
              </SelectItem>
            ))}
          </SelectContent>
        </Select>
      </SettingField>
    </SettingAnchor>
  )
}
