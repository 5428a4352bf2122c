import { randomUUID } from 'node:crypto'
import { isDeepStrictEqual } from 'node:util'
import { recordOf, type JsonRecord } from '#common/json/read.ts'
import type { TableContext } from '../table-context.ts'
import {
  checksStates,
  mergeabilities,
  readFailedChecks,
  readMergeQueue,
  readSyncReferences,
  type ChecksState,
  type FailedCheck,
  type Mergeability,
  type MergeQueueState,
  type MovedTo,
  type SyncReference,
} from '#common/tasks/link-facts.ts'
import type { IssueNodeState, LinkKind, LinkRules } from './link-rules.ts'
import {
  createRecordTable,
  flag,
  json,
  nullable,
  oneOf,
  text,
  textList,
  type Changes,
  type Columns,
} from './record-table.ts'

/** The result of the last read of an item. An absent member was not read. */
export interface LinkSnapshot {
  /** When the read began, in milliseconds. */
  capturedAt?: number
  captureId?: string
  /** The issue's identifier; null when it has moved away. */
  identifier?: string | null
  title?: string
  state?: string
  providerState?: JsonRecord | null
  projectName?: string | null
  createdAt?: string
  closedAt?: string | null
  providerUpdatedAt?: string

  syncedWith?: SyncReference[] | null
  /** The new address; null when the issue is where its address says. */
  movedTo?: MovedTo | null
  githubIssueNodeId?: string
  /** The number of the read in this run of the program. `unverified`: the node id must not be trusted. */
  githubIssueReadGeneration?: number | 'unverified'

  draft?: boolean
  merged?: boolean
  authoredByMe?: boolean
  headBranch?: string | null
  headSha?: string
  headIsFork?: boolean
  headRepo?: JsonRecord
  checks?: ChecksState
  failedChecks?: FailedCheck[]
  changesRequestedBy?: string[]
  reviewsBy?: string[]
  mergeQueue?: MergeQueueState
  mergeability?: Mergeability
}

/** What is known about an item; null where nothing is. */
export interface StoredLink {
  id: string
  kind: LinkKind
  /** The provider; empty for an address that belongs to none we know. */
  provider: string
  url: string
  identifier: string | null
  title: string | null
  projectName: string | null
  state: string | null
  providerState: JsonRecord | null
  draft: boolean | null
  merged: boolean | null
  authoredByMe: boolean | null
  headBranch: string | null
  headSha: string | null
  headIsFork: boolean | null
  headRepo: JsonRecord | null
  closedAt: string | null
  syncedWith: SyncReference[] | null
  movedToUrl: string | null
  movedToIdentifier: string | null
  checks: ChecksState | null
  checksHeadSha: string | null
  changesRequestedBy: string[]
  reviewsBy: string[] | null
  mergeQueue: MergeQueueState | null
  mergeability: Mergeability | null
  failedChecks: FailedCheck[]
  failedChecksHeadSha: string | null
  providerCreatedAt: string | null
  providerUpdatedAt: string | null
  /** The node id, prefixed by the host's domain. */
  githubIssueNodeId: string | null
  /** When the facts were read. */
  syncedAt: string | null
  captureId: string | null
  createdAt: string
  updatedAt: string
}

/** A linked item, as everybody outside of this table sees it. */
export interface LinkRecord extends Omit<
  StoredLink,
  'movedToUrl' | 'movedToIdentifier' | 'providerCreatedAt' | 'captureId' | 'githubIssueNodeId'
> {
  githubIssueNodeId?: string
  movedTo: MovedTo | null
}

export interface LinkAddress {
  kind: LinkKind
  provider: string
  url: string
}

export interface LinkWrite {
  /** The identifier to store when the snapshot has none. */
  identifier?: string | null
  fallbackTitle?: string | null
  snapshot?: LinkSnapshot | null
  /** For a GitHub issue: how the snapshot relates to what is known. */
  node?: IssueNodeState
}

export interface WrittenLink {
  before: StoredLink | undefined
  after: StoredLink
  /** Whether something has changed that the link shows. */
  changed: boolean
}

/** Reads and writes the rows of `links`, for the modules that tie tasks to them. */
export interface LinkTable {
  find(address: LinkAddress): StoredLink | undefined
  get(id: string): StoredLink | undefined
  /** Prepares a query for the links that meet an SQL condition on `links`. */
  selectWhere(condition: string): { all: (...parameters: (string | number)[]) => StoredLink[] }
  /** Creates the link, or updates it with the snapshot. */
  write(address: LinkAddress, write: LinkWrite, now: string): WrittenLink
  /** Sets the title of a link that has none. False when it has one. */
  fillTitle(id: string, title: string): boolean
  toRecord(link: StoredLink): LinkRecord
}

const columns: Columns<StoredLink> = {
  id: text,
  kind: oneOf('issue', 'pr', 'url', 'artifact'),
  provider: text,
  url: text,
  identifier: nullable(text),
  title: nullable(text),
  projectName: nullable(text),
  state: nullable(text),
  providerState: nullable(json(recordOf)),
  draft: nullable(flag),
  merged: nullable(flag),
  authoredByMe: nullable(flag),
  headBranch: nullable(text),
  headSha: nullable(text),
  headIsFork: nullable(flag),
  headRepo: nullable(json(recordOf)),
  closedAt: nullable(text),
  syncedWith: nullable(json(readSyncReferences)),
  movedToUrl: nullable(text),
  movedToIdentifier: nullable(text),
  checks: nullable(oneOf(...checksStates)),
  checksHeadSha: nullable(text),
  changesRequestedBy: textList,
  reviewsBy: nullable(textList),
  mergeQueue: nullable(json(readMergeQueue)),
  mergeability: nullable(oneOf(...mergeabilities)),
  failedChecks: { ...json(readFailedChecks), absent: () => [] },
  failedChecksHeadSha: nullable(text),
  providerCreatedAt: nullable(text),
  providerUpdatedAt: nullable(text),
  githubIssueNodeId: nullable(text),
  syncedAt: nullable(text),
  captureId: nullable(text),
  createdAt: text,
  updatedAt: text,
}

/** Members about the reading and not about the item. Their change alone isn't announced. */
const readingFacts = ['syncedAt', 'captureId', 'updatedAt'] as const

export function createLinkTable(context: TableContext, rules: LinkRules): LinkTable {
  const { db, watchTaskRows } = context
  const links = createRecordTable<StoredLink>(context, 'links', columns, ['id'])
  const selectByAddress = links.select('WHERE kind = ? AND provider = ? AND url = ?')
  const selectById = links.select('WHERE id = ?')
  const fillTitle = db.prepare(`UPDATE links SET title = ?, updated_at = ? WHERE id = ? AND coalesce(title, '') = ''`)

  watchTaskRows({
    table: 'links',
    ignored: ['synced_at', 'capture_id', 'updated_at', 'provider_updated_at', 'issue_key', 'moved_to_key'],
    taskIds: (row) => `SELECT task_id FROM main.task_links WHERE link_id = ${row}.id`,
    updatesOnly: true,
  })

  return {
    find: ({ kind, provider, url }) => selectByAddress.get(kind, provider, url),
    get: (id) => selectById.get(id),
    selectWhere: (condition) => links.select(`WHERE ${condition}`),
    write(address, { identifier, fallbackTitle, snapshot, node }, now) {
      const before = selectByAddress.get(address.kind, address.provider, address.url)
      const known = node?.differentNode ? undefined : before
      const facts = snapshot && !isOutdated(snapshot, known, now) ? factsOf(snapshot, known, node, now) : {}
      const changes: Changes<StoredLink> = {
        ...(before && !known ? nothingKnown : {}),
        ...facts,
        ...(facts.identifier === undefined && !known?.identifier && identifier ? { identifier } : {}),
        ...(!facts.title && !known?.title && fallbackTitle ? { title: fallbackTitle } : {}),
      }
      if (!before) {
        links.insert({ id: randomUUID(), ...address, createdAt: now, updatedAt: now, ...changes })
      } else if (Object.keys(changes).length > 0) {
        links.update({ id: before.id }, { ...changes, updatedAt: now })
      }
      const after = selectByAddress.get(address.kind, address.provider, address.url)!
      return { before, after, changed: !before || !isDeepStrictEqual(shownFacts(before), shownFacts(after)) }
    },
    fillTitle: (id, title) => fillTitle.run(title, new Date().toISOString(), id).changes > 0,
    toRecord(link) {
      const { movedToUrl, movedToIdentifier, githubIssueNodeId, state, providerState, ...rest } = link
      const { providerCreatedAt: _created, captureId: _capture, ...shown } = rest
      const category = typeof providerState?.category === 'string' ? providerState.category : undefined
      return {
        ...shown,
        ...(githubIssueNodeId !== null && { githubIssueNodeId }),
        state: link.kind === 'issue' && state !== null ? rules.issueState(link.provider, state, category) : state,
        providerState,
        movedTo: movedToUrl === null ? null : { url: movedToUrl, identifier: movedToIdentifier },
      }
    },
  }
}

/** The largest time that a `Date` can hold, in both directions from the epoch. */
const maxTimeMs = 8_640_000_000_000_000

/** When the snapshot was read, as an ISO text; undefined without a valid time. */
function captureTime({ capturedAt }: LinkSnapshot): string | undefined {
  const counts = typeof capturedAt === 'number' && Number.isFinite(capturedAt) && Math.abs(capturedAt) <= maxTimeMs
  return counts ? new Date(capturedAt).toISOString() : undefined
}

/** Whether a snapshot may replace the stored facts of an issue although it can't prove that it shows the same one. */
export function isCaptureAdmissible(snapshot: LinkSnapshot, stored: StoredLink, now: string): boolean {
  const capturedAt = captureTime(snapshot)
  const storedTime = Date.parse(stored.syncedAt ?? '')
  if (stored.state === 'deleted' || Number.isNaN(storedTime)) return true
  const time = Date.parse(capturedAt ?? now)
  if (time !== storedTime) return time > storedTime
  if (capturedAt === undefined) return typeof snapshot.githubIssueReadGeneration === 'number'
  return Boolean(snapshot.captureId) && snapshot.captureId === stored.captureId
}

/** Whether a later read is stored already: a read that took long must not bring old facts back. */
function isOutdated(snapshot: LinkSnapshot, stored: StoredLink | undefined, now: string): boolean {
  const capturedAt = captureTime(snapshot)
  if (!capturedAt || !stored?.syncedAt) return false
  // A stored time in the future comes from a clock that was wrong; it must not shut out every read until then.
  return Date.parse(capturedAt) < Date.parse(stored.syncedAt) && Date.parse(stored.syncedAt) <= Date.parse(now)
}

function factsOf(
  snapshot: LinkSnapshot,
  known: StoredLink | undefined,
  node: IssueNodeState | undefined,
  now: string,
): Changes<StoredLink> {
  const capturedAt = captureTime(snapshot)
  const headSha = snapshot.headSha ?? known?.headSha ?? null
  const headMoved = headSha !== (known?.headSha ?? null)
  const { movedTo, checks, failedChecks, mergeQueue, mergeability } = snapshot
  // A read of the item's state leaves these out when there are none.
  const isFullRead = snapshot.state !== undefined
  const facts: Changes<StoredLink> = {
    identifier: snapshot.identifier,
    title: snapshot.title || undefined,
    projectName: snapshot.projectName,
    state: snapshot.state,
    providerState: snapshot.providerState,
    draft: snapshot.draft,
    merged: snapshot.merged,
    authoredByMe: snapshot.authoredByMe,
    headBranch: snapshot.headBranch,
    headSha: snapshot.headSha,
    headIsFork: snapshot.headIsFork,
    headRepo: snapshot.headIsFork === false ? null : snapshot.headRepo,
    closedAt: snapshot.closedAt ?? (isFullRead ? null : undefined),
    syncedWith: snapshot.syncedWith,
    movedToUrl: movedTo && movedTo.url,
    movedToIdentifier: movedTo && movedTo.identifier,
    checks,
    checksHeadSha: checks && headSha,
    changesRequestedBy: snapshot.changesRequestedBy ?? (isFullRead ? [] : undefined),
    reviewsBy: snapshot.reviewsBy ?? (isFullRead ? null : undefined),
    mergeQueue: mergeQueue ?? (snapshot.merged ? null : undefined),
    mergeability: mergeability ?? (headMoved ? null : undefined),
    // Checks that no longer fail name none that failed.
    failedChecks: failedChecks ?? (checks && checks !== 'failure' ? [] : undefined),
    failedChecksHeadSha: (failedChecks ?? checks) && headSha,
    providerCreatedAt: snapshot.createdAt,
    providerUpdatedAt: snapshot.providerUpdatedAt,
    githubIssueNodeId: node?.nodeId,
    syncedAt: capturedAt ?? now,
    captureId: (capturedAt && snapshot.captureId) || null,
  }
  return Object.fromEntries(Object.entries(facts).filter(([, value]) => value !== undefined))
}

/** Clears all facts of a link. It is written first when an address shows another issue than before. */
const nothingKnown = Object.fromEntries(
  Object.keys(columns)
    .filter((member) => !['id', 'kind', 'provider', 'url', 'createdAt', 'updatedAt'].includes(member))
    .map((member) => [member, null]),
) as Changes<StoredLink>

function shownFacts(link: StoredLink): Partial<StoredLink> {
  const shown: Partial<StoredLink> = { ...link }
  for (const member of readingFacts) delete shown[member]
  return shown
}
