/*
 * Looks up an issue key while it is typed and shows the progress, a hint or one button for each
 * match. Text that isn't a key renders nothing.
 */
import { LoadingStatus } from '#ui/components/primitives/status/spinner.tsx'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useDebouncedValue } from '#ui/foundation/helpers/use-debounced-value.ts'
import { useTypedIssueLookup, type TypedIssue } from '../data/use-typed-issue-lookup.ts'
import styles from './add-dialog.module.css'

const typingPauseMs = 400

interface TypedIssuesProps {
  text: string
  onPick: (issue: TypedIssue) => void
}

/** The issues of connected trackers whose key somebody has typed. */
export function TypedIssues({ text, onPick }: TypedIssuesProps) {
  const t = useTranslation()
  // The lookup gets the text as it is now and as it was after a pause of 400 ms, so it can tell
  // typing from a settled key.
  const { kind, matches, resolving, status } = useTypedIssueLookup({
    text,
    settledText: useDebouncedValue(text, typingPauseMs),
  })
  if (kind !== 'key') return null
  if (resolving) return <LoadingStatus label={t('taskDetail.addDialog.typedIssue.looking')} />
  // The status is also the last part of the translation key, so a further status handled here
  // needs a text of its own.
  if (status === 'missing' || status === 'failed') {
    return (
      <p role="status" className={styles.hint}>
        {t(`taskDetail.addDialog.typedIssue.${status}`, { key: text.trim() })}
      </p>
    )
  }
  return matches.map((match) => (
    <Button key={match.issue.url} className={styles.typedIssue} onClick={() => onPick(match)}>
      <strong>{match.issue.identifier}</strong>
      {match.issue.title}
    </Button>
  ))
}
