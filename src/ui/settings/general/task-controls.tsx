/*
 * Draws the controls for how tasks open and show their work. The choice controls share one
 * pattern: a list of allowed values from the settings contract becomes cards, and the message keys
 * are built from each value. A value added to such a list therefore needs a label and a hint
 * message too. SettingChoice and SettingSwitch are given the id of a setting and no change
 * handler, so storing is left to them.
 */
import {
  newTaskPanelPlacements,
  previewAutoOpenModes,
  taskOpenTargets,
  workingCopyModes,
} from '#contract/settings/choices.ts'
import { settings } from '#contract/settings/values.ts'
import { useSettingWithLocal } from '#ui/foundation/settings/app-settings.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { SettingChoice, SettingSwitch } from '#ui/components/settings/setting-controls.tsx'

/**
 * The value 'worktree', for instance, leads to the keys settings.taskWorkingCopy.worktree.label
 * and settings.taskWorkingCopy.worktree.hint. The help is null, so the hints on the cards carry
 * the explanation.
 */
export function TaskWorkingCopyControl() {
  const t = useTranslation()
  return (
    <SettingChoice
      settingId="tasks.working-copy"
      as="cards"
      help={null}
      fallback="worktree"
      options={workingCopyModes.map((value) => ({
        value,
        label: t(`settings.taskWorkingCopy.${value}.label`),
        description: t(`settings.taskWorkingCopy.${value}.hint`),
      }))}
    />
  )
}

export function NewTaskPanelControl() {
  const t = useTranslation()
  return (
    <SettingChoice
      settingId="tasks.new-task-panel"
      as="cards"
      help={null}
      fallback="beside-focused"
      options={newTaskPanelPlacements.map((value) => ({
        value,
        label: t(`settings.newTaskPanel.${value}.label`),
        description: t(`settings.newTaskPanel.${value}.hint`),
      }))}
    />
  )
}

export function TaskOpenTargetControl() {
  const t = useTranslation()
  return (
    <SettingChoice
      settingId="tasks.open-target"
      as="cards"
      help={t('settings.taskOpenTarget.help')}
      fallback="auto"
      options={taskOpenTargets.map((value) => ({
        value,
        label: t(`settings.taskOpenTarget.${value}.label`),
        description: t(`settings.taskOpenTarget.${value}.hint`),
      }))}
    />
  )
}

/**
 * The help is left out here and not set to null, so SettingChoice decides what stands in its
 * place.
 */
export function PreviewAutoOpenControl() {
  const t = useTranslation()
  return (
    <SettingChoice
      settingId="tasks.preview-auto-open"
      as="cards"
      fallback="changes"
      options={previewAutoOpenModes.map((value) => ({
        value,
        label: t(`settings.previewAutoOpen.${value}.label`),
        description: t(`settings.previewAutoOpen.${value}.hint`),
      }))}
    />
  )
}

/** Previews are tabs of their own, so their switch waits for the tabs. */
export function TaskTabsControls() {
  const t = useTranslation()
  // Anything but true counts as off, a value that is still undefined included. Turning the tabs
  // off just disables the second switch and explains why; nothing here changes what is stored for
  // it.
  const hasTabs = useSettingWithLocal(settings['tasks.tabs'].key).value === true
  const previewHelp = t('settings.previewTabs.help')
  return (
    <>
      <SettingSwitch settingId="tasks.tabs" />
      <SettingSwitch
        settingId="tasks.preview-tabs"
        disabled={!hasTabs}
        description={hasTabs ? previewHelp : `${previewHelp} ${t('settings.previewTabs.needsTabs')}`}
      />
    </>
  )
}
