/*
 * Lets somebody search the known places, pick them, or bring in another by path, by folder dialog
 * or by clone address. The picks belong to the parent: each change goes up as a function of the
 * previous picks, and the list is derived again from what comes back. Places opened by path or
 * folder dialog, and clones made for an existing task, pass through `take`, which adds the pick
 * and clears the field. Opening a path and taking a clone share one busy flag, so only one of them
 * runs at a time.
 */
import { useQueryClient } from '@tanstack/react-query'
import { Check, Folder, FolderDown, FolderGit2, FolderSearch, Plus } from 'lucide-react'
import { useEffect, useRef, useState, type KeyboardEvent, type ReactNode } from 'react'
import type { RepoRecord } from '#common/repositories/catalog.ts'
import { parseItemLink } from '#common/providers/addresses/link-keys.ts'
import { repoDisplayNames } from '#common/repositories/display-names.ts'
import { isCloneAddress } from '#common/repositories/remote-name.ts'
import type { RepoConfig } from '#common/tasks/repo-config.ts'
import { parentPath } from '#ui/components/directory-picker/picker-paths.ts'
import { useDirectoryPicker } from '#ui/components/directory-picker/use-directory-picker.ts'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { IconButton } from '#ui/components/primitives/button/icon-button.tsx'
import { iconClass, type IconComponent } from '#ui/components/primitives/icons/icon-class.ts'
import { moveFocusByArrow } from '#ui/components/primitives/layers/focusable.ts'
import { LoadingStatus } from '#ui/components/primitives/status/spinner.tsx'
import { TruncationTooltip } from '#ui/components/primitives/tooltip/truncation-tooltip.tsx'
import { toast } from '#ui/components/toasts/toast.tsx'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { shortenHome, useHomeFolder } from '#ui/foundation/home-folder.ts'
import { launchStrategyFromParams } from '#ui/foundation/links/launch-strategy.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { AddDialogEmptyState, PickBadge } from '#ui/providers/add-dialog/pick-rows.tsx'
import { AddDialogSearchInput } from '#ui/providers/add-dialog/search-input.tsx'
import { cloneOrAdoptRepository } from '#ui/providers/data/clone-repository.ts'
import { defaultStrategyValue, useWorkingCopyMode } from '#ui/tasks/composer/repo/strategy-value.ts'
import { useFsResources, useRepositoryList } from '#ui/work/tasks/places.ts'
import type { AddResourceTarget, LocationView } from '../dialog-input.ts'
import {
  locationItems,
  locationSections,
  suggestLocations,
  type LocationItem,
  type PathRow as PathRowModel,
} from './location-items.ts'
import { addClone, addConfig, itemOfAdded, togglePick, type LocationPicks } from './location-picks.ts'
import styles from './locations.module.css'
import { useOpenFolderPick } from './use-open-folder-pick.ts'

interface LocationPickerProps {
  mode: AddResourceTarget['mode']
  picks: LocationPicks
  /**
   * Takes a function and not a value, so that a change made after an awaited call builds on the
   * picks of that moment.
   */
  onChange: (change: (picks: LocationPicks) => LocationPicks) => void
  initialView: LocationView | undefined
}

/**
 * Text that can't be parsed counts as a plain address, so it is not an item link.
 */
const isItemLink = (text: string) => (parseItemLink(text)?.kind ?? 'url') !== 'url'

interface PathError {
  path: string
  /**
   * The text in the field when the attempt began. The message shows only while the field still
   * holds it, so typing on hides the error without resetting it.
   */
  query: string
  reason: 'missing' | 'not-directory'
}

/**
 * One shared array, so the fallback keeps its identity between renders while the repositories
 * load.
 */
const noRepos: readonly RepoRecord[] = []

/** The repositories and folders that a task can work in, and a way to any other. */
export function LocationPicker({ mode, picks, onChange, initialView }: LocationPickerProps) {
  const t = useTranslation()
  const { app, git } = useBackendClient()
  const queryClient = useQueryClient()
  const { data: repos = noRepos, isPending } = useRepositoryList()
  const { data: resources = [] } = useFsResources()
  const home = useHomeFolder()
  // The person's default for working copies, from which each new repository pick or staged clone
  // gets its configuration.
  const [workingCopy] = useWorkingCopyMode()
  const [query, setQuery] = useState('')
  const [pathError, setPathError] = useState<PathError | null>(null)
  // Set by `openTypedPath` and `takeClone`. It disables the rows for both, and each function also
  // checks it, since a folder chosen in the dialog arrives without a click on those rows.
  const [isOpening, setOpening] = useState(false)
  const list = useRef<HTMLDivElement>(null)
  const { pick: pickFile } = useDirectoryPicker()

  const names = repoDisplayNames(repos)
  // Only what the catalogue lists. Picked places missing from it are appended below, as otherwise
  // a folder opened a moment ago would be picked but have no row.
  const known = locationItems(repos, resources)
  // What was just opened may not stand in the lists yet.
  const items = [
    ...known,
    ...picks.picked.flatMap(({ item }) => (known.some(({ key }) => key === item.key) ? [] : item)),
  ]
  // Ranked over `items`, so a place that was just opened counts towards the length from which
  // suggestions begin.
  const ranking = { suggested: suggestLocations(items), home }
  const pickedKeys = picks.picked.map(({ item }) => item.key)
  const { sections, pathRows } = locationSections(items, query, ranking, pickedKeys)

  // Trimmed for recognising a clone address. `locationSections` gets the raw query and trims it
  // itself.
  const typed = query.trim()
  // The address of an issue or a pull request is no repository's.
  const cloneAddress = isCloneAddress(typed) && !isItemLink(typed) ? typed : undefined

  // Builds the configuration for a repository that is picked without one of its own, from its id,
  // its path and the default working copy mode.
  const configFor = (repo: RepoRecord): RepoConfig =>
    launchStrategyFromParams(repo.id, repo.path, defaultStrategyValue(workingCopy))

  function take(added: Parameters<typeof itemOfAdded>[0]): void {
    const { item, config } = itemOfAdded(added, (repo) => names.get(repo.id) ?? repo.name)
    // A configuration that came with the added place wins over the default. A repository goes
    // through `addConfig`, the same step as the button for another branch, so an already picked
    // one isn't toggled off.
    if (item.kind === 'repo') onChange((before) => addConfig(before, item, config ?? configFor(item.repo)))
    else if (!pickedKeys.includes(item.key)) onChange((before) => togglePick(before, item, undefined))
    setQuery('')
    setPathError(null)
  }
  async function openTypedPath(path: string): Promise<void> {
    if (isOpening) return
    setOpening(true)
    try {
      const answer = await app.addLocationByPath(path)
      // An answer with `path` is a refusal, and its `kind` says why. Any other answer is a place
      // to take.
      if ('path' in answer) {
        // `query` is the text from the render in which the attempt started. If the person typed on
        // while waiting, it no longer matches the field and no message appears for the old path.
        setPathError({ path: answer.path, query, reason: answer.kind })
      } else take(answer)
    } catch (err) {
      toast.error({ title: t('taskDetail.addDialog.locationList.openFailed', { path }), cause: err })
    } finally {
      // Runs after success, refusal and failure alike. Without it, one failed attempt would leave
      // the rows disabled.
      setOpening(false)
    }
  }
  /** A task that is there works in the clone at once; a new one has it cloned when it starts. */
  async function takeClone(source: string): Promise<void> {
    if (isOpening) return
    setOpening(true)
    try {
      const found = await app.inspectRepoSource(source)
      // Any other kind of source changes nothing here, and the `finally` below still frees the
      // busy flag.
      if (found.kind !== 'clone') return
      const { url, facts } = found
      // No repository exists yet for a new task, so only the address, the name and the default
      // working copy mode are staged, and the field is cleared here because `take` isn't involved.
      // For an existing task the repository has to be there before `take` can pick it.
      if (mode === 'collect') {
        const clone = { cloneUrl: url, name: facts.name, config: defaultStrategyValue(workingCopy) }
        onChange((before) => addClone(before, clone))
        setQuery('')
      } else take({ kind: 'repo', repo: await cloneOrAdoptRepository(app, git, queryClient, { url }) })
    } catch (err) {
      toast.error({ title: t('taskDetail.addDialog.locationList.cloneFailed', { name: source }), cause: err })
    } finally {
      setOpening(false)
    }
  }
  async function browseFrom(path: string): Promise<void> {
    // `path` is only where the dialog starts. The folder chosen goes through `openTypedPath`, so
    // it gets the same check and the same messages as a typed one, and a cancelled dialog does
    // nothing.
    const chosen = await pickFile({ title: t('directoryPicker.addFolderTitle'), defaultPath: path })
    if (chosen) await openTypedPath(chosen)
  }
  const folderPick = useOpenFolderPick(take)
  // Keeps the value from the first render, so a later change of `initialView` opens nothing.
  const opensAtOnce = useRef(initialView === 'browse')
  // Has no dependency list and runs after every render; the ref makes it act just once. Clearing
  // the ref matters, since the dialog would otherwise open again with each key typed.
  useEffect(() => {
    if (opensAtOnce.current) folderPick.pick()
    opensAtOnce.current = false
  })

  function onKeyDown(event: KeyboardEvent<HTMLDivElement>): void {
    // Only Enter in the search field is taken over. On a button it keeps its usual effect, and
    // while an input method is composing, Enter confirms the characters and must not pick a place.
    if (event.key === 'Enter' && event.target instanceof HTMLInputElement && !event.nativeEvent.isComposing) {
      // The click goes to the first button in document order: a place if one was found, then the
      // clone row, then the path rows. A disabled button ignores it, so Enter does nothing while a
      // path is being opened.
      event.preventDefault()
      // What is found first is what Enter means, as everywhere.
      list.current?.querySelector('button')?.click()
    } else moveFocusByArrow(event.currentTarget, event, 'y')
  }
  // The empty text waits until the repositories have loaded and there is neither a section, a path
  // row nor a clone address. It tells having no places at all apart from a search without a match.
  // Clicking a picked place takes it out, and the separate branch button adds another
  // configuration of the same repository.
  return (
    // oxlint-disable-next-line jsx-a11y/no-static-element-interactions -- the keys come from the controls in it
    <div className={styles.picker} onKeyDown={onKeyDown}>
      <div className={styles.searchRow}>
        <AddDialogSearchInput
          value={query}
          onChange={setQuery}
          placeholder={t('taskDetail.addDialog.locationList.search')}
          containerClassName={styles.search}
          autoFocus
        />
        <Button size="sm" loading={folderPick.isPending} onClick={folderPick.pick}>
          <FolderSearch aria-hidden />
          {t('taskDetail.addDialog.locationList.browse')}
        </Button>
      </div>
      {pathError?.query === query && (
        <p role="alert" className={styles.pathError}>
          {t(
            pathError.reason === 'missing'
              ? 'taskDetail.addDialog.locationList.pathMissing'
              : 'taskDetail.addDialog.locationList.pathNotDirectory',
            { path: pathError.path },
          )}
        </p>
      )}
      <div ref={list} role="group" aria-label={t('taskDetail.addDialog.locationList.label')} className={styles.list}>
        {isPending && <LoadingStatus label={t('common.loading')} />}
        {!isPending && sections.length + pathRows.length === 0 && !cloneAddress && (
          <AddDialogEmptyState>
            {t(`taskDetail.addDialog.locationList.${items.length === 0 ? 'empty' : 'nothingFound'}`)}
          </AddDialogEmptyState>
        )}
        {sections.map(({ key, label, count, items: found }) => (
          <Section key={key} title={label && t(`taskDetail.addDialog.locationList.${label}`)} count={count}>
            {found.map((item) => (
              <ItemRow
                key={item.key}
                item={item}
                picked={pickedKeys.includes(item.key)}
                onToggle={() =>
                  onChange((before) =>
                    togglePick(before, item, item.kind === 'repo' ? configFor(item.repo) : undefined),
                  )
                }
                onAddBranch={
                  item.kind === 'repo'
                    ? () => onChange((before) => addConfig(before, item, configFor(item.repo)))
                    : undefined
                }
              />
            ))}
          </Section>
        ))}
        {cloneAddress && (
          <ActionRow
            icon={FolderDown}
            label={t('taskDetail.addDialog.locationList.cloneFrom')}
            detail={cloneAddress}
            disabled={isOpening}
            onClick={() => void takeClone(cloneAddress)}
          />
        )}
        {pathRows.map((row) => (
          <PathRow
            key={row.key}
            row={row}
            disabled={isOpening}
            onClick={() => void (row.kind === 'openPath' ? openTypedPath(row.path) : browseFrom(row.path))}
          />
        ))}
      </div>
    </div>
  )
}

interface SectionProps {
  title: string | undefined
  /**
   * Compared with undefined when shown, so a count of 0 would still appear.
   */
  count: number | undefined
  children: ReactNode
}

/**
 * Without a title the rows stand alone, and a count is then not shown either.
 */
const Section = ({ title, count, children }: SectionProps) => (
  <section>
    {title && (
      <h4 className={styles.heading}>
        {title} {count !== undefined && <span className={styles.count}>{count}</span>}
      </h4>
    )}
    {children}
  </section>
)

interface ItemRowProps {
  item: LocationItem
  picked: boolean
  onToggle: () => void
  /**
   * Undefined for a folder, which has no branches to choose from.
   */
  onAddBranch: (() => void) | undefined
}

function ItemRow({ item: { kind, name, path }, picked, onToggle, onAddBranch }: ItemRowProps) {
  const t = useTranslation()
  const home = useHomeFolder()
  const Icon = kind === 'repo' ? FolderGit2 : Folder
  // `data-picked` is dropped when false, because React would otherwise write the text "false" and
  // a selector for the attribute would still match. The row shows the parent folder, as the name
  // already stands beside it, and the tooltip has the full path; a root without a parent shows
  // itself. The branch button is a sibling of the row's button, since buttons can't be nested.
  return (
    <div className={styles.item} data-picked={picked || undefined}>
      <button type="button" aria-pressed={picked} className={styles.row} onClick={onToggle}>
        <Icon aria-hidden className={iconClass()} />
        <span className={styles.name}>{name}</span>
        <TruncationTooltip content={path}>
          <span className={styles.path}>{shortenHome(parentPath(path) ?? path, home)}</span>
        </TruncationTooltip>
        {picked && <PickBadge add />}
        {picked && <Check aria-hidden className={iconClass()} />}
      </button>
      {picked && onAddBranch && (
        <IconButton
          size="xs"
          label={t('taskDetail.addDialog.locationList.anotherBranch', { name })}
          onClick={onAddBranch}
        >
          <Plus />
        </IconButton>
      )}
    </div>
  )
}

interface PathRowProps {
  row: PathRowModel
  disabled: boolean
  onClick: () => void
}

/** A way to a folder that Orvane doesn't know yet. */
export function PathRow({ row: { kind, path }, ...props }: PathRowProps) {
  const t = useTranslation()
  // `kind` also completes the translation key of the label, so a new kind of row needs a text as
  // well as an icon.
  const icon = kind === 'openPath' ? Folder : FolderSearch
  return <ActionRow {...props} icon={icon} label={t(`taskDetail.addDialog.locationList.${kind}`)} detail={path} />
}

/**
 * Takes `disabled` and `onClick` from the path row and replaces its `row` with ready texts, which
 * lets the clone row use the same button.
 */
interface ActionRowProps extends Omit<PathRowProps, 'row'> {
  icon: IconComponent
  label: string
  detail: string
}

/**
 * A real button, so `disabled` blocks both the pointer and the click that Enter in the search
 * field sends.
 */
const ActionRow = ({ icon: Icon, label, detail, disabled, onClick }: ActionRowProps) => (
  <button type="button" disabled={disabled} className={styles.row} onClick={onClick}>
    <Icon aria-hidden className={iconClass()} />
    {label}
    <span className={styles.path}>{detail}</span>
  </button>
)
