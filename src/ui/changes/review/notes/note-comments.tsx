/*
 * Places the comments of a note between its blocks and lets a person begin new ones. The comments
 * and the draft come from useCommentThreads, are placed on lines of the current text and gathered
 * by their last line. Each such line gets a slot in the note's body, into which its thread is
 * drawn through a portal. BeginButton turns the selection or the block at hand into a range of
 * lines, from which a draft is made. The drawn note and its source meet in the data-source-start
 * attributes and the helpers of source-lines.ts.
 */
import { Plus } from 'lucide-react'
import { useCallback, useEffect, useEffectEvent, useMemo, useState, type KeyboardEvent } from 'react'
import { createPortal } from 'react-dom'
import type { ReviewItem } from '#common/reviews/review-item.ts'
import type { ItemDocuments } from '#ui/changes/code/code-documents.ts'
import { wholeDocument } from '#ui/changes/code/rows/document-model.ts'
import { announceText } from '#ui/components/primitives/announce-text.ts'
import { IconButton } from '#ui/components/primitives/button/icon-button.tsx'
import { matchesCombo } from '#ui/components/primitives/hotkeys/key-combo.ts'
import { listen } from '#ui/foundation/helpers/dom-elements.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import type { CommentHome } from '#ui/work/git/comment-home.ts'
import type { NoteCommentsProps } from '#ui/work/git/changes-views.ts'
import { useShownNoteComment } from '#ui/work/notes/note-reveal.ts'
import { noteTitleText } from '#ui/work/notes/note-title.ts'
import { sourceBlocksOf, sourceLinesOfNode, type SourceRange } from '#ui/work/notes/source-lines.ts'
import { placeComment } from '../anchors/place-comment.ts'
import type { CommentPlacement, CommentThread } from '../comment-placement.ts'
import { commentHomes } from '../comments/comment-homes.ts'
import { commentTexts } from '../comments/comment-texts.ts'
import { setCardOpen } from '../comments/open-cards.ts'
import { tellDraftPending } from '../comments/tell-draft-pending.ts'
import { useAdmittedComments } from '../comments/use-admitted-comments.ts'
import { commentAttribute, draftAttribute } from '../thread/comment-threads.ts'
import { ThreadView } from '../thread/thread-view.tsx'
import { useCommentThreads } from '../thread/use-comment-threads.ts'
import styles from './note-comments.module.css'
import { useNoteSlots } from './note-slots.ts'

const wholeNote = { showsWhole: true, partial: false }

/** Comments on the lines of a note, each below the block that it is about. */
export function NoteComments({ taskId, note, body }: NoteCommentsProps) {
  const t = useTranslation()
  const { id: noteId, content, version } = note
  const name = noteTitleText(t, note)
  // The note stands where a file would: its key serves as both store key and path, and there is no
  // worktree.
  const home = useMemo(
    (): CommentHome => ({
      kind: 'home',
      storeKey: `note:${noteId}`,
      path: `note:${noteId}`,
      taskId,
      worktreeId: '',
    }),
    [taskId, noteId],
  )
  // The split takes the line breaks away and each line gets one back, so "A wheel\n\nA door"
  // becomes three lines that all end in a break.
  const documents = useMemo(
    (): ItemDocuments => ({
      kind: 'file',
      file: wholeDocument(content.split('\n').map((line) => `${line}\n`)),
    }),
    [content],
  )

  const selectLines = useCallback(
    (id: string) => {
      // The slot stands right after the block that the comment is about, so the way there is from
      // the card up to its slot and then to the sibling before it.
      const card = body.current?.querySelector(`[${commentAttribute}="${CSS.escape(id)}"]`)
      const block = card?.closest('[data-note-comment-slot]')?.previousElementSibling
      block?.scrollIntoView({ block: 'nearest' })
    },
    [body],
  )
  const leave = useCallback(() => {
    body.current?.closest<HTMLElement>('[tabindex]')?.focus({ preventScroll: true })
  }, [body])
  const threads = useCommentThreads({ home, noteName: name, selectLines, leave })
  const { comments, draft, storeKey } = threads
  // The comment that somebody was led to. It is admitted even if it is resolved and would
  // otherwise stay hidden.
  const [wantedId, setWantedId] = useState<string>()
  const admitted = useAdmittedComments(
    useMemo(() => [...comments.values()], [comments]),
    noteId,
    wantedId,
  )

  const byLine = useMemo(() => {
    const found = new Map<number, CommentThread>()
    const threadAt = ({ endLine }: CommentPlacement) =>
      found.getOrInsertComputed(endLine, () => ({ comments: [], draft: false }))
    /** The back end keeps a comment at its lines in the version that it names. */
    const place = (comment: Parameters<typeof placeComment>[0] & Pick<ReviewItem, 'note'>) =>
      placeComment(comment, documents, { ...wholeNote, followed: comment.note?.version === version })
    // Oldest first, which sets the order within each thread. toSorted leaves the admitted array as
    // it is.
    for (const comment of admitted.toSorted((one, other) => one.createdAt - other.createdAt)) {
      const placement = place(comment)
      threadAt(placement).comments.push({ id: comment.id, placement })
    }
    // The draft is placed by the same rules as a comment. It can open a thread of its own on a
    // line without comments.
    if (draft) threadAt(place(draft)).draft = true
    return found
  }, [admitted, draft, documents, version])
  const slotOf = useNoteSlots(body, [...byLine.keys()], content)

  // There is one draft per note. One that has words isn't replaced: its field gets the focus, or a
  // notice tells of it if the field isn't drawn. An empty one simply moves to the new lines.
  function begin({ start: startLine, end: endLine }: SourceRange) {
    if (draft && !commentHomes.isDraftEmpty(storeKey)) {
      const field = body.current?.querySelector<HTMLElement>(`[${draftAttribute}] textarea`)
      if (!field) return tellDraftPending(storeKey, name)
      announceText(t('changesOverlay.commentDraftPending', { path: name }))
      return field.focus()
    }
    // Asked for before the draft is set, so that the request is there when its field is drawn.
    commentTexts.focusNext(`draft:${storeKey}`)
    commentHomes.setDraft(storeKey, {
      path: `note:${noteId}`,
      side: 'additions',
      startLine,
      endLine,
      quoted: content.split('\n').slice(startLine - 1, endLine),
      excerpt: null,
      baseRevision: null,
      scope: 'working',
      note: { noteId, version },
    })
  }

  // Returns true only when the card was found and has the focus. The card is opened and admitted
  // before the search, because a resolved comment has no card until the next render; until then
  // the answer is false.
  useShownNoteComment(noteId, (commentId) => {
    if (!comments.has(commentId)) return false
    setCardOpen(commentId, true)
    setWantedId(commentId)
    const card = body.current?.querySelector<HTMLElement>(`[${commentAttribute}="${CSS.escape(commentId)}"]`)
    if (!card) return false
    card.scrollIntoView({ block: 'center' })
    card.focus({ preventScroll: true })
    return true
  })

  return (
    <>
      <BeginButton body={body} onBegin={begin} />
      {[...byLine].map(([line, thread]) =>
        createPortal(<ThreadView threads={threads} thread={thread} />, slotOf(line), String(line)),
      )}
    </>
  )
}

interface BeginButtonProps extends Pick<NoteCommentsProps, 'body'> {
  onBegin: (lines: SourceRange) => void
}

/** Stands beside the block at hand. The arrow keys lead it to others. */
function BeginButton({ body, onBegin }: BeginButtonProps) {
  const t = useTranslation()
  const [block, setBlock] = useState<HTMLElement | null>(null)

  /** Until the pointer was over another one, the button stands beside the first. */
  const blockAtHand = () =>
    block?.isConnected ? block : (body.current?.querySelector<HTMLElement>('[data-source-start]') ?? null)

  /** What is selected in the note, or else the block. */
  function begin() {
    // The block is needed only without a selection. If neither gives lines, nothing begins.
    const at = blockAtHand()
    const range = body.current && selectedLines(body.current)
    const own = range ?? (at && body.current && sourceLinesOfNode(at, body.current))
    if (own) onBegin(own)
  }
  // An effect event sees the onBegin of the latest render, while the listener on the document is
  // set up only once per body. Without a selection the key press is left to others.
  const beginOnSelection = useEffectEvent((event: globalThis.KeyboardEvent) => {
    if (!body.current || !matchesCombo(event, 'Mod+Shift+C')) return
    const range = selectedLines(body.current)
    if (!range) return
    event.preventDefault()
    onBegin(range)
  })
  useEffect(() => {
    const element = body.current
    if (!element) return
    const stops = [
      listen(element, 'pointerover', ({ target }) => {
        const over = target instanceof Element ? target.closest<HTMLElement>('[data-source-start]') : null
        // The threads lie inside the body too. Blocks within a slot are not the note's own and
        // have no lines to comment on.
        if (over && !over.closest('[data-note-comment-slot]')) setBlock(over)
      }),
      listen(document, 'keydown', (event) => beginOnSelection(event)),
    ]
    return () => stops.forEach((stop) => stop())
  }, [body])

  function move(event: KeyboardEvent) {
    const step = { ArrowDown: 1, ArrowUp: -1 }[event.key]
    const blocks = body.current ? sourceBlocksOf(body.current) : []
    if (step === undefined || blocks.length === 0) return
    event.preventDefault()
    // Without a block the index is -1, so the down arrow leads to the first one. Past either end
    // there is no element, and the button stays.
    const next = blocks[(block ? blocks.indexOf(block) : -1) + step]
    if (!next) return
    setBlock(next)
    next.scrollIntoView({ block: 'nearest' })
  }
  // A block that was drawn anew is no longer in the document and has no position, so the button
  // goes back to the top.
  const top = block?.isConnected && body.current ? offsetIn(block, body.current) : 0
  return (
    <div className={styles.begin} style={{ top }}>
      <IconButton
        size="xs"
        variant="outline"
        label={t('changesOverlay.addComment')}
        onFocus={() => setBlock(blockAtHand())}
        onPointerDown={(event) => event.preventDefault()}
        onKeyDown={move}
        onClick={begin}
      >
        <Plus aria-hidden />
      </IconButton>
    </div>
  )
}

/**
 * Both values are relative to the window, so scrolling cancels out: 340 for the block and 100 for
 * the body give 240.
 */
const offsetIn = (block: Element, body: Element) => block.getBoundingClientRect().top - body.getBoundingClientRect().top

function selectedLines(body: Element): SourceRange | null {
  const selection = getSelection()
  if (!selection || selection.isCollapsed || selection.rangeCount === 0) return null
  // A range runs in document order, also when the selection was dragged upwards.
  const { startContainer, endContainer } = selection.getRangeAt(0)
  const [first, last] = [startContainer, endContainer].map((node) => sourceLinesOfNode(node, body))
  return first && last ? { start: first.start, end: Math.max(first.end, last.end) } : null
}
