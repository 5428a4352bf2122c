import { defaultApp } from '#contract/settings/choices.ts'
import { settings } from '#contract/settings/values.ts'
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from '#ui/components/inputs/select.tsx'
import { SettingField } from '#ui/components/settings/setting-field.tsx'
import { useInstalledEditors } from '#ui/foundation/host/installed-editors.ts'
import { useClearSetting, useSetSetting, useSettingWithLocal } from '#ui/foundation/settings/app-settings.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { SettingAnchor } from '../frame/setting-anchor.tsx'

const { key } = settings['general.default-editor']
const id = 'default-editor-select'
/** Nothing is stored: the first editor that is found opens the files. */
const firstFound = 'first-found'

export function DefaultEditorControl() {
  const t = useTranslation()
  const editors = useInstalledEditors()
  const { value: stored } = useSettingWithLocal(key)
  const { mutate: store } = useSetSetting()
  const { mutate: clear } = useClearSetting()
  const options = [
    { value: firstFound, label: t('settings.defaultEditor.firstFound', { name: editors[0]?.name ?? '' }) },
    ...editors.map(({ id: value, name: label }) => ({ value, label })),
    { value: defaultApp, label: t('settings.defaultEditor.system') },
  ].filter(({ value }) => value !== firstFound || editors.length > 0)
  const fallback = editors.length > 0 ? firstFound : defaultApp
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
          onValueChange={(next) => (next === firstFound ? clear(key) : store({ key, value: JSON.stringify(next) }))}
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
