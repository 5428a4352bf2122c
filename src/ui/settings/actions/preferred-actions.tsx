/*
 * Lets a person choose the action that comes first for tasks, issues and pull requests, and switch
 * the automatic pick on or off. PreferredActions hands each kind the actions that apply to it, and
 * each PreferredAction reads and stores its own setting. Nothing is held in local state: a choice
 * goes to the settings and comes back through useSettingWithLocal.
 */
import { useId } from 'react'
import type { ActionTarget, PromptPreset } from '#contract/prompts/presets.ts'
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from '#ui/components/inputs/select.tsx'
import { SettingField } from '#ui/components/settings/setting-field.tsx'
import { SettingsSection } from '#ui/components/settings/settings-section.tsx'
import { useSetSetting, useSettingWithLocal } from '#ui/foundation/settings/app-settings.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { autoPickKey, preferredActionKeys, sortActions } from '#ui/work/items/preferred-actions.ts'
import { SettingAnchor } from '#ui/components/settings/setting-anchor.tsx'
import { BooleanSettingGroup } from '#ui/components/settings/setting-controls.tsx'
import { useSettingsSections } from '#ui/shell/hooks/use-settings-sections.ts'

/** Which action comes first for each kind of item. */
export function PreferredActions({ actions }: { actions: readonly PromptPreset[] }) {
  const t = useTranslation()
  const section = useSettingsSections()
  return (
    <SettingAnchor settingId="actions.preferred">
      <SettingsSection {...section('preferred-actions')}>
        {(['task', 'issue', 'pr'] as const).map((kind) => (
          <PreferredAction key={kind} kind={kind} actions={actions.filter(({ targets }) => targets.includes(kind))} />
        ))}
        <BooleanSettingGroup
          settingKey={autoPickKey}
          defaultValue
          label={t('actions.settings.autoPick')}
          description={t('actions.settings.autoPickHelp')}
        />
      </SettingsSection>
    </SettingAnchor>
  )
}

/**
 * Each kind has a setting key of its own, so a change for issues leaves tasks and pull requests
 * alone. The chosen id is stored as JSON text, with its quotes.
 */
function PreferredAction({ kind, actions }: { kind: ActionTarget; actions: readonly PromptPreset[] }) {
  const t = useTranslation()
  const id = useId()
  const key = preferredActionKeys[kind]
  const { value } = useSettingWithLocal(key)
  const { mutate: store } = useSetSetting()
  // The selected entry is the head of the sorted list and not the stored value itself, so there is
  // a selection even when nothing has been chosen yet. The options below keep the order of the
  // actions prop.
  const [first] = sortActions(actions, kind, value)
  // With no action for this kind there is nothing to choose, so the whole row is left out.
  if (!first) return null
  return (
    <SettingField label={t(`settings.actions.target.${kind}`)} htmlFor={id} settingKey={key}>
      <Select value={first.id} onValueChange={(next) => store({ key, value: JSON.stringify(next) })}>
        <SelectTrigger id={id}>
          <SelectValue />
        </SelectTrigger>
        <SelectContent>
          {actions.map((action) => (
            <SelectItem key={action.id} value={action.id}>
              {action.title}
            </SelectItem>
          ))}
        </SelectContent>
      </Select>
    </SettingField>
  )
}
