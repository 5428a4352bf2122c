/*
 * Turns the current selection into one of four displays: a whole file in its pane, a lone image,
 * the stack of changes, or a message. The whole file comes first, and the message is reached only
 * without a source or a row to show. A commit's file can also be seen as it is on disk; the
 * working-copy state decides that, and the pane's source, revision, marks and starting line follow
 * from it. The pane reports its code view back into state here, and the handle given to the parent
 * reads the place, steps and comments through that report.
 */
import { useImperativeHandle, useMemo, useState, type Ref, type RefObject } from 'react'
import type { DiffSource, DiffSummaryFile } from '#common/git/diffs.ts'
import { describeScope } from '#ui/changes/branch-line/scope-texts.ts'
import type { ChangesWorktree } from '#ui/changes/data/changes-worktree.ts'
import type { EditController } from '#ui/changes/edits/edit-controller.ts'
import { viewerFormatOf } from '#ui/changes/files/disk/viewer-format.ts'
import type { SincePoint } from '#ui/changes/files/pane/file-badges.tsx'
import { ChangedFileBody } from '#ui/changes/files/viewer/changed-file-body.tsx'
import type { FileCodeView } from '#ui/changes/files/viewer/file-code-view.ts'
import type { FileViewerHandle } from '#ui/changes/files/viewer/file-viewer.tsx'
import { baseRevisionOf, revisionOfScope } from '#ui/changes/review/anchors/shown-revision.ts'
import { FileReviewContext } from '#ui/changes/review/file-review.ts'
import { worktreeCommentHome } from '#ui/changes/review/comments/worktree-home.ts'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { LoadingStatus } from '#ui/components/primitives/status/spinner.tsx'
import type { FileKey } from '#ui/foundation/helpers/diff-view-state.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useWorkingCopy } from '../controller/use-working-copy.ts'
import type { WorktreeView } from '../controller/use-worktree-view.ts'
import { findShownPlace, type ShownPlace } from '../navigation/shown-line.ts'
import { useChangeNavigation, type ChangeNavigationOptions } from '../navigation/use-change-navigation.ts'
import type { ViewerView } from '../review-header.tsx'
import { ChangesStack, type StackHandle } from './changes-stack.tsx'
import { FilePane } from './file-pane.tsx'
import { referenceOf } from './use-stack-files.ts'
import styles from './viewer.module.css'

/** What the view around a whole file asks of it. */
export interface FilePlace extends Pick<StackHandle, 'step' | 'commentOnSelection'> {
  read: () => ShownPlace | undefined
  /** Leads from a commit's file to the one on disk and back. */
  toggleWorkingCopy: () => void
}

interface ReviewViewerProps {
  stack: Ref<StackHandle>
  fileView: RefObject<FileViewerHandle | null>
  taskId: string | null
  worktree: ChangesWorktree
  view: WorktreeView
  /**
   * `file` takes effect only while `only` is set; without a selected file the code goes on to the
   * changes.
   */
  shownView: ViewerView
  /** The selected file, when it is one. */
  only: FileKey | undefined
  /** Where in the single file the person asked to be, or was in its other view. */
  start: ShownPlace | undefined
  place: Ref<FilePlace>
  split: boolean
  wrap: boolean
  edits: EditController
  conflicted: ReadonlySet<string>
  collapsed: ReadonlySet<string>
  onToggle: (path: string) => void
  onEdge: ChangeNavigationOptions['onEdge']
  /** What was typed in one view of a file can't go on in the other. */
  onCarryRefused: (refusing: ViewerView, path: string) => void
  closeView: () => void
  wantedComment: { id: string } | undefined
}

/** Nobody is told of comments on what others did. */
const noHome = { kind: 'no-conversation' } as const
const noRows: readonly DiffSummaryFile[] = []
const noDiff = () => undefined
const workingRevision = { scope: 'working', pinned: false } as const

const emptyTexts = {
  all: 'changesOverlay.lineEmpty',
  working: 'changesOverlay.treeEmptyWorking',
  'working-run': 'changesOverlay.treeEmptyScope',
  commits: 'changesOverlay.emptyCommit',
} as const

/** What is selected, as changes below each other or as one whole file. */
export function ReviewViewer(props: ReviewViewerProps) {
  const { stack, fileView, taskId, worktree, view, shownView, only, edits } = props
  const t = useTranslation()
  const { scope, files, line, rows, shown, isListed, incoming } = view
  const { source, error, retry, isPending } = files
  // Set only for incoming changes read as a range: the end of that range. While it is set, the
  // ways to the working copy are closed and comments on the file have no home.
  const onTarget = incoming.view && source?.kind === 'range' ? source.to : undefined
  const home = useMemo(() => worktreeCommentHome(taskId, worktree), [taskId, worktree])
  // The revision before what is shown: the start of a range, or the first parent of a single
  // commit. It is undefined for other sources, for a commit that isn't in the line and for one
  // without parents.
  const parent = source?.kind === 'range' ? source.from : line.commits.find(isCommitOf(source))?.parents[0]
  const workingCopy = useWorkingCopy({ repoPath: worktree.path, source, parent })
  const onDisk = workingCopy.shown?.path
  const [codeView, setCodeView] = useState<FileCodeView & { path: string }>()
  // The last report may still be in state after its file is left, so it counts only while its path
  // is the selected one. Otherwise steps and comments would act on the code of the file before.
  const fileCode = shownView === 'file' && codeView?.path === only?.path ? codeView : undefined
  const readPlace = () => findShownPlace(fileCode?.surface, undefined, fileCode?.selection)
  const onlyRow = only && rows.find(({ path }) => path === only.path)
  const isOnDisk = only !== undefined && onDisk === only.path
  // On disk, a commit's file has the later changes as well.
  const sinceCommit = isOnDisk && scope.kind === 'commits' && parent !== undefined
  // With commit C on parent P, the file on disk is compared with P, so that C's own changes stay
  // marked beside the later ones. Memoized, so the object changes only with its inputs.
  const fileSource = useMemo(
    (): DiffSource | null => (sinceCommit ? { kind: 'base', baseSha: parent } : source),
    [sinceCommit, parent, source],
  )
  // Hooks have to run on every render, so outside the file view this one gets no rows rather than
  // being skipped. In the file view, the selected file's row is the only one.
  const stepInFile = useChangeNavigation({
    repoPath: worktree.path,
    source: fileSource,
    section: files.section,
    rows: useMemo(() => (shownView === 'file' && onlyRow ? [onlyRow] : noRows), [shownView, onlyRow]),
    diffOf: noDiff,
    surface: fileCode?.surface,
    selection: fileCode?.selection,
    wholeId: fileCode?.itemId,
    onEdge: props.onEdge,
  })
  function showOnDisk() {
    if (only) void workingCopy.show(only.path, onlyRow, readPlace()?.line)
  }
  // The switch goes to the viewer's `leave` as a callback instead of running at once; with no
  // viewer mounted, nothing happens.
  const showCommitted = () => only && fileView.current?.leave(() => workingCopy.leave(only.path))
  // No dependency list: the handle is made anew after each render, so its methods see the current
  // code view and whether the file is on disk.
  useImperativeHandle(props.place, () => ({
    read: readPlace,
    step: stepInFile,
    commentOnSelection: () => fileCode?.commentOnSelection() ?? false,
    toggleWorkingCopy() {
      // Only a commit's file has two versions to go between, so other scopes and incoming changes
      // ignore the call.
      if (scope.kind !== 'commits' || onTarget !== undefined) return
      if (isOnDisk) showCommitted()
      else showOnDisk()
    },
  }))

  if (shownView === 'file' && only) {
    const commit = scope.kind === 'commits' ? (scope.pick?.newest ?? line.commits[0]?.hash) : undefined
    // The incoming end wins, then the disk, which has no revision, then the commit. With a pick
    // whose newest is `b2`, the pane gets `b2`; after the switch to disk it gets null, and
    // comments get `workingRevision`.
    const revision = onTarget ?? (isOnDisk ? undefined : commit)
    const shownRevision = revision === undefined ? workingRevision : revisionOfScope(scope, line.commits)
    // The path is the pane's key, so another file mounts a new pane, while a switch between commit
    // and disk keeps the same one.
    return (
      <FileReviewContext
        value={{
          home: onTarget === undefined ? home : noHome,
          path: only.path,
          revision: shownRevision,
          closeView: props.closeView,
          wanted: props.wantedComment,
        }}
      >
        <FilePane
          key={only.path}
          ref={fileView}
          repoPath={worktree.path}
          path={only.path}
          row={onlyRow}
          source={fileSource}
          revision={revision ?? null}
          isIncoming={onTarget !== undefined}
          since={sinceOf(view, sinceCommit)}
          line={isOnDisk ? workingCopy.shown?.line : props.start?.line}
          edits={edits}
          onEditWorkingCopy={onTarget === undefined ? showOnDisk : undefined}
          onShowCommitted={commit !== undefined && isOnDisk ? showCommitted : undefined}
          onView={(next) => setCodeView(next && { ...next, path: only.path })}
          onCarryRefused={() => props.onCarryRefused('file', only.path)}
        />
      </FileReviewContext>
    )
  }
  const [first] = shown
  // It has no lines that could stand among those of other files.
  if (source && first && shown.length === 1 && viewerFormatOf(first.path) === 'image') {
    const file = { ...referenceOf(first), status: first.status }
    return <ChangedFileBody key={first.path} repoPath={worktree.path} source={source} file={file} />
  }
  // Rows that are there are shown even if `error` is set; the failure text below needs an empty
  // view or no source.
  if (source && shown.length > 0) {
    return (
      <ChangesStack
        ref={stack}
        home={incoming.view ? noHome : home}
        revision={revisionOfScope(scope, line.commits)}
        baseRevision={baseRevisionOf(source, { head: line.status?.head, commits: line.commits })}
        viewKey={JSON.stringify(source)}
        label={t('changesOverlay.description', {
          branch: incoming.view?.target ?? worktree.branch ?? worktree.repoName,
          scope: incoming.view ? t('changesOverlay.allChangesDescription') : describeScope(t, scope, line.commits),
        })}
        closeView={props.closeView}
        wantedComment={props.wantedComment}
        start={props.start}
        repoPath={worktree.path}
        source={source}
        section={files.section}
        rows={shown}
        split={props.split}
        wrap={props.wrap}
        edits={edits}
        isEditable={scope.kind !== 'commits' && !incoming.view}
        conflicted={props.conflicted}
        collapsed={props.collapsed}
        onToggle={props.onToggle}
        onEdge={props.onEdge}
        onCarryRefused={(path) => props.onCarryRefused('changes', path)}
      />
    )
  }
  // The order matters: an error before the loading state, and loading before any text that says
  // there is nothing, so that an unfinished list isn't called empty. A folder `src/ui/` is named
  // `src/ui`.
  return (
    <div className={styles.message}>
      {error ? (
        <>
          <p role="alert">{t('changesOverlay.loadFailed')}</p>
          <p className={styles.reason}>{error.message || t('changesOverlay.loadFailedUnknown')}</p>
          <Button onClick={retry}>{t('changesOverlay.retry')}</Button>
        </>
      ) : isPending || !isListed ? (
        <LoadingStatus label={t('changesWindow.loading')} />
      ) : view.folder ? (
        <p>{t('changesOverlay.noChangesInFolder', { folder: view.folder.slice(0, -1) })}</p>
      ) : (
        <p>
          {t(
            rows.length > 0
              ? 'changesOverlay.selectFileEmpty'
              : incoming.view
                ? 'changesOverlay.incoming.upToDate'
                : emptyTexts[scope.kind],
          )}
        </p>
      )}
    </div>
  )
}

const isCommitOf =
  (source: DiffSource | null) =>
  ({ hash }: { hash: string }) =>
    source?.kind === 'commit' && hash === source.hash

/** From where on a file's marks tell of changes; nothing for what isn't committed. */
function sinceOf({ scope, line }: WorktreeView, sinceCommit: boolean): SincePoint | undefined {
  // The line's commits run from newest to oldest. For `c3, c2, c1` and no pick, the commit side
  // shows `c3`, and on disk the marks start before `c1`.
  if (sinceCommit && scope.kind === 'commits') {
    const sha = scope.pick?.oldest ?? line.commits.at(-1)?.hash
    return sha === undefined ? undefined : { kind: 'before-commit', sha }
  }
  if (scope.kind === 'all' && line.base?.sha) return { kind: 'base', name: line.base.targetBranch }
  if (scope.kind === 'working-run') return { kind: 'before-commit', sha: scope.oldest }
  return undefined
}
