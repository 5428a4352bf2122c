/*
 * Declares the sections of the tasks page, in the order in which the page shows them.
 */
import type { SettingsPageEntry } from '#ui/foundation/settings/settings-registry.ts'

export default {
  sections: [
    { id: 'new-tasks', titleKey: 'settings.tasks.newTasks' },
    { id: 'task-page', titleKey: 'settings.section.taskPage' },
    { id: 'task-groups', titleKey: 'settings.tasks.groups' },
  ],
} satisfies SettingsPageEntry
