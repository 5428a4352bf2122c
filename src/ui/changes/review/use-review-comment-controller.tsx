import type { SelectedLineRange } from '@pierre/diffs'
import { useCallback, useEffect, useEffectEvent, useMemo, useRef, useState, type ReactNode } from 'react'
import type { ReviewItem } from '#common/reviews/review-item.ts'
import { useFoundLines } from '#ui/changes/data/found-lines.ts'
import { announceText } from '#ui/components/primitives/announce-text.ts'
import { findCutOffField } from '#ui/components/primitives/layers/writing-place.ts'
import { toast } from '#ui/components/toasts/toast.tsx'
import { pageLog } from '#ui/foundation/diagnostics/page-log.ts'
import { listen } from '#ui/foundation/helpers/dom-elements.ts'
import { translate } from '#ui/foundation/settings/locale.tsx'
import { comparePositions, documentOf, type DocumentReference } from '../code/code-documents.ts'
import type { FullTexts } from '../code/patch/full-texts.ts'
import type { SelectionSurface } from '../code/selection-surface.ts'
import { selectionInEditor, type CodeSelectionController } from '../code/selection/code-selection.ts'
import { documentsOf } from '../code/view/code-surface.ts'
import type { CodeStackProps } from '../code/view/drawn-code-stack.tsx'
import type { ViewerItem } from '../code/viewer-item.ts'
import type { EditController } from '../edits/edit-controller.ts'
import { createItemAnnotator, type AnnotatedItems, type ReviewedFile } from './anchors/annotate-items.ts'
import { excerptBetween, oneSidedRange, rangeOfSelection } from './anchors/comment-range.ts'
import { placeComment } from './anchors/place-comment.ts'
import { useLocatedComments } from './anchors/use-located-comments.ts'
import type { CommentDraft, CommentRange } from './comment-placement.ts'
import { commentHomes } from './comments/comment-homes.ts'
import { newestAgentReply } from './comments/comment-status.ts'
import { commentTexts } from './comments/comment-texts.ts'
import { setCardOpen } from './comments/open-cards.ts'
import { tellDraftPending } from './comments/tell-draft-pending.ts'
import { useAdmittedComments } from './comments/use-admitted-comments.ts'
import type { DeliveryOptions } from './comments/use-comment-delivery.ts'
import { keyAction } from './keys/key-action.ts'
import { useLinePick, type LinePick } from './keys/use-line-pick.ts'
import { commentAttribute, draftAttribute, type CommentThreads } from './thread/comment-threads.ts'
import { goOnWriting } from './thread/keep-writing.ts'
import { leaveCommentField } from './thread/leave-comment-field.ts'
import { ThreadView } from './thread/thread-view.tsx'
import { useCommentThreads } from './thread/use-comment-threads.ts'

export interface ReviewCommentOptions extends DeliveryOptions {
  items: readonly ViewerItem[]
  /** Finds the file that an item shows, and its revision. The same function each time, unless its answers change. */
  fileOf: (item: ViewerItem) => ReviewedFile | undefined
  texts: FullTexts
  selection: CodeSelectionController
  /** As `CodeStack` reports it. */
  surface: SelectionSurface | undefined
  split: boolean
  /** Whoever has typed into a file sees other lines than a comment would tell of. */
  edits: Pick<EditController, 'editedItems'>
  /** Another one where the person looks at something else: what they resolved before is hidden then. */
  viewKey: string
  /** A comment to lead to, once it is there. Each request is another object. */
  wanted?: { id: string } | undefined
}

/** What a view of code needs for the comments on it. Its `CodeStack` gets `items` and `stackProps`. */
export interface ReviewCommentController extends Pick<AnnotatedItems, 'items' | 'notShown'> {
  stackProps: Pick<CodeStackProps, 'renderAnnotation' | 'selectedLines' | 'onSelectedLinesChange'> & {
    /** To be merged with those of the view. */
    options: NonNullable<CodeStackProps['options']>
  }
  threads: CommentThreads
  /** The lines that the person has picked. */
  pick: LinePick | null
  /** Opens a comment on what is selected or picked, or goes back to the open one. Answers false when there is neither. */
  commentOnSelection: () => boolean
  /** Why it can't be done now. */
  whyNoComment: () => 'no-home' | 'unselected' | 'unsaved' | undefined
  /** Leads to a comment, and answers false when the view doesn't have its file. */
  revealComment: (id: string) => boolean
  /** Answers whether there was a comment to leave, or lines that were picked. */
  handleEscape: () => boolean
}

interface ViewActions {
  selectLines: (commentId: string) => void
  openDraft: (itemId: string, picked: SelectedLineRange) => void
}

const noOptions = { enableGutterUtility: false, enableLineSelection: false }

/** Comments on the lines of a view's files. */
export function useReviewCommentController(given: ReviewCommentOptions): ReviewCommentController {
  const { items, fileOf, texts, selection, surface, split, edits, viewKey, wanted, ...delivery } = given
  const { home } = delivery
  const canComment = home.kind === 'home'

  /** What threads ask of the view, which knows it only further down. */
  const act = useRef<ViewActions>(undefined)
  const threads = useCommentThreads({
    ...delivery,
    selectLines: useCallback((placement) => act.current?.selectLines(placement), []),
    leave: useCallback(() => surface?.root.focus({ preventScroll: true }), [surface]),
  })
  const { storeKey, comments, draft } = threads
  const admitted = useAdmittedComments(
    useMemo(() => [...comments.values()], [comments]),
    viewKey,
    wanted?.id,
  )

  /** The comments that the person was led to, whose lines are not folded away any more. */
  const [ledTo, setLedTo] = useState<ReadonlySet<string>>(new Set())
  const [annotate] = useState(createItemAnnotator)
  const loads = useTextLoads(texts)
  const [firstItem] = items
  const repoPath = home.kind === 'home' ? home.root : undefined
  const located = useLocatedComments({
    repoPath,
    comments: admitted,
    draft,
    shown: firstItem && fileOf(firstItem),
    showsWhole: firstItem?.type === 'file',
  })
  const annotated = useMemo(
    () =>
      annotate({
        items,
        fileOf,
        documentsOf: (item) => documentsOf(item, texts),
        wholeDiff: texts.wholeDiff,
        ...located,
        unfolded: ledTo,
      }),
    // oxlint-disable-next-line react-hooks/exhaustive-deps -- `loads` stands for the texts that were read
    [annotate, items, fileOf, texts, loads, located, ledTo],
  )
  const { places, draftPlace, movedDraft, notShown, unread } = annotated
  useUnreadTexts(unread, texts)
  useDraftFollowing({ repoPath, storeKey, draft, movedDraft })
  useReplyNews(threads)

  const lines = useLinePick({
    items,
    surface,
    caret: () => selection.current(),
    placeCaret,
    follow(item, range, quoted) {
      const file = fileOf(item)
      const scope = 'working' as const
      const how = { showsWhole: item.type === 'file', partial: file?.partial ?? false, followed: false }
      return placeComment({ ...range, quoted, scope }, documentsOf(item, texts), how)
    },
    readWhole: texts.ensure,
  })

  const sideOf = (itemId: string, side: CommentRange['side']): DocumentReference => ({
    itemId,
    side: surface?.documents(itemId)?.kind === 'file' ? 'file' : side === 'deletions' ? 'old' : 'new',
  })

  function placeCaret(itemId: string, side: CommentRange['side'], line: number) {
    const caret = { line, column: 0 }
    selection.set({ doc: sideOf(itemId, side), anchor: caret, active: caret })
  }

  function focusDraft() {
    if (!draftPlace) return
    const { itemId, placement } = draftPlace
    const doc = sideOf(itemId, placement.side)
    // At the lower edge there would be no room for the field.
    surface?.revealPosition(doc, { line: placement.endLine, column: 0 }, { align: 'center', focus: false })
    focusDraftField()
  }

  const focusDraftField = () => whenDrawn(surface, `[${draftAttribute}] textarea`, goOnWriting)

  /** The lines may have been scrolled out of sight since they were picked. */
  const isOpening = useRef(false)
  const showPlaced = useEffectEvent(() => {
    if (!draftPlace) return
    // The lines are drawn anew when an agent commits them, which takes the field away from under who writes.
    if (findCutOffField()?.closest(`[${draftAttribute}]`)) focusDraftField()
    if (!isOpening.current) return
    isOpening.current = false
    focusDraft()
  })
  useEffect(() => showPlaced(), [draftPlace])

  async function openDraft(itemId: string, picked: SelectedLineRange): Promise<void> {
    const item = items.find(({ id }) => id === itemId)
    const file = item && fileOf(item)
    if (!item || !file || !canComment || file.scope === null) return
    if (isUnsaved(itemId)) {
      toast.info({
        id: 'comment-edit-unsaved',
        title: translate('changesOverlay.commentEditUnsaved'),
        message: file.path,
      })
      return
    }
    if (commentHomes.draftOf(storeKey) && !commentHomes.isDraftEmpty(storeKey)) {
      const path = commentHomes.draftOf(storeKey)?.path ?? ''
      if (!draftPlace) return tellDraftPending(storeKey, path)
      announceText(translate('changesOverlay.commentDraftPending', { path }))
      return focusDraft()
    }
    const hunks = item.type === 'diff' ? item.fileDiff.hunks : undefined
    const range =
      item.type === 'file'
        ? { ...oneSidedRange(picked, undefined, split), side: 'additions' as const }
        : oneSidedRange(picked, hunks, split)
    const quote = await readQuote(item, range, texts)
    if (!quote) return
    const { scope } = file
    isOpening.current = !lines.isInSight(itemId, range)
    commentTexts.focusNext(`draft:${storeKey}`)
    commentHomes.setDraft(storeKey, {
      ...range,
      path: file.path,
      quoted: quote,
      excerpt: excerptOf(item, range, picked, texts),
      baseRevision: range.side === 'deletions' ? file.baseRevision : null,
      scope,
    })
    if (scope === 'working' && range.side === 'additions') void rememberText(storeKey, item, texts)
    lines.choose(null)
    // Whoever came by keyboard goes on from there.
    if (selection.current()) placeCaret(itemId, range.side, range.endLine)
  }

  /** A click into the code only leaves a caret. */
  const hasSelectedText = () => {
    const selected = selection.current()
    return selected !== undefined && comparePositions(selected.anchor, selected.active) !== 0
  }
  /** What was picked last counts, and what was selected before is left. */
  function pickLines(pick: LinePick | null) {
    lines.choose(pick)
    if (pick && hasSelectedText()) selection.set(undefined)
  }
  // Whoever selects something, or goes to the next change, has left the lines that were picked.
  const leavePick = useEffectEvent(() => {
    if (hasSelectedText()) lines.choose(null)
  })
  useEffect(() => selection.onChange(() => leavePick()), [selection])

  const isUnsaved = (id: string) => edits.editedItems().some(({ itemId }) => itemId === id)

  /** The lines that the person is at. */
  function selectedLines(): LinePick | undefined {
    const inEditor = surface && selectionInEditor(surface)
    if (lines.pick && !inEditor && !hasSelectedText()) return lines.pick
    const selected = inEditor ?? selection.current()
    const model = selected && documentOf(surface?.documents(selected.doc.itemId), selected.doc.side)
    const found = selected && rangeOfSelection(selected, model?.lineCount)
    if (!selected || !found) return undefined
    const { side, startLine: start, endLine: end } = found
    return { id: selected.doc.itemId, range: { start, end, side, endSide: side } }
  }

  function commentOnSelection(): boolean {
    const selected = selectedLines()
    if (selected) void openDraft(selected.id, selected.range)
    // A press beside a line opens a comment there, and selects nothing.
    else focusDraft()
    return selected !== undefined || draftPlace !== undefined
  }

  function whyNoComment() {
    if (!canComment) return 'no-home'
    const selected = selectedLines()
    if (!selected) return 'unselected'
    return isUnsaved(selected.id) ? 'unsaved' : undefined
  }

  useEffect(() => {
    act.current = {
      selectLines(id) {
        const place = places.get(id)
        if (!place) return
        const { side, startLine: start, endLine: end } = place.placement
        pickLines({ id: place.itemId, range: { start, end, side, endSide: side } })
      },
      openDraft: (itemId, range) => void openDraft(itemId, range),
    }
  })

  const isOnCode = (target: unknown) => target !== null && (target === surface?.root || target === surface?.scroller)

  const contextOf = (target: EventTarget | null | undefined) => ({
    isEditable:
      target instanceof HTMLElement && (target.isContentEditable || /^(?:INPUT|TEXTAREA|SELECT)$/.test(target.tagName)),
    canComment,
    hasPick: lines.pick !== null,
    hasSelection: hasSelectedText(),
    inCode: isOnCode(target),
    canNavigate: isOnCode(target),
    isSplit: split,
    hasDraft: draft !== undefined,
  })

  function clearSelected(): boolean {
    if (!lines.pick && !hasSelectedText()) return false
    lines.choose(null)
    selection.set(undefined)
    return true
  }

  function handleEscape(): boolean {
    const focused = document.activeElement
    if (!surface?.root.contains(focused)) return false
    if (leaveCommentField() || (draft && commentHomes.isDraftEmpty(storeKey))) {
      if (commentHomes.isDraftEmpty(storeKey)) commentHomes.discardDraft(storeKey)
      threads.leave()
      return true
    }
    if (focused !== surface.root && focused?.closest(`[${commentAttribute}]`)) {
      threads.leave()
      return true
    }
    return isOnCode(focused) && draft === undefined && clearSelected()
  }

  const onKeyDown = useEffectEvent((event: KeyboardEvent) => {
    if (event.defaultPrevented || event.key === 'Escape') return
    const action = keyAction(event, contextOf(event.composedPath()[0]))
    if (!action) return
    const isDone = action.kind === 'comment' ? commentOnSelection() : lines.run(action)
    if (isDone) event.preventDefault()
  })
  const onEscape = useEffectEvent((event: KeyboardEvent) => {
    if (event.key !== 'Escape' || event.shiftKey || event.isComposing || event.defaultPrevented) return
    if (!handleEscape()) return
    event.preventDefault()
    event.stopPropagation()
  })
  useEffect(() => {
    if (!surface) return
    const stops = [
      listen(surface.root, 'keydown', (event) => onKeyDown(event)),
      // Dialogs listen at the document, and would close on the way.
      listen(window, 'keydown', (event) => onEscape(event), true),
    ]
    return () => stops.forEach((stop) => stop())
  }, [surface])

  // A fold that a new state of the file brings must not hide what is being written or was led to.
  const unfold = useEffectEvent(() => {
    for (const place of [draftPlace, ...[...ledTo].map((id) => places.get(id))]) {
      if (place) surface?.unfoldLine(sideOf(place.itemId, place.placement.side), place.placement.endLine)
    }
  })
  useEffect(() => surface?.onRowsChanged(() => unfold()), [surface])

  const options = useMemo(
    (): NonNullable<CodeStackProps['options']> =>
      canComment
        ? {
            enableGutterUtility: true,
            enableLineSelection: true,
            onGutterUtilityClick: ((range: SelectedLineRange, { item }: { item: ViewerItem }) =>
              act.current?.openDraft(item.id, range)) as NonNullable<CodeStackProps['options']>['onGutterUtilityClick'],
          }
        : noOptions,
    [canComment],
  )

  function revealComment(id: string): boolean {
    const place = places.get(id)
    if (!place || !surface) return false
    const { itemId, placement } = place
    setCardOpen(id, true)
    setLedTo((before) => new Set([...before, id]))
    const doc = sideOf(itemId, placement.side)
    surface.revealPosition(doc, { line: placement.endLine, column: 0 }, { align: 'center', focus: false })
    whenDrawn(surface, `[${commentAttribute}="${CSS.escape(id)}"]`, (card) => card.focus())
    return true
  }
  const hidden = useMemo(() => new Map([...notShown].filter(([id]) => !ledTo.has(id))), [notShown, ledTo])
  const revealed = useRef<object>(undefined)
  const revealWanted = useEffectEvent(() => {
    if (!wanted || revealed.current === wanted || !revealComment(wanted.id)) return
    revealed.current = wanted
    const { itemId, placement } = places.get(wanted.id)!
    // What is selected is the line at which the comment was written, and the file may have changed since.
    if (selection.current()) {
      const [anchor, active] = [
        { line: placement.startLine, column: 0 },
        { line: placement.endLine, column: Infinity },
      ]
      selection.set({ doc: sideOf(itemId, placement.side), anchor, active })
    }
  })
  useEffect(() => revealWanted(), [wanted, surface, places])

  return {
    items: annotated.items,
    notShown: hidden,
    threads,
    pick: lines.pick,
    commentOnSelection,
    whyNoComment,
    handleEscape,
    revealComment,
    stackProps: {
      renderAnnotation: useCallback(
        (...[{ metadata }]: Parameters<NonNullable<CodeStackProps['renderAnnotation']>>): ReactNode => (
          <ThreadView threads={threads} thread={metadata} />
        ),
        [threads],
      ),
      selectedLines: lines.pick,
      onSelectedLinesChange: pickLines,
      options,
    },
  }
}

/** Rises with each text that is read whole. */
function useTextLoads(texts: FullTexts): number {
  const [loads, setLoads] = useState(0)
  useEffect(() => texts.onLoaded(() => setLoads((count) => count + 1)), [texts])
  return loads
}

/** Comments may have moved to lines that a diff doesn't hold. One file after the other: there may be many. */
function useUnreadTexts(unread: readonly ViewerItem[], texts: FullTexts): void {
  const [asked] = useState(() => new WeakSet<object>())
  const [next] = unread.filter((item) => item.type === 'diff' && !asked.has(item.fileDiff))
  const [reads, setReads] = useState(0)
  useEffect(() => {
    if (next?.type !== 'diff') return
    asked.add(next.fileDiff)
    void texts.ensure(next).then(() => setReads((count) => count + 1))
  }, [next, texts, asked, reads])
}

/** What is being written stays with its lines, and is stored with their numbers as they are then. */
function useDraftFollowing({
  repoPath,
  storeKey,
  draft,
  movedDraft,
}: Pick<AnnotatedItems, 'movedDraft'> & {
  repoPath: string | undefined
  storeKey: string
  draft: CommentDraft | undefined
}) {
  const found = useFoundLines(
    repoPath,
    useMemo(() => new Map(draft?.seen && [[draft.path, { path: draft.path, ...draft.seen }]]), [draft]),
  )
  // Only a file that is too large to be remembered is searched for what was quoted.
  const now = draft?.seen ? found.get(draft.path) : movedDraft
  useEffect(() => {
    if (!draft || !now) return
    const next = { path: draft.path, ...now }
    const { path, startLine, endLine } = next
    if (path !== draft.path || startLine !== draft.startLine || endLine !== draft.endLine)
      commentHomes.setDraft(storeKey, { ...draft, path, startLine, endLine })
  }, [storeKey, draft, now])
}

/** Says it when an agent has answered. */
function useReplyNews({ comments, delivery: { candidates } }: CommentThreads): void {
  const known = useRef<ReadonlyMap<string, number>>(undefined)
  const announce = useEffectEvent((item: ReviewItem, sessionId: string | null) => {
    const session = candidates.find(({ id }) => id === sessionId)
    const name = session?.adapterName ?? translate('changesOverlay.statusSessionGone')
    const isResolved = item.resolvedAt !== null
    const key = isResolved ? 'changesOverlay.agentRepliedResolvedAnnounce' : 'changesOverlay.agentRepliedAnnounce'
    announceText(translate(key, { name }))
  })
  useEffect(() => {
    const before = known.current
    known.current = new Map([...comments.values()].map((item) => [item.id, newestAgentReply(item)?.createdAt ?? 0]))
    if (!before) return
    for (const item of comments.values()) {
      const reply = newestAgentReply(item)
      // One that comes into view with its comment is no news.
      if (reply && reply.createdAt > (before.get(item.id) ?? Infinity)) announce(item, reply.sessionId)
    }
  }, [comments])
}

/** What stands between the lines is drawn after them, and can't have the focus until its line is there. */
function whenDrawn(surface: SelectionSurface | undefined, selector: string, run: (element: HTMLElement) => void): void {
  if (!surface) return
  let isOver = false
  const look = () => {
    const element = surface.root.querySelector<HTMLElement>(selector)
    if (isOver || !element?.checkVisibility()) return
    end()
    run(element)
  }
  const observer = new MutationObserver(look)
  observer.observe(surface.root, { childList: true, subtree: true })
  const stopFollowing = surface.onRowsChanged(look)
  const timer = setTimeout(() => end(), drawingLimitMs)
  const end = () => {
    isOver = true
    observer.disconnect()
    stopFollowing()
    clearTimeout(timer)
  }
  look()
}

const drawingLimitMs = 3000

/** The lines as they are. Reads the rest of the file when it has to; nothing when that fails. */
async function readQuote(item: ViewerItem, range: CommentRange, texts: FullTexts): Promise<string[] | undefined> {
  const read = () => {
    const documents = documentsOf(item, texts)
    const side = documents?.kind === 'file' ? 'file' : range.side === 'deletions' ? 'old' : 'new'
    const model = documentOf(documents, side)
    const length = range.endLine - range.startLine + 1
    const lines = Array.from({ length }, (_, at) => model?.lineText(range.startLine + at))
    return lines.includes(undefined) ? undefined : (lines as string[])
  }
  const known = read()
  if (known || item.type === 'file') return known
  try {
    await texts.load(item.fileDiff)
    return read()
  } catch (err) {
    toast.error({ title: translate('changesOverlay.commentLinesNotLoaded'), cause: err })
    return undefined
  }
}

const maxRememberedLength = 256 * 1024

/**
 * Keeps the text of the lines that a comment is being written about. By it the back end finds them again, whatever an
 * agent makes of the file.
 */
async function rememberText(storeKey: string, item: ViewerItem, texts: FullTexts): Promise<void> {
  const begun = commentHomes.draftOf(storeKey)
  const text =
    item.type === 'file'
      ? item.file.contents
      : (
          await texts.load(item.fileDiff).catch((err: unknown) => {
            pageLog('review', 'the text of a commented file was not read', { err }, 'debug')
          })
        )?.newText
  const draft = commentHomes.draftOf(storeKey)
  if (!begun || text === undefined || text.length > maxRememberedLength || draft?.quoted !== begun.quoted) return
  const { startLine, endLine } = begun
  commentHomes.setDraft(storeKey, { ...draft, seen: { text, startLine, endLine } })
}

function excerptOf(item: ViewerItem, range: CommentRange, picked: SelectedLineRange, texts: FullTexts) {
  const documents = documentsOf(item, texts)
  if (item.type !== 'diff' || documents?.kind !== 'diff') return null
  const side = picked.side ?? range.side
  const endSide = picked.endSide ?? side
  const isCrossing = side !== endSide
  const ends = isCrossing
    ? ([
        { side, line: picked.start },
        { side: endSide, line: picked.end },
      ] as const)
    : ([
        { side: range.side, line: range.startLine },
        { side: range.side, line: range.endLine },
      ] as const)
  return excerptBetween(item.fileDiff, documents, ends, isCrossing)
}
