/*
 * Shows a changed file without its lines: as pictures of before and after, or as a message why
 * there is nothing to draw. The file's two contents are read through useFileContents, unless the
 * caller already says that the diff was cut short. renderBody then takes the first case that fits,
 * and previewOf decides for each side whether it can be drawn.
 */
import { mimeTypeOf } from '#common/files/mime-types.ts'
import type { FileContent, FileContents, FileContentsRequest, FileContentsSource } from '#common/git/file-contents.ts'
import { FilePath } from '#ui/changes/code/view/file-path.tsx'
import { useFileContents } from '#ui/changes/data/file-reads.ts'
import { LoadingStatus } from '#ui/components/primitives/status/spinner.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { byteSize } from '#ui/session/byte-size.ts'
import { TooLargeMessage, UnreadableMessage } from './file-messages.tsx'
import { ImagePreview, type PreviewSource } from './image-preview.tsx'
import styles from './viewer.module.css'

function previewOf(path: string, content: FileContent | null): PreviewSource | undefined {
  const mimeType = mimeTypeOf(path)
  if (!content || !mimeType.startsWith('image/')) return undefined
  // A picture in text form, such as an SVG, has to be encoded: the '#' of a colour like '#fff'
  // would otherwise end the address and start a fragment.
  if (content.kind === 'text')
    return { kind: 'dataUrl', mimeType, src: `data:${mimeType},${encodeURIComponent(content.text)}` }
  if (content.kind !== 'binary' || content.base64 === undefined) return undefined
  return { kind: 'dataUrl', mimeType, src: `data:${mimeType};base64,${content.base64}` }
}

/**
 * Counts UTF-8 bytes and not characters: 'é' has the length 1 but takes 2 bytes. A missing side
 * counts as 0, which hides the size in its caption.
 */
const sizeOf = (content: FileContent | null) =>
  content?.kind === 'text' ? new Blob([content.text]).size : (content?.byteLength ?? 0)

/** A picture as it was and as it is; nothing when neither can be shown. */
function BeforeAfterPreviews({ path, oldPath = path, oldContent, newContent }: FileContents) {
  const t = useTranslation()
  // Each side is judged by its own path, so when 'a.png' becomes 'b.txt' only the column for
  // before remains.
  const columns = [
    { label: t('git.preview.before'), name: oldPath, content: oldContent, source: previewOf(oldPath, oldContent) },
    { label: t('git.preview.after'), name: path, content: newContent, source: previewOf(path, newContent) },
  ].filter(({ source }) => source !== undefined)
  return (
    <div className={styles.columns}>
      {columns.map(({ label, name, content, source }) => (
        <figure key={label}>
          <figcaption>
            {label}
            {sizeOf(content) > 0 && <span className={styles.dimmed}>{byteSize(t, sizeOf(content))}</span>}
          </figcaption>
          <ImagePreview source={source!} name={name} />
        </figure>
      ))}
    </div>
  )
}

interface ChangedFileBodyProps {
  repoPath: string
  source: FileContentsSource
  file: FileContentsRequest['files'][number]
  /** Why the file's lines were left out of the diff: all of it was too large (`diff`), or this file. */
  truncation?: { cause: 'diff' | 'file'; patchBytes: number }
}

/** A changed file whose lines aren't drawn. */
export function ChangedFileBody({ repoPath, source, file, truncation }: ChangedFileBodyProps) {
  const t = useTranslation()
  const { path } = file
  // With a truncation, null takes the place of the request, and renderBody answers before it looks
  // at the data.
  const { data, error, refetch } = useFileContents(repoPath, truncation ? null : { ...source, files: [file] })
  const pair = data?.[0]

  function renderBody() {
    if (truncation?.cause === 'diff') return <p className={styles.message}>{t('git.omittedFromLargeDiff')}</p>
    if (truncation) return <TooLargeMessage sizeBytes={truncation.patchBytes} />
    // An error counts only while there is no pair, so a failed refetch doesn't replace contents
    // that are already shown.
    if (error && !pair) return <UnreadableMessage message={error.message} onRetry={() => void refetch()} />
    if (!pair) return <LoadingStatus label={t('fileViewer.loading')} />
    if (pair.newContent?.kind === 'tooLarge') return <TooLargeMessage sizeBytes={pair.newContent.byteLength} />
    // One side that can be drawn is enough, so a picture that was added or deleted is still shown.
    const canPreview = previewOf(pair.oldPath ?? path, pair.oldContent) ?? previewOf(path, pair.newContent)
    if (canPreview) return <BeforeAfterPreviews {...pair} />
    return <p className={styles.message}>{t('git.noTextualChanges')}</p>
  }
  return (
    <section className={styles.viewer}>
      <header className={styles.fileHead}>
        <FilePath path={path} />
      </header>
      <div className={styles.body}>{renderBody()}</div>
    </section>
  )
}
