/*
 * Shows a file's status as a letter for the eye and as translated words for a screen reader, both
 * looked up in one table by the status.
 */
import type { ChangedFileStatus } from '#common/git/diffs.ts'
import type { PlainMessageKey } from '#contract/messages/english.ts'
import { VisuallyHidden } from '#ui/components/primitives/visually-hidden.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import styles from './navigation.module.css'

/**
 * The Record type asks for an entry per status, so a status added to the union fails the type
 * check until it has a letter and a text here.
 */
const marks: Readonly<Record<ChangedFileStatus, { letter: string; textKey: PlainMessageKey }>> = {
  added: { letter: 'A', textKey: 'changedFiles.status.added' },
  modified: { letter: 'M', textKey: 'changedFiles.status.modified' },
  deleted: { letter: 'D', textKey: 'changedFiles.status.deleted' },
  renamed: { letter: 'R', textKey: 'changedFiles.status.renamed' },
  copied: { letter: 'C', textKey: 'changedFiles.status.copied' },
  'type-changed': { letter: 'T', textKey: 'changedFiles.status.typeChanged' },
}

/** What became of a file, in one letter. */
export function StatusGlyph({ status }: { status: ChangedFileStatus }) {
  // The letter is hidden from assistive technology, or it would be read out next to the full text.
  const t = useTranslation()
  const { letter, textKey } = marks[status]
  return (
    <span data-status={status} className={styles.status}>
      <span aria-hidden>{letter}</span>
      <VisuallyHidden>{t(textKey)}</VisuallyHidden>
    </span>
  )
}
