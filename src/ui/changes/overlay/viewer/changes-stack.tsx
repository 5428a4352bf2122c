/*
 * Draws the changed files of a view below each other, as one stack that can be searched, commented
 * on and edited. What the stack reports as rendered moves a reading window; the files in it are
 * read and become items, which pass through the review controller and return to the stack.
 * Navigation, review, find and editing share one selection and one surface, and the surface exists
 * only after the stack has handed it over. An item's id is the path of its file, which is what
 * ties items, rows, edits and collapsed files together.
 */
import {
  Suspense,
  useCallback,
  useEffect,
  useEffectEvent,
  useImperativeHandle,
  useMemo,
  useReducer,
  useState,
  type Ref,
} from 'react'
import type { DiffSource, DiffSummaryFile } from '#common/git/diffs.ts'
import { LoadingStatus } from '#ui/components/primitives/status/spinner.tsx'
import { toast } from '#ui/components/toasts/toast.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { CodeFindBar } from '#ui/changes/code/find/find-bar.tsx'
import type { UnheldItem } from '#ui/changes/code/find/find-state.ts'
import { useCodeFind, useUnheldMatches } from '#ui/changes/code/find/use-code-find.ts'
import { isPlaceholderDiff } from '#ui/changes/code/patch/file-diffs.ts'
import {
  createCodeSelection,
  leaveEditor,
  selectionInEditor,
  topmostDocument,
} from '#ui/changes/code/selection/code-selection.ts'
import type { SelectionSurface } from '#ui/changes/code/selection-surface.ts'
import type { EditController } from '#ui/changes/edits/edit-controller.ts'
import { EditableCodeStack } from '#ui/changes/edits/editable-code-stack.tsx'
import { startEditing } from '#ui/changes/edits/start-editing.ts'
import { useUnsavedEdits } from '#ui/changes/edits/use-edit-controller.ts'
import { readOnlyReasonText } from '#ui/changes/files/pane/file-badges.tsx'
import type { ReadOnlyReason } from '#ui/changes/files/pane/read-only-reason.ts'
import type { ViewerItem } from '#ui/changes/code/viewer-item.ts'
import type { ShownRevision } from '#ui/changes/review/anchors/place-comment.ts'
import { CodeContextMenu } from '#ui/changes/review/code-context-menu.tsx'
import { NotShownNotice } from '#ui/changes/review/thread/not-shown-notice.tsx'
import {
  useReviewCommentController,
  type ReviewCommentController,
} from '#ui/changes/review/use-review-comment-controller.tsx'
import type { CommentHome } from '#ui/work/git/comment-home.ts'
import type { Direction } from '../navigation/change-blocks.ts'
import { carryLine } from '../navigation/change-map.ts'
import { findShownPlace, type ShownPlace } from '../navigation/shown-line.ts'
import { useChangeNavigation, type ChangeNavigationOptions } from '../navigation/use-change-navigation.ts'
import { FileHead } from './file-head.tsx'
import { isLink } from './file-notes.ts'
import { useReadingWindow } from './use-reading-window.ts'
import { StackKeptEdits } from './stack-kept-edits.tsx'
import { useUnreadSearch } from './use-unread-search.ts'
import { useScrollMemory } from './use-scroll-memory.ts'
import { isLineless, shownDiffOf, useStackFiles } from './use-stack-files.ts'
import styles from './viewer.module.css'

/** What the view around a stack asks of it. */
export interface StackHandle extends Pick<ReviewCommentController, 'commentOnSelection' | 'handleEscape'> {
  /** Goes to the next change, or the one before. */
  step: (direction: Direction) => void
  /** Begins or ends the editing of the file that the person is at. */
  toggleEditing: () => void
  /**
   * Moves the focus without scrolling, and does nothing while there is no surface.
   */
  focus: () => void
  /** Where the person is in a file. */
  placeIn: (path: string) => ShownPlace | undefined
}

/**
 * The parent owns the rows, the collapsed files and the edits. The stack changes none of these
 * props itself: a toggle goes out through onToggle and comes back as a new set.
 */
export interface ChangesStackProps {
  ref: Ref<StackHandle>
  /** Keep it the same between renders. */
  home: CommentHome
  revision: ShownRevision
  /** What removed lines are of. */
  baseRevision: string | null
  /** Names the scope that is shown. */
  viewKey: string
  /** Names what is shown. */
  label: string
  closeView: () => void
  wantedComment: { id: string } | undefined
  /** Where the person was in the other view of a single file. */
  start: ShownPlace | undefined
  repoPath: string
  source: DiffSource
  section: string
  /** The files to show below each other, in their order. */
  rows: readonly DiffSummaryFile[]
  split: boolean
  wrap: boolean
  /**
   * Shared with whoever passes it in, so unsaved edits can outlive this component.
   */
  edits: EditController
  /** The working copy can be edited in what is shown. */
  isEditable: boolean
  /**
   * Holds paths, as the collapsed set does.
   */
  conflicted: ReadonlySet<string>
  collapsed: ReadonlySet<string>
  onToggle: (path: string) => void
  onEdge: ChangeNavigationOptions['onEdge']
  /** What was typed into the whole file can't go on among its changes. */
  onCarryRefused: (path: string) => void
}

const startDelayMs = 100

/**
 * One array for every empty result, so that the memo below keeps its identity and what depends on
 * it isn't run again.
 */
const nothingUnheld: readonly UnheldItem[] = []
/**
 * Tells an item that merely holds the place of a file from one that has its lines. An item of
 * another type than a diff counts as having them.
 */
const isPlaceholder = (item: ViewerItem) => item.type === 'diff' && isPlaceholderDiff(item.fileDiff)

export function ChangesStack({
  ref,
  home,
  revision,
  baseRevision,
  viewKey,
  label,
  closeView,
  wantedComment,
  start,
  repoPath,
  source,
  section,
  rows,
  split,
  wrap,
  edits,
  isEditable,
  conflicted,
  collapsed,
  onToggle,
  onEdge,
  onCarryRefused,
}: ChangesStackProps) {
  const t = useTranslation()
  // Made once for each mount and never replaced: the hooks below and the stack must all read and
  // write the same selection.
  const [selection] = useState(createCodeSelection)
  // Undefined until the stack calls onSurface, so whatever uses it has to cope with its absence.
  const [surface, setSurface] = useState<SelectionSurface>()
  const unsaved = useUnsavedEdits(edits)
  const order = useMemo(() => rows.map(({ path }) => path), [rows])
  // The window starts from the order of the rows and moves with what onRendered reports. Files
  // with unsaved edits are handed in as pinned, apart from what is in sight.
  const { reads, onWindow } = useReadingWindow({
    order,
    pinned: useMemo(() => unsaved.map(({ path }) => path), [unsaved]),
  })
  // Gets a new identity when the set of collapsed files changes, and at no other time, so the
  // items needn't be built again for an unrelated render.
  const partsOf = useCallback((path: string) => (collapsed.has(path) ? { collapsed: true } : {}), [collapsed])
  const { items, fileOf, texts, retry } = useStackFiles({ repoPath, source, rows, reads, partsOf })

  // Taken apart so that the callback below depends on the two values and not on the object around
  // them, which may be a new one with the same content.
  const { scope, pinned } = revision
  const review = useReviewCommentController({
    home,
    closeView,
    items,
    fileOf: useCallback(
      ({ id: path }: ViewerItem) => ({ path, scope, pinned, baseRevision, partial: false }),
      [scope, pinned, baseRevision],
    ),
    texts,
    selection,
    surface,
    edits,
    split,
    viewKey,
    wanted: wantedComment,
  })
  const step = useChangeNavigation({
    repoPath,
    source,
    section,
    rows,
    // Gives undefined for a file that isn't known yet, so the navigation has to get along without
    // its diff.
    diffOf(path) {
      const file = fileOf(path)
      return file && shownDiffOf(file)
    },
    surface,
    selection,
    onEdge,
  })
  /**
   * Why some texts can't be edited, as no editor keeps them as they are. They stay refused for as long as they don't
   * change.
   */
  const [refusals] = useState(() => new WeakMap<object, ReadOnlyReason>())
  // React doesn't notice a write to the WeakMap. Counting up forces the render in which the head
  // of the file shows its badge.
  const [, countRefusal] = useReducer((count: number) => count + 1, 0)
  // A refusal is kept under the diff object, so a diff that is read anew starts without one. A
  // link is known from its mode before anyone tries to edit it. Where nothing can be edited at
  // all, there is no reason to give for a single file.
  function readOnlyReasonOf(path: string): ReadOnlyReason | undefined {
    const diff = fileOf(path)?.diff
    if (!isEditable || !diff) return undefined
    return isLink(diff) ? 'symlink' : refusals.get(diff)
  }
  // Undefined means that no edit can begin in this item. A file whose diff isn't there yet still
  // gets its id, as it can't be told to be a link.
  const editTarget = ({ id }: ViewerItem) => {
    const file = fileOf(id)
    return isEditable && file?.row.status !== 'deleted' && !isLink(file?.diff) ? id : undefined
  }
  // Has three answers: false when the file surely has no lines to edit, true when it has, and
  // undefined while it is unread or loading. Whoever asks must not take undefined for a no.
  function hasEditableLines(path: string): boolean | undefined {
    const file = fileOf(path)
    if (!isEditable || file?.phase === 'failed') return false
    if (file?.phase !== 'ready') return undefined
    return !isLineless(file) && file.row.status !== 'deleted' && !isLink(file.diff)
  }
  // Without a diff there is nothing to remember the reason under, but the person is still told.
  // The path in the toast's id keeps the messages of different files apart.
  function refuseEdit({ id: path }: ViewerItem, reason: ReadOnlyReason) {
    const diff = fileOf(path)?.diff
    if (diff) refusals.set(diff, reason)
    countRefusal()
    toast.info({ id: `read-only:${path}`, title: readOnlyReasonText(t, reason), message: path })
  }

  // Finds the file in this order: the editor that is typed in, the selection in the code, the
  // topmost document in sight, and last the only item if there is just one. In an editor it ends
  // the editing; anywhere else it tries to begin it.
  async function toggleEditing() {
    const typed = surface && selectionInEditor(surface)
    const doc = (typed ?? selection.current())?.doc ?? (surface && topmostDocument(surface))
    const item = items.find(({ id }) => id === (doc?.itemId ?? (items.length === 1 ? items[0]!.id : undefined)))
    if (!item) return
    // Whoever has left an editor, as to look for the next change, goes on typing in it.
    if (typed) {
      // With unsaved text the editor isn't left here, only disarmed.
      if (!unsaved.some(({ itemId }) => itemId === item.id)) leaveEditor(surface, selection)
      return edits.disarm(item.id)
    }
    const target = editTarget(item)
    const known = readOnlyReasonOf(item.id)
    // Must come before the check of the target: a link has no target either, and would end there
    // without the person being told why.
    if (known) return refuseEdit(item, known)
    if (target === undefined) return
    const selected = selection.current()
    // Without a selection the edit begins at the start of the file. Lines count from 1 and columns
    // from 0.
    const { line = 1, column = 0 } = selected?.active ?? {}
    const file = fileOf(item.id)
    // Where a line was removed, the edit begins at what stands there now.
    const place =
      selected?.doc.side === 'old'
        ? { line: carryLine(line, undefined, file && shownDiffOf(file)), character: 0 }
        : { line, character: column }
    // Settles with a reason if the edit was refused. The selection is cleared only on success, so
    // after a refusal the person keeps their place.
    const refusal = await startEditing({ item, target, place, texts, edits })
    if (refusal) refuseEdit(item, refusal)
    else selection.set(undefined)
  }

  // Has no list of dependencies, so the handle is renewed with each render and its methods see the
  // present items, edits and surface.
  useImperativeHandle(ref, () => ({
    commentOnSelection: review.commentOnSelection,
    handleEscape: review.handleEscape,
    step,
    toggleEditing: () => void toggleEditing(),
    focus: () => surface?.root.focus({ preventScroll: true }),
    placeIn: (path) => findShownPlace(surface, path, selection),
  }))

  const [first] = rows
  const isFirstRead = first !== undefined && fileOf(first.path)?.phase === 'ready'
  // A starting place counts for a single file alone, and only once its lines have been read.
  const isStartRead = start !== undefined && rows.length === 1 && isFirstRead
  // A single file is remembered under its path and several under the key of the view, so the two
  // don't overwrite each other's position.
  useScrollMemory(surface, rows.length === 1 ? first!.path : viewKey, isFirstRead)
  // Reads the latest start, surface and selection without making the effect below depend on them.
  // A start with a column was a caret: it is set again and focused. One without a column is only
  // scrolled to.
  const showStart = useEffectEvent(() => {
    const documents = first && surface?.documents(first.path)
    if (documents?.kind !== 'diff' || !start) return
    const doc = { itemId: first!.path, side: 'new' } as const
    if (start.column !== undefined) {
      const caret = { line: start.line, column: start.column }
      selection.set({ doc, anchor: caret, active: caret })
      surface?.revealPosition(doc, caret, { align: 'center', focus: true })
      return
    }
    // Of what was only in sight, the folded lines stay so: the nearest one among the changes is close enough.
    const distance = (line: number) => Math.abs(line - start.line)
    const [line] = [...documents.new.heldLines()].toSorted((one, other) => distance(one) - distance(other))
    if (line === undefined) return
    surface?.revealPosition(doc, { line, column: 0 }, { align: 'center', focus: false })
  })
  // Runs when the surface arrives or the file becomes ready. A changed start alone doesn't run it
  // again, so the person isn't pulled away while reading. The cleanup drops a pending jump if the
  // surface goes before the delay is over.
  useEffect(() => {
    if (!surface || !isStartRead) return
    // The lines are drawn by then, so that what is folded can open.
    const timer = setTimeout(() => showStart(), startDelayMs)
    return () => clearTimeout(timer)
  }, [surface, isStartRead])

  const controls = useCodeFind({ kind: 'stack', offersScope: true, surface, selection, items, texts })
  // As long as the window covers fewer files than there are rows, the find bar can't see all the
  // lines by itself, and the rest is searched through the source.
  const { search, notice } = useUnreadSearch({ repoPath, source, controls, hasUnread: reads.size < rows.length })
  const found = search.data?.files
  const unheld = useMemo(() => {
    if (!found || found.length === 0) return nothingUnheld
    // Files that are out of sight again still have their lines here.
    const held = new Set(items.flatMap((item) => (isPlaceholder(item) ? [] : [item.id])))
    // Both conditions are needed: a file counts here only if it is unread and no item has its
    // lines. Otherwise its matches would be counted a second time beside those found in the items.
    return found
      .filter(({ path }) => fileOf(path)?.phase === 'unread' && !held.has(path))
      .map(({ path, matches }) => ({ itemId: path, count: matches }))
  }, [found, fileOf, items])
  useUnheldMatches(controls, unheld)

  return (
    <div ref={controls.areaRef} className={styles.viewer}>
      <CodeFindBar controls={controls} notice={notice} />
      <NotShownNotice review={review} />
      <StackKeptEdits
        repoPath={repoPath}
        items={items}
        edits={edits}
        texts={texts}
        hasEditableLines={hasEditableLines}
        onCarryRefused={onCarryRefused}
      />
      <Suspense fallback={<LoadingStatus label={t('changesWindow.loading')} />}>
        <div className={styles.stack}>
          <CodeContextMenu review={review} selection={selection} isEditable={isEditable}>
            <EditableCodeStack
              {...review.stackProps}
              label={label}
              items={review.items}
              split={split}
              wrap={wrap}
              texts={texts}
              selection={selection}
              edits={edits}
              editTarget={editTarget}
              // It was said once, and its head goes on to say it.
              onRefused={(item, reason) => !readOnlyReasonOf(item.id) && refuseEdit(item, reason)}
              renderCustomHeader={({ id }) => {
                // An item whose file isn't known gets no head.
                const file = fileOf(id)
                return (
                  file && (
                    <FileHead
                      file={file}
                      isCollapsed={collapsed.has(id)}
                      isUnsaved={unsaved.some(({ itemId }) => itemId === id)}
                      isConflicted={conflicted.has(id)}
                      readOnlyReason={readOnlyReasonOf(id)}
                      onToggle={() => onToggle(id)}
                      onRetry={retry}
                    />
                  )
                )
              }}
              onSurface={setSurface}
              onRendered={({ itemIds, reason, direction }) => onWindow({ paths: itemIds, reason, direction })}
            />
          </CodeContextMenu>
        </div>
      </Suspense>
    </div>
  )
}
