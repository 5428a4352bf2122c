/*
 * Shows what a transcript search finds for the typed text, with notes that explain an empty or
 * unfinished result. The text comes from the query context and the scope from the frame; both go
 * into a paged search, and the sessions of the pages then get their labels from the rosters of
 * sessions, archived sessions and tasks. Choosing a hit closes the palette, starts the navigation
 * and files a jump request for the session. While the search is pending, the frame is told that
 * the rows are stale.
 */
import { useQuery } from '@tanstack/react-query'
import { useRouter } from '@tanstack/react-router'
import { parseTranscriptQuery } from '#common/transcript-search/query.ts'
import type { PlainMessageKey } from '#contract/messages/english.ts'
import { LoadMoreSentinel } from '#ui/components/primitives/status/load-more-sentinel.tsx'
import { LoadingStatus } from '#ui/components/primitives/status/spinner.tsx'
import { allArchivedSessionsQuery } from '#ui/foundation/cache/roster-query.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { showSession } from '#ui/foundation/routes/show-task.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useAgentSessions } from '#ui/session/data/roster.ts'
import { groupTranscriptHits } from '#ui/session/transcript/hits/hit-groups.ts'
import { TranscriptHitGroups } from '#ui/session/transcript/hits/transcript-hit-groups.tsx'
import { jumpRequests } from '#ui/session/transcript/stream/jump-requests.ts'
import { useTasks, useUnlistedTasks } from '#ui/work/tasks/tasks.ts'
import { useTranscriptSearchOpened, useTranscriptSearchStatus } from '#ui/work/tasks/session-matches.ts'
import { useTranscriptSearchPages, type TranscriptSearchPages } from '#ui/tasks/search/transcript-pages.ts'
import { scopeTaskId } from '../palette-view.ts'
import { usePaletteQuery, useResultsKey, type PaletteFrame } from './frame.ts'
import styles from './palette.module.css'

/** Any other answer comes from a search that did not take place. */
const noteKeys: Partial<Record<TranscriptSearchPages['status'], PlainMessageKey>> = {
  ok: 'goToTranscript.empty',
  'too-short': 'goToTranscript.typeToSearch',
}

export function ChatRows({ frame }: { frame: PaletteFrame }) {
  const { view, close } = frame
  const query = usePaletteQuery()
  const t = useTranslation()
  const router = useRouter()
  useTranscriptSearchOpened()
  const progress = useTranscriptSearchStatus(true)?.backfill
  const taskId = scopeTaskId(view)
  const { data: sessions = [] } = useAgentSessions()
  const { data: archived = [] } = useQuery(allArchivedSessionsQuery(useBackendClient()))
  const { data: tasks = [] } = useTasks()
  // A scope of all tasks is `null` here, and then no `taskId` is passed, so the search is not
  // narrowed.
  const found = useTranscriptSearchPages(query, taskId === null ? {} : { taskId })
  // `tasks` may lack a task that a hit belongs to, so those ids are looked up separately. A hit
  // without a task adds nothing, because `flatMap` drops the empty array.
  const unlisted = useUnlistedTasks(
    found.pages.flatMap((page) => page.sessions).flatMap(({ taskId: ofTask }) => ofTask ?? []),
  )
  const { pages, status, pending, hasMore, fetchingMore, fetchMore } = found
  // Palette holds back Enter while this key is `stale`, and lets it through once the search has
  // settled.
  useResultsKey(frame, pending ? 'stale' : '')

  const groups = groupTranscriptHits(
    pages.flatMap((page) => page.sessions),
    t,
    ({ sessionId, adapterId, taskId: ofTask }) => {
      const session = sessions.find(({ id }) => id === sessionId)
      // What was archived is not among the sessions, be it by itself or with its task.
      const putAway = archived.find((each) => each.sessionId === sessionId)
      const task = tasks.find(({ id }) => id === ofTask) ?? unlisted.get(ofTask ?? '')
      // The session's own label wins over the archived one, and that over the task's name. The
      // `||` below also replaces a label that is empty, not just one that is missing.
      const label = session?.label ?? putAway?.label ?? task?.name
      return { label: label || t('goToTranscript.untitled'), agentName: session?.adapterName ?? adapterId }
    },
  )
  // While the index is still filling, an `ok` search without hits proves nothing yet, so the
  // progress note stands in place of the empty note.
  const isIndexing = progress?.running === true
  const hasShortWords = parseTranscriptQuery(query).ignored.length > 0
  // The note on short words at the end already explains why nothing was searched, so the hint to
  // type more is held back. Without this, both would show at once.
  const isUnsearched = status === 'too-short' && hasShortWords
  return (
    <>
      {pending && groups.length === 0 && <LoadingStatus label={t('common.loading')} />}
      {!pending && groups.length === 0 && !(isIndexing && status === 'ok') && !isUnsearched && (
        <p className={styles.note}>{t(noteKeys[status] ?? 'goToTranscript.failed')}</p>
      )}
      <TranscriptHitGroups
        groups={groups}
        onOpen={(row) => {
          close()
          void showSession(router, { taskId: row.taskId, sessionId: row.sessionId })
          jumpRequests.request(row.sessionId, { anchor: row.hit.anchor, query: query.trim() })
        }}
      />
      <LoadMoreSentinel hasMore={hasMore} loading={fetchingMore} onMore={fetchMore} />
      {hasShortWords && <p className={styles.note}>{t('dashboard.search.leftOut.shortWords')}</p>}
      {isIndexing && (
        <p className={styles.note}>
          {t('goToTranscript.indexing', { done: progress.sessionsDone, total: progress.sessionsTotal })}
        </p>
      )}
    </>
  )
}
