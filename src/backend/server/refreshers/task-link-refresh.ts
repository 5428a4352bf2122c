import { resolveLinkProvider } from '#common/providers/addresses/classify-link.ts'
import { pullRequestStatus } from '#common/tasks/link-status.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import type { LinkRecord } from '#backend/storage/tables/links.ts'
import type { LinkReadParticipant, LinkReadRequest } from '#backend/tasks/links/refresh/link-read-participant.ts'
import type { LinkReader } from '#backend/tasks/links/refresh/link-reader.ts'
import { createLinkAttempts } from './link-attempts.ts'
import type { RefreshJob } from './refresher.ts'

const minuteMs = 60_000
const intervalMs = 30_000
const archivedAgeMs = 60 * minuteMs
const perPass = { pullRequests: 100, issues: 10, archived: 10 }

/** How old a pull request's data may be. A merged one never changes again. */
const pullRequestAgeMs = (link: LinkRecord) =>
  ({ open: 2, draft: 2, closed: 60, merged: Infinity })[pullRequestStatus(link)] * minuteMs

/** How old an issue's data may be. Linear's issues are never read here, because they have a job of their own. */
function issueAgeMs(link: LinkRecord): number {
  if (link.state === 'deleted' || resolveLinkProvider(link) === 'linear') return Infinity
  return (link.state === 'closed' ? 60 : 10) * minuteMs
}

/**
 * Refreshes the stored copies of linked items. Those for which holds and watches wait are read in every pass, also
 * while nobody is looking. The others take turns while somebody is.
 */
export function createTaskLinkRefreshJob({
  db,
  reader,
  participants,
}: {
  db: AppDatabase
  reader: Pick<LinkReader, 'refreshLinks'>
  participants: readonly LinkReadParticipant[]
}): RefreshJob {
  const attempts = createLinkAttempts(Date.now)
  const archivedAttempts = createLinkAttempts(Date.now)

  const linksOf = (requests: LinkReadRequest[]) =>
    requests.flatMap(({ taskId, bindingId }) => db.listTaskLinks(taskId).find(({ id }) => id === bindingId)?.link ?? [])

  function selectDue(): LinkRecord[] {
    const links = db.listLiveLinks()
    const due = [
      ...attempts.selectDue(
        links,
        (link) => (link.kind === 'pr' ? pullRequestAgeMs(link) : Infinity),
        perPass.pullRequests,
      ),
      ...attempts.selectDue(links, (link) => (link.kind === 'issue' ? issueAgeMs(link) : Infinity), perPass.issues),
    ]
    for (const { id } of due) attempts.record(id)
    // The insights count the merges of archived tasks, too.
    const archived = db.listOpenPullRequestsOfArchivedTasks({
      readBefore: new Date(Date.now() - archivedAgeMs).toISOString(),
      exceptLinkIds: archivedAttempts.since(archivedAgeMs),
      limit: perPass.archived,
    })
    for (const { id } of archived) archivedAttempts.record(id)
    return [...due, ...archived]
  }

  return {
    name: 'task-link-refresh',
    intervalMs,
    standing: () => participants.some((participant) => participant.standing()),
    async run(context) {
      const requests = participants.flatMap((participant) => participant.reads())
      const full = linksOf(requests.filter(({ read }) => read === 'full'))
      const others = [...linksOf(requests), ...(context.standingOnly ? [] : selectDue())]
      const standard = others.filter((link) => !full.some(({ id }) => id === link.id))
      await Promise.all([reader.refreshLinks(full, 'full'), reader.refreshLinks(standard, 'standard')])
      for (const participant of participants) if (!context.disposed()) await participant.onPass()
    },
  }
}
