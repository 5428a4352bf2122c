/*
 * Draws one text as code, or the diff from a baseline to it, with search, review comments and
 * editing around it. The props become a single viewer item, which the review controller extends
 * with its comments before the stack draws it. The stack hands back a surface once it has one, and
 * leading to a line, searching and reporting the view depend on that surface. The selection and
 * the texts are created once and shared by all these parts. A diff is only for reading: it has no
 * edit target, no home for comments and no reported view.
 */
import { parseDiffFromFile } from '@pierre/diffs'
import { use, useCallback, useEffect, useEffectEvent, useMemo, useRef, useState } from 'react'
import { contentHashKey } from '#common/text/content-hash.ts'
import { CodeFindBar } from '#ui/changes/code/find/find-bar.tsx'
import { useCodeFind } from '#ui/changes/code/find/use-code-find.ts'
import { createFullTexts } from '#ui/changes/code/patch/full-texts.ts'
import { createCodeSelection } from '#ui/changes/code/selection/code-selection.ts'
import type { SelectionSurface } from '#ui/changes/code/selection-surface.ts'
import type { ViewerItem } from '#ui/changes/code/viewer-item.ts'
import { DrawnEditableStack } from '#ui/changes/edits/drawn-editable-stack.tsx'
import type { EditController } from '#ui/changes/edits/edit-controller.ts'
import { CodeContextMenu } from '#ui/changes/review/code-context-menu.tsx'
import { FileReviewContext } from '#ui/changes/review/file-review.ts'
import { NotShownNotice } from '#ui/changes/review/thread/not-shown-notice.tsx'
import { useReviewCommentController } from '#ui/changes/review/use-review-comment-controller.tsx'
import { announceText } from '#ui/components/primitives/announce-text.ts'
import { translate } from '#ui/foundation/settings/locale.tsx'
import type { FileCodeView, OnFileCodeView } from './file-code-view.ts'
import styles from './viewer.module.css'

export interface FileCodeProps {
  /** Names the item in `edits`. */
  itemId: string
  name: string
  label: string
  text: string
  /** Shows what has changed since this text. */
  baseline?: string | undefined
  wrap: boolean
  /** From 1. */
  line?: number | undefined
  edits: EditController
  /** The file that an edit writes; nothing where the text is only read. */
  editPath: string | undefined
  /** The rest of the file isn't loaded, so a search covers only a part. */
  partial?: { isLoading: boolean; onLoadRest: () => void } | undefined
  /** Rules for the renderer, such as marks of changed lines. */
  gutterStyles?: string | undefined
  onView?: OnFileCodeView | undefined
}

const hiddenHeader = { disableFileHeader: true, stickyHeaders: false } as const
const nothing = () => {}
const noHome = { kind: 'no-conversation' } as const

/**
 * Shared by every instance in the page, so no two items get the same version, even when they show
 * different files.
 */
let lastVersion = 0
const nextVersion = () => (lastVersion += 1)

/** A whole text, or what has changed in it. */
export function DrawnFileCode({
  itemId,
  name,
  label,
  text,
  baseline,
  wrap,
  line,
  edits,
  editPath,
  partial,
  gutterStyles = '',
  onView,
}: FileCodeProps) {
  const [surface, setSurface] = useState<SelectionSurface>()
  const [selection] = useState(createCodeSelection)
  // The reads answer nothing, because the item already carries the whole text. The state keeps one
  // object for the life of the component.
  const [texts] = useState(() =>
    createFullTexts({
      findFile: () => undefined,
      readContents: async () => undefined,
      readWholeDiff: async () => undefined,
      onStaleDiff: nothing,
      onNewText: nothing,
    }),
  )
  const items = useMemo((): readonly ViewerItem[] => {
    const version = nextVersion()
    // The key holds a hash of the text, so an edited text isn't mistaken for the one cached under
    // the same itemId.
    const file = { name, contents: text, cacheKey: `file:${itemId}:${contentHashKey(text).key}` }
    if (baseline === undefined) return [{ id: itemId, type: 'file', file, version }]
    const fileDiff = parseDiffFromFile({ name, contents: baseline }, { name, contents: text })
    // The diff gets an id of its own, so it isn't taken for the item that `edits` knows by itemId.
    return [{ id: `${itemId}:changes`, type: 'diff', fileDiff, version }]
  }, [itemId, name, text, baseline])

  const isFile = baseline === undefined
  // Takes effect before the comments do: the one that is led to may stand at another line by now.
  const announced = useRef<number>(undefined)
  // As an effect event it reads the latest itemId without being a dependency, so a new render
  // alone doesn't scroll the person back to the line.
  const reveal = useEffectEvent((shown: SelectionSurface, at: number) => {
    const doc = { itemId, side: 'file' } as const
    const position = { line: at, column: 0 }
    // With the focus in the code, Escape would first take back the selected line, and not close the file.
    shown.revealPosition(doc, position, { align: 'center', focus: false })
    // The column Infinity reaches the end of the line however long it is, so the whole line is
    // selected.
    selection.set({ doc, anchor: position, active: { line: at, column: Infinity } })
    if (announced.current !== at) announceText(translate('fileViewer.announce.line', { line: at }))
    announced.current = at
  })
  // A line that is known before the surface waits here until the surface comes.
  useEffect(() => {
    if (surface && line !== undefined && isFile) reveal(surface, line)
  }, [surface, line, isFile])

  // Without a review context there is no place: comments then have no home, and fileOf answers
  // undefined.
  const place = use(FileReviewContext)
  const isPartial = partial !== undefined
  const review = useReviewCommentController({
    home: (isFile && place?.home) || noHome,
    closeView: place?.closeView,
    items,
    fileOf: useCallback(
      () => (place ? { ...place.revision, path: place.path, baseRevision: null, partial: isPartial } : undefined),
      [place, isPartial],
    ),
    texts,
    selection,
    surface,
    edits,
    split: false,
    viewKey: itemId,
    wanted: place?.wanted,
  })
  const controls = useCodeFind({ kind: 'file', offersScope: false, surface, selection, items, texts })

  // The parent may pass a new onView with each render. Through the effect event the latest one is
  // called, without taking the view back and reporting it again.
  const reportView = useEffectEvent((view: FileCodeView | undefined) => onView?.(view))
  const commentOnSelection = useEffectEvent(review.commentOnSelection)
  useEffect(() => {
    if (!surface || !isFile) return
    reportView({ itemId, surface, selection, commentOnSelection: () => commentOnSelection() })
    // Takes the view back when the surface, the item or the mode changes, and on unmount, so that
    // the parent doesn't keep a surface that is gone.
    return () => reportView(undefined)
  }, [itemId, surface, selection, isFile])

  const { options: reviewOptions } = review.stackProps
  // The order counts: the review's options may override the hidden header, and gutterStyles
  // replace any unsafeCSS that came with them. The memo keeps the object the same until one of
  // them changes.
  const options = useMemo(
    () => ({ ...hiddenHeader, ...reviewOptions, unsafeCSS: gutterStyles }),
    [reviewOptions, gutterStyles],
  )
  return (
    <div ref={controls.areaRef} className={styles.code}>
      <CodeFindBar controls={controls} partial={partial} />
      <NotShownNotice review={review} />
      <CodeContextMenu review={review} selection={selection} isEditable={isFile && editPath !== undefined}>
        <DrawnEditableStack
          {...review.stackProps}
          label={label}
          items={review.items}
          split={false}
          wrap={wrap}
          texts={texts}
          selection={selection}
          edits={edits}
          editTarget={() => (isFile ? editPath : undefined)}
          onRefused={nothing}
          options={options}
          onSurface={setSurface}
          onRendered={nothing}
        />
      </CodeContextMenu>
    </div>
  )
}
