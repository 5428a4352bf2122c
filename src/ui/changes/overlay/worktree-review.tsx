/*
 * Puts together the review of one worktree: the header, the list of files or comments at the side,
 * and the viewer of the code. useWorktreeView holds what is selected and in which scope, and the
 * parts get it from here as props. In the other direction, commands reach the list and the viewer
 * through refs, which are filled only while those parts are drawn. The view and the place that a
 * person chooses belong to the request they were chosen under, so a new request starts from its
 * own origin. Steps that could lose unsaved edits, such as changing the worktree or popping out,
 * go through leave.
 */
import { useEffect, useEffectEvent, useImperativeHandle, useMemo, useRef, useState, type Ref } from 'react'
import { announceText } from '#ui/components/primitives/announce-text.ts'
import { KeyboardZone } from '#ui/components/primitives/hotkeys/keyboard-zone.tsx'
import type { KeyboardZoneRef } from '#ui/components/primitives/hotkeys/zones.ts'
import { ResizeSeparator, useResizeSeparator } from '#ui/components/resize/resize-separator.tsx'
import { canPopOutOverlay } from '#ui/components/panes/overlay-pop-out.tsx'
import { useCompactLayout } from '#ui/foundation/compact-layout.ts'
import { buildChangesViewState } from '#ui/components/panes/changes-view-state.ts'
import { treeWidthStore } from '#ui/components/panes/file-tree-state.ts'
import { toast } from '#ui/components/toasts/toast.tsx'
import { useChoiceSetting } from '#ui/foundation/settings/app-settings.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { scopeLabel } from '../branch-line/scope-texts.ts'
import { useReadCheckoutAgain } from '../data/checkout-reads.ts'
import type { ChangesWorktree } from '../data/changes-worktree.ts'
import { UnsavedEditsBar, useUnsavedGuard } from '../edits/unsaved-edits.tsx'
import { keptEditsOf } from '../edits/kept-edits.ts'
import { useEditController, useUnsavedEdits, warnOfEditSetAside } from '../edits/use-edit-controller.ts'
import type { FileViewerHandle } from '../files/viewer/file-viewer.tsx'
import { ChangesSidebar } from '../panel/changes-sidebar.tsx'
import type { FileListHandle } from '../panel/panel-host.ts'
import type { ChangesPanelMode } from '../panel/panel-state.ts'
import { createPathFilter, untouchedSection } from '../tree/model/tree-rows.ts'
import type { ChangedFilesTreeHandle } from '../tree/view/changed-files-tree.tsx'
import { worktreeCommentHome } from '../review/comments/worktree-home.ts'
import { useCommentDelivery } from '../review/comments/use-comment-delivery.ts'
import { revealInList } from '../review/list/reveal-in-list.ts'
import { ReviewMenu } from '../review/sending/review-menu.tsx'
import { handleEscape } from './controller/escape.ts'
import { useCommentOpening } from './controller/use-comment-opening.ts'
import { useReviewCommands } from './controller/use-review-commands.ts'
import { useWorktreeView, type ViewRequest } from './controller/use-worktree-view.ts'
import { IncomingPanel } from './incoming/incoming-panel.tsx'
import { folderOfSelection, type Direction } from './navigation/change-blocks.ts'
import type { ShownPlace } from './navigation/shown-line.ts'
import styles from './overlay.module.css'
import { ReviewHeader, type FrameControls, type ViewerView } from './review-header.tsx'
import type { StackHandle } from './viewer/changes-stack.tsx'
import { HiddenFilesBanner } from './viewer/hidden-files-banner.tsx'
import { ReviewViewer, type FilePlace } from './viewer/review-viewer.tsx'
import viewerStyles from './viewer/viewer.module.css'

export interface ReviewHandle {
  /** Answers whether the key was for something inside. */
  handleEscape: () => boolean
  /** Does it at once, or when the person has decided about their unsaved edits. */
  leave: (step: () => void) => void
}

interface WorktreeReviewProps {
  ref: Ref<ReviewHandle>
  taskId: string | null
  worktree: ChangesWorktree
  worktrees: readonly ChangesWorktree[]
  /**
   * Compared by identity: a new object, even with the same content, drops the view and the place
   * that were chosen under the one before.
   */
  request: ViewRequest
  onRequest: (request: ViewRequest) => void
  mode: ChangesPanelMode
  onModeChange: (mode: ChangesPanelMode) => void
  frame: FrameControls
}

/**
 * What collapsed starts with. Toggling makes a new set and leaves this one empty.
 */
const noPaths: ReadonlySet<string> = new Set()
/** For how long a refusal is shown, as it covers the buttons that it speaks of. */
const refusalShownMs = 6000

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
  const edits = useEditController(worktree.path)
  // The question that leave may ask is this dialog, so it has to be drawn below for a held step to
  // go on.
  const { leave, dialog } = useUnsavedGuard(edits)
  const view = useWorktreeView({ worktree, request, edits, leave })
  const {
    state,
    dispatch,
    scope,
    files,
    ownFiles,
    folders,
    showFolders,
    line,
    rows,
    keys,
    isListed,
    selected,
    select,
    only,
    shown,
    incoming,
  } = view

  const root = useRef<HTMLDivElement>(null)
  const sidebar = useRef<HTMLDivElement>(null)
  // The side shows either the worktree's own list or the incoming one, so at most one of these two
  // refs is filled. Code that acts on the list picks by incoming.view.
  const list = useRef<FileListHandle>(null)
  const incomingList = useRef<ChangedFilesTreeHandle>(null)
  const stack = useRef<StackHandle>(null)
  const fileView = useRef<FileViewerHandle>(null)
  /** Where the person is in a file that is shown whole. */
  const place = useRef<FilePlace>(null)

  const [collapsed, setCollapsed] = useState(noPaths)
  const [style, setStyle] = useChoiceSetting('diff.style', ['unified', 'split'], 'unified')
  const isPhone = useCompactLayout()
  // A phone shows one column without touching the stored setting, so a wider window is split
  // again.
  const isSplit = style === 'split' && !isPhone
  const [wrap, setWrap] = useChoiceSetting('files.wrapLines', [true, false], false)

  // Keeps the request beside the choice. When another request comes in, the choice no longer
  // matches and is passed over, with no effect needed to clear it.
  const [chosenView, setChosenView] = useState<{
    request: ViewRequest
    view: ViewerView
    path: string
    start: ShownPlace | undefined
  }>()
  // A choice made under this request goes before the view that the request asks for, and the
  // changes are the fallback.
  const wantedView = chosenView?.request === request ? chosenView.view : (origin.view ?? 'changes')
  const isUntouched = only?.section === untouchedSection
  // An untouched file has no changes to show, so it is shown whole whatever is wanted. Where only
  // is empty, as it can be with several files selected, the changes are shown even if "file" was
  // wanted.
  const shownView = only && (isUntouched || wantedView === 'file') ? 'file' : 'changes'

  function changeView(next: ViewerView) {
    if (next === shownView || !only) return
    // The place is read from the view that is still shown, before the state changes and the other
    // view takes over. It becomes the start of the next view.
    const start = shownView === 'file' ? place.current?.read() : stack.current?.placeIn(only.path)
    // A switch by hand begins a new attempt, so earlier refusals no longer count against the edit.
    refusals.current = null
    // What is being typed goes on in the other view.
    edits.carry(only.path)
    fileView.current?.carry()
    setChosenView({ request, view: next, path: only.path, start })
  }

  /** The views that couldn't go on with the unsaved edit of a file. */
  const refusals = useRef<{ path: string; views: ReadonlySet<ViewerView> }>(null)
  // Sends an unsaved edit back to the other view when one can't go on with it, and ends the
  // exchange when both have refused. If "file" refuses cart.ts first, the record becomes {file}
  // and the changes are shown. If "changes" then refuses too, "file" is already in the record, so
  // the edit is set aside with a warning. Without the record the two views would hand the edit to
  // each other without end.
  function returnEdit(refusing: ViewerView, path: string) {
    // Refusals are remembered for one path at a time. A refusal for another file starts with an
    // empty set.
    const before = refusals.current?.path === path ? refusals.current.views : new Set<ViewerView>()
    const other = refusing === 'file' ? 'changes' : 'file'
    if (before.has(other)) {
      refusals.current = null
      keptEditsOf(worktree.path).setAside(path)
      warnOfEditSetAside(worktree.path, path)
      return
    }
    refusals.current = { path, views: new Set(before).add(refusing) }
    // Goes back to the view that didn't refuse, with the start of the last switch, so the person
    // doesn't lose their place as well. The request is set anew, as a stale one would have the
    // choice passed over.
    setChosenView((chosen) => ({ request, view: other, path, start: chosen?.start }))
    toast.warning({
      id: `edit-not-carried:${path}`,
      title: t('changesOverlay.fileView.carryRefused', { view: t(`changesOverlay.fileView.${refusing}`) }),
      message: t('changesOverlay.fileView.lockedUnsaved'),
      duration: refusalShownMs,
    })
  }

  const home = useMemo(() => worktreeCommentHome(taskId, worktree), [taskId, worktree])
  const { target } = useCommentDelivery({ home })
  // The place that the request itself asks for: its file, or else the first of its selection. It
  // stands until a view is chosen under that request.
  const asked = useMemo(
    () => ({
      path: origin.file ?? origin.selection[0]?.path,
      start: origin.line === undefined ? undefined : { line: origin.line },
    }),
    [origin],
  )
  const wantedPlace = chosenView?.request === request ? chosenView : asked
  const start = wantedPlace.path === only?.path ? wantedPlace.start : undefined

  const readAgain = useReadCheckoutAgain()
  // The list of files and the other reads of the checkout are separate, so both are asked for
  // again.
  function refresh() {
    files.retry()
    readAgain(worktree.path)
  }

  function showComments() {
    // toggleTree flips, so it may be called only when the list isn't wanted yet. Otherwise this
    // would hide the very list that is to show the comments.
    if (!frame.treeWanted) frame.toggleTree()
    onModeChange('comments')
  }
  // Until the files are listed, listed is undefined rather than an empty list, so that "not known
  // yet" can't be taken for "no files". A comment whose file is gone is shown in the list of
  // comments instead of the code.
  const { openComment, wantedComment } = useCommentOpening({
    taskId,
    worktree,
    request,
    status: line.status,
    listed: isListed ? keys : undefined,
    edits,
    leave,
    onRequest,
    onFileGone(commentId) {
      showComments()
      revealInList(commentId)
    },
  })

  /** Answers whether there is another file that way. */
  function stepFile(delta: Direction, onShown?: () => void): boolean {
    // Steps follow the order in which the list shows the files. That order is empty when no list
    // is drawn, and then the order of keys is used.
    const shownList = incoming.view ? incomingList.current : list.current
    const order = shownList?.order() ?? []
    const listed = order.length > 0 ? order : keys
    // Going forward counts from the end of the selection, going back from its start. With a, b, c,
    // d listed and b, c selected, forward finds c at 2 and leads to d, back finds b at 1 and leads
    // to a.
    const at = listed.findIndex(({ path }) => path === selected.selection.at(delta === 1 ? -1 : 0)?.path)
    // If the selected file isn't in the list, or nothing is selected, forward begins at the first
    // file and back at the last. Past either end the index finds nothing, which the next line
    // answers with false.
    const next = at < 0 ? listed.at(delta === 1 ? 0 : -1) : listed[at + delta]
    if (!next) return false
    // The list is scrolled in the callback and not right away, since the selection may not have
    // changed yet when select returns.
    select({ type: 'reset', to: next }, () => {
      shownList?.revealPath(next.path)
      onShown?.()
    })
    // Says that there is a file that way, not that it is shown already.
    return true
  }

  // State without a setter keeps one object for as long as the view is mounted. The commands and
  // the KeyboardZone below have to share it.
  const [zone] = useState((): KeyboardZoneRef => ({ name: 'changes' }))
  useReviewCommands(zone, {
    filter() {
      // A hidden list is brought back first. The ref is read a frame later, when the list has been
      // drawn and can take the focus.
      if (!frame.treeWanted) frame.toggleTree()
      requestAnimationFrame(() => list.current?.focusFilter())
    },
    stepFile: (delta) => void stepFile(delta),
    stepChange(delta) {
      const shownCode = (shownView === 'file' ? place : stack).current
      // A picture has no lines to go to.
      if (shownCode) shownCode.step(delta)
      else void stepFile(delta)
    },
    toggleSidebar: frame.toggleTree,
    showAll: () => select({ type: 'select-all', keys }),
    comment: () => void (shownView === 'file' ? place : stack).current?.commentOnSelection(),
    toggleEditing: () => (shownView === 'file' ? place.current?.toggleWorkingCopy() : stack.current?.toggleEditing()),
  })

  // Escape's way out of a narrow scope, answering whether there was one to leave. A run of the
  // working tree or picked commits widen to everything. A scope of commits without a pick isn't
  // narrow, and a pinned scope stays, so both answer false and Escape is left for something else.
  function widenScope(): boolean {
    const isNarrow = scope.kind === 'working-run' || (scope.kind === 'commits' && scope.pick !== null)
    if (!isNarrow || state?.isPinned) return false
    const widest = { kind: 'all' } as const
    dispatch({ type: 'set-scope', scope: widest })
    // The change came from a key and not from the control that shows the scope, so it is also said
    // aloud.
    announceText(t('changesOverlay.showingRun', { label: scopeLabel(t, widest, line.commits) }))
    return true
  }

  // Has no dependencies on purpose of freshness: the handle is made again with each render, so its
  // functions see the current leave, incoming and scope. With a fixed list they could act on old
  // ones.
  useImperativeHandle(ref, () => ({
    // Two guards in turn: first the one for unsaved edits, then that of the file view if one is
    // drawn. The step runs when both let it.
    leave: (step) => leave(() => (fileView.current ? fileView.current.leave(step) : step())),
    handleEscape: () =>
      handleEscape({
        container: root.current,
        sidebar: sidebar.current,
        leaveIncoming: incoming.leave,
        handleInCode: () => stack.current?.handleEscape() ?? false,
        widenScope,
      }),
  }))

  /** The window goes on with what is shown here. */
  function popOut() {
    const { treeWanted: treeVisible, onPopOut, onClose } = frame
    // Built before leave is called, so it describes what is shown now, before any question changes
    // it. The line is where the person is in a file shown whole, or else the line that the view
    // started from.
    const next = buildChangesViewState({
      worktreeResourceId: worktree.resourceId,
      scope,
      selection: selected.selection,
      openFile: shownView === 'file' ? only : undefined,
      incoming: incoming.view?.choice.restore,
      treeVisible,
      treeMode: state?.treeMode ?? 'changed',
      view: shownView,
      line: (place.current?.read() ?? start)?.line,
    })
    // When comments go to a session, the window is told which one. Any other target is left out.
    const sessionId = target.kind === 'session' ? target.option.id : undefined
    // Opening the window and closing this view are one step for leave, so a question about unsaved
    // edits holds back both.
    leave(() => {
      onPopOut?.({ ...next, selection: [...next.selection] }, sessionId)
      onClose()
    })
  }

  const unsaved = useUnsavedEdits(edits)
  // The header's words for a place that needs explaining, with the first case that fits. Nothing
  // is said until the files are listed, nor for incoming changes. The filter is checked after the
  // untouched case, as a file can stay shown when the filter hides it from the list.
  function placeText(): string | undefined {
    if (!isListed || incoming.view) return undefined
    if (selected.selection.length === 0) return rows.length > 0 ? t('changesOverlay.selectAFile') : undefined
    if (isUntouched) return t('changesOverlay.unchangedInScope')
    if (only && state?.filter && !createPathFilter(state.filter)(only.path)) return t('changesOverlay.filteredOut')
    const folder = folderOfSelection(selected.selection, keys)
    return folder === undefined
      ? undefined
      : t('changesOverlay.filesInFolder', { count: selected.selection.length.toLocaleString(t.locale), folder })
  }

  // The focus is placed once per mount. After that a change of the selection must not pull it away
  // from where the person is.
  const isPlaced = useRef(false)
  // An effect event reads the latest props and state without being a dependency, so the effect
  // below runs only for the two values it lists.
  const placeFocus = useEffectEvent(() => {
    if (isPlaced.current || !isListed) return
    // The list knows folders by a slash at the end: the folder src/ui is looked up as "src/ui/".
    // Without a folder or file in the request, the first selected path is used.
    const wanted = origin.folder === undefined ? origin.file : `${origin.folder}/`
    const place = wanted ?? selected.selection[0]?.path
    const isFound = place !== undefined && list.current?.revealPath(place, { focus: true, expand: true })
    // Counts as placed if the path was found, if the list as a whole took the focus, or if no list
    // is shown. If a shown list could do neither, this stays false and the next run of the effect
    // tries again.
    isPlaced.current = Boolean(isFound || (frame.treeShown ? list.current?.focus() : true))
    // Without a list the root takes the focus, so that keys still arrive inside the view. It isn't
    // scrolled to.
    if (!frame.treeShown) root.current?.focus({ preventScroll: true })
  })
  const firstPath = selected.selection[0]?.path
  // Runs again when the files have been listed or the first selected path changes, as the place
  // may not be there to find before that.
  useEffect(() => placeFocus(), [isListed, firstPath])

  const separator = useResizeSeparator({
    axis: 'x',
    // Works in pixels and is 0 while the side isn't drawn.
    getValue: () => sidebar.current?.offsetWidth ?? 0,
    clamp: (px) => px,
    // The store holds a percentage of the body's width: 300 pixels of 1200 are stored as 25. The
    // fallback of 1 keeps a body without a width from causing a division by zero.
    onChange: (px) => treeWidthStore.set((px / (root.current?.offsetWidth || 1)) * 100),
    onCommit: (px) => treeWidthStore.set((px / (root.current?.offsetWidth || 1)) * 100),
    step: 16,
  })

  const offersPopOut = canPopOutOverlay({
    hostOffersPopOut: frame.onPopOut !== undefined,
    isPhone,
    presentation: frame.maximize ? 'overlay' : 'window',
    closeGuard: leave,
  })
  // Folders in another state, such as loaded ones, aren't offered in the banner again.
  const hiddenFolders = folders.filter(({ state: phase }) => phase === 'unloaded')
  // Adds the path if it is missing and takes it out if it is there: {a} with a gives {}, {} with a
  // gives {a}. The result is a new set, which React needs to notice the change.
  const toggle = (path: string) => setCollapsed((before) => before.symmetricDifference(new Set([path])))
  // Before the status is known this is an empty set, as Set accepts undefined.
  const conflicted = useMemo(() => new Set(line.status?.conflicted.map(({ path }) => path)), [line.status])
  // Has to stay below the hooks, since React needs the same hooks in the same order in each
  // render.
  if (!state) return null
  return (
    <KeyboardZone zone={zone}>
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
        line={line}
        scope={scope}
        onScope={(next) => dispatch({ type: 'set-scope', scope: next })}
        rows={rows}
        shown={shown}
        onStep={(delta) => void stepFile(delta)}
        onShowAll={() => select({ type: 'select-all', keys })}
        view={shownView}
        onView={only && !isUntouched ? changeView : undefined}
        isSplit={isSplit}
        onSplit={(split) => setStyle(split ? 'split' : 'unified')}
        wrap={wrap}
        onWrap={setWrap}
        collapsed={collapsed}
        onCollapse={setCollapsed}
        onRefresh={refresh}
        placeText={placeText()}
        isUnsaved={unsaved.length > 0}
        isSaving={unsaved.some(({ isSaving }) => isSaving)}
        unsavedEdits={<UnsavedEditsBar edits={edits} />}
        incoming={incoming}
        sending={
          // The list of comments has it too.
          !(frame.treeShown && mode === 'comments') && (
            <ReviewMenu home={home} closeView={frame.onClose} onOpenPanel={showComments} />
          )
        }
        onPopOut={offersPopOut ? popOut : undefined}
        frame={frame}
      />
      <div ref={root} tabIndex={-1} className={styles.body}>
        {/* Measured alone: the view's root has the focus where there is no list. */}
        <div ref={frame.measureBody} aria-hidden className={styles.measure} />
        {frame.treeShown && (
          <>
            <div ref={sidebar} className={styles.sidebar} style={{ width: `${frame.treeWidthPct}%` }}>
              {incoming.view ? (
                <IncomingPanel
                  repoPath={worktree.path}
                  incoming={incoming.view}
                  selection={selected}
                  select={select}
                  list={incomingList}
                  onLeave={incoming.leave}
                />
              ) : (
                <ChangesSidebar
                  taskId={taskId}
                  worktree={worktree}
                  worktrees={worktrees}
                  mode={mode}
                  onModeChange={onModeChange}
                  state={state}
                  dispatch={dispatch}
                  files={ownFiles}
                  selection={selected}
                  select={select}
                  edits={edits}
                  onOpenComment={openComment}
                  closeView={frame.onClose}
                  list={list}
                />
              )}
            </div>
            <ResizeSeparator aria-label={t('layout.sash.resize')} className={styles.separator} {...separator} />
          </>
        )}
        <div className={viewerStyles.column}>
          {!incoming.view && scope.kind !== 'commits' && (
            <HiddenFilesBanner
              folders={hiddenFolders}
              onShow={() => showFolders(hiddenFolders.map(({ path }) => path))}
              moveFocus={() => {
                // The list answers whether it took the focus. If it isn't drawn or couldn't, the
                // code takes it, so that the focus isn't left on a banner that may go away.
                if (!list.current?.focus()) stack.current?.focus()
              }}
            />
          )}
          <ReviewViewer
            stack={stack}
            fileView={fileView}
            taskId={taskId}
            worktree={worktree}
            view={view}
            shownView={shownView}
            only={only}
            start={start}
            place={place}
            split={isSplit}
            wrap={wrap}
            edits={edits}
            conflicted={conflicted}
            collapsed={collapsed}
            onToggle={toggle}
            onEdge={stepFile}
            onCarryRefused={returnEdit}
            closeView={frame.onClose}
            wantedComment={wantedComment}
          />
        </div>
      </div>
      {dialog}
    </KeyboardZone>
  )
}
