/*
 * Narrows the events that a session asks for to those its pull request's host can answer.
 */
import { resolveLinkProvider } from '#common/providers/addresses/classify-link.ts'
import type { ProviderId } from '#common/providers/provider-ids.ts'
import { prWatchEvents, type PrWatchEvent } from '#common/tasks/pr-watch.ts'
import type { LinkRecord } from '#backend/storage/tables/links.ts'

const readOnlyOnGitHub = ['check-logs', 'merge-queue', 'comments'] as const

const unreadEvents: Partial<Record<ProviderId, readonly PrWatchEvent[]>> = {
  gitlab: readOnlyOnGitHub,
  gitlabSelfHosted: readOnlyOnGitHub,
  azure: ['checks', ...readOnlyOnGitHub],
  azureDevopsServer: ['checks', ...readOnlyOnGitHub],
  bitbucket: ['checks', 'mergeability', ...readOnlyOnGitHub],
  bitbucketServer: ['checks', ...readOnlyOnGitHub],
}

/** The requested events that can be read on the pull request's host, and so reported. */
export function readableEvents(link: LinkRecord, asked: readonly string[]): PrWatchEvent[] {
  const providerId = resolveLinkProvider(link)
  // A provider without an entry, or an unknown one, has nothing withheld.
  const unread = (providerId && unreadEvents[providerId]) ?? []
  // Logs imply their checks: on GitLab, `check-logs` alone gives `checks`.
  const wanted = asked.includes('check-logs') ? ['checks', ...asked] : asked
  // Filtering the full list fixes the order and drops duplicates and unknown words.
  return prWatchEvents.filter((event) => wanted.includes(event) && !unread.includes(event))
}
