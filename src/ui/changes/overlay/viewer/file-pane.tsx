/*
 * Shows a whole file under a header, in one of two ways. Without a revision the file on disk goes
 * to the file viewer, where it can be edited, and its diff is read only to mark the changed lines
 * in the gutter. With a revision the contents are read through the diff source and made into a
 * document, whose phase, size and format decide what is drawn. That second way is read-only, and
 * can lead over to the working copy.
 */
import { Suspense, useMemo, useRef, useState, type Ref } from 'react'
import { mimeTypeOf } from '#common/files/mime-types.ts'
import type { DiffSource, DiffSummaryFile } from '#common/git/diffs.ts'
import { baseName } from '#common/text/base-name.ts'
import { MarkdownViewToggle } from '#ui/changes/chat/markdown-view-toggle.tsx'
import { splitLines } from '#ui/changes/code/patch/full-texts.ts'
import { findChangeMarks, styleChangeMarks } from '#ui/changes/code/view/change-marks.ts'
import { WrapToggle } from '#ui/changes/code/view/wrap-toggle.tsx'
import { useDiffFiles } from '#ui/changes/data/diff-reads.ts'
import { useFileContents } from '#ui/changes/data/file-reads.ts'
import type { EditController } from '#ui/changes/edits/edit-controller.ts'
import { EditWorkingCopyButton, ReadOnlyTypingHint } from '#ui/changes/files/pane/edit-controls.tsx'
import {
  AsOfLabel,
  ReadOnlyBadge,
  SinceChip,
  WorkingBadge,
  type SincePoint,
} from '#ui/changes/files/pane/file-badges.tsx'
import { findReadOnlyReason } from '#ui/changes/files/pane/read-only-reason.ts'
import { buildRevisionDocument } from '#ui/changes/files/pane/revision-document.ts'
import { FileCode } from '#ui/changes/files/viewer/file-code.tsx'
import type { OnFileCodeView } from '#ui/changes/files/viewer/file-code-view.ts'
import {
  MissingMessage,
  NoPreviewMessage,
  TooLargeMessage,
  UnreadableMessage,
} from '#ui/changes/files/viewer/file-messages.tsx'
import { FileViewer, type FileViewerHandle } from '#ui/changes/files/viewer/file-viewer.tsx'
import { PaneHeader } from '#ui/changes/files/viewer/pane-header.tsx'
import { usePreviewMode } from '#ui/changes/files/viewer/preview-mode.ts'
import { MarkdownFile, PictureFile, SvgFile } from '#ui/changes/files/viewer/rendered-file.tsx'
import { LoadingStatus } from '#ui/components/primitives/status/spinner.tsx'
import { useChoiceSetting } from '#ui/foundation/settings/app-settings.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { diffOfRow, referenceOf } from './use-stack-files.ts'
import styles from './viewer.module.css'

interface FilePaneProps {
  ref: Ref<FileViewerHandle>
  repoPath: string
  path: string
  /** Absent for a file without changes. */
  row: DiffSummaryFile | undefined
  /**
   * Null when there is nothing to read from, as for the contents of a commit.
   */
  source: DiffSource | null
  /** The commit whose version is shown; null for the file on disk. */
  revision: string | null
  isIncoming: boolean
  /**
   * Used for the file on disk alone, where it takes the place of the badge for the working copy.
   */
  since: SincePoint | undefined
  line: number | undefined
  edits: EditController
  /** Absent where the file on disk can't be shown. */
  onEditWorkingCopy: (() => void) | undefined
  /** Goes back to the commit that the person came from. */
  onShowCommitted: (() => void) | undefined
  onView: OnFileCodeView
  /**
   * Concerns the file on disk alone, as a commit's version has no edits to carry over.
   */
  onCarryRefused: () => void
}

/** One file whole: the one on disk, or what a commit has. */
export function FilePane({ revision, ...props }: FilePaneProps) {
  // The two are different components, so going from one to the other mounts afresh and drops local
  // state such as the open hint. Going from one commit to another doesn't.
  return revision === null ? <WorkingCopy {...props} /> : <CommittedFile {...props} revision={revision} />
}

function WorkingCopy(props: Omit<FilePaneProps, 'revision'>) {
  const { ref, repoPath, path, row, source, since, line, onShowCommitted, onView } = props
  const t = useTranslation()
  // The list is kept between renders as long as the row is the same. A file without changes asks
  // for no diff at all.
  const diffs = useDiffFiles(
    repoPath,
    source,
    useMemo(() => (row ? [referenceOf(row)] : []), [row]),
  )
  // Undefined without a row or until the diff has arrived; the file is shown all the same, just
  // without marks.
  const diff = row && diffOfRow(diffs.loaded, row)
  // Takes the text from the viewer rather than reading it here, so the marks are worked out
  // against the lines that are really shown.
  const gutterStylesOf = (text: string) => {
    if (!diff) return undefined
    // A line may still have its newline at the end, which has to go before it is compared with the
    // lines of the diff.
    const lines = splitLines(text).map((each) => each.replace(/\n$/, ''))
    const marks = findChangeMarks(diff, lines)
    return marks && styleChangeMarks(marks, lines.length)
  }
  return (
    <FileViewer
      ref={ref}
      path={`${repoPath}/${path}`}
      line={line}
      sharedEdits={{ root: repoPath, edits: props.edits }}
      gutterStylesOf={gutterStylesOf}
      onView={onView}
      onCarryRefused={props.onCarryRefused}
      renderHeader={({ name, toggles, actions }) => (
        <PaneHeader
          path={path}
          name={name}
          toggles={
            <>
              {since ? <SinceChip point={since} /> : <WorkingBadge />}
              {diffs.failed.length > 0 && (
                <span className={styles.note}>{t('changesOverlay.fileView.marksUnavailable')}</span>
              )}
              {toggles}
            </>
          }
          actions={
            <>
              {onShowCommitted && <EditWorkingCopyButton isEditing onClick={onShowCommitted} />}
              {actions}
            </>
          }
        />
      )}
    />
  )
}

/**
 * Reads and draws the version of a commit. Its hooks run for a deleted file too; what is special
 * about such a file is decided only when the body is drawn.
 */
function CommittedFile(props: FilePaneProps & { revision: string }) {
  const { repoPath, path, row, source, revision, isIncoming, line, edits, onEditWorkingCopy } = props
  // Kept in the app's settings rather than in this component, so the choice holds for the next
  // file as well. Lines aren't wrapped by default.
  const [wrap, setWrap] = useChoiceSetting('files.wrapLines', [true, false], false)
  const t = useTranslation()
  const name = baseName(path)
  // Narrows the source to this one file. A file without a row is asked for by its path alone and
  // as modified, since a status is needed. A null source is passed on as null.
  const { data, error, refetch } = useFileContents(
    repoPath,
    source && { ...source, files: [{ ...(row ? referenceOf(row) : { path }), status: row?.status ?? 'modified' }] },
  )
  const [isHinting, setHinting] = useState(false)
  const body = useRef<HTMLDivElement>(null)
  // Looks the element up at each call and keeps no reference, because the code comes in through
  // Suspense and is replaced when the preview is switched. It gives nothing while no code is
  // drawn.
  const findCode = () => body.current?.querySelector<HTMLElement>('[role="group"]')
  const isDeleted = row?.status === 'deleted'
  // Built again only when the path or the result of the read changes, so the document keeps its
  // identity through renders such as the opening of the hint.
  const document = useMemo(
    () => buildRevisionDocument(path, { contents: data, error, refetch: () => void refetch() }),
    [path, data, error, refetch],
  )
  const { phase, text, format, completeRanges, totalBytes, tooLargeBytes, errorMessage, retry } = document
  const mimeType = mimeTypeOf(path)
  // A page needs its other files, which only the disk has.
  const [mode, chooseMode] = usePreviewMode(format === 'html' ? null : format, { opensLine: line !== undefined })
  const isPreview = mode === 'preview'
  // The disk plays no part here, as the text is from history. A deleted file is given no document,
  // since it has no text at this revision.
  const readOnlyReason = findReadOnlyReason({
    document: isDeleted ? undefined : document,
    disk: undefined,
    isFromHistory: true,
    isIncoming,
    isPreview,
    isSymbolicLink: false,
    isBehindLink: false,
  })

  // The order matters. Deletion comes before the state of the read, so the person isn't shown a
  // spinner or an error for a file that is gone. Loading, failure and size follow, and only then
  // the format.
  function renderBody() {
    if (isDeleted) return <MissingMessage />
    if (phase === 'locating') return <LoadingStatus label={t('fileViewer.loading')} />
    if (phase === 'unreadable') return <UnreadableMessage message={errorMessage} onRetry={retry} />
    if (tooLargeBytes !== undefined) return <TooLargeMessage sizeBytes={tooLargeBytes} />
    // Stands before the check for text, because a picture needn't have any and would end up as
    // having no preview. An image without its complete bytes goes on to the checks below.
    if (format === 'image' && completeRanges) {
      return <PictureFile mimeType={mimeType} bytes={completeRanges} name={name} />
    }
    if (text === null) return <NoPreviewMessage mimeType={mimeType} sizeBytes={totalBytes} />
    // Only the preview mode draws these two. In the other mode they fall through to the code, as
    // does a page of HTML, which is never previewed here.
    if (isPreview && format === 'svg') return <SvgFile mimeType={mimeType} text={text} name={name} />
    if (isPreview && format === 'markdown') return <MarkdownFile text={text} path={undefined} />
    return (
      <Suspense fallback={<LoadingStatus label={t('fileViewer.loading')} />}>
        <FileCode
          itemId={`${revision}:${path}`}
          name={name}
          label={t('fileViewer.contentsLabel', { name })}
          text={text}
          wrap={wrap}
          line={line}
          edits={edits}
          editPath={undefined}
          onView={props.onView}
        />
      </Suspense>
    )
  }
  return (
    <section className={styles.viewer}>
      <PaneHeader
        path={path}
        name={name}
        toggles={
          <>
            <AsOfLabel sha={revision} />
            {readOnlyReason && <ReadOnlyBadge reason={readOnlyReason} offersWorkingCopy={Boolean(onEditWorkingCopy)} />}
            {readOnlyReason && chooseMode && <MarkdownViewToggle value={mode} onChange={chooseMode} />}
            {readOnlyReason && !isPreview && <WrapToggle wrap={wrap} onChange={setWrap} />}
          </>
        }
        actions={onEditWorkingCopy && <EditWorkingCopyButton isEditing={false} onClick={onEditWorkingCopy} />}
      />
      <div
        ref={body}
        className={styles.whole}
        onKeyDown={({ key, ctrlKey, metaKey, altKey, target, defaultPrevented }) => {
          // Keys that type something have a name of one character, while others are called "Enter"
          // or "ArrowDown". So "a" counts, but Ctrl+C doesn't, nor does the space bar, which
          // scrolls.
          const isTyped = key.length === 1 && key !== ' ' && !ctrlKey && !metaKey && !altKey
          // Comments are written among the lines, and begin with a letter.
          const isForCode = target === findCode() && !defaultPrevented
          // The hint offers to edit the working copy, so without a way to get there typing does
          // nothing.
          if (isTyped && isForCode && onEditWorkingCopy) setHinting(true)
        }}
      >
        {onEditWorkingCopy && (
          <ReadOnlyTypingHint
            open={isHinting}
            onClose={() => setHinting(false)}
            onEdit={onEditWorkingCopy}
            returnFocus={() => findCode()?.focus()}
          />
        )}
        {renderBody()}
      </div>
    </section>
  )
}
