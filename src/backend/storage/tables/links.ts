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

/** What the last read of an item said. A member that is absent was not read. */
export interface LinkSnapshot {
  /** When the read began, in milliseconds. */
  capturedAt?: number
  captureId?: string
  /** Null for an issue that has moved away. */
  identifier?: string | null
  title?: string
  state?: string
  providerState?: JsonRecord | null
  projectName?: string | null
  createdAt?: string
  closedAt?: string | null
  providerUpdatedAt?: string

  syncedWith?: SyncReference[] | null
  /** Null when the issue is where its address says. */
  movedTo?: MovedTo | null
  githubIssueNodeId?: string
  /** Counts the reads of one run of the program. `unverified`: the node id must not be trusted. */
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

/** The facts that are known of an item; null where nothing is. */
export interface StoredLink {
  id: string
  kind: LinkKind
  /** Empty for an address of no known provider. */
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
  /** Qualified by the host's domain. */
  githubIssueNodeId: string | null
  /** When the facts were read. */
  syncedAt: string | null
  captureId: string | null
  createdAt: string
  updatedAt: string
}

/** A linked item as everyone else sees it. */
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
  /** Used when the snapshot has none. */
  identifier?: string | null
  fallbackTitle?: string | null
  snapshot?: LinkSnapshot | null
  /** Of a GitHub issue. */
  node?: IssueNodeState
}

export interface WrittenLink {
  before: StoredLink | undefined
  after: StoredLink
  /** What the link shows has changed. */
  changed: boolean
}

/** Reads and writes the rows of `links`, for the modules that tie tasks to them. */
export interface LinkTable {
  find(address: LinkAddress): StoredLink | undefined
  get(id: string): StoredLink | undefined
  /** The links of an SQL condition on `links.id`. */
  selectWhere(condition: string): { all: (...parameters: (string | number)[]) => StoredLink[] }
  /** Creates the link, or writes what the snapshot says over what is known. */
  write(address: LinkAddress, write: LinkWrite, now: string): WrittenLink
  /** False when the link has a title. */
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

/** Facts about the reading, not about the item: nobody needs to hear that they changed. */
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

/** The largest time that a date can hold, either way from the epoch. */
const maxTimeMs = 8_640_000_000_000_000

/** When the snapshot was read, as an ISO text; undefined when it does not say so in earnest. */
function captureTime({ capturedAt }: LinkSnapshot): string | undefined {
  const counts = typeof capturedAt === 'number' && Number.isFinite(capturedAt) && Math.abs(capturedAt) <= maxTimeMs
  return counts ? new Date(capturedAt).toISOString() : undefined
}

/** Whether a snapshot may replace what is stored of an issue that it does not know to be the same one. */
export function isCaptureAdmissible(snapshot: LinkSnapshot, stored: StoredLink, now: string): boolean {
  const capturedAt = captureTime(snapshot)
  const storedTime = Date.parse(stored.syncedAt ?? '')
  if (stored.state === 'deleted' || Number.isNaN(storedTime)) return true
  const time = Date.parse(capturedAt ?? now)
  if (time !== storedTime) return time > storedTime
  if (capturedAt === undefined) return typeof snapshot.githubIssueReadGeneration === 'number'
  return Boolean(snapshot.captureId) && snapshot.captureId === stored.captureId
}

/** A read that took long may end after a later one, and must not bring old facts back. */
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

/** Written first when an address shows another issue than it did. */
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
