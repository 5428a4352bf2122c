/*
 * Shows a setting as a select in which one option means that nothing is stored. The stored value
 * picks the option shown; choosing another writes it as JSON text, while choosing `unset` clears
 * the key instead.
 */
import { useId } from 'react'
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from '#ui/components/inputs/select.tsx'
import { SettingField } from '#ui/components/settings/setting-field.tsx'
import { useClearSetting, useSetSetting, useSettingWithLocal } from '#ui/foundation/settings/app-settings.ts'
import { SettingAnchor } from '#ui/components/settings/setting-anchor.tsx'

interface SettingSelectProps {
  settingId: string
  settingKey: string
  label: string
  hideLabel?: boolean
  help: string
  /** The first one is in force while nothing else of them is stored. */
  options: readonly { value: string; label: string }[]
  /** The option that stores nothing. */
  unset: string
}

/** A choice for which "nothing is stored" has a meaning of its own. */
export function SettingSelect({ settingId, settingKey: key, options, unset, ...field }: SettingSelectProps) {
  // Ties the field's label to the select's trigger.
  const id = useId()
  const { value: stored } = useSettingWithLocal(key)
  const { mutate: store } = useSetSetting()
  const { mutate: clear } = useClearSetting()
  // A stored value that matches no option falls back to the first, just as a missing one does.
  // `options` must therefore not be empty. With options 'auto' and 'on', a stored 'off' shows
  // 'auto', and the store is left untouched until the person chooses.
  const { value } = options.find((option) => option.value === stored) ?? options[0]!
  return (
    <SettingAnchor settingId={settingId}>
      <SettingField {...field} htmlFor={id} settingKey={key}>
        <Select
          value={value}
          onValueChange={(next) => (next === unset ? clear(key) : store({ key, value: JSON.stringify(next) }))}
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
