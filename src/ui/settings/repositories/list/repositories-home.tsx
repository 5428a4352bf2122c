/*
 * Lays out the lists and settings that stand on the repositories page while no single item is
 * open. It holds no data itself: each list and row does its own reading and writing. What leads to
 * another view goes through `open`, which is handed to the location and project lists and called
 * directly by the buttons for a new project and for cleaning up. The anchors carry the setting ids
 * under which parts of the page are known, and the branch prefix sits in one block with its
 * conflicts because the second depends on the value of the first.
 */
import { FolderSearch, Plus } from 'lucide-react'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { SettingsSection } from '#ui/components/settings/settings-section.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { SettingText } from '#ui/settings/frame/setting-text.tsx'
import { SettingAnchor } from '#ui/components/settings/setting-anchor.tsx'
import { useSettingsSections } from '#ui/shell/hooks/use-settings-sections.ts'
import type { RepositoriesView } from '../page-view.ts'
import { ProjectList } from '../projects/project-list.tsx'
import { RepositoriesRootRow } from '../roots/repositories-root-row.tsx'
import { TrustedFolderList } from '../roots/trusted-folders.tsx'
import { WorktreeRootRow } from '../roots/worktree-root-row.tsx'
import { LocationSection } from './location-list.tsx'
import { PrefixConflicts } from './prefix-conflicts.tsx'

export function RepositoriesHome({ open }: { open: (view: RepositoriesView) => void }) {
  const t = useTranslation()
  // Gives the props of a section by its id. They are spread first, so a `surface` or `aside`
  // written after them wins over one of the same name.
  const section = useSettingsSections()
  return (
    <>
      <SettingAnchor settingId="repositories.list">
        <LocationSection open={open} />
      </SettingAnchor>
      <SettingAnchor settingId="projects.list">
        <SettingsSection
          {...section('projects')}
          surface="plain"
          aside={
            <Button size="sm" data-opens="new-project" onClick={() => open({ kind: 'new-project' })}>
              <Plus aria-hidden />
              {t('settings.projects.new')}
            </Button>
          }
        >
          <ProjectList open={open} />
        </SettingsSection>
      </SettingAnchor>
      <SettingsSection
        {...section('worktrees')}
        aside={
          <SettingAnchor settingId="repositories.worktree-cleanup">
            <Button size="sm" data-opens="clean-up" onClick={() => open({ kind: 'clean-up' })}>
              <FolderSearch aria-hidden />
              {t('settings.worktrees.open')}
            </Button>
          </SettingAnchor>
        }
      >
        <SettingText settingId="repositories.worktree-idle-days" />
      </SettingsSection>
      <SettingsSection {...section('repositories-root')}>
        <RepositoriesRootRow />
        <WorktreeRootRow />
        <div>
          <SettingText settingId="tasks.branch-prefix" />
          <PrefixConflicts />
        </div>
      </SettingsSection>
      <SettingsSection {...section('trusted-folders')} surface="plain">
        <TrustedFolderList />
      </SettingsSection>
    </>
  )
}
