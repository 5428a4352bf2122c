import { useImperativeHandle, useLayoutEffect, useMemo, useRef, useState, type Ref } from 'react'
import type { DiffSummaryFile } from '#common/git/diffs.ts'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { LoadingStatus } from '#ui/components/primitives/status/spinner.tsx'
import { reconcileDiffScope } from '#ui/foundation/helpers/diff-scope.ts'
import type { DiffViewState, FileKey } from '#ui/foundation/helpers/diff-view-state.ts'
import type { ListSelectionAction } from '#ui/foundation/helpers/list-selection.ts'
import { createPageValue, usePageValue } from '#ui/foundation/page-value.ts'
import { useChoiceSetting } from '#ui/foundation/settings/app-settings.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { toDiffRows, useBranchLine } from '../branch-line/branch-line-data.ts'
import type { ChangesWorktree } from '../data/changes-worktree.ts'
import { baseRevisionOf, revisionOfScope } from '../review/anchors/shown-revision.ts'
import { worktreeCommentHome } from '../review/comments/worktree-home.ts'
import { useCommentOpening } from './controller/use-comment-opening.ts'
import { useScopeFiles } from '../data/scope-files.ts'
import { useWorktreeWatchInterest } from '../data/worktree-reads.ts'
import { UnsavedEditsBar, useUnsavedGuard } from '../edits/unsaved-edits.tsx'
import { useEditController } from '../edits/use-edit-controller.ts'
import { ChangesSidebar } from '../panel/changes-sidebar.tsx'
import { listLayout } from '../panel/list-layout.ts'
import type { FileListHandle } from '../panel/panel-host.ts'
import { createPanelState, type ChangesPanelAction, type ChangesPanelMode } from '../panel/panel-state.ts'
import { useChangesPanelState } from '../panel/panel-states.ts'
import { comparePaths } from '../tree/model/path-order.ts'
import { useFileSelection } from './controller/use-file-selection.ts'
import styles from './overlay.module.css'
import { ReviewHeader, type FrameControls } from './review-header.tsx'
import { ChangesStack, type CommentsHandle } from './viewer/changes-stack.tsx'
import viewerStyles from './viewer/viewer.module.css'

/** What the overlay is asked to show. */
export interface ViewRequest {
  origin: DiffViewState
  /** It comes from inside the overlay, whose layout stays as it is. */
  isPushed: boolean
  /** Why the person sees something else than they asked for. */
  reason?: string
}

export interface ReviewHandle {
  /** Answers whether the key was for something inside. */
  handleEscape: (event: KeyboardEvent) => boolean
  /** Does it at once, or when the person has decided about their unsaved edits. */
  leave: (step: () => void) => void
}

interface Progress {
  applied?: ViewRequest
  /** Its scope fits the branch. */
  settled?: ViewRequest
}

interface WorktreeReviewProps {
  ref: Ref<ReviewHandle>
  taskId: string | null
  worktree: ChangesWorktree
  worktrees: readonly ChangesWorktree[]
  request: ViewRequest
  onRequest: (request: ViewRequest) => void
  mode: ChangesPanelMode
  onModeChange: (mode: ChangesPanelMode) => void
  frame: FrameControls
}

const noRows: readonly DiffSummaryFile[] = []
const noPaths: ReadonlySet<string> = new Set()

/** The changes of one worktree: its list of files, and what is chosen there. Mount it anew for another worktree. */
export function WorktreeReview({
  ref,
  taskId,
  worktree,
  worktrees,
  request,
  onRequest,
  mode,
  onModeChange,
  frame,
}: WorktreeReviewProps) {
  const t = useTranslation()
  const { origin } = request
  const { path: repoPath, resourceId } = worktree
  const edits = useEditController(repoPath)
  const { leave, dialog } = useUnsavedGuard(edits)
  const list = useRef<FileListHandle>(null)
  useWorktreeWatchInterest(useMemo(() => [repoPath], [repoPath]))

  const [state, changeState] = useChangesPanelState(resourceId, () => createPanelState(origin.scope))
  const scope = state?.scope ?? origin.scope
  const files = useScopeFiles(repoPath, scope)
  const branchLine = useBranchLine(repoPath)
  const layout = usePageValue(listLayout)
  const rows = useMemo(() => {
    const listed = files.summary?.files ?? noRows
    return layout === 'tree' ? listed.toSorted((one, other) => comparePaths(one.path, other.path)) : listed
  }, [files.summary, layout])
  const keys = useMemo(() => rows.map(({ path }): FileKey => ({ path, section: files.section })), [rows, files.section])

  const [progress] = useState(() => createPageValue<Progress>({}))
  const { applied, settled } = usePageValue(progress)
  useLayoutEffect(() => {
    changeState({ type: 'apply-origin', origin })
    progress.set({ applied: request, ...(origin.pinnedScope && { settled: request }) })
  }, [request, origin, changeState, progress])

  const showsAllFiles = state?.treeMode === 'all-files'
  useLayoutEffect(() => {
    if (applied !== request || settled === request || !branchLine.settled) return
    const next = showsAllFiles ? undefined : reconcileDiffScope(scope, toDiffRows(branchLine, scope), true)
    if (next) changeState({ type: 'set-scope', scope: next })
    progress.set({ applied, settled: request })
  }, [applied, settled, request, branchLine, showsAllFiles, scope, changeState, progress])

  const isListed = files.summary !== undefined && settled === request
  const { list: selected, select } = useFileSelection({
    source: request,
    initial: origin.selection,
    listed: isListed
      ? {
          keys,
          showsAllFiles,
          isFiltered: Boolean(state?.filter),
          hasUnsavedEdit: ({ path }) => edits.editedItems().some((edit) => edit.path === path),
        }
      : undefined,
  })

  const { selection } = selected
  const shown = useMemo(() => {
    const chosen = new Set(selection.map(({ path }) => path))
    return chosen.size === rows.length ? rows : rows.filter(({ path }) => chosen.has(path))
  }, [selection, rows])

  const guardedSelect = (action: ListSelectionAction<FileKey>) => select(action)
  const dispatch = (action: ChangesPanelAction) => changeState(action)

  const [collapsed, setCollapsed] = useState(noPaths)
  const toggle = (path: string) => setCollapsed((before) => before.symmetricDifference(new Set([path])))
  const [style, setStyle] = useChoiceSetting('diff.style', ['unified', 'split'], 'unified')
  const [wrap, setWrap] = useState(false)
  const conflicted = useMemo(() => new Set(branchLine.status?.conflicted.map(({ path }) => path)), [branchLine.status])

  const comments = useRef<CommentsHandle>(null)
  const home = useMemo(() => worktreeCommentHome(taskId, worktree), [taskId, worktree])
  const { openComment, wantedComment } = useCommentOpening({
    taskId,
    worktree,
    request,
    status: branchLine.status,
    listed: isListed ? keys : undefined,
    onRequest,
  })

  useImperativeHandle(ref, () => ({
    handleEscape: () => comments.current?.handleEscape() ?? false,
    leave: (step) => leave(step),
  }))

  if (!state) return null
  const { source, error, retry, isPending } = files
  return (
    <>
      <ReviewHeader
        worktree={worktree}
        worktrees={worktrees}
        onWorktree={(next) =>
          leave(() =>
            onRequest({
              origin: { worktreeResourceId: next, scope: { kind: 'working' }, selection: [] },
              isPushed: true,
            }),
          )
        }
        line={branchLine}
        scope={scope}
        onScope={(next) => dispatch({ type: 'set-scope', scope: next })}
        rows={rows}
        shown={shown}
        onSelect={(key) => guardedSelect({ type: 'reset', to: key })}
        onShowAll={() => guardedSelect({ type: 'select-all', keys })}
        section={files.section}
        isSplit={style === 'split'}
        onSplit={(split) => setStyle(split ? 'split' : 'unified')}
        wrap={wrap}
        onWrap={setWrap}
        collapsed={collapsed}
        onCollapse={setCollapsed}
        onRefresh={retry}
        frame={frame}
      />
      <UnsavedEditsBar edits={edits} />
      <div ref={frame.measureBody} className={styles.body}>
        {frame.treeShown && (
          <div className={styles.sidebar} style={{ width: `${frame.treeWidthPct}%` }}>
            <ChangesSidebar
              taskId={taskId}
              worktree={worktree}
              worktrees={worktrees}
              mode={mode}
              onModeChange={onModeChange}
              state={state}
              dispatch={dispatch}
              files={files}
              selection={selected}
              select={guardedSelect}
              edits={edits}
              onOpenComment={openComment}
              list={list}
            />
          </div>
        )}
        {source && shown.length > 0 ? (
          <ChangesStack
            comments={comments}
            home={home}
            revision={revisionOfScope(scope, branchLine.commits)}
            baseRevision={baseRevisionOf(source, { head: branchLine.status?.head, commits: branchLine.commits })}
            viewKey={JSON.stringify(source)}
            closeView={frame.onClose}
            wantedComment={wantedComment}
            repoPath={repoPath}
            source={source}
            rows={shown}
            split={style === 'split'}
            wrap={wrap}
            edits={edits}
            isEditable={scope.kind !== 'commits'}
            conflicted={conflicted}
            collapsed={collapsed}
            onToggle={toggle}
          />
        ) : (
          <div className={viewerStyles.message}>
            {error ? (
              <>
                <p role="alert">{t('changesOverlay.loadFailed')}</p>
                <p className={viewerStyles.reason}>{error.message || t('changesOverlay.loadFailedUnknown')}</p>
                <Button onClick={retry}>{t('changesOverlay.retry')}</Button>
              </>
            ) : isPending || !isListed ? (
              <LoadingStatus label={t('changesWindow.loading')} />
            ) : (
              <p>{t(emptyTexts[scope.kind])}</p>
            )}
          </div>
        )}
      </div>
      {dialog}
    </>
  )
}

const emptyTexts = {
  all: 'changesOverlay.lineEmpty',
  working: 'changesOverlay.treeEmptyWorking',
  'working-run': 'changesOverlay.treeEmptyScope',
  commits: 'changesOverlay.emptyCommit',
} as const
