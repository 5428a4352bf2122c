/*
 * Renders the tree of the whole worktree, either for browsing or, once the filter holds more than
 * blanks, for search results. `useShownFiles` supplies the changed files and untracked folders,
 * `useAllFiles` takes them in, and its answer decides between the error, the loading text, the
 * empty notice and the tree. Working tree actions are passed as null throughout, so the rows here
 * do not stage or discard.
 */
import { useDeferredValue, useMemo } from 'react'
import { LoadingStatus } from '#ui/components/primitives/status/spinner.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { PanelHeaderChip } from '#ui/changes/branch-line/header-chips.tsx'
import { useTrackedSummary } from '#ui/changes/data/tracked-reads.ts'
import { ChangedFilesTree } from '#ui/changes/tree/view/changed-files-tree.tsx'
import { useFolderExpansion } from '#ui/changes/tree/view/folder-expansion.ts'
import type { RowParts } from '#ui/changes/tree/view/tree-file.ts'
import { EmptyList, FailedList, HiddenFilesBanner, type FileListProps } from './change-list.tsx'
import styles from './list.module.css'
import { useOpenInAction } from './open-in-action.ts'
import { rowActions, rowMenu } from './row-actions.ts'
import { RowToolbar } from './row-toolbar.tsx'
import { useAllFiles } from './use-all-files.ts'
import { useShownFiles } from './use-shown-files.ts'

/**
 * Fills the place of the actions ref. As one constant object it needs no entry among the
 * dependencies of the row parts.
 */
const noActions = { current: null }

/** Every file of the worktree. */
export function AllFilesList(props: FileListProps) {
  const { worktreePath, storeKey, selection, select, onOpen, comments, notes } = props
  const t = useTranslation()
  // Everything that depends on the search below uses this deferred text, so typing stays
  // responsive and the mode, the results and the notices agree within one render.
  const filter = useDeferredValue(props.filter)
  const isSearching = filter.trim() !== ''
  // Two states under two keys: folders opened or closed among search results leave the browsed
  // tree as it was.
  const browsing = useFolderExpansion(`${storeKey}\0all-files`, false)
  const searching = useFolderExpansion(`${storeKey}\0search`, true)
  const { files: scope, folders: untracked, show, hide } = useShownFiles(worktreePath, props.files, props.status)
  const all = useAllFiles({ worktreePath, scope, untracked, filter, expansion: browsing })
  const { files, folders, search, ignoredLimit, isPending, error, retry } = all
  const { data: summary } = useTrackedSummary(worktreePath)
  const openInAction = useOpenInAction(worktreePath)
  const parts = useMemo<RowParts>(
    () => ({
      // Holds what the toolbar takes from outside the row, which here is only the label of the
      // open action. `String` turns a missing action into a plain key as well.
      renderKey: ({ path }) => String(openInAction?.(path).label),
      actions: (target, isTabStop) => (
        <RowToolbar
          path={target.path.replace(/\/$/, '')}
          actions={rowActions(target, { t, actions: null, latestActions: noActions, openInAction })}
          isReachable={isTabStop}
        />
      ),
      comments,
      notes,
    }),
    [t, openInAction, comments, notes],
  )

  if (error) return <FailedList error={error} onRetry={retry} />
  // A running search does not swap the list for the loading text. The tree stays in place, and the
  // empty notice waits until the search is no longer pending.
  if (isPending && !isSearching) return <LoadingStatus label={t('common.loading')} />
  const hidden = untracked.filter(({ isShown }) => !isShown)
  const number = (count: number) => count.toLocaleString(t.locale)
  return (
    <div className={styles.list}>
      {!isSearching && summary && (
        <header className={styles.header}>
          <PanelHeaderChip chip={{ kind: 'allFilesCount', count: summary.fileCount, capped: false }} />
        </header>
      )}
      {ignoredLimit !== null && (
        <p className={styles.banner}>{t('changesOverlay.ignoredCapNote', { shownText: number(ignoredLimit) })}</p>
      )}
      {search?.phase === 'answered' && search.total > 0 && (
        <header className={styles.header}>
          {search.truncated
            ? t('changesOverlay.filterCapNote', { shownText: number(search.shown), totalText: number(search.total) })
            : t('changesOverlay.filterMatches', { count: search.total, countText: number(search.total) })}
        </header>
      )}
      {isSearching && <HiddenFilesBanner hidden={hidden} show={show} />}
      {files.length + folders.length === 0 && search?.phase !== 'pending' ? (
        <EmptyList section="all" filter={filter} hasHidden={hidden.length > 0} onClearFilter={props.onClearFilter} />
      ) : (
        <ChangedFilesTree
          ref={props.ref}
          label={t('changesOverlay.allFiles')}
          layout="tree"
          files={files}
          folders={folders}
          expansion={isSearching ? searching : browsing}
          selection={selection}
          select={select}
          onOpen={onOpen}
          onShowFolder={(path) => {
            // An untracked folder gets its files through `show` and is done. Any other folder is
            // first marked as open in the browsing state, and then the reads run again.
            if (untracked.some((folder) => folder.path === path)) return show([path])
            browsing.setExpanded([path], true)
            retry()
          }}
          parts={parts}
          menuOf={(row) =>
            rowMenu(row, {
              t,
              actions: null,
              openInAction,
              worktreePath,
              selected: selection.map(({ path }) => path),
              show,
              hide,
            })
          }
        />
      )}
    </div>
  )
}
