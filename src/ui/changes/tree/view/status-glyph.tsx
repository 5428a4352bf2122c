/*
 * Shows a file's change status as one letter for the eye and as translated text for screen
 * readers. The letter travels in a data attribute, so the element's only text is the hidden one.
 */
import type { ChangedFileStatus } from '#common/git/diffs.ts'
import type { PlainMessageKey } from '#contract/messages/english.ts'
import { VisuallyHidden } from '#ui/components/primitives/visually-hidden.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import styles from './status-glyph.module.css'

/**
 * Both tables are keyed by the full status type, so a new status fails type checking until it has
 * an entry.
 */
const letters: Readonly<Record<ChangedFileStatus, string>> = {
  added: 'A',
  modified: 'M',
  deleted: 'D',
  renamed: 'R',
  copied: 'C',
  'type-changed': 'T',
}

/**
 * `as const satisfies` checks every key yet keeps each value's literal type.
 */
export const statusTextKeys = {
  added: 'changedFiles.status.added',
  modified: 'changedFiles.status.modified',
  deleted: 'changedFiles.status.deleted',
  renamed: 'changedFiles.status.renamed',
  copied: 'changedFiles.status.copied',
  'type-changed': 'changedFiles.status.typeChanged',
} as const satisfies Record<ChangedFileStatus, PlainMessageKey>

/** What became of a file, in one letter. */
export function StatusGlyph({ status }: { status: ChangedFileStatus }) {
  const t = useTranslation()
  return (
    <span data-status={status} data-letter={letters[status]} className={styles.status}>
      <VisuallyHidden>{t(statusTextKeys[status])}</VisuallyHidden>
    </span>
  )
}
