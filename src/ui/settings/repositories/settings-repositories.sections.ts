/*
 * Declares the sections of the repositories settings page by id, with the message keys for their
 * titles and descriptions; `satisfies` checks the object against the registry's type without
 * widening it.
 */
import type { SettingsPageEntry } from '#ui/foundation/settings/settings-registry.ts'

export default {
  descriptionKey: 'settings.repositories.description',
  sections: [
    { id: 'repositories', titleKey: 'settings.repositories.sectionTitle' },
    { id: 'projects', titleKey: 'settings.projects.title', descriptionKey: 'settings.projects.description' },
    { id: 'worktrees', titleKey: 'settings.worktrees.title', descriptionKey: 'settings.worktrees.help' },
    { id: 'repositories-root', titleKey: 'settings.section.repositoriesRoot' },
    { id: 'trusted-folders', titleKey: 'repo.trustedFolders.title', descriptionKey: 'repo.trustedFolders.description' },
  ],
} satisfies SettingsPageEntry
