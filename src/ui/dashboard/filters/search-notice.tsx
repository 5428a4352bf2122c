/*
 * Explains below a search why its result may be incomplete, and offers to search again without the
 * filters when they hide matches. A plain function picks the lines from the answer and the
 * indexing progress; the component feeds it and draws them as a status.
 */
import type { TranscriptSearchStatus } from '#common/transcript-search/records.ts'
import type { Translator } from '#contract/messages/translator.ts'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useTranscriptSearchStatus } from '#ui/work/tasks/session-matches.ts'
import type { AsyncSearchAnswer, LeftOutSource } from '#common/task-query/search-request.ts'
import styles from './filters.module.css'

interface SearchNoticeText {
  lines: string[]
  /** There will be more to find. */
  growing: boolean
  leftOut: boolean
}

/** Why a search may not have found all that there is. */
export function searchNotice(
  state: { pending: boolean; leftOut: readonly LeftOutSource[] } | undefined,
  indexing: Pick<TranscriptSearchStatus['backfill'], 'sessionsDone' | 'sessionsTotal'> | undefined,
  t: Translator,
): SearchNoticeText | undefined {
  // While an answer is pending it isn't settled what was left out, so nothing is said.
  if (!state || state.pending) return undefined
  // A set, because several sources can lead to the same line. Words that are too short get their
  // own line whatever the source.
  const sources = new Set(
    state.leftOut.map(({ source, reason }) =>
      reason === 'too-short' ? 'shortWords' : source === 'chats' ? 'chats' : 'texts',
    ),
  )
  const lines = [...sources].map((source) => t(`dashboard.search.leftOut.${source}`))
  // When chats were left out altogether, their indexing progress says nothing about this result
  // and isn't shown.
  const growing = indexing !== undefined && !sources.has('chats')
  if (growing) {
    // Numbers are written the way the reader's language does, such as 1,200 in English.
    const [done, total] = [indexing.sessionsDone, indexing.sessionsTotal].map((count) => count.toLocaleString(t.locale))
    lines.push(t('dashboard.search.chats.indexing', { done: done!, total: total! }))
  }
  return lines.length > 0 ? { lines, growing, leftOut: sources.size > 0 } : undefined
}

interface SearchNoticeProps {
  answer: AsyncSearchAnswer
  isSearching: boolean
  /** What the words find, and the filters hide. */
  hidden: number
  /** Without the filters. */
  onSearchEverywhere: () => void
}

export function SearchNotice({ answer, isSearching, hidden, onSearchEverywhere }: SearchNoticeProps) {
  const t = useTranslation()
  const progress = useTranscriptSearchStatus(isSearching)?.backfill
  // Progress that isn't running counts as none, so a finished index adds no line.
  const notice = isSearching ? searchNotice(answer, progress?.running ? progress : undefined, t) : undefined
  // Hidden matches are enough to show the notice, even when nothing was left out.
  if (!notice && hidden === 0) return null
  return (
    <div role="status" className={styles.notice}>
      {hidden > 0 && (
        <p>
          {t('dashboard.search.hidden', { count: hidden })}
          <Button variant="ghost" size="xs" onClick={onSearchEverywhere}>
            {t('dashboard.empty.searchEverywhere')}
          </Button>
        </p>
      )}
      {notice?.lines.map((line) => (
        <p key={line}>{line}</p>
      ))}
    </div>
  )
}
