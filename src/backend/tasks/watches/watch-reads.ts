/*
 * Fetches what is new on watched pull requests: comments page by page, and the log tails of failed
 * checks. Both reads turn a link into connection, repository and number first, then ask the
 * provider. The closure remembers the links whose activity can't be read and the last tails of
 * each link. The comment cursor is not kept here: the caller passes in the stored one and gets its
 * successor back as `next`.
 */
import { resolveLinkProvider } from '#common/providers/addresses/classify-link.ts'
import { parseItemLink } from '#common/providers/addresses/link-keys.ts'
import { isGitHubProvider, isSelfHostedProvider } from '#common/providers/provider-ids.ts'
import type { ActivityEntry } from '#common/providers/read-answers.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { ProviderReads } from '#backend/providers/data/reads/provider-reads.ts'
import type { LinkRecord } from '#backend/storage/tables/links.ts'
import type { PrLinkActivity } from '#backend/storage/tables/pr-watches.ts'
import { currentFailedChecks, type LogTail } from './watch-texts.ts'

export interface ActivityRead {
  items: ActivityEntry[]
  /** Whether the host had answered none before, so that these are the latest, with old ones among them. */
  isFirst: boolean
  next: PrLinkActivity
  hasMore: boolean
}

const activityPageSize = 30
const tailLines = 200

/**
 * Answers undefined unless the provider is a GitHub one and the link yields owner, repo and
 * number. The link's own url serves as host only for a self-hosted provider.
 */
function locate(link: LinkRecord) {
  const providerId = resolveLinkProvider(link)
  const { owner, repo, identifier } = parseItemLink(link.url, providerId) ?? {}
  if (!isGitHubProvider(providerId) || !owner || !repo || !identifier) return undefined
  const host = isSelfHostedProvider(providerId) ? link.url : undefined
  return { connection: { providerId, host }, repository: { owner, repo }, number: Number(identifier) }
}

/** Reads the comments and the check logs of watched pull requests. A read that fails is logged, and answers nothing. */
export function createWatchReads(
  provider: Pick<ProviderReads, 'getPullRequestActivity' | 'getPullRequestCheckLogs'>,
  logger: ScopedLogger,
) {
  const unsupported = new Set<string>()
  const logs = new Map<string, { key: string; tails: LogTail[] }>()

  async function requestActivity(link: LinkRecord, stored: PrLinkActivity | null): Promise<ActivityRead | undefined> {
    const place = locate(link)
    const target = place && {
      key: 'pr',
      ...place.repository,
      number: place.number,
      cursor: stored?.cursor ?? undefined,
    }
    const answer =
      target &&
      (await provider.getPullRequestActivity({ ...place.connection, targets: [target], limit: activityPageSize }))
    // The answer is also undefined when `locate` found no place, so such links are remembered here
    // too and not asked about again.
    if (!answer?.supported) return void unsupported.add(link.id)
    const [page] = answer.pages
    if (!page) throw new Error('The host did not answer.')
    const readFor = link.providerUpdatedAt
    // With a cursor, the position is kept and this update counts as read, so the next call skips
    // the link until it changes. Without one there is nothing to store.
    if (page.notFound) {
      return stored?.cursor ? { items: [], isFirst: false, next: { ...stored, readFor }, hasMore: false } : undefined
    }
    const { hasMore } = page
    // While more pages wait, `readFor` keeps its old value, or `readActivity` would skip the rest.
    // Stored T1 and link at T2: a page with `hasMore` stores T1 again, and the last page stores
    // T2.
    const next = { cursor: page.cursor ?? null, readFor: hasMore ? (stored?.readFor ?? null) : readFor }
    return { items: page.items, isFirst: !stored?.cursor, next, hasMore }
  }

  async function requestLogs(link: LinkRecord, checks: LogTail['check'][]): Promise<LogTail[]> {
    const place = locate(link)
    if (!place) return []
    // The key is the position in `checks`, by which each log finds its check again below.
    const targets = checks.map(({ id }, index) => ({ key: String(index), ...place.repository, checkRunId: id }))
    const answer = await provider.getPullRequestCheckLogs({ ...place.connection, targets, tailLines })
    if (answer.fetchFailed && answer.logs.length === 0) throw new Error('The host did not answer.')
    return answer.logs.map(({ key, ...log }) => ({ check: checks[Number(key)]!, ...log }))
  }

  return {
    /** Reads new comments; undefined also when there is nothing to read. */
    async readActivity(this: void, link: LinkRecord, stored: PrLinkActivity | null): Promise<ActivityRead | undefined> {
      if (unsupported.has(link.id) || (stored?.cursor && stored.readFor === link.providerUpdatedAt)) return undefined
      return requestActivity(link, stored).catch((err: unknown) => {
        logger.warn('failed to read pull request activity', { linkId: link.id, err })
        return undefined
      })
    },

    /** Reads the logs of failed checks, once for each set of them. */
    async readLogTails(this: void, link: LinkRecord): Promise<LogTail[]> {
      const checks = currentFailedChecks(link).filter(({ hasLog }) => hasLog)
      const key = checks.map(({ id }) => id).join(' ')
      if (checks.length === 0) logs.delete(link.id)
      else if (logs.get(link.id)?.key !== key) {
        // After a failure the empty list is stored under the key too, so the same set of checks is
        // not requested a second time.
        const tails = await requestLogs(link, checks).catch((err: unknown) => {
          logger.warn('failed to read pull request check logs', { linkId: link.id, err })
          return []
        })
        logs.set(link.id, { key, tails })
      }
      return logs.get(link.id)?.tails ?? []
    },
  }
}
