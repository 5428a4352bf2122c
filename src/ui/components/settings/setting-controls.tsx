/*
 * Connects settings of the catalogue to controls: the stored value is read by key, replaced by a
 * default when it doesn't fit, and shown; a change goes back through `mutate` as JSON.
 * `SettingSwitch` looks up a boolean setting and hands it to `BooleanSettingGroup`, which also
 * works with a bare key. `SettingChoice` does the same for an enum and draws it in one of four
 * ways. In both, the key also selects the save status shown beside the control.
 */
import { useId, type ReactNode } from 'react'
import type { SettingDefinition } from '#contract/settings/definitions.ts'
import { validateSettingValue } from '#contract/settings/validate.ts'
import { settings, type SettingId } from '#contract/settings/values.ts'
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from '../inputs/select.tsx'
import { ChoiceCards, RadioCardGroup, SegmentedChoice } from './choices.tsx'
import { SettingField } from './setting-field.tsx'
import { SwitchRow } from './switch-row.tsx'
import { SettingsGroup } from '../surfaces/groups.tsx'
import { useSetSetting, useSettingWithLocal } from '#ui/foundation/settings/app-settings.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { SettingAnchor } from './setting-anchor.tsx'

interface BooleanSettingGroupProps {
  settingKey: string
  defaultValue: boolean
  /** Puts the row under a title of its own. */
  title?: string
  label: string
  description?: ReactNode
  /** The switch's id. */
  id?: string
  disabled?: boolean
}

/**
 * Only a real boolean counts as stored: with nothing there, or a string such as 'true', the switch
 * shows `defaultValue`. That default is displayed but not written; a write happens when the switch
 * is moved. `title` is taken out here, and the rest goes to the `SwitchRow` as it is.
 */
export function BooleanSettingGroup({ settingKey, defaultValue, title, ...row }: BooleanSettingGroupProps) {
  const { value } = useSettingWithLocal(settingKey)
  const { mutate } = useSetSetting()
  const control = (
    <SwitchRow
      {...row}
      settingKey={settingKey}
      checked={typeof value === 'boolean' ? value : defaultValue}
      onCheckedChange={(checked) => mutate({ key: settingKey, value: JSON.stringify(checked) })}
    />
  )
  return title ? <SettingsGroup title={title}>{control}</SettingsGroup> : control
}

/**
 * Maps each id to itself if its setting's type has the given kind and to `never` otherwise, then
 * reads out all the values as a union, from which `never` drops out. A setting of another kind is
 * thus a type error at the call.
 */
type SettingsOfKind<Kind extends string> = {
  [Id in SettingId]: (typeof settings)[Id]['type'] extends { kind: Kind } ? Id : never
}[SettingId]

/** A switch of the catalogue, with its texts, its default and its anchor. */
export function SettingSwitch({
  settingId,
  description,
  disabled = false,
}: {
  settingId: SettingsOfKind<'boolean'>
  /** In place of the catalogue's. */
  description?: ReactNode
  disabled?: boolean
}) {
  const t = useTranslation()
  // The description key is left in `setting` because not every boolean setting has one; the `in`
  // check below narrows the type before it is read. A `description` of null falls back to the
  // catalogue's text, unlike `help` in `SettingChoice`, where null means none.
  const { key, defaultValue, labelKey, ...setting } = settings[settingId]
  return (
    <SettingAnchor settingId={settingId}>
      <BooleanSettingGroup
        settingKey={key}
        defaultValue={defaultValue}
        label={t(labelKey)}
        description={description ?? ('descriptionKey' in setting ? t(setting.descriptionKey) : undefined)}
        disabled={disabled}
      />
    </SettingAnchor>
  )
}

export interface SettingOption<Value extends string> {
  value: Value
  label: string
  /** A sentence, with `cards`. */
  description?: string
  /** A small drawing, with `pictures`. */
  preview?: ReactNode
}

type ChoiceSettingId = SettingsOfKind<'enum'>
/**
 * The union of the values the enum lists, so `options` and `fallback` can't name one that the
 * setting doesn't have.
 */
type ChoiceOf<Id extends ChoiceSettingId> = (typeof settings)[Id]['type']['values'][number]

interface SettingChoiceProps<Id extends ChoiceSettingId> {
  settingId: Id
  options: readonly SettingOption<ChoiceOf<Id>>[]
  /** In force while nothing of the options is stored. */
  fallback: ChoiceOf<Id>
  as: 'select' | 'segments' | 'cards' | 'pictures'
  /** In place of the catalogue's; null for none. */
  help?: ReactNode
  hideLabel?: boolean
}

/** A choice of the catalogue, with its texts and its anchor. */
export function SettingChoice<Id extends ChoiceSettingId>({
  settingId,
  options,
  fallback,
  as,
  help,
  hideLabel = false,
}: SettingChoiceProps<Id>) {
  const t = useTranslation()
  const id = useId()
  // The annotation widens the entry to the general definition, so that `descriptionKey` can be
  // read even where a setting has none.
  const { key, type, labelKey, descriptionKey }: Omit<SettingDefinition, 'kind' | 'id'> = settings[settingId]
  const { value: stored } = useSettingWithLocal(key)
  const { mutate } = useSetSetting()
  // A stored value outside `options` counts as none. With options 'a' and 'b', a stored 'c' shows
  // `fallback`, and the stored 'c' stays until something is chosen.
  const value = options.find((option) => option.value === stored)?.value ?? fallback
  const choose = (next: string) => {
    // Null from the validation means the value is accepted; anything else drops the change without
    // a write. A string is stored with its JSON quotes, so row becomes "row".
    if (validateSettingValue(type, next) === null) mutate({ key, value: JSON.stringify(next) })
  }
  const label = t(labelKey)
  return (
    <SettingAnchor settingId={settingId}>
      <SettingField
        label={label}
        hideLabel={hideLabel}
        htmlFor={id}
        help={help === undefined && descriptionKey ? t(descriptionKey) : help}
        settingKey={key}
        layout={as === 'cards' || as === 'pictures' ? 'stack' : 'row'}
      >
        {as === 'select' && (
          <Select value={value} onValueChange={choose}>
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
        )}
        {as === 'segments' && (
          <SegmentedChoice id={id} ariaLabel={label} value={value} options={options} onChange={choose} />
        )}
        {as === 'cards' && (
          <RadioCardGroup
            id={id}
            value={value}
            options={options.map(({ label: title, ...option }) => ({ ...option, title }))}
            onValueChange={choose}
          />
        )}
        {as === 'pictures' && (
          <ChoiceCards
            ariaLabel={label}
            value={value}
            options={options.map(({ preview = null, ...option }) => ({ ...option, preview }))}
            onChange={choose}
          />
        )}
      </SettingField>
    </SettingAnchor>
  )
}
