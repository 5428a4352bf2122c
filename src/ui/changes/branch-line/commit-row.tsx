/*
 * Renders one commit as a list row with its subject, age and issue chips, and a hover card with
 * the rest of the message and the commit's facts. The caller may wrap the row's content in a
 * control of its own; the row then finds that button in the DOM and hands it to the chips as their
 * fallback for the focus. One reading of the clock serves row and card, so both ages count from
 * the same moment.
 */
import { useRef, type ReactNode } from 'react'
import type { CommitStats } from '#common/git/branch-log.ts'
import { shortenRevision } from '#common/git/revisions.ts'
import type { Autolink } from '#common/providers/item-texts.ts'
import { formatDate } from '#common/text/format-date.ts'
import { formatAge } from '#ui/foundation/settings/format-age.ts'
import { HoverCard, HoverCardContent, HoverCardTrigger } from '#ui/components/surfaces/hover-cards.tsx'
import { InlineTag } from '#ui/components/primitives/badges/badge.tsx'
import { mergeClassNames } from '#ui/components/primitives/class-names.ts'
import { LineDelta } from '#ui/components/primitives/text/line-delta.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useNow } from '#ui/shell/hooks/use-now.ts'
import { AutolinkChips } from '../dialogs/autolinks/issue-autolinks.tsx'
import styles from './branch-line.module.css'
import { CommitMessage } from './commit-message/commit-message.tsx'
import { RunMark } from './run-mark.tsx'
import type { RowMark } from './line-rows.ts'

export interface ShownCommit {
  hash: string
  /** Begins with the subject. */
  message: string
  author: string
  /** ISO time. */
  committedAt: string
  /**
   * Without it, the card shows neither the number of files nor the added and deleted lines.
   */
  stats?: CommitStats | undefined
}

export interface CommitRowProps {
  commit: ShownCommit
  /** The upstream lacks it. */
  unpushed?: boolean
  links?: readonly Autolink[] | undefined
  /**
   * RunMark draws nothing for "none" and "check", so only the parts of a run show here.
   */
  mark?: RowMark
  /** The row itself, for whoever makes it a control. */
  renderRow?: (content: ReactNode) => React.ReactElement
}

/**
 * CommitDetails relies on this being the exact start of the message, since it cuts the body off by
 * the subject's length.
 */
const subjectOf = ({ message }: ShownCommit) => message.split('\n', 1)[0] ?? ''

/**
 * A div is no button, so a row like this gives its chips no element to take the focus.
 */
const plainRow = (content: ReactNode) => <div className={styles.control}>{content}</div>

/** A commit in a list. The rest of what it says stands on a card beside it. */
export function CommitRow({ commit, unpushed = false, links, mark = 'none', renderRow = plainRow }: CommitRowProps) {
  const t = useTranslation()
  const now = useNow()
  // Set by the ref of the list item, which looks for a button directly below it at each render. A
  // button nested deeper in what renderRow returns isn't found, and this stays null.
  const control = useRef<HTMLElement>(null)
  return (
    <li
      ref={(row) => void (control.current = row?.querySelector<HTMLElement>(':scope > button') ?? null)}
      className={styles.row}
    >
      <RunMark mark={mark} />
      <HoverCard openDelay={500}>
        <HoverCardTrigger>
          {renderRow(
            <>
              <span aria-hidden className={mergeClassNames(styles.dot, unpushed && styles.unpushed)} />
              <span className={styles.text}>{subjectOf(commit)}</span>
              <span className={styles.meta}>{formatAge(t, Date.parse(commit.committedAt), now, true)}</span>
            </>,
          )}
        </HoverCardTrigger>
        <HoverCardContent side="right" align="start" aria-label={subjectOf(commit)}>
          <CommitDetails commit={commit} unpushed={unpushed} now={now} />
        </HoverCardContent>
      </HoverCard>
      <AutolinkChips links={links} focusFallback={control} />
    </li>
  )
}

function CommitDetails({ commit, unpushed, now }: { commit: ShownCommit; unpushed: boolean; now: number }) {
  const t = useTranslation()
  const { hash, message, author, committedAt, stats } = commit
  const subject = subjectOf(commit)
  const at = Date.parse(committedAt)
  // "AB-1 Wheels", a blank line and "Body" leave "Body". A subject alone leaves nothing, and the
  // card then has no message below its heading.
  const body = message.slice(subject.length).trimStart()
  return (
    <article className={styles.details}>
      <h3>{subject}</h3>
      {body !== '' && <CommitMessage message={body} />}
      <p className={styles.facts}>
        <span>{author}</span>
        <span>
          {t('changesOverlay.commitCommitted', {
            relative: formatAge(t, at, now),
            absolute: formatDate(at, 'medium+short', t.locale),
          })}
        </span>
      </p>
      <p className={styles.facts}>
        <code>{shortenRevision(hash)}</code>
        {stats && <span>{t('changesOverlay.filesCount', { count: stats.files })}</span>}
        {stats && <LineDelta additions={stats.additions} deletions={stats.deletions} />}
        {unpushed && <InlineTag>{t('changesOverlay.notPushed')}</InlineTag>}
      </p>
    </article>
  )
}
