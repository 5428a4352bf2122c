/*
 * Lays out the settings page for tasks in three sections: how new tasks start, how the page of a
 * task behaves, and the groups. The controls read and write their settings themselves, so the page
 * passes them nothing.
 */
import { SettingsSection } from '#ui/components/settings/settings-section.tsx'
import { useSettingsSections } from '#ui/shell/hooks/use-settings-sections.ts'
import {
  NewTaskPanelControl,
  PreviewAutoOpenControl,
  TaskOpenTargetControl,
  TaskTabsControls,
  TaskWorkingCopyControl,
} from '../general/task-controls.tsx'
import { TaskGroups } from './task-groups.tsx'
import { TaskNamingControl } from './task-naming.tsx'
import { BranchPrefixPointer, DefaultAgentPointer } from './task-pointers.tsx'
import { TasksFolderControl } from './tasks-folder.tsx'

export default function TasksSettingsPage() {
  // Looks up a section's props by its id. TaskGroups does this for itself, because it adds a
  // button to its section.
  const section = useSettingsSections()
  return (
    <>
      <SettingsSection {...section('new-tasks')}>
        <DefaultAgentPointer />
        <BranchPrefixPointer />
        <TaskNamingControl />
        <TaskWorkingCopyControl />
        <TasksFolderControl />
      </SettingsSection>
      <SettingsSection {...section('task-page')}>
        <TaskOpenTargetControl />
        <TaskTabsControls />
        <PreviewAutoOpenControl />
        <NewTaskPanelControl />
      </SettingsSection>
      <TaskGroups />
    </>
  )
}
