import { finiteNumberOf, parseJson, recordOf, textOf } from '#common/json/read.ts'
import { trackerProjectPrefix, type KeyedRepoMerge } from '#common/onboarding/candidates.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'

/** A repository that was chosen for the items of one tracker project, and how often. */
export interface KeyedRepoUse {
  repoId: string
  hits: number
  /** An ISO 8601 time, or empty when it isn't known. */
  lastUsedAt: string
}

const mostKeys = 200
const mostRepositories = 8
const clockToleranceMs = 60_000

export const isKeyedRepoUseKey = (key: string): boolean =>
  key.startsWith(trackerProjectPrefix) && key.length > trackerProjectPrefix.length && key.length <= 300

export function parseKeyedRepoUse(value: unknown, now: number): KeyedRepoUse | undefined {
  const stored = recordOf(value)
  const repoId = textOf(stored?.repoId)
  if (!stored || !repoId) return undefined
  const hits = finiteNumberOf(stored.hits) ?? 1
  const lastUsedAt = textOf(stored.lastUsedAt) ?? ''
  const at = Date.parse(lastUsedAt)
  const isTime = at <= now + clockToleranceMs && new Date(at).toISOString() === lastUsedAt
  return {
    repoId,
    hits: Number.isSafeInteger(hits) && hits > 0 ? hits : 1,
    lastUsedAt: isTime ? lastUsedAt : '',
  }
}

/**
 * Notes the repositories that were just used for each tracker project. Answers whether any setting was written. `now`
 * is ISO 8601.
 */
export function rememberKeyedRepoUse(
  db: Pick<AppDatabase, 'getSettings' | 'setSetting'>,
  merges: readonly KeyedRepoMerge[],
  now: string,
): boolean {
  const lists = new Map(
    db
      .getSettings()
      .filter(({ key }) => isKeyedRepoUseKey(key))
      .map(({ key, value }) => [key, parseList(value, Date.parse(now))]),
  )
  let hasWritten = false
  for (const { key, repoIds } of merges) {
    const known = lists.get(key)
    if (!known && lists.size >= mostKeys) continue
    const used = [...new Set(repoIds)].map((repoId): KeyedRepoUse => {
      const hits = known?.find((use) => use.repoId === repoId)?.hits ?? 0
      return { repoId, hits: hits + 1, lastUsedAt: now }
    })
    const others = (known ?? []).filter(({ repoId }) => !repoIds.includes(repoId))
    // What was just used stays, however often the others were.
    const list = [...used, ...others.toSorted((one, other) => other.hits - one.hits)].slice(0, mostRepositories)
    lists.set(key, list)
    db.setSetting(key, JSON.stringify(list))
    hasWritten = true
  }
  return hasWritten
}

function parseList(text: string, now: number): KeyedRepoUse[] {
  const stored = parseJson(text)
  return Array.isArray(stored) ? stored.flatMap((entry) => parseKeyedRepoUse(entry, now) ?? []) : []
}
