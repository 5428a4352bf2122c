/*
 * Lets the person pick a folder from the known repositories, type a whole path, or browse for one
 * in the directory picker. The three ways end in the same callback with a path, and the parent
 * holds the value. Only the open state and the search text live here, and both are reset together.
 * What is typed decides which extra rows the menu shows under the repositories.
 */
import { ChevronDown, FolderGit2, FolderOpen, FolderSearch } from 'lucide-react'
import { useState } from 'react'
import type { RepoRecord } from '#common/repositories/catalog.ts'
import { repoDisplayNames } from '#common/repositories/display-names.ts'
import { isWholePath } from '#ui/components/directory-picker/picker-paths.ts'
import { useDirectoryPicker } from '#ui/components/directory-picker/use-directory-picker.ts'
import { DropdownMenu, DropdownMenuTrigger } from '#ui/components/menus/dropdown-menu.tsx'
import { PickerActionRow, PickerItemText, PickerMenuContent } from '#ui/components/menus/picker.tsx'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { iconClass } from '#ui/components/primitives/icons/icon-class.ts'
import {
  CommandInput,
  CommandItem,
  CommandItems,
  CommandList,
  matchesSearch,
} from '#ui/components/surfaces/command-list.tsx'
import { shortenHome, useHomeFolder } from '#ui/foundation/home-folder.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import styles from '../automations.module.css'

interface FolderChoiceProps {
  id: string
  /**
   * The chosen repo must be an element of this very list. The check mark compares by identity, so
   * an equal copy would show its name on the button but leave its row unchecked.
   */
  repos: readonly RepoRecord[]
  /** The one that is chosen, unless it is another folder. */
  repo: RepoRecord | undefined
  /**
   * An empty string stands for no folder. The button then shows its text as empty, and the row for
   * clearing the choice is left out.
   */
  value: string
  /** What no folder means, where one isn't needed. */
  withoutFolder: string | undefined
  invalid: boolean
  onChange: (path: string) => void
}

/** One of the known repositories, or any other folder of this machine. */
export function FolderChoice({ id, repos, repo, value, withoutFolder, invalid, onChange }: FolderChoiceProps) {
  const t = useTranslation()
  const picker = useDirectoryPicker()
  const home = useHomeFolder()
  const [isOpen, setOpen] = useState(false)
  const [search, setSearch] = useState('')
  const names = repoDisplayNames(repos)
  const nameOf = (each: RepoRecord) => names.get(each.id) ?? each.name
  // Holds the full path and the one shortened by the home folder, so either spelling finds the
  // repository. The rows and the test for no match must use this same text, or the hint could
  // contradict the list.
  const textOf = (each: RepoRecord) => `${nameOf(each)} ${each.path} ${shortenHome(each.path, home)}`
  const label = t('automations.runsIn.folder')
  const empty = withoutFolder ?? t('automations.runsIn.choose')
  // The name of the repository goes first, then the shortened path, and the text for no folder
  // last. The last step uses || because an empty string has to fall through too.
  const shown = repo ? nameOf(repo) : shortenHome(value, home) || empty
  const typed = search.trim()

  // Clears the search on opening and on closing, so the menu starts with the full list each time.
  const toggle = (open: boolean) => {
    setOpen(open)
    setSearch('')
  }
  // Closes the menu by hand, as it is controlled here, and this also drops the search text.
  const choose = (path: string) => {
    toggle(false)
    onChange(path)
  }
  // The menu closes before the picker is awaited, so the two aren't open together. The picker
  // starts at the current folder if there is one. If it returns nothing, the value stays as it
  // was.
  async function browse() {
    toggle(false)
    const folder = await picker.pick({ defaultPath: value || undefined })
    if (folder) onChange(folder)
  }
  // A typed whole path adds a row that uses it as it is, and the hint for no match is then left
  // out, as there is something to choose. That row gets the untrimmed search as its search text,
  // so the filter of the list doesn't hide it, while the trimmed path is what is chosen. The row
  // for browsing appears only while nothing is typed.
  return (
    <DropdownMenu open={isOpen} onOpenChange={toggle}>
      <DropdownMenuTrigger asChild>
        <Button
          id={id}
          variant="outline"
          title={value || undefined}
          aria-label={`${label}: ${shown}`}
          aria-invalid={invalid || undefined}
          className={styles.choice}
        >
          <span className={styles.choiceText} data-empty={value === '' || undefined}>
            {shown}
          </span>
          <ChevronDown aria-hidden className={iconClass()} />
        </Button>
      </DropdownMenuTrigger>
      <PickerMenuContent side="bottom" align="start">
        <CommandList resetKey={search}>
          <CommandInput
            aria-label={t('automations.runsIn.find')}
            placeholder={t('automations.runsIn.find')}
            value={search}
            onValueChange={setSearch}
          />
          <CommandItems aria-label={label}>
            {withoutFolder && value !== '' && <CommandItem onSelect={() => choose('')}>{withoutFolder}</CommandItem>}
            {repos.map((each) => (
              <CommandItem
                key={each.id}
                value={textOf(each)}
                aria-checked={each === repo}
                onSelect={() => choose(each.path)}
              >
                <FolderGit2 aria-hidden />
                <PickerItemText name={nameOf(each)} description={shortenHome(each.path, home)} />
              </CommandItem>
            ))}
            {isWholePath(typed) && (
              <PickerActionRow
                icon={<FolderOpen aria-hidden />}
                label={t('automations.runsIn.use', { path: typed })}
                searchText={search}
                divider={false}
                onSelect={() => choose(typed)}
              />
            )}
            {!isWholePath(typed) && !repos.some((each) => matchesSearch(textOf(each), typed)) && (
              <p className={styles.hint}>{t('automations.runsIn.none')}</p>
            )}
            {typed === '' && (
              <PickerActionRow
                icon={<FolderSearch aria-hidden />}
                label={t('taskComposer.place.choose')}
                divider={repos.length > 0}
                onSelect={() => void browse()}
              />
            )}
          </CommandItems>
        </CommandList>
      </PickerMenuContent>
    </DropdownMenu>
  )
}
