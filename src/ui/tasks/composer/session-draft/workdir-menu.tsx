/*
 * Shows where a new session will work as a button, and opens a searchable menu under it with the
 * existing places first and then the repositories in which a new worktree can be made. The choice
 * stays with the parent: it comes in as `chosen` and `targetRepo`, and a pick goes out through the
 * callbacks. The component's own state is whether the menu is open and what was typed. Where both
 * choices are set, `targetRepo` wins in the label, the icon and the marked row.
 */
import { Folder, FolderGit2, FolderPlus, House, TriangleAlert } from 'lucide-react'
import { useState } from 'react'
import type { RepoRecord } from '#common/repositories/catalog.ts'
import { repoDisplayNames } from '#common/repositories/display-names.ts'
import type { Translator } from '#contract/messages/translator.ts'
import { DropdownMenu, DropdownMenuTrigger } from '#ui/components/menus/dropdown-menu.tsx'
import { PickerActionRow, PickerItemText, PickerMenuContent } from '#ui/components/menus/picker.tsx'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { ChevronDownIcon } from '#ui/components/primitives/icons/glyphs.tsx'
import {
  CommandInput,
  CommandItem,
  CommandItems,
  CommandList,
  matchesSearch,
} from '#ui/components/surfaces/command-list.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import type { SessionPlaceRow } from '#ui/session/workspace/sources/session-places.ts'
import { shortDisplayPath } from '#ui/session/workspace/external/short-display-path.ts'
import styles from './session-draft.module.css'

interface WorkdirMenuProps {
  /**
   * Rows appear in the order given here; the search narrows them but doesn't sort them.
   */
  workdirs: readonly SessionPlaceRow[]
  /** Where a worktree can be made. */
  repos: readonly RepoRecord[]
  /**
   * Undefined while nothing is chosen. The button then shows the `none` text, unless `targetRepo`
   * is set.
   */
  chosen: SessionPlaceRow | undefined
  /** The repository in which the session gets a new worktree. */
  targetRepo: RepoRecord | undefined
  /**
   * Marks the trigger with `aria-disabled`, which by itself doesn't take a button out of the tab
   * order, and disables the rows of places and repositories.
   */
  disabled: boolean
  /**
   * Called after the menu has been told to close, as are the two callbacks below.
   */
  onPickWorkdir: (workdir: SessionPlaceRow) => void
  onPickRepo: (repo: RepoRecord) => void
  onAdd: () => void
}

/**
 * The test of `worktreeId` comes first, so it decides before `isFolder` is looked at.
 */
export const WorkdirIcon = ({ workdir: { isFolder, gone, worktreeId } }: { workdir: SessionPlaceRow }) => {
  const Icon = worktreeId === '' ? House : isFolder ? Folder : FolderGit2
  // A folder that is gone isn't dimmed. In the menu, rows that are gone get the warning sign
  // instead of this icon, so there the dimming shows on the trigger.
  return <Icon aria-hidden className={gone && !isFolder ? styles.dimmed : undefined} />
}

/** The name of a repository's own folder says all that its repository's name would. */
const aboutOf = (t: Translator, { gone, name, sub, worktreePath }: SessionPlaceRow) =>
  gone ? t('taskComposer.where.gone') : sub === name ? shortDisplayPath(worktreePath) : sub

/** Where a new session of a task works: in one of the task's places, or in a new worktree. */
export function WorkdirMenu(props: WorkdirMenuProps) {
  const { workdirs, repos, chosen, targetRepo, disabled, onPickWorkdir, onPickRepo, onAdd } = props
  const t = useTranslation()
  const [isOpen, setOpen] = useState(false)
  const [search, setSearch] = useState('')
  const names = repoDisplayNames(repos)
  // Falls back on the plain name for a repository that the map has no entry for.
  const nameOf = (repo: RepoRecord) => names.get(repo.id) ?? repo.name
  // Compares keys, so the chosen row doesn't count as its own namesake. With nothing chosen no
  // name matches, and this is false.
  const hasNamesake = workdirs.some(({ key, name }) => key !== chosen?.key && name === chosen?.name)
  // With two places called `main`, the name alone wouldn't tell them apart, so the label becomes
  // the display name of the chosen one's repository. If that repository isn't among `repos`, the
  // place's own name is used after all.
  const chosenName = (hasNamesake && names.get(chosen?.repoId ?? '')) || chosen?.name
  const label = targetRepo
    ? t('taskComposer.where.newIn', { name: nameOf(targetRepo) })
    : (chosenName ?? t('taskComposer.where.none'))
  // Serves picks as well as dismissals through `onOpenChange`. Clearing the search here means that
  // the menu doesn't open next time with an old filter.
  function close(): void {
    setOpen(false)
    setSearch('')
  }
  // Builds a handler for a row. The open state is controlled here, so a pick has to close the menu
  // itself; it does so before it tells the parent.
  const pick = (run: () => void) => () => {
    close()
    run()
  }
  // The fallback for `sub` keeps the word "undefined" out of the searched text.
  const found = workdirs.filter(({ name, sub }) => matchesSearch(`${name} ${sub ?? ''}`, search))
  // Searches the full path although the row shows a shortened one, so a folder that the short form
  // may leave out can still be found.
  const foundRepos = repos.filter((repo) => matchesSearch(`${nameOf(repo)} ${repo.path}`, search))
  return (
    <DropdownMenu open={isOpen} onOpenChange={(open) => (open ? setOpen(true) : close())}>
      <DropdownMenuTrigger asChild>
        <Button
          variant="quiet"
          size="sm"
          aria-disabled={disabled || undefined}
          aria-label={`${t('taskComposer.where')}: ${label}`}
          className={styles.where}
        >
          {targetRepo || !chosen ? <FolderGit2 aria-hidden /> : <WorkdirIcon workdir={chosen} />}
          <span>{label}</span>
          <ChevronDownIcon size="sm" />
        </Button>
      </DropdownMenuTrigger>
      <PickerMenuContent side="bottom" className={styles.places}>
        <CommandList filtersItself>
          <CommandInput
            aria-label={t('taskComposer.where')}
            placeholder={t('taskComposer.place.list')}
            value={search}
            onValueChange={setSearch}
          />
          <CommandItems aria-label={t('taskComposer.where')}>
            {found.map((workdir) => (
              <CommandItem
                key={workdir.key}
                disabled={disabled}
                aria-current={(!targetRepo && workdir.key === chosen?.key) || undefined}
                onSelect={pick(() => onPickWorkdir(workdir))}
              >
                {workdir.gone ? <TriangleAlert aria-hidden /> : <WorkdirIcon workdir={workdir} />}
                <PickerItemText name={workdir.name} description={aboutOf(t, workdir)} />
              </CommandItem>
            ))}
            {foundRepos.length > 0 && <p className={styles.heading}>{t('taskComposer.where.newWorktree')}</p>}
            {foundRepos.map((repo) => (
              <CommandItem
                key={repo.id}
                disabled={disabled}
                aria-current={repo.id === targetRepo?.id || undefined}
                onSelect={pick(() => onPickRepo(repo))}
              >
                <FolderPlus aria-hidden />
                <PickerItemText name={nameOf(repo)} description={shortDisplayPath(repo.path)} />
              </CommandItem>
            ))}
            {search === '' && (
              <PickerActionRow
                icon={<FolderPlus aria-hidden />}
                label={t('taskComposer.where.add')}
                onSelect={pick(onAdd)}
              />
            )}
          </CommandItems>
        </CommandList>
      </PickerMenuContent>
    </DropdownMenu>
  )
}
