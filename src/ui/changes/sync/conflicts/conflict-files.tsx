/*
 * Draws the conflicts that an update would bring: first the list of files, then each conflict as
 * marked lines. The list keeps no selection of its own; it marks the file whose path equals the
 * selected one and reports a press to its owner. A single region goes through markedLinesOf, which
 * adds git's marker lines and numbers the result, and the view only turns those lines into rows.
 */
import { TriangleAlert } from 'lucide-react'
import type { ConflictPreviewFile, ConflictRegion } from '#common/git/branch-sync.ts'
import { mergeClassNames } from '#ui/components/primitives/class-names.ts'
import { iconClass } from '#ui/components/primitives/icons/icon-class.ts'
import { LoadingStatus } from '#ui/components/primitives/status/spinner.tsx'
import { PathLabel } from '#ui/components/primitives/text/path-label.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { markedLinesOf } from './marked-lines.ts'
import styles from './conflicts.module.css'

interface ConflictFileListProps {
  files: readonly (Pick<ConflictPreviewFile, 'file' | 'regions'> & {
    /** Why it was left. */
    note?: string | undefined
  })[]
  /**
   * Pending wins over the files: while it is true the list shows only the loading status, even
   * when files are given. Once it is false, an empty array draws an empty list with no message.
   */
  pending: boolean
  selected: string | null
  onSelect: (file: string) => void
}

/** The files that an update would bring conflicts to. */
export function ConflictFileList({ files, pending, selected, onSelect }: ConflictFileListProps) {
  const t = useTranslation()
  if (pending) return <LoadingStatus label={t('sync.conflictPreviewPending')} />
  return (
    <ul className={styles.files}>
      {files.map(({ file, regions, note }) => (
        <li key={file}>
          <button
            type="button"
            aria-current={file === selected || undefined}
            className={styles.file}
            onClick={() => onSelect(file)}
          >
            <TriangleAlert aria-hidden className={iconClass(undefined, styles.danger)} />
            <PathLabel path={file} className={styles.path} />
            {regions.length > 0 && (
              <span className={styles.count}>{t('sync.conflictRegions', { count: regions.length })}</span>
            )}
          </button>
          {note && <p className={styles.note}>{note}</p>}
        </li>
      ))}
    </ul>
  )
}

/** One conflict as git would write it into the file. */
export function ConflictRegionView({ region, base }: { region: ConflictRegion; base: string }) {
  const t = useTranslation()
  // Numbers count from startLine and include the marker lines. With startLine 10, two lines of
  // ours and one of theirs, the rows run from 10 to 15: opening marker 10, ours 11 and 12,
  // separator 13, theirs 14, closing marker 15. No number repeats, so it can serve as the row's
  // key.
  const lines = markedLinesOf(region, { ours: t('sync.oursLabel'), theirs: t('sync.theirsLabel', { base }) })
  return (
    // oxlint-disable-next-line jsx-a11y/no-noninteractive-tabindex -- long lines are scrolled to by key
    <div
      className={styles.region}
      tabIndex={0}
      role="group"
      aria-label={t('sync.conflictAtLine', { line: region.startLine })}
    >
      <div className={styles.regionLines}>
        {lines.map(({ n, text, tone, marker }) => (
          <div key={n} className={mergeClassNames(styles.line, styles[tone], marker && styles.marker)}>
            <span aria-hidden className={styles.number}>
              {n}
            </span>
            <span>{text || ' '}</span>
          </div>
        ))}
      </div>
    </div>
  )
}
