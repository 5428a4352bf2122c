/*
 * Shows one path from the disk and picks the form for it: a notice, a picture, a PDF, a page,
 * rendered markdown or source text. FileViewer loads the document and mounts LocatedFile under a
 * key of path and worktree root, so the state in there begins afresh when either changes.
 * LocatedFile works out preview mode, editability and whether the file was updated from document,
 * disk and edits, and draws header, banners and body from these. Typed text lives in an edit
 * controller, its own or one that the host shares, and the handle's leave and carry act on that
 * controller.
 */
import { Suspense, useEffect, useEffectEvent, useImperativeHandle, useState, type ReactNode, type Ref } from 'react'
import { baseName } from '#common/text/base-name.ts'
import { editHash } from '#common/git/file-contents.ts'
import { mimeTypeOf } from '#common/files/mime-types.ts'
import type { FileLocation } from '#contract/requests/directories.ts'
import { LoadingStatus } from '#ui/components/primitives/status/spinner.tsx'
import { MarkdownViewToggle } from '#ui/changes/chat/markdown-view-toggle.tsx'
import { WrapToggle } from '#ui/changes/code/view/wrap-toggle.tsx'
import { KeptEditOfFile } from '#ui/changes/edits/kept-edit-of-file.tsx'
import type { EditController } from '#ui/changes/edits/edit-controller.ts'
import { UnsavedEditsBar, useUnsavedGuard } from '#ui/changes/edits/unsaved-edits.tsx'
import { useEditController, useUnsavedEdits } from '#ui/changes/edits/use-edit-controller.ts'
import { useChoiceSetting } from '#ui/foundation/settings/app-settings.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import type { DiskFileState } from '../disk/disk-state.ts'
import { useFileDocument } from '../disk/use-file-document.ts'
import type { FileDocument } from '../file-document.ts'
import { findReadOnlyReason } from '../pane/read-only-reason.ts'
import { ReadOnlyBadge } from '../pane/file-badges.tsx'
import { FileActionButtons, FileActionsMenu, useFileActions } from './file-actions.tsx'
import { PartialBar, UpdatedBanner } from './file-banners.tsx'
import { FileCode } from './file-code.tsx'
import type { OnFileCodeView } from './file-code-view.ts'
import {
  MissingMessage,
  NoPreviewMessage,
  NotAFileMessage,
  TooLargeMessage,
  UnreadableMessage,
} from './file-messages.tsx'
import { HtmlPreview } from './html-preview.tsx'
import { PaneHeader } from './pane-header.tsx'
import { PdfPreview } from './pdf-preview.tsx'
import { usePreviewMode } from './preview-mode.ts'
import { MarkdownFile, PictureFile } from './rendered-file.tsx'
import { useWriterName } from './use-writer-name.ts'
import styles from './viewer.module.css'

export interface FileViewerHandle {
  /** Does it once the person has saved or discarded what they typed. */
  leave: (step: () => void) => void
  /** The next view that shows the file goes on with what was typed. */
  carry: () => void
}

/** What a viewer offers in the header that its host draws. */
export interface FileViewerControls {
  name: string
  location: FileLocation | undefined
  /** How the file is shown. */
  toggles: ReactNode
  /** What else can be done with it. */
  actions: ReactNode
}

export interface FileViewerProps {
  /** Absolute. */
  path: string
  /** From 1. */
  line?: number | undefined
  /** Somebody followed a link to a page, and not to its source. */
  opensPage?: boolean
  /** In place of the viewer's own header. */
  renderHeader?: (controls: FileViewerControls) => ReactNode
  /** Hears whether there are unsaved edits. */
  onEdited?: (hasEdits: boolean) => void
  /** The edits of a view around this one that shows the same worktree, and tells of unsaved edits itself. */
  sharedEdits?: { root: string; edits: EditController }
  /** Rules that mark lines of this text. */
  gutterStylesOf?: (text: string) => string | undefined
  /**
   * Handed to the source text alone; notices, pictures, pages and rendered markdown don't take it.
   */
  onView?: OnFileCodeView
  /** What was typed in another view of the file can't go on here. */
  onCarryRefused?: (() => void) | undefined
  ref?: Ref<FileViewerHandle>
}

/** One file of the back end's disk, whatever it holds. It follows the disk, and text in a worktree is edited in place. */
export function FileViewer(props: FileViewerProps) {
  const { path } = props
  const file = useFileDocument(path)
  const container = file.document.location?.container
  // Stays undefined outside of a worktree and until the location is known. Once a worktree's root
  // arrives the key changes, and LocatedFile mounts anew.
  const root = container?.kind === 'worktree' ? container.rootPath : undefined
  // What is typed belongs to a worktree and a file, and so does all that the person chose for it.
  return <LocatedFile key={`${path}\0${root}`} {...props} {...file} root={root} />
}

interface LocatedFileProps extends FileViewerProps {
  document: FileDocument
  disk?: DiskFileState
  root: string | undefined
}

function LocatedFile(props: LocatedFileProps) {
  const {
    path,
    line,
    opensPage = false,
    renderHeader,
    onEdited,
    sharedEdits,
    gutterStylesOf,
    onView,
    onCarryRefused,
    ref,
    document,
    disk,
    root,
  } = props
  const t = useTranslation()
  const name = baseName(path)
  const container = document.location?.container
  const relPath = container?.kind === 'worktree' ? container.relPath : undefined
  // The file's name among the edits: /w/src/a.ts in the worktree /w is src/a.ts, and a file
  // outside of any worktree goes by its whole path.
  const itemId = relPath ?? path

  // Called even where shared edits win, since hooks must run in the same order on each render.
  const own = useEditController(root ?? '')
  // A repository inside of the worktree has other names for its files.
  const shared = sharedEdits && sharedEdits.root === root ? sharedEdits.edits : undefined
  const edits = shared ?? own
  // Among shared edits the code view gets a prefixed id, such as file:src/a.ts, so that it differs
  // from the plain path. carry and savedText go on using the plain one.
  const codeId = shared ? `file:${itemId}` : itemId
  const guard = useUnsavedGuard(edits)
  // Without a dependency list the handle is rebuilt with each render, so leave and carry act on
  // the current guard, edits and itemId.
  useImperativeHandle(ref, () => ({ leave: guard.leave, carry: () => edits.carry(itemId) }))
  const hasEdits = useUnsavedEdits(edits).length > 0
  // The effect event reads the latest onEdited without being a dependency. A host that passes a
  // new function on each render is therefore not told again; it hears on mounting and when
  // hasEdits changes.
  const reportEdited = useEffectEvent((is: boolean) => onEdited?.(is))
  useEffect(() => reportEdited(hasEdits), [hasEdits])

  const [mode, chooseMode] = usePreviewMode(document.format, { opensPage, opensLine: line !== undefined })
  const [wrap, setWrap] = useChoiceSetting('files.wrapLines', [true, false] as const, false)
  const [showsChanges, setShowsChanges] = useState(false)
  const [pageFailed, setPageFailed] = useState(false)
  // A page that couldn't be shown falls back to its source, whatever mode is chosen.
  const isPreview = mode === 'preview' && !(document.format === 'html' && pageFailed)
  const isDrawn = document.format === 'image' || document.format === 'pdf'
  // Gates what belongs to source text: editing, the wrap toggle, the partial bar and the updated
  // banner. Images and PDFs don't count even if they have a text; svg, html and markdown count
  // only outside of the preview.
  const showsText = document.phase === 'ready' && document.text !== null && !isDrawn && !isPreview

  const readOnlyReason = findReadOnlyReason({
    document,
    disk: disk && { ...disk, deleted: document.deleted },
    isFromHistory: false,
    isIncoming: false,
    isPreview,
    isSymbolicLink: false,
    isBehindLink: relPath !== undefined && !isSamePlace(path, root, relPath),
  })
  // An empty relPath is the worktree's root and no file in it. A partly loaded text is refused,
  // because an edit would be made without the rest. FileCode gets an editPath only when this
  // holds.
  const isEditable =
    relPath !== undefined && relPath !== '' && showsText && !document.partial && readOnlyReason === undefined

  const isUpdated = useIsUpdated(disk, relPath === undefined ? undefined : edits.savedText(relPath))
  const writer = useWriterName(document.location?.path)
  // Unsaved edits suspend the comparison without clearing showsChanges, so it returns once they
  // are gone, provided the file still counts as updated.
  const comparison = showsChanges && isUpdated && !hasEdits ? disk?.baseline?.text : undefined
  const actions = useFileActions(path, document)

  const controls: FileViewerControls = {
    name,
    location: document.location,
    toggles: (
      <>
        {!shared && <UnsavedEditsBar edits={edits} />}
        {showsText && readOnlyReason !== undefined && <ReadOnlyBadge reason={readOnlyReason} />}
        {document.text !== null && chooseMode && (
          <MarkdownViewToggle
            value={isPreview ? 'preview' : 'source'}
            onChange={chooseMode}
            locked={hasEdits}
            lockedTitle={t('changesOverlay.fileView.lockedUnsaved')}
          />
        )}
        {showsText && <WrapToggle wrap={wrap} onChange={setWrap} />}
      </>
    ),
    actions: <FileActionsMenu path={path} sections={actions} />,
  }

  return (
    <section className={styles.viewer}>
      {renderHeader ? renderHeader(controls) : <PaneHeader {...controls} path={path} />}
      {root !== undefined && (
        <KeptEditOfFile
          root={root}
          path={itemId}
          itemId={codeId}
          edits={edits}
          isEditable={document.phase === 'locating' ? undefined : isEditable}
          onCarryRefused={onCarryRefused}
        />
      )}
      {document.partial && showsText && (
        <PartialBar
          loadedBytes={document.loadedBytes}
          totalBytes={document.totalBytes}
          isLoading={document.loadingRest}
          onLoadRest={document.loadRest}
        />
      )}
      <div className={styles.body}>
        {renderBody()}
        {isUpdated && showsText && !hasEdits && (
          <UpdatedBanner
            title={writer}
            showsChanges={comparison !== undefined}
            canCompare={disk?.decoded.kind === 'text' && disk.baseline?.text !== disk.decoded.text}
            onToggle={() => setShowsChanges(!showsChanges)}
          />
        )}
      </div>
      {guard.dialog}
    </section>
  )

  // The first match wins, so the order matters. A deleted file gets its notice only when no text
  // is left to show, and pictures and PDFs come before the null check on the text because they
  // need only bytes. The function can stand below the return since function declarations are
  // hoisted.
  function renderBody(): ReactNode {
    const { phase, location, format, text, completeRanges, deleted, tooLargeBytes, totalBytes } = document
    const buttons = <FileActionButtons sections={actions} />
    if (phase === 'locating') return <LoadingStatus label={t('fileViewer.loading')} />
    if (phase === 'unreadable') return <UnreadableMessage message={document.errorMessage} onRetry={document.retry} />
    if (deleted && text === null) return <MissingMessage />
    if (location?.kind === 'directory' || location?.kind === 'other') {
      return <NotAFileMessage kind={location.kind} actions={buttons} />
    }
    if (tooLargeBytes !== undefined) return <TooLargeMessage sizeBytes={tooLargeBytes} actions={buttons} />
    const mimeType = mimeTypeOf(path)
    // An svg is a picture only in the preview; as source it goes on to FileCode. While
    // completeRanges is missing, an image falls through, and a null text then ends in the notice
    // that there is no preview.
    if (completeRanges && (format === 'image' || (isPreview && format === 'svg'))) {
      return <PictureFile mimeType={mimeType} bytes={completeRanges} name={name} />
    }
    if (format === 'pdf' && completeRanges) return <PdfPreview bytes={completeRanges} name={name} />
    // From here on text is a string, which the markdown and source branches rely on.
    if (text === null) return <NoPreviewMessage mimeType={mimeType} sizeBytes={totalBytes} actions={buttons} />
    if (isPreview && format === 'html') {
      // A new version on the disk makes a new request, which loads the page again. If it can't be
      // shown, pageFailed turns isPreview off, and the next render reaches the source below.
      const request = disk?.version ?? ''
      return <HtmlPreview path={path} name={name} request={request} onUnavailable={() => setPageFailed(true)} />
    }
    if (isPreview && format === 'markdown') return <MarkdownFile text={text} path={location?.path ?? path} />
    return (
      <Suspense fallback={<LoadingStatus label={t('fileViewer.loading')} />}>
        <FileCode
          itemId={codeId}
          name={name}
          label={t('fileViewer.contentsLabel', { name })}
          text={text}
          baseline={comparison}
          wrap={wrap}
          line={line}
          edits={edits}
          editPath={isEditable ? relPath : undefined}
          gutterStyles={gutterStylesOf?.(text)}
          onView={onView}
          partial={document.partial ? { isLoading: document.loadingRest, onLoadRest: document.loadRest } : undefined}
        />
      </Suspense>
    )
  }
}

/** Whether somebody else has changed the file since the person began to look at it. */
function useIsUpdated(disk: DiskFileState | undefined, saved: string | undefined): boolean {
  // The last version on the disk that came from this view's own saving. It must be declared before
  // the early return, as hooks can't be skipped.
  const [ownVersion, setOwnVersion] = useState<string>()
  if (!disk?.baseline) return false
  const { fileVersion, baseline, decoded } = disk
  // The text on the disk is compared with the last saved one by hash. Without a saved text, or
  // with contents that aren't text, a change never counts as the person's own.
  const isOwn = decoded.kind === 'text' && saved !== undefined && editHash(decoded.text) === editHash(saved)
  // Setting state while rendering makes React render again at once; the comparison with ownVersion
  // keeps that from looping.
  if (isOwn && ownVersion !== fileVersion) setOwnVersion(fileVersion)
  // Say the baseline is version 1. The person saves version 2: it is their own, is remembered, and
  // the answer is false. Somebody else writes version 3, which is neither the baseline nor the
  // remembered one, so the answer is true.
  return !isOwn && fileVersion !== baseline.fileVersion && fileVersion !== ownVersion
}

/** Whether the path leads to the file by itself, and not through a link. */
function isSamePlace(path: string, root: string | undefined, relPath: string): boolean {
  // relPath is split at slashes only, but the path at backslashes too, so that Windows paths
  // compare part by part.
  const tail = relPath.split('/')
  const asked = path.split(/[\\/]/)
  // Compares the end of the path with relPath. For /w/link/a.ts and src/a.ts the last two parts
  // are link and a.ts; link isn't src, so the file was reached through a link. A path with fewer
  // parts than relPath yields undefined for the first ones and fails as well.
  return root !== undefined && tail.every((part, index) => asked[asked.length - tail.length + index] === part)
}
