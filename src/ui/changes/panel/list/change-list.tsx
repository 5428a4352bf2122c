/*
 * Draws the changed files of a scope as a tree or a flat list and connects the rows to staging,
 * discarding, opening and reading ahead. The summary gives the rows, the status adds conflicts,
 * and the filter narrows files, folders and actions alike. The resulting actions object serves the
 * header, checkboxes, toolbars, menus and row keys, so they agree on what a row covers. The
 * failure, hidden-files and empty notices at the end also serve the list of all files.
 */
import { useQueryClient } from '@tanstack/react-query'
import { useDeferredValue, useEffect, useMemo, type KeyboardEvent, type Ref } from 'react'
import type { DiffSummaryFile } from '#common/git/diffs.ts'
import type { StatusAnswer } from '#common/git/status.ts'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { matchesCombo } from '#ui/components/primitives/hotkeys/key-combo.ts'
import { LoadingStatus } from '#ui/components/primitives/status/spinner.tsx'
import { toast } from '#ui/components/toasts/toast.tsx'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import type { FileKey } from '#ui/foundation/helpers/diff-view-state.ts'
import type { ListSelectionAction } from '#ui/foundation/helpers/list-selection.ts'
import { usePageValue } from '#ui/foundation/page-value.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useLatest } from '#ui/foundation/helpers/use-latest.ts'
import { diffFileQuery } from '#ui/changes/data/diff-reads.ts'
import type { ScopeFiles } from '#ui/changes/data/scope-files.ts'
import type { UntrackedFolderRecord } from '#ui/changes/tree/model/build-tree.ts'
import { comparePaths } from '#ui/changes/tree/model/path-order.ts'
import { createPathFilter, orderRows } from '#ui/changes/tree/model/tree-rows.ts'
import { ChangedFilesTree, type ChangedFilesTreeHandle } from '#ui/changes/tree/view/changed-files-tree.tsx'
import { useFolderExpansion } from '#ui/changes/tree/view/folder-expansion.ts'
import type { CommentCount, RowParts, RowTarget, TreeFile } from '#ui/changes/tree/view/tree-file.ts'
import { listLayout } from '../list-layout.ts'
import { narrowActions, type WorkingTreeActions } from '../working-tree-actions.ts'
import { foldersText, ListHeader } from './list-header.tsx'
import styles from './list.module.css'
import { listKeys } from './list-keys.ts'
import { useOpenInAction } from './open-in-action.ts'
import { rowActions, rowMenu } from './row-actions.ts'
import { RowToolbar } from './row-toolbar.tsx'
import { StageCheckbox } from './stage-checkbox.tsx'
import { useDiffPriming } from './use-diff-priming.ts'
import { useShownFiles } from './use-shown-files.ts'

/**
 * What both lists take, so a caller can put either in the same place. `filter` is the text as
 * typed; the lists defer it themselves.
 */
export interface FileListProps {
  ref: Ref<ChangedFilesTreeHandle>
  worktreePath: string
  /** Views of one worktree open and close the same folders. */
  storeKey: string
  files: ScopeFiles
  status: StatusAnswer | undefined
  filter: string
  onClearFilter: () => void
  selection: readonly FileKey[]
  select: (action: ListSelectionAction<FileKey>) => void
  onOpen: (key: FileKey) => void
  comments: ((path: string) => CommentCount | undefined) | undefined
  notes: ((path: string) => readonly string[]) | undefined
}

interface ChangeListProps extends FileListProps {
  /** Null for a scope without the working tree. */
  actions: WorkingTreeActions | null
}

/**
 * One shared array, so that a missing summary does not give the memos a new dependency on each
 * render.
 */
const noFiles: readonly DiffSummaryFile[] = []
/** Git's. */
const symlinkMode = '120000'
/** How many files next to the open one are read ahead. */
const neighbours = 2

/** The changed files of a scope, to be read, staged and discarded. */
export function ChangeList(props: ChangeListProps) {
  const { worktreePath, storeKey, status, selection, select, onOpen } = props
  const t = useTranslation()
  const layout = usePageValue(listLayout)
  const expansion = useFolderExpansion(storeKey, true)
  const { files, folders, show, hide } = useShownFiles(worktreePath, props.files, status)
  const openInAction = useOpenInAction(worktreePath)
  const typed = useDeferredValue(props.filter)
  const isFiltered = typed.trim() !== ''
  const filter = useMemo(() => createPathFilter(typed), [typed])
  // Under a filter the actions are narrowed by the same test as the rows. Without one they pass
  // through untouched and keep their identity, which spares the row parts a rebuild.
  const actions = useMemo(
    () => (isFiltered && props.actions ? narrowActions(props.actions, filter) : props.actions),
    [isFiltered, props.actions, filter],
  )
  const { section, summary, error, retry, isPending } = files
  const rows = summary?.files ?? noFiles

  // The status describes the working tree, so a commit's files are not marked as conflicted even
  // when the same path has a conflict right now.
  const unresolved = section === 'commit' ? undefined : status?.conflicted
  const listed = useMemo(() => {
    const conflicted = new Set(unresolved?.map(({ path }) => path))
    const changes = new Map(rows.map((file) => [file.path, file]))
    const shown = orderRows({ mode: 'changed', passes: filter }, files.keys).map((key): TreeFile => {
      // `files.keys` and the summary must name the same paths. A key without a row in the summary
      // would make this destructuring throw.
      const { status: change, oldPath, additions, deletions, mode } = changes.get(key.path)!
      const isSymlink = mode === symlinkMode
      return { key, status: change, oldPath, additions, deletions, isSymlink, isConflicted: conflicted.has(key.path) }
    })
    // The flat layout sorts by the whole path and leaves out the order made for the tree.
    return layout === 'flat' ? shown.toSorted((one, other) => comparePaths(one.key.path, other.key.path)) : shown
  }, [rows, files.keys, filter, unresolved, layout])
  // A folder is tested by its own path, not by what it holds. With the filter "cart", `pictures/`
  // drops out here although it may contain `cart.png`; the banner about hidden files makes up for
  // that.
  const facts = useMemo(
    () => folders.filter(({ path }) => filter(path)).map((untracked) => ({ path: untracked.path, untracked })),
    [folders, filter],
  )
  // The selection can hold paths that the filter hides. Only listed ones go to the header, the
  // menu and the row keys, so that an action on the selection does not reach files out of sight.
  const selected = useMemo(() => {
    const shown = new Set(listed.map(({ key }) => key.path))
    return selection.map(({ path }) => path).filter((path) => shown.has(path))
  }, [listed, selection])
  useReadAhead(worktreePath, files, selection[0]?.path)
  const priming = useDiffPriming(worktreePath, files)
  // The checkbox toggles through this ref and works out its paths at the click, so a row drawn
  // earlier does not act on an outdated stage state.
  const latestActions = useLatest(actions)

  const parts = useMemo<RowParts>(
    () => ({
      // Joins what a row draws from outside its target, so a change in any part gives another key.
      // The null character keeps neighbouring parts from running together. Whether there are paths
      // at all is included because it decides if the row has a checkbox.
      renderKey({ path, kind }) {
        const open = openInAction?.(path).label
        if (!actions) return String(open)
        const { paths, checked, partly, busy } = actions.stageStateOf(path)
        const isConflicted = kind === 'file' && actions.staging.conflicted.has(path)
        return [open, paths.length === 0, checked, partly, busy, isConflicted].join('\0')
      },
      leading: actions
        ? (target) => {
            const state = actions.stageStateOf(target.path)
            if (state.paths.length === 0) return null
            // The checkbox takes the label of the first row action, or the path when there is
            // none. The open action is left out here because the box does not open anything.
            const [{ ariaLabel } = { ariaLabel: target.path }] = rowActions(target, {
              t,
              actions,
              latestActions,
              openInAction: null,
            })
            return (
              <StageCheckbox
                state={state}
                isFolder={target.kind === 'folder'}
                label={ariaLabel}
                onToggle={() =>
                  latestActions.current?.onToggleStage(latestActions.current.stageStateOf(target.path).paths)
                }
              />
            )
          }
        : undefined,
      // Folder paths end in a slash, which the toolbar does not get: `src/` becomes `src`.
      actions: (target, isTabStop) => (
        <RowToolbar
          path={target.path.replace(/\/$/, '')}
          actions={rowActions(target, { t, actions, latestActions, openInAction })}
          isReachable={isTabStop}
        />
      ),
      comments: props.comments,
      notes: props.notes,
    }),
    [t, actions, latestActions, openInAction, props.comments, props.notes],
  )

  /** The keys of the list's own actions. */
  function onRowKey(event: KeyboardEvent, row: RowTarget | undefined): boolean {
    const toggles = listKeys.toggleStage.some((combo) => matchesCombo(event, combo))
    const discards = listKeys.discard.some((combo) => matchesCombo(event, combo))
    // False is answered before the event is touched, so the key remains free for other handling.
    // True says that it was taken here, even if nothing was done with it.
    if (!actions || !row || !(toggles || discards)) return false
    // A key on a selected file acts on the whole selection, on anything else only on that row.
    // With `a.ts` and `b.ts` selected, `a.ts` stands for both, while `c.ts` stands for itself.
    const targets = row.kind === 'file' && selected.includes(row.path) ? selected : [row.path]
    // Targets can lead to the same path, which must be acted on once.
    const paths = [...new Set(targets.flatMap((path) => actions.stageStateOf(path).paths))]
    // With nothing to stage, the toggle key is let go. A discard key with nothing to discard goes
    // on and is swallowed below.
    if (paths.length === 0 && toggles) return false
    event.preventDefault()
    // A key held down repeats. The repeats are swallowed, or the files would flip between staged
    // and unstaged until it is let go.
    if (event.repeat || paths.length === 0) return true
    // Staging wins if a key matches both lists. For a discard, one conflicted path among many
    // stops all of them with a warning, so no part of the set is discarded. A folder row also
    // passes its path without the closing slash.
    if (toggles) actions.onToggleStage(paths)
    else if (paths.some((path) => actions.staging.conflicted.has(path)))
      toast.warning({ id: 'discard-needs-resolve', title: t('changesOverlay.discardNeedsResolve') })
    else actions.onDiscard(paths, row.kind === 'folder' ? { folder: row.path.slice(0, -1) } : {})
    return true
  }

  if (error) return <FailedList error={error} onRetry={retry} />
  // While the summary of the working tree is on its way, the paths from the status can already
  // fill the tree. The loading text is left for when there is no status either, and for the other
  // scopes.
  const loadingPaths = summary || section !== 'working' ? undefined : status && pathsOfStatus(status)
  if (isPending && !loadingPaths) return <LoadingStatus label={t('common.loading')} />
  // Without a filter the banner appears only from the second hidden folder on. Under a filter one
  // is enough, since the file looked for may be in it.
  const hidden = folders.filter(({ isShown }) => !isShown)
  return (
    <div className={styles.list}>
      <ListHeader
        files={files}
        shown={isFiltered ? [...listed.map(({ key }) => key.path), ...facts.map(({ path }) => path)] : null}
        folders={folders}
        selected={selected}
        actions={actions}
      />
      {(hidden.length > 1 || isFiltered) && <HiddenFilesBanner hidden={hidden} show={show} />}
      {listed.length + facts.length === 0 && !loadingPaths ? (
        <EmptyList
          section={section}
          filter={props.filter}
          hasHidden={hidden.length > 0}
          onClearFilter={props.onClearFilter}
        />
      ) : (
        <ChangedFilesTree
          ref={props.ref}
          label={t('git.changedFilesList')}
          layout={layout}
          files={listed}
          folders={facts}
          {...(loadingPaths && { loadingPaths })}
          expansion={expansion}
          selection={selection}
          select={select}
          onOpen={onOpen}
          onShowFolder={(path) => show([path])}
          parts={parts}
          onRowKey={onRowKey}
          {...priming}
          menuOf={(row) =>
            rowMenu(row, {
              t,
              actions,
              openInAction,
              worktreePath,
              selected,
              show,
              hide,
            })
          }
        />
      )}
    </div>
  )
}

/**
 * A file that was staged and then changed again is in both lists, and the set keeps it once.
 * Untracked entries are plain paths already and need no mapping.
 */
const pathsOfStatus = ({ staged, unstaged, untracked, conflicted }: StatusAnswer): readonly string[] => [
  ...new Set([...[...staged, ...unstaged, ...conflicted].map(({ path }) => path), ...untracked]),
]

/** Whoever reads one file goes on with the next. */
function useReadAhead(worktreePath: string, { summary, source }: ScopeFiles, openPath: string | undefined): void {
  const client = useBackendClient()
  const queryClient = useQueryClient()
  useEffect(() => {
    const files = summary?.files ?? noFiles
    // Gives -1 when nothing is open or the open file is not in this scope, and then nothing is
    // read ahead.
    const at = files.findIndex(({ path }) => path === openPath)
    if (at < 0 || !source) return
    // With the open file at index 5 this covers 3 to 7, the open one included. At index 0 the
    // lower bound would be -2, which `slice` counts from the end, hence the `Math.max`.
    for (const { path, oldPath } of files.slice(Math.max(0, at - neighbours), at + neighbours + 1)) {
      const file = { path, ...(oldPath !== undefined && { oldPath }) }
      // `prefetchQuery` does not reject, so a failed read ahead stays silent here, and data that
      // is still fresh is not fetched again.
      void queryClient.prefetchQuery(diffFileQuery(client, worktreePath, source, file))
    }
  }, [client, queryClient, worktreePath, summary, source, openPath])
}

export function FailedList({ error, onRetry }: { error: Error; onRetry: () => void }) {
  const t = useTranslation()
  return (
    <div role="alert" className={styles.notice}>
      <strong>{t('changesOverlay.loadFailed')}</strong>
      {error.message || t('changesOverlay.loadFailedUnknown')}
      <Button size="sm" onClick={onRetry}>
        {t('changesOverlay.retry')}
      </Button>
    </div>
  )
}

interface HiddenFilesBannerProps {
  /** Untracked folders whose files are not listed, and so no filter finds them. */
  hidden: readonly UntrackedFolderRecord[]
  show: (paths: readonly string[]) => void
}

export function HiddenFilesBanner({ hidden, show }: HiddenFilesBannerProps) {
  const t = useTranslation()
  if (hidden.length === 0) return null
  const folders = foldersText(t, hidden)
  // An unknown count adds 0, but the sum is shown only if every folder has a count. With 900 and
  // null the text names the folders without a number.
  const count = hidden.reduce((sum, { fileCount }) => sum + (fileCount ?? 0), 0)
  return (
    <div className={styles.banner}>
      {hidden.every(({ fileCount }) => fileCount !== null)
        ? t('changesOverlay.untrackedHidden.banner', { count, countText: count.toLocaleString(t.locale), folders })
        : t('changesOverlay.untrackedHidden.bannerUncounted', { folders })}
      <Button size="xs" variant="ghost" onClick={() => show(hidden.map(({ path }) => path))}>
        {t('changesOverlay.untrackedHidden.show')}
      </Button>
    </div>
  )
}

interface EmptyListProps {
  section: ScopeFiles['section']
  filter: string
  /** There are files that are not listed. */
  hasHidden: boolean
  onClearFilter: () => void
}

/**
 * A filter explains an empty list before the section does. `hasHidden` picks the wording that
 * speaks of listed files only, since unlisted ones were not searched.
 */
export function EmptyList({ section, filter, hasHidden, onClearFilter }: EmptyListProps) {
  const t = useTranslation()
  if (filter.trim() !== '') {
    return (
      <div className={styles.notice}>
        {t(hasHidden ? 'changesOverlay.filterNoListedMatch' : 'changesOverlay.filterNoMatch', {
          filter: filter.trim(),
        })}
        <Button size="sm" onClick={onClearFilter}>
          {t('changesOverlay.filterClear')}
        </Button>
      </div>
    )
  }
  // Looked up by section, so each section needs its entry. `as const` keeps the keys as literal
  // types for `t`.
  const texts = {
    working: 'changesOverlay.treeEmptyWorking',
    commit: 'changesOverlay.emptyCommit',
    all: 'changesOverlay.treeEmptyScope',
  } as const
  return <p className={styles.notice}>{t(texts[section])}</p>
}
