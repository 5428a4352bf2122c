/*
 * Offers a menu that searches known repositories and folders and also accepts a path or a clone
 * address typed into the same field. Known places go through take, which closes the menu and
 * reports them at once. A path has to be looked up first, so its promise is given to onOpening and
 * the result arrives later, by which time the menu may be closed. Clone addresses are passed on as
 * text without being looked up here. Search text and problem message share one life: each change
 * of the text, and each opening or closing, clears the message.
 */
import { Download, Ellipsis, Folder, FolderGit2, FolderOpen, FolderSearch } from 'lucide-react'
import { useState } from 'react'
import type { AddedLocation } from '#common/repositories/catalog.ts'
import { repoDisplayNames } from '#common/repositories/display-names.ts'
import { isWholePath } from '#ui/components/directory-picker/picker-paths.ts'
import { DropdownMenu, DropdownMenuTrigger } from '#ui/components/menus/dropdown-menu.tsx'
import { PickerActionRow, PickerItemText, PickerMenuContent } from '#ui/components/menus/picker.tsx'
import {
  CommandInput,
  CommandItem,
  CommandItems,
  CommandList,
  matchesSearch,
} from '#ui/components/surfaces/command-list.tsx'
import { toast } from '#ui/components/toasts/toast.tsx'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { shortenHome, useHomeFolder } from '#ui/foundation/home-folder.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useLatest } from '#ui/foundation/helpers/use-latest.ts'
import { useFsResources, useRepositoryList } from '#ui/work/tasks/places.ts'
import { useOpenFolderPick } from '#ui/tasks/dialogs/add/locations/use-open-folder-pick.ts'
import { AddRepoTab } from '#ui/work/composer/composer-card.tsx'
import styles from './new-task.module.css'

/**
 * The other kinds of AddedLocation stand for paths that gave nothing to pick; openPath turns those
 * into a message.
 */
type FoundPlace = Extract<AddedLocation, { kind: 'repo' | 'folder' }>

interface PlacePickerProps {
  onPick: (place: FoundPlace) => void
  /** A place is looked up. Resolves to whether it was picked. */
  onOpening: (opening: Promise<boolean>) => void
  onClone: (url: string) => void
  /** Opens the dialog with everything that a task can be given. */
  onMore: () => void
}

/**
 * Needs one of the listed schemes or the short form user@host:path, and no spaces. So me@box:app
 * counts as an address, while box/app is just searched for.
 */
const isCloneUrl = (text: string) => /^(?:(?:https?|ssh|git|file):\/\/|[\w.-]+@[\w.-]+:)\S+$/i.test(text)
/**
 * Limits the rows that are drawn. The cut comes after filtering and sorting, so an older place
 * beyond it can still be found by typing.
 */
const shownPlaces = 100

/** Adds a repository or folder to a new task: one that is known, one of this machine, or one that is cloned first. */
export function PlacePicker({ onPick, onOpening, onClone, onMore }: PlacePickerProps) {
  const t = useTranslation()
  const { app } = useBackendClient()
  const [isOpen, setOpen] = useState(false)
  const [search, setSearch] = useState('')
  const [problem, setProblem] = useState<string>()
  // openPath waits for an answer, and the isOpen it closed over is that of the render in which it
  // began. This gives it the current value.
  const isOpenNow = useLatest(isOpen)
  const { data: repos = [] } = useRepositoryList()
  const { data: resources = [] } = useFsResources()
  // A folder chosen this way goes straight to onPick without passing through take, so the row that
  // starts it closes the menu itself.
  const folder = useOpenFolderPick(onPick)
  const home = useHomeFolder()
  const names = repoDisplayNames(repos)
  // Matching and the path and address checks use the trimmed text; the field keeps what was typed.
  const text = search.trim()

  // The search has to be emptied here, because this component stays mounted while the menu is
  // closed and would show the old text next time.
  function close(): void {
    setOpen(false)
    write('')
  }
  // A problem belongs to the path that was typed, so it goes with the first change of it.
  function write(next: string): void {
    setSearch(next)
    setProblem(undefined)
  }
  // Closes first, so that a focus set by onPick goes to the prompt while the menu is already on
  // its way out.
  function take(place: FoundPlace): void {
    close()
    onPick(place)
  }
  // Takes the path first and the cause second, which may be a caught error or a translated reason.
  const tellFailure = (path: string) => (err: unknown) =>
    toast.error({ title: t('taskComposer.place.openFailed', { path }), cause: err })
  // Resolves to true once the place was picked and to false in every other case, errors included.
  // The composer relies on this: false withdraws a send that waits for the place, and a rejection
  // would leave it waiting.
  async function openPath(path: string): Promise<boolean> {
    try {
      const added = await app.addLocationByPath(path)
      if (added.kind === 'repo' || added.kind === 'folder') {
        take(added)
        return true
      }
      // 'missing' has its own message; whatever else isn't a repository or folder gets the one for
      // no folder.
      const reason = t(added.kind === 'missing' ? 'taskComposer.place.missing' : 'taskComposer.place.noFolder', {
        path,
      })
      // With the menu open the reason is shown under the field, where the path can be corrected.
      // With the menu closed nobody would see it there, so a toast tells it.
      if (isOpenNow.current) setProblem(reason)
      else tellFailure(path)(reason)
    } catch (err) {
      // A thrown error is told by a toast whether or not the menu is open.
      tellFailure(path)(err)
    }
    return false
  }

  // Puts repositories and folders into one shape for filtering and sorting, latest usedAt first.
  // Folders that belong to a task are left out. A typed path must be the beginning of a place's
  // full or shortened path, so /a/b finds /a/bc but not /x/a/b; other text is matched against name
  // and path together.
  const places = [
    ...repos.map((repo) => ({
      kind: 'repo' as const,
      id: repo.id,
      name: names.get(repo.id) ?? repo.name,
      path: repo.path,
      place: { kind: 'repo', repo } as const,
      usedAt: repo.lastActivityAt,
    })),
    ...resources
      .filter(({ kind, ownerTaskId }) => kind === 'folder' && ownerTaskId === null)
      .map((resource) => ({
        kind: 'folder' as const,
        id: resource.id,
        name: resource.name,
        path: resource.path,
        place: { kind: 'folder', resource } as const,
        usedAt: resource.lastActivityAt,
      })),
  ]
    .filter(({ name, path }) =>
      isWholePath(text)
        ? [path, shortenHome(path, home)].some((each) => each.startsWith(text))
        : matchesSearch(`${name} ${path}`, text),
    )
    .toSorted((one, other) => other.usedAt.localeCompare(one.usedAt))
    .slice(0, shownPlaces)

  // The rows below depend on the text: a whole path can be opened, an address cloned, and an empty
  // field offers the folder dialog and everything else. The row for a path has no closing step of
  // its own, since take closes the menu on success and a failure needs it open for the message.
  return (
    <DropdownMenu
      open={isOpen}
      onOpenChange={(open) => {
        setOpen(open)
        write('')
      }}
    >
      <DropdownMenuTrigger asChild>
        <AddRepoTab labelled />
      </DropdownMenuTrigger>
      <PickerMenuContent side="bottom" className={styles.places}>
        <CommandList filtersItself>
          <CommandInput
            aria-label={t('taskComposer.place.find')}
            placeholder={t('taskComposer.place.find')}
            value={search}
            onValueChange={write}
          />
          {problem && (
            <p role="alert" className={styles.problem}>
              {problem}
            </p>
          )}
          <CommandItems aria-label={t('taskComposer.place.list')}>
            {places.map(({ id, kind, name, path, place }) => (
              <CommandItem key={id} value={path} onSelect={() => take(place)}>
                {kind === 'repo' ? <FolderGit2 aria-hidden /> : <Folder aria-hidden />}
                <PickerItemText name={name} description={shortenHome(path, home)} />
              </CommandItem>
            ))}
            {isWholePath(text) && (
              <PickerActionRow
                icon={<FolderOpen aria-hidden />}
                label={t('taskComposer.place.open', { path: text })}
                divider={places.length > 0}
                onSelect={() => onOpening(openPath(text))}
              />
            )}
            {isCloneUrl(text) && (
              <PickerActionRow
                icon={<Download aria-hidden />}
                label={t('taskComposer.place.clone', { url: text })}
                divider={places.length > 0}
                onSelect={() => onClone(text)}
                onAfterSelect={close}
              />
            )}
            {text === '' && (
              <>
                <PickerActionRow
                  icon={<FolderSearch aria-hidden />}
                  label={t('taskComposer.place.choose')}
                  divider={places.length > 0}
                  onSelect={() => {
                    // Closed before the folder dialog opens, so the menu isn't left standing
                    // behind it.
                    close()
                    folder.pick()
                  }}
                />
                <PickerActionRow
                  icon={<Ellipsis aria-hidden />}
                  label={t('taskComposer.place.more')}
                  divider={false}
                  onSelect={onMore}
                  onAfterSelect={close}
                />
              </>
            )}
            {text !== '' && places.length === 0 && !isWholePath(text) && !isCloneUrl(text) && (
              <p className={styles.note}>{t('taskComposer.place.none')}</p>
            )}
          </CommandItems>
        </CommandList>
      </PickerMenuContent>
    </DropdownMenu>
  )
}
