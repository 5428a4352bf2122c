/*
 * Renders one setting with its label, id, control and, if changed, a reset button. The type of the
 * setting picks the control: a switch for booleans, a list for enums and a text field for the
 * rest. Switch and list read the current value by the setting's key and store a new one as JSON
 * text at once, without a draft. Resetting clears the stored value instead of writing the default.
 */
import { useId } from 'react'
import { notificationSwitchInForce } from '#common/settings/notification-preferences.ts'
import type { SettingDefinition } from '#contract/settings/definitions.ts'
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from '#ui/components/inputs/select.tsx'
import { Switch } from '#ui/components/inputs/switch.tsx'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { ControlField, settingsTextStyles } from '#ui/components/settings/setting-field.tsx'
import { useClearSetting, useSetSetting, useSettingWithLocal } from '#ui/foundation/settings/app-settings.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useNotificationSettingValues } from '#ui/foundation/settings/notification-values.ts'
import { SettingTextInput } from '../frame/setting-text.tsx'
import styles from './advanced.module.css'

interface AdvancedSettingRowProps {
  entry: SettingDefinition
  name: string
  description: string | undefined
  /**
   * Worked out by groupAdvancedRows: something is stored and it differs from the default. It
   * decides whether there is a reset button.
   */
  changed: boolean
}

/** A setting as it is stored, whichever page is its home. */
export function AdvancedSettingRow({ entry, name, description, changed }: AdvancedSettingRowProps) {
  const id = useId()
  // The label's id names the list and the text field, whose controls refer to it. The
  // description's id is passed on only if there is a description, so that helpId doesn't point to
  // a missing element.
  const [labelId, descriptionId] = [`${id}-label`, `${id}-description`]
  return (
    <li className={styles.row}>
      <div className={styles.words}>
        <label id={labelId} htmlFor={id} className={settingsTextStyles.label}>
          {name}
        </label>
        <code>{entry.id}</code>
        {description && (
          <p id={descriptionId} className={settingsTextStyles.help}>
            {description}
          </p>
        )}
      </div>
      <div className={styles.control}>
        {changed && <AdvancedResetButton settingKey={entry.key} name={name} />}
        <ControlField
          controlId={id}
          helpId={description ? descriptionId : undefined}
          settingKey={entry.key}
          saveLabel={name}
        >
          {entry.type.kind === 'boolean' ? (
            <BooleanControl id={id} entry={entry} name={name} />
          ) : entry.type.kind === 'enum' ? (
            <EnumControl id={id} entry={entry} labelId={labelId} />
          ) : (
            <SettingTextInput id={id} setting={entry} labelledBy={labelId} />
          )}
        </ControlField>
      </div>
    </li>
  )
}

/**
 * The visible text is the same in each row, so the accessible name adds the setting's name to tell
 * the buttons apart.
 */
function AdvancedResetButton({ settingKey, name }: { settingKey: string; name: string }) {
  const t = useTranslation()
  const { mutate: clear } = useClearSetting()
  return (
    <Button
      size="xs"
      variant="plain"
      aria-label={t('settings.advanced.resetNamed', { name })}
      onClick={() => clear(settingKey)}
    >
      {t('settings.advanced.reset')}
    </Button>
  )
}

function BooleanControl({ id, entry, name }: { id: string; entry: SettingDefinition; name: string }) {
  const { value } = useSettingWithLocal(entry.key)
  const switches = useNotificationSettingValues()
  // A notification that was never set follows others.
  const inForce = notificationSwitchInForce(entry.key, (key) => switches?.[key])
  const { mutate } = useSetSetting()
  // The stored value wins, then the one in force, then the default. With nothing stored and true
  // in force, the switch is on even if the default is null. Comparing with true shows a null as
  // off.
  return (
    <Switch
      id={id}
      aria-label={name}
      checked={(value ?? inForce ?? entry.defaultValue) === true}
      onCheckedChange={(checked) => mutate({ key: entry.key, value: JSON.stringify(checked) })}
    />
  )
}

/** Stands for null, as the list can't hold it. */
const none = ' none'

/**
 * Values pass through the list as plain texts and are stored as JSON. A choice of dark would be
 * stored as "dark" with its quotes, while `none` becomes the bare text null, so it can't be mixed
 * up with a word.
 */
function EnumControl({ id, entry, labelId }: { id: string; entry: SettingDefinition; labelId: string }) {
  const t = useTranslation()
  // The default steps in for undefined only. A stored null stays null and is shown as the entry
  // for none.
  const { value = entry.defaultValue } = useSettingWithLocal(entry.key)
  const { mutate } = useSetSetting()
  // Narrows the type so that values and nullable can be read. It stands after the hooks, which
  // must run on each render.
  if (entry.type.kind !== 'enum') return null
  const { values, nullable } = entry.type
  // A stored value that isn't among the allowed ones gives undefined here, and the list then gets
  // an empty text instead of a value it doesn't offer.
  const shown = value === null ? none : values.find((each) => each === value)
  return (
    <Select
      value={shown ?? ''}
      onValueChange={(next) => mutate({ key: entry.key, value: next === none ? 'null' : JSON.stringify(next) })}
    >
      <SelectTrigger id={id} aria-labelledby={`${labelId} ${id}`}>
        <SelectValue placeholder={t('settings.advanced.notSet')} />
      </SelectTrigger>
      <SelectContent>
        {nullable && <SelectItem value={none}>{t('settings.advanced.none')}</SelectItem>}
        {values.map((each) => (
          <SelectItem key={each} value={each}>
            {each}
          </SelectItem>
        ))}
      </SelectContent>
    </Select>
  )
}
