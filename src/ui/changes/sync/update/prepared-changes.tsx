/*
 * Lists the files that differ between the commit before an update and its prepared result, and
 * shows a file's diff on demand. The summary of the range gives the rows; each row keeps its own
 * open state. Opening one mounts the diff, which then asks for both versions of that file over the
 * same range and turns them into a change to draw.
 */
import { ChevronDown, ChevronRight } from 'lucide-react'
import { useMemo, useState } from 'react'
import type { SyncStatus } from '#common/git/branch-sync.ts'
import type { DiffSummaryFile } from '#common/git/diffs.ts'
import type { FileContent } from '#common/git/file-contents.ts'
import { iconClass } from '#ui/components/primitives/icons/icon-class.ts'
import { LineDelta } from '#ui/components/primitives/text/line-delta.tsx'
import { PathLabel } from '#ui/components/primitives/text/path-label.tsx'
import { LoadingStatus } from '#ui/components/primitives/status/spinner.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useRangeDiffSummary } from '#ui/changes/data/diff-reads.ts'
import { useFileContents } from '#ui/changes/data/file-reads.ts'
import { UnreadableMessage } from '#ui/changes/files/viewer/file-messages.tsx'
import { describeChange } from '#ui/session/transcript/requests/tools/diff/file-change.ts'
import { FileDiff } from '#ui/session/transcript/requests/tools/diff/file-diff.tsx'
import styles from './update.module.css'

/**
 * Limits the rows, not the count above them: with 53 files the text says 53, 50 rows are shown and
 * the last item tells of 3 more.
 */
const mostShown = 50

/** The files that applying a prepared update changes in the worktree. */
export function PreparedChanges({ path, status }: { path: string; status: SyncStatus | undefined }) {
  const t = useTranslation()
  const { previousSha: from, resultSha: to } = status ?? {}
  // The range is null until both commits are known, as half a range can't be compared. The rows
  // below assert `from` and `to` as present, which relies on there being no data without a range.
  const { data, isPending, error, refetch } = useRangeDiffSummary(path, from && to ? { from, to } : null)
  // Checked before `isPending`, and both before `data` is read, because only past these two
  // returns is `data` sure to be there.
  if (error) {
    return (
      <p role="alert" className={styles.notice}>
        {error.message}{' '}
        <button type="button" className={styles.link} onClick={() => void refetch()}>
          {t('changesOverlay.retry')}
        </button>
      </p>
    )
  }
  if (isPending) return <LoadingStatus label={t('common.loading')} />
  const { files } = data
  return (
    <>
      <p>{t('sync.update.prepared', { count: files.length })}</p>
      {files.length > 0 && (
        <ul className={styles.files}>
          {files.slice(0, mostShown).map((file) => (
            <PreparedFile key={file.path} repoPath={path} range={{ from: from!, to: to! }} file={file} />
          ))}
          {files.length > mostShown && <li>{t('sync.update.moreFiles', { count: files.length - mostShown })}</li>}
        </ul>
      )}
    </>
  )
}

/**
 * Shared by the row and its diff, so that both speak of the same file in the same range.
 */
interface PreparedFileProps {
  repoPath: string
  range: { from: string; to: string }
  file: DiffSummaryFile
}

function PreparedFile({ repoPath, range, file }: PreparedFileProps) {
  // Held per row, so several files can be open at once. Closing a row unmounts its diff.
  const [isOpen, setOpen] = useState(false)
  // A summary entry may come without line counts; they then count as 0.
  const { path, additions = 0, deletions = 0 } = file
  const Chevron = isOpen ? ChevronDown : ChevronRight
  return (
    <li data-open={isOpen || undefined}>
      <button type="button" aria-expanded={isOpen} className={styles.file} onClick={() => setOpen(!isOpen)}>
        <Chevron aria-hidden className={iconClass('sm')} />
        <PathLabel path={path} className={styles.path} />
        <LineDelta additions={additions} deletions={deletions} />
      </button>
      {isOpen && <PreparedDiff repoPath={repoPath} range={range} file={file} />}
    </li>
  )
}

/** What an update does to a file's lines. */
function PreparedDiff({ repoPath, range, file: { path, oldPath, status } }: PreparedFileProps) {
  const t = useTranslation()
  // `oldPath` is left out entirely when there is none, instead of being passed as undefined.
  const asked = { path, status, ...(oldPath !== undefined && { oldPath }) }
  const { data, error, refetch } = useFileContents(repoPath, { kind: 'range', ...range, files: [asked] })
  // A missing side counts as text, so an added or deleted file still gets a diff: an added one has
  // `oldText` null, a deleted one has `newText` ''. If either side is there but isn't text, or
  // both are missing, the result is undefined and the message about no textual changes appears
  // instead.
  const change = useMemo(() => {
    const { oldContent = null, newContent = null } = data?.[0] ?? {}
    const isText = [oldContent, newContent].every((content) => content === null || content.kind === 'text')
    const textOf = (content: FileContent | null) => (content?.kind === 'text' ? content.text : null)
    if (!isText || (!oldContent && !newContent)) return undefined
    return describeChange({ type: 'diff', path, oldText: textOf(oldContent), newText: textOf(newContent) ?? '' })
  }, [data, path])
  if (error) return <UnreadableMessage message={error.message} onRetry={() => void refetch()} />
  if (!data) return <LoadingStatus label={t('common.loading')} />
  return change ? <FileDiff change={change} startLine={1} /> : <p>{t('git.noTextualChanges')}</p>
}
