import { useLayoutEffect, useMemo, useState } from 'react'
import type { DiffSummaryFile } from '#common/git/diffs.ts'
import { toDiffRows, useBranchLine } from '#ui/changes/branch-line/branch-line-data.ts'
import type { ChangesWorktree } from '#ui/changes/data/changes-worktree.ts'
import { followRenames, renamedFilesOf, setRenamedFiles } from '#ui/changes/data/renamed-files.ts'
import { useScopeFiles, type ScopeFiles } from '#ui/changes/data/scope-files.ts'
import { useWorktreeWatchInterest } from '#ui/work/git/worktree-reads.ts'
import type { EditController } from '#ui/changes/edits/edit-controller.ts'
import type { UnsavedGuard } from '#ui/changes/edits/unsaved-edits.tsx'
import { useShownFiles } from '#ui/changes/panel/list/use-shown-files.ts'
import { listLayout } from '#ui/changes/panel/list-layout.ts'
import { createPanelState, reducePanelState, type ChangesPanelAction } from '#ui/changes/panel/panel-state.ts'
import { useChangesPanelState } from '#ui/changes/panel/panel-states.ts'
import { useCommentDraft } from '#ui/changes/review/comments/comment-homes.ts'
import { untouchedSection } from '#ui/changes/tree/model/tree-rows.ts'
import { comparePaths } from '#ui/changes/tree/model/path-order.ts'
import { announceText } from '#ui/components/primitives/announce-text.ts'
import { reconcileDiffScope } from '#ui/foundation/helpers/diff-scope.ts'
import type { DiffViewState, FileKey } from '#ui/foundation/helpers/diff-view-state.ts'
import { listSelectionReducer, type ListSelectionAction } from '#ui/foundation/helpers/list-selection.ts'
import { translate } from '#ui/foundation/settings/locale.tsx'
import { createPageValue, usePageValue } from '#ui/foundation/page-value.ts'
import { useIncoming, useIncomingChoice } from '../incoming/use-incoming.ts'
import { useFileSelection } from './use-file-selection.ts'
import { useRenamedWriting } from './use-renamed-writing.ts'

/** What the overlay is asked to show. */
export interface ViewRequest {
  origin: DiffViewState
  /** The request comes from inside the overlay, whose layout stays as it is. */
  isPushed: boolean
  /** The scope doesn't list the file of the comment that it leads to. */
  showsWhole?: boolean
}

interface Progress {
  applied?: ViewRequest
  /** The last request whose scope was made to fit the branch. */
  settled?: ViewRequest
}

interface WorktreeViewOptions {
  worktree: ChangesWorktree
  request: ViewRequest
  edits: EditController
  leave: UnsavedGuard['leave']
}

const noRows: readonly DiffSummaryFile[] = []

/** Which changes of a worktree are shown, and which of their files. Both follow what becomes of the branch. */
export function useWorktreeView({ worktree, request, edits, leave }: WorktreeViewOptions) {
  const { origin } = request
  const { path: repoPath, resourceId } = worktree
  useWorktreeWatchInterest(useMemo(() => [repoPath], [repoPath]))

  const [state, changeState] = useChangesPanelState(resourceId, () => createPanelState(origin.scope))
  const scope = state?.scope ?? origin.scope
  const line = useBranchLine(repoPath)
  const {
    files: ownFiles,
    folders,
    show: showFolders,
  } = useShownFiles(repoPath, useScopeFiles(repoPath, scope), line.status)
  const choice = useIncomingChoice(request, origin.incoming === true && !request.isPushed, origin.selection)
  const incoming = useIncoming({ repoPath, status: line.status, choice: choice.choice, choose: choice.change })
  const files: ScopeFiles<ScopeFiles['section'] | 'incoming'> = incoming.view?.files ?? ownFiles
  const layout = usePageValue(listLayout)
  /** In the order of the list beside them. */
  const rows = useMemo(() => {
    const listed = files.summary?.files ?? noRows
    if (files.section === 'incoming' && layout === 'flat') return listed
    return listed.toSorted((one, other) => comparePaths(one.path, other.path))
  }, [files.summary, files.section, layout])
  const keys = useMemo(() => rows.map(({ path }): FileKey => ({ path, section: files.section })), [rows, files.section])
  const isOnDisk = files.section === 'working' || files.section === 'all'
  const renames = useMemo(
    () => followRenames(renamedFilesOf(repoPath), isOnDisk ? rows : noRows),
    [repoPath, rows, isOnDisk],
  )
  useLayoutEffect(() => setRenamedFiles(repoPath, renames), [repoPath, renames])
  /** Listed files that an agent has renamed, by the paths that they had. */
  const renamed = useMemo(() => {
    const listed = new Map(isOnDisk ? keys.map((key) => [key.path, key]) : [])
    return new Map([...renames].flatMap(([path, now]) => (listed.has(now) ? [[path, listed.get(now)!]] : [])))
  }, [renames, keys, isOnDisk])
  useRenamedWriting(worktree, renamed)

  const [progress] = useState(() => createPageValue<Progress>({}))
  const { applied, settled } = usePageValue(progress)
  useLayoutEffect(() => {
    // Effects run again when the view was hidden for a moment, and the person may be elsewhere by now.
    if (progress.read().applied === request) return
    changeState({ type: 'apply-origin', origin })
    progress.set({ applied: request, ...(origin.pinnedScope && { settled: request }) })
  }, [request, origin, changeState, progress])

  const showsAllFiles = state?.treeMode === 'all-files'
  useLayoutEffect(() => {
    if (applied !== request || settled === request || !line.settled) return
    const next = showsAllFiles ? undefined : reconcileDiffScope(scope, toDiffRows(line, scope), true)
    if (next) changeState({ type: 'set-scope', scope: next })
    progress.set({ applied, settled: request })
  }, [applied, settled, request, line, showsAllFiles, scope, changeState, progress])

  // Only a scope without files may still give way to another one.
  const isSettled = settled === request || (applied === request && rows.length > 0)
  const isListed = files.summary !== undefined && isSettled && (choice.choice === null || incoming.view !== undefined)
  const askedFolder = origin.root ? '' : origin.folder === undefined ? undefined : `${origin.folder}/`
  const commentedPath = useCommentDraft(resourceId)?.path
  const {
    list: selected,
    folder,
    select: changeSelection,
  } = useFileSelection({
    source: choice.source,
    initial: choice.initial,
    folder: choice.choice ? undefined : askedFolder,
    listed: isListed
      ? {
          keys,
          renamed,
          showsAllFiles: showsAllFiles && !incoming.view,
          isFiltered: Boolean(state?.filter) && !incoming.view,
          commentedPath,
          hasUnsavedEdit: ({ path }) => edits.editedItems().some((edit) => edit.path === path),
        }
      : undefined,
  })

  /** An agent has committed the lines that the person is writing about. */
  const committed = selected.selection.find(
    ({ path, section }) => path === commentedPath && section === untouchedSection,
  )
  const hidesCommented = scope.kind === 'working' && line.commits.length > 0 && committed !== undefined
  useLayoutEffect(() => {
    if (hidesCommented) changeState({ type: 'set-scope', scope: { kind: 'all' } })
  }, [hidesCommented, changeState])

  /** Only files that are shown keep their edits open, so the person may stay where they are. */
  function select(action: ListSelectionAction<FileKey>, onSelected?: () => void) {
    const next = new Set(listSelectionReducer(selected, action).selection.map(({ path }) => path))
    const dropped = edits.editedItems().flatMap(({ path }) => (next.has(path) ? [] : [path]))
    leave(() => {
      changeSelection(action)
      onSelected?.()
    }, dropped)
  }

  function dispatch(action: ChangesPanelAction) {
    if (!state || reducePanelState(state, action) === state) return
    // What is typed belongs to the files on disk, which a commit doesn't show.
    const leavesDisk = action.type === 'set-scope' && action.scope.kind === 'commits'
    if (leavesDisk) leave(() => changeState(action))
    else changeState(action)
  }

  const { selection } = selected
  const shown = useMemo(() => {
    const chosen = new Set(selection.map(({ path }) => path))
    return chosen.size === rows.length ? rows : rows.filter(({ path }) => chosen.has(path))
  }, [selection, rows])
  return {
    state,
    dispatch,
    scope,
    files,
    /** The files that the branch changes, also while the target's changes are shown. */
    ownFiles,
    /** Untracked ones that git lists as wholes. */
    folders,
    showFolders,
    line,
    rows,
    keys,
    isListed,
    selected,
    select,
    /** The file that is shown alone. No list of changes has the lines of one without any, so others wait for its comment. */
    only: selection.length === 1 ? selection[0] : committed,
    shown,
    /** The folder whose files are shown, as long as the person selects no others. */
    folder,
    incoming: {
      ...incoming,
      open: () =>
        leave(() => {
          choice.open(selected.selection)
          const { target = '' } = incoming
          const label = translate('changesOverlay.incoming.title', { target })
          announceText(translate('changesOverlay.incoming.showing', { label }))
        }),
      /** Answers whether it was open. */
      leave: (): boolean => {
        if (!choice.choice) return false
        choice.leave()
        announceText(translate('changesOverlay.incoming.showingYours'))
        return true
      },
    },
  }
}

export type WorktreeView = ReturnType<typeof useWorktreeView>
