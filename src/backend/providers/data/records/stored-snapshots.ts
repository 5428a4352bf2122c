/** The stored forms of the hosts' answers, which the next start shows first. */
import { isListOf, isOptional, isText } from '#common/json/checks.ts'
import { finiteNumberOf, isRecord, recordOf } from '#common/json/read.ts'
import { isProviderId } from '#common/providers/provider-ids.ts'
import type { ListAnswer, PullRequestPage } from '#common/providers/read-answers.ts'
import type { ProviderIssue, ProviderPullRequestRow } from '#common/providers/rows.ts'
import { parseStoredIssue, parseStoredPullRequestRow } from '#common/providers/stored-rows.ts'

/**
 * Stored beside the issues and compared on reading. Issues recorded under another number are
 * dropped, so raise it when the meaning of stored issues changes.
 */
const issueStateVersion = 2
const pullRequestVersion = 1
/**
 * 43,200,000 ms are 12 hours.
 */
const itemLifetimeMs = 43_200_000
const openSnapshotLifetimeMs = 30 * 86_400_000

export interface StoredEntry<Value> {
  key: string
  recordedAt: number
  /** The item; null when it is known to be gone. */
  value: Value | null
}

export interface StoredItems {
  issues: StoredEntry<ProviderIssue>[]
  pullRequests: StoredEntry<ProviderPullRequestRow>[]
}

function openEnvelope(value: unknown) {
  const { savedAt, raw } = recordOf(value) ?? {}
  return typeof savedAt === 'number' && isRecord(raw) ? { savedAt, raw } : undefined
}

/**
 * Reads a stored list entry by entry. A bad entry is dropped alone and the others stay; anything
 * but an array counts as an empty list. The prefix keeps the keys of one kind out of the other's
 * list.
 */
function parseEntries<Value>(
  list: unknown,
  prefix: string,
  now: number,
  parse: (value: unknown) => Value | undefined,
  outlives: (value: Value) => boolean,
): StoredEntry<Value>[] {
  return (Array.isArray(list) ? list : []).flatMap((entry: unknown): StoredEntry<Value>[] => {
    const { key, recordedAt: time, value: stored } = recordOf(entry) ?? {}
    const recordedAt = finiteNumberOf(time)
    if (!isText(key) || !key.startsWith(prefix) || recordedAt === undefined) return []
    // A time in the future counts as expired too. The limit itself is already too old: an entry of
    // exactly 12 hours is expired, one of a millisecond less is not.
    const isExpired = recordedAt > now || now - recordedAt >= itemLifetimeMs
    if (stored === null) return isExpired ? [] : [{ key, recordedAt, value: null }]
    // Even an expired entry has to be parsed, because `outlives` judges the parsed value. A record
    // that something is gone has no value to judge, so it simply expires after its 12 hours.
    const value = parse(stored)
    return value && (!isExpired || outlives(value)) ? [{ key, recordedAt, value }] : []
  })
}

/**
 * The two versions act differently. Another issue version drops the whole issue list, while
 * another pull request version drops the rows but keeps the entries whose value is null, since
 * these hold no row whose form could have changed. When nothing is left the result is undefined,
 * not an empty snapshot.
 */
export function parseItemSnapshot(stored: unknown, now: number) {
  const envelope = openEnvelope(stored)
  if (!envelope) return undefined
  const { raw, savedAt } = envelope
  const issues =
    raw.issueStateVersion === issueStateVersion
      ? parseEntries(raw.issues, 'issue:', now, parseStoredIssue, () => false)
      : []
  // A merged pull request stays merged, so its record never gets old.
  const pullRequests = parseEntries(
    raw.pullRequests,
    'pr:',
    now,
    parseStoredPullRequestRow,
    (row) => row.pullRequest.merged,
  ).filter(({ value }) => value === null || raw.pullRequestVersion === pullRequestVersion)
  if (issues.length + pullRequests.length === 0) return undefined
  return { issueStateVersion, pullRequestVersion, issues, pullRequests, savedAt }
}

export const writeItemSnapshot = (items: StoredItems, savedAt: number) => ({
  savedAt,
  raw: { ...items, issueStateVersion, pullRequestVersion },
})

/** A stored list. `connectionIds` are the connections through which it was read; its rows are valid for no other. */
export type StoredOpenList = PullRequestPage & { connectionIds: string[] }

/**
 * Unlike the item snapshot, this one is taken whole or not at all: a wrong version, an empty list,
 * an age of 30 days or one unreadable row rejects everything.
 */
export function parseOpenSnapshot(stored: unknown, now: number): StoredOpenList | undefined {
  const envelope = openEnvelope(stored)
  if (!envelope || now - envelope.savedAt >= openSnapshotLifetimeMs) return undefined
  const { pullRequests: list, fetchFailed, failedProviderIds, incompleteProviderIds, connectionIds } = envelope.raw
  if (!Array.isArray(list) || list.length === 0 || envelope.raw.pullRequestVersion !== pullRequestVersion)
    return undefined
  // Provider ids are accepted only together with `fetchFailed === true`, so a list that names
  // failed providers without a failure is refused as contradictory.
  const namesProviders = (ids: unknown) => isListOf(ids, (id) => fetchFailed === true && isProviderId(id))
  if (![failedProviderIds, incompleteProviderIds].every((ids) => isOptional(ids, namesProviders))) return undefined
  const pullRequests = list.map(parseStoredPullRequestRow)
  // A list with a row missing must never pass for the whole.
  if (!pullRequests.every((row) => row !== undefined)) return undefined
  // The failure fields are checked above but not passed on. The rows come back as a single
  // complete page: 40 stored rows give 40 items per page and nothing more to load.
  return {
    pullRequests,
    warnings: [],
    page: { currentPage: 1, itemsPerPage: pullRequests.length },
    hasMore: false,
    connectionIds: Array.isArray(connectionIds) ? connectionIds.filter(isText) : [],
  }
}

export function writeOpenSnapshot(
  pullRequests: readonly ProviderPullRequestRow[],
  { fetchFailed, failedProviderIds, incompleteProviderIds, connectionIds }: ListAnswer & { connectionIds: string[] },
  savedAt: number,
) {
  return {
    savedAt,
    raw: { pullRequests, pullRequestVersion, fetchFailed, failedProviderIds, incompleteProviderIds, connectionIds },
  }
}
