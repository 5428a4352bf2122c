import type { PrLinkChange, PrLinkFacts } from '#backend/storage/tables/task-links.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { InsightsDatabase } from '../database/insights-database.ts'
import { insertion } from '../store/rows.ts'

type PrSnapshot = Pick<PrLinkFacts, 'state' | 'merged' | 'draft' | 'createdAt' | 'closedAt'>

/** A change of a pull request, for every task that it is linked to. */
export interface PrChange extends Pick<PrLinkChange, 'provider' | 'url' | 'identifier' | 'taskIds' | 'repoIds' | 'at'> {
  /** The former state; absent when the pull request was read for the first time. */
  before?: PrSnapshot
  after: PrSnapshot
}

/** A push to the branch of an open pull request. */
export interface PrPush extends Pick<PrLinkChange, 'provider' | 'url' | 'identifier'> {
  taskId: string
  repoId: string | null
  headSha: string
  prevSha: string | null
  /** The push's place among those that were noticed together, from 0. */
  step: number
  /** Milliseconds. */
  at: number
}

export interface PrEventRow {
  provider: string
  pr_url: string
  repo: string | null
  pr_number: number | null
  task_id: string
  repo_id: string | null
  kind: 'opened' | 'ready' | 'merged' | 'closed' | 'push'
  occurred_at: number | null
  /** How the time is known. `observed`: it is only the time at which the event was noticed. */
  occurred_source: 'provider' | 'observed'
  observed_at: number
  head_sha: string | null
  prev_sha: string | null
  /** Tells repeated events of the same kind apart. */
  event_key: string
}

/** Records what happens to the pull requests of tasks. A failure is logged and never reaches the caller. */
export interface PrEventRecorder {
  linkChanged(change: PrChange): void
  pushed(push: PrPush): void
}

const mergedStates = new Set(['merged', 'completed'])
const closedStates = new Set(['closed', 'declined', 'superseded', 'abandoned', 'rejected'])

export function prStateOf({ state, merged }: Pick<PrSnapshot, 'state' | 'merged'>): 'open' | 'merged' | 'closed' {
  const word = state?.toLowerCase() ?? ''
  if (merged || mergedStates.has(word)) return 'merged'
  return closedStates.has(word) ? 'closed' : 'open'
}

export function prEventsFromLinkChange(change: PrChange): PrEventRow[] {
  const { before, after, at } = change
  const state = prStateOf(after)
  const stateBefore = before && prStateOf(before)
  const closedAt = timeOf(after.closedAt)

  const events: [kind: PrEventRow['kind'], occurredAt: number | null, key: string][] = [
    ['opened', timeOf(after.createdAt), 'opened'],
  ]
  if (before?.draft && !after.draft && state === 'open') events.push(['ready', null, `ready:${at}`])
  if (state === 'merged' && stateBefore !== 'merged') events.push(['merged', closedAt, 'merged'])
  if (state === 'closed' && stateBefore !== 'closed') {
    events.push(['closed', closedAt, closedAt === null ? `closed:seen:${at}` : `closed:${closedAt}`])
  }
  return events.flatMap(([kind, occurredAt, key]) =>
    change.taskIds.map((taskId) => ({
      ...addressColumns(change),
      task_id: taskId,
      repo_id: change.repoIds.get(taskId) ?? null,
      kind,
      occurred_at: occurredAt,
      occurred_source: occurredAt === null ? 'observed' : 'provider',
      observed_at: at,
      head_sha: null,
      prev_sha: null,
      event_key: key,
    })),
  )
}

/** How many openings are remembered as written. Every change of a pull request reports its opening again. */
const maxNotedOpenings = 5000

export function createPrEventRecorder({
  database,
  logger,
  written = () => {},
}: {
  database: InsightsDatabase
  logger: ScopedLogger
  written?: () => void
}): PrEventRecorder {
  /** The openings that were written, each with whether all about it was known. */
  const openings = new Map<string, boolean>()
  const openingOf = (event: PrEventRow) => JSON.stringify([event.provider, event.pr_url, event.task_id])

  function addsNothing(event: PrEventRow) {
    const isComplete = event.kind === 'opened' ? openings.get(openingOf(event)) : undefined
    if (isComplete === undefined) return false
    return isComplete || (event.occurred_at === null && event.repo_id === null)
  }

  function write(event: PrEventRow) {
    const [insert, values] = insertion('pr_events', event)
    database.run(
      `${insert} ON CONFLICT DO UPDATE SET
         occurred_source = CASE WHEN occurred_at IS NULL THEN excluded.occurred_source ELSE occurred_source END,
         occurred_at = coalesce(occurred_at, excluded.occurred_at),
         repo_id = coalesce(repo_id, excluded.repo_id)
       WHERE (occurred_at IS NULL AND excluded.occurred_at IS NOT NULL)
         OR (repo_id IS NULL AND excluded.repo_id IS NOT NULL)`,
      values,
    )
  }

  /**
   * Moves the events of a pull request to its present address. In a renamed repository it has a new one, and would
   * count as a second pull request.
   */
  function takeFormerEvents({ pr_url, repo, provider, task_id, pr_number, occurred_at }: PrEventRow) {
    database.run(
      `UPDATE OR REPLACE pr_events SET pr_url = ?1, repo = ?2
       WHERE provider = ?3 AND task_id = ?4 AND pr_url IN (
         SELECT pr_url FROM pr_events WHERE provider = ?3 AND task_id = ?4 AND kind = 'opened'
           AND pr_number = ?5 AND occurred_at = ?6 AND pr_url <> ?1)`,
      [pr_url, repo, provider, task_id, pr_number, occurred_at],
    )
  }

  return {
    linkChanged(change) {
      try {
        const events = prEventsFromLinkChange(change).filter((event) => !addsNothing(event))
        for (const event of events) {
          if (event.kind === 'opened') takeFormerEvents(event)
          write(event)
          if (event.kind !== 'opened') continue
          if (openings.size >= maxNotedOpenings) openings.clear()
          openings.set(openingOf(event), event.occurred_at !== null && event.repo_id !== null)
        }
        if (events.length > 0) written()
      } catch (err) {
        logger.warn('insights pr event not recorded', { url: change.url, err })
      }
    },
    pushed(push) {
      try {
        write({
          ...addressColumns(push),
          task_id: push.taskId,
          repo_id: push.repoId,
          kind: 'push',
          occurred_at: null,
          occurred_source: 'observed',
          observed_at: push.at,
          head_sha: push.headSha,
          prev_sha: push.prevSha,
          event_key: `push:${push.at}:${push.step}`,
        })
      } catch (err) {
        logger.warn('insights pr push not recorded', { url: push.url, err })
      }
    },
  }
}

/**
 * The number and repository of a pull request, from its identifier (`owner/name#12`, `#12` or `!12`) or its address
 * (`…/owner/name/pull/12`).
 */
function addressColumns({ provider, url, identifier }: Pick<PrChange, 'provider' | 'url' | 'identifier'>) {
  const named = /^(?<repo>[^#!]*)[#!](?<number>\d+)$/.exec(identifier ?? '')?.groups
  const path = /^[a-z]+:\/\/[^/]+\/(?<repo>.+?)\/(?:-\/)?[a-z-]*(?:pull|merge)[a-z_-]*\/(?<number>\d+)/i.exec(
    url,
  )?.groups
  const number = named?.number ?? path?.number
  return {
    provider,
    pr_url: url,
    repo: named?.repo || path?.repo || null,
    pr_number: number === undefined ? null : Number(number),
  }
}

const timeOf = (text: string | null) => (text === null ? null : Date.parse(text) || null)
