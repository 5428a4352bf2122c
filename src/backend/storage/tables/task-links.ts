import { randomUUID } from 'node:crypto'
import type { TableContext } from '../table-context.ts'
import type { BindingState } from '#common/tasks/task-resources.ts'
import { bindingStateColumn } from './binding-states.ts'
import { createIssueFold } from './issue-folds.ts'
import type { IssueNodeState, LinkKind, LinkRules } from './link-rules.ts'
import type { LinkedIssueStore } from './linked-issues.ts'
import {
  isCaptureAdmissible,
  type LinkRecord,
  type LinkAddress,
  type LinkSnapshot,
  type LinkTable,
  type StoredLink,
} from './links.ts'
import { createPerTaskReader, type PerTask, type TaskSelection } from './per-task.ts'
import type { Provenance } from './task-worktrees.ts'

/** A task's link to an item or address. */
export interface TaskLinkBinding {
  id: string
  taskId: string
  link: LinkRecord
  /** The person's own name for the link. */
  label: string | null
  /** The repository in whose worktree the pull request was found. */
  scopeRepoId: string | null
  addedBy: 'user' | 'agent' | 'system'
  sessionId: string | null
  addedAt: string
  bindingState: BindingState
  bindingStateAt: string | null
}

export interface NewTaskLink {
  url: string
  kind?: LinkKind
  provider?: string | null
  identifier?: string | null
  /** The title of an item that has none of its own. */
  fallbackTitle?: string | null
  snapshot?: LinkSnapshot | null
}

/** A pull request of a task, with where the task works on it. */
export interface BoundPrLink {
  provider: string
  url: string
  identifier: string | null
  state: string | null
  merged: boolean | null
  taskId: string
  repoId: string
}

export interface PrLinkFacts {
  kind: 'pr'
  provider: string
  url: string
  identifier: string | null
  state: string | null
  draft: boolean | null
  merged: boolean | null
  closedAt: string | null
  headSha: string | null
  createdAt: string | null
}

/** A change to announce: a pull request was linked to a task, or its facts changed. */
export interface PrLinkChange {
  linkId: string
  factsMoved: boolean
  provider: string
  url: string
  identifier: string | null
  before: PrLinkFacts
  after: PrLinkFacts
  taskIds: string[]
  /** The repository of each task's link, by task id; null where the link belongs to none. */
  repoIds: Map<string, string | null>
  /** Milliseconds. */
  at: number
}

export interface TaskLinkStore {
  listTaskLinks(taskId: string): TaskLinkBinding[]
  /** All pull requests and issues that tasks are linked to, each once. */
  listLinks(): LinkRecord[]
  /** The pull requests and issues with a live link to a task that isn't archived. */
  listLiveLinks(): LinkRecord[]
  /**
   * Pull requests that only archived tasks have, and that were still open when they were last read, before a time in
   * ISO form. The one that wasn't read for longest comes first.
   */
  listOpenPullRequestsOfArchivedTasks(due: {
    readBefore: string
    exceptLinkIds: readonly string[]
    limit: number
  }): LinkRecord[]
  /** Links to addresses that are neither issues nor pull requests. */
  listUrlAndArtifactTaskLinks(): TaskLinkBinding[]
  /** The pull requests with a live link to the task, which agents can watch. */
  listWatchablePrBindings(taskId: string): { id: string; linkId: string; link: LinkRecord }[]
  /**
   * Links an item to a task. False when the task has the link already, live or not, or when Orvane adds it after a read
   * that is older than what is known of the issue.
   */
  attachTaskLink(taskId: string, link: NewTaskLink, provenance?: Provenance, bindingState?: BindingState): boolean
  /**
   * Links a pull request to a task. False when the task is gone or has the pull request already. If it has it under an
   * address from before its repository was renamed, that link gets the new address.
   */
  addTaskPrLink(
    taskId: string,
    input: {
      url: string
      providerId: string
      identifier: string | null
      scopeRepoId: string | null
      /** When the pull request was opened. It identifies one whose repository was renamed. */
      createdAt?: string
      provenance?: Provenance
    },
  ): boolean
  detachTaskLink(taskId: string, bindingId: string): boolean
  /** Makes links live again. `live` names those that still exist after duplicates were removed. */
  restoreTaskLinkBindings(
    taskId: string,
    bindingIds: string[],
    provenance?: Provenance,
  ): { live: string[]; changed: boolean }
  /** Makes issues that Orvane has linked count as linked by a person or an agent. Answers how many. */
  claimSystemIssueBindings(taskId: string, bindingIds: string[], provenance: Provenance): number
  /** Names a link; null removes its name. */
  setTaskLinkLabel(taskId: string, bindingId: string, label: string | null): boolean
  scopeTaskLinkToRepo(bindingId: string, repoId: string): boolean

  /** Stores the result of a read. Answers the tasks whose links look different now. */
  refreshLinkSnapshot(kind: LinkKind, url: string, provider: string, snapshot: LinkSnapshot): string[]
  fillLinkTitle(linkId: string, title: string): boolean
  /**
   * The tasks with a link to the address, without archived ones, the latest updated first. Without a provider, links of
   * every provider count.
   */
  listTasksForLink(url: string, provider?: string | null): string[]
  /** Whether the task has a link to an issue that has moved to the address. */
  holdsIssueMovedTo(taskId: string, provider: string, url: string): boolean

  /** The pull requests of the worktree in which a session works. @uncalled */
  listSessionPrLinks(sessionId: string): { links: BoundPrLink[]; ambiguous: boolean }
  /** The pull requests of tasks that work in one of the worktrees. */
  listBranchPrLinks(repoId: string, worktreeIds: string[]): BoundPrLink[]
  setPrLinkListener(listener: ((change: PrLinkChange) => void) | null): void
}

interface BindingRow {
  id: string
  taskId: string
  linkId: string
  label: string | null
  scopeRepoId: string | null
  addedBy: TaskLinkBinding['addedBy']
  sessionId: string | null
  addedAt: string
  bindingState: string | null
  bindingStateAt: string | null
}

const bindingColumns = `task_links.id, task_links.task_id AS taskId, task_links.link_id AS linkId, task_links.label,
  task_links.scope_repo_id AS scopeRepoId, task_links.added_by AS addedBy, task_links.session_id AS sessionId,
  task_links.added_at AS addedAt, task_links.binding_state AS bindingState,
  task_links.binding_state_at AS bindingStateAt`

export function createTaskLinkReader(
  { db }: TableContext,
  links: LinkTable,
): (tasks: TaskSelection) => PerTask<TaskLinkBinding> {
  const readRows = createPerTaskReader<BindingRow>(
    db,
    'task_id',
    (condition) => `SELECT ${bindingColumns} FROM task_links ${condition} ORDER BY task_id, added_at, rowid`,
  )
  const selectAllLinks = links.selectWhere('id IN (SELECT link_id FROM task_links)')
  const selectLinks = links.selectWhere(
    'id IN (SELECT link_id FROM task_links WHERE task_id IN (SELECT value FROM json_each(?)))',
  )
  return (tasks) => {
    const rows = readRows(tasks)
    if (rows.size === 0) return new Map()
    const stored = tasks === 'all' ? selectAllLinks.all() : selectLinks.all(JSON.stringify(tasks))
    const records = new Map(stored.map((link) => [link.id, links.toRecord(link)]))
    return new Map([...rows].map(([taskId, group]) => [taskId, group.map((row) => toBinding(row, records))]))
  }
}

function toBinding({ linkId, bindingState, ...row }: BindingRow, links: Map<string, LinkRecord>): TaskLinkBinding {
  return {
    ...row,
    link: links.get(linkId)!,
    bindingState: (bindingState && bindingStateColumn.read(bindingState)) || 'live',
  }
}

export function createTaskLinkStore(
  context: TableContext,
  rules: LinkRules,
  { links, raiseIssueFence }: { links: LinkTable } & Pick<LinkedIssueStore, 'raiseIssueFence'>,
): TaskLinkStore {
  const { db, transaction, afterCommit, watchTaskRows } = context
  const readBindings = createTaskLinkReader(context, links)
  const foldMovedIssues = createIssueFold(context, rules)
  let listener: ((change: PrLinkChange) => void) | null = null

  watchTaskRows({
    table: 'task_links',
    watched: ['link_id', 'scope_repo_id', 'binding_state'],
    taskIds: (row) => `SELECT ${row}.task_id`,
  })

  const selectTask = db.prepare('SELECT 1 FROM tasks WHERE id = ?')
  const touchTask = db.prepare('UPDATE tasks SET updated_at = ? WHERE id = ?')
  const selectHeld = db.prepare('SELECT 1 FROM task_links WHERE task_id = ? AND link_id = ?')
  const insertBinding = db.prepare(`
    INSERT INTO task_links
      (id, task_id, link_id, scope_repo_id, added_by, session_id, added_at, binding_state, binding_state_at)
    VALUES (:id, :taskId, :linkId, :scopeRepoId, :addedBy, :sessionId, :now, :state, :stateAt) ON CONFLICT DO NOTHING`)
  const selectFormerAddress = db.prepare<{ id: string; url: string }>(`
    SELECT task_links.id, links.url FROM task_links JOIN links ON links.id = task_links.link_id
    WHERE task_id = ? AND kind = 'pr' AND provider = ? AND identifier = ? AND provider_created_at = ?
      AND coalesce(scope_repo_id, ?5) IS ?5`)
  const moveBinding = db.prepare('UPDATE task_links SET link_id = ? WHERE id = ?')
  const moveHold = db.prepare(
    'UPDATE tasks SET hold_wake = replace(hold_wake, json_quote(?), json_quote(?)) WHERE id = ? AND hold_wake IS NOT NULL',
  )
  const deleteBinding = db.prepare('DELETE FROM task_links WHERE task_id = ? AND id = ?')
  const restoreBindings = db.prepare<{ id: string }>(`
    UPDATE task_links SET binding_state = NULL, binding_state_at = NULL
    WHERE task_id = ? AND binding_state IS NOT NULL AND id IN (SELECT value FROM json_each(?)) RETURNING id`)
  const selectExisting = db.prepare<{ id: string }>(
    'SELECT id FROM task_links WHERE id IN (SELECT value FROM json_each(?)) ORDER BY added_at, rowid',
  )
  const selectSystemIssues = db.prepare<{ id: string; provider: string }>(`
    SELECT task_links.id, links.provider FROM task_links JOIN links ON links.id = task_links.link_id
    WHERE task_id = ? AND added_by = 'system' AND links.kind = 'issue'
      AND task_links.id IN (SELECT value FROM json_each(?))`)
  const claim = db.prepare('UPDATE task_links SET added_by = ?, session_id = ? WHERE id = ?')
  const setLabel = db.prepare('UPDATE task_links SET label = ? WHERE task_id = ? AND id = ?')
  const setScope = db.prepare('UPDATE task_links SET scope_repo_id = ?1 WHERE id = ?2 AND scope_repo_id IS NOT ?1')
  const selectHolders = db.prepare<{ taskId: string; scopeRepoId: string | null }>(
    'SELECT task_id AS taskId, scope_repo_id AS scopeRepoId FROM task_links WHERE link_id = ? ORDER BY task_id',
  )
  const selectMovedIssues = db.prepare<{ movedToUrl: string }>(`
    SELECT moved_to_url AS movedToUrl FROM task_links JOIN links ON links.id = task_links.link_id
    WHERE task_id = ? AND links.kind = 'issue' AND provider = ? AND moved_to_url IS NOT NULL`)
  const selectCandidates = db.prepare<LinkAddress & { taskId: string; movedToUrl: string | null }>(`
    SELECT tasks.id AS taskId, links.kind, links.provider, links.url, links.moved_to_url AS movedToUrl
    FROM tasks JOIN task_links ON task_links.task_id = tasks.id JOIN links ON links.id = task_links.link_id
    WHERE tasks.status <> 'archived' ORDER BY tasks.updated_at DESC, tasks.id DESC`)
  const selectUrlBindings = db.prepare<BindingRow>(`
    SELECT ${bindingColumns} FROM task_links JOIN links ON links.id = task_links.link_id
    WHERE links.kind IN ('url', 'artifact') ORDER BY task_id, task_links.added_at, task_links.rowid`)
  const selectItems = links.selectWhere(`kind IN ('pr', 'issue') AND id IN (SELECT link_id FROM task_links)`)
  const held = `SELECT link_id FROM task_links JOIN tasks ON tasks.id = task_id WHERE binding_state IS NULL AND status`
  const selectLiveItems = links.selectWhere(`kind IN ('pr', 'issue') AND id IN (${held} <> 'archived')`)
  // The archive has thousands of them. `+` keeps SQLite from collecting them all before it takes the few.
  const holds = `SELECT 1 FROM task_links JOIN tasks ON tasks.id = task_id WHERE link_id = links.id
    AND binding_state IS NULL AND +status`
  const selectArchivedPrs = links.selectWhere(`
    kind = 'pr' AND closed_at IS NULL AND coalesce(synced_at, '') < ? AND id NOT IN (SELECT value FROM json_each(?))
    AND EXISTS (${holds} = 'archived') AND NOT EXISTS (${holds} <> 'archived')
    ORDER BY coalesce(synced_at, '') LIMIT ?`)
  const selectUrlLinks = links.selectWhere(`kind IN ('url', 'artifact')`)
  const prColumns = `links.provider, links.url, links.identifier, links.state, links.merged,
    bound.task_id AS taskId, bound.repo_id AS repoId`
  // A pull request that was found in one repository does not belong to the task's worktrees of another.
  const prsOfWorktree = `JOIN task_links ON task_links.task_id = bound.task_id AND task_links.binding_state IS NULL
      AND coalesce(task_links.scope_repo_id, bound.repo_id) = bound.repo_id
    JOIN links ON links.id = task_links.link_id AND links.kind = 'pr'`
  const selectSessionPrs = db.prepare<PrRow>(`
    SELECT DISTINCT ${prColumns} FROM session_metadata AS session
    JOIN task_worktrees AS bound ON bound.task_id = session.task_id AND bound.worktree_id = session.worktree_id
    ${prsOfWorktree} WHERE session.id = ? ORDER BY links.url`)
  const selectBranchPrs = db.prepare<PrRow>(`
    SELECT DISTINCT ${prColumns} FROM task_worktrees AS bound ${prsOfWorktree}
    WHERE bound.repo_id = ? AND bound.worktree_id IN (SELECT value FROM json_each(?)) ORDER BY links.url, bound.task_id`)

  /** How the snapshot of a GitHub issue relates to what is known of it; undefined for any other item. */
  function nodeOf(address: LinkAddress, snapshot: LinkSnapshot): IssueNodeState | undefined {
    const key = rules.githubIssueCaptureKey(address.kind, address.provider, address.url)
    return key && rules.readIssueNodeState(db, key, snapshot, links.find(address) ?? null)
  }

  /** Stores the facts of an item, and updates the tasks that are linked to it. */
  function writeLink(address: LinkAddress, write: Parameters<LinkTable['write']>[1], now: string) {
    const written = links.write(address, write, now)
    const generation = write.snapshot?.githubIssueReadGeneration
    const { before, after, changed } = written
    // A read that began earlier is late from now on.
    if (typeof generation === 'number') raiseIssueFence([`row:${after.id}`], generation)
    if (after.kind === 'pr' && before && changed) {
      tellListener({ link: after, before, factsMoved: true, holders: selectHolders.all(after.id) })
    }
    return written
  }

  function bind(
    taskId: string,
    link: StoredLink,
    binding: { scopeRepoId: string | null; addedBy: string; sessionId: string | null; state?: BindingState },
    now: string,
  ): boolean {
    const { scopeRepoId, state = 'live' } = binding
    const bindingState = bindingStateColumn.write(state)
    const inserted = insertBinding.run({
      id: randomUUID(),
      taskId,
      linkId: link.id,
      scopeRepoId,
      addedBy: binding.addedBy,
      sessionId: binding.sessionId,
      now,
      state: bindingState,
      stateAt: bindingState && now,
    }).changes
    if (inserted === 0) return false
    // A pull request that was found for an old task is no work on it.
    if (binding.addedBy !== 'system') touchTask.run(now, taskId)
    if (link.kind === 'issue') {
      for (const holder of selectHolders.all(link.id)) foldMovedIssues(holder.taskId)
    }
    if (link.kind === 'pr') tellListener({ link, before: link, factsMoved: false, holders: [{ taskId, scopeRepoId }] })
    return true
  }

  function tellListener(change: {
    link: StoredLink
    before: StoredLink
    factsMoved: boolean
    holders: { taskId: string; scopeRepoId: string | null }[]
  }) {
    const { link, before, factsMoved, holders } = change
    if (holders.length === 0) return
    const { id: linkId, provider, url, identifier } = link
    const at = Date.now()
    afterCommit(() => {
      try {
        listener?.({
          linkId,
          factsMoved,
          provider,
          url,
          identifier,
          before: prFacts(before),
          after: prFacts(link),
          taskIds: holders.map(({ taskId }) => taskId),
          repoIds: new Map(holders.map(({ taskId, scopeRepoId }) => [taskId, scopeRepoId])),
          at,
        })
      } catch (err) {
        context.warn(`A change of a pull request was not passed on: ${String(err)}`)
      }
    })
  }

  const holdsIssueMovedTo = (taskId: string, provider: string, url: string) => {
    const address = normalizeUrl(url)
    return selectMovedIssues
      .all(taskId, provider)
      .some(({ movedToUrl }) => isSameItem(rules, { kind: 'issue', provider }, movedToUrl, address))
  }

  const claimSystemIssueBindings: TaskLinkStore['claimSystemIssueBindings'] = (taskId, bindingIds, provenance) => {
    const { addedBy = 'user', sessionId = null } = provenance
    if (addedBy === 'system') return 0
    return transaction(() => {
      const claimed = selectSystemIssues
        .all(taskId, JSON.stringify(bindingIds))
        .filter(({ provider }) => rules.isIssueMoveProvider(provider))
      for (const { id } of claimed) claim.run(addedBy, sessionId, id)
      return claimed.length
    })
  }

  return {
    listTaskLinks: (taskId) => readBindings([taskId]).get(taskId) ?? [],
    listLinks: () => selectItems.all().map((link) => links.toRecord(link)),
    listLiveLinks: () => selectLiveItems.all().map((link) => links.toRecord(link)),
    listOpenPullRequestsOfArchivedTasks: ({ readBefore, exceptLinkIds, limit }) =>
      selectArchivedPrs.all(readBefore, JSON.stringify(exceptLinkIds), limit).map((link) => links.toRecord(link)),
    listUrlAndArtifactTaskLinks() {
      const records = new Map(selectUrlLinks.all().map((link) => [link.id, links.toRecord(link)]))
      return selectUrlBindings.all().map((row) => toBinding(row, records))
    },
    listWatchablePrBindings: (taskId) =>
      (readBindings([taskId]).get(taskId) ?? [])
        .filter(({ link, bindingState }) => link.kind === 'pr' && bindingState === 'live')
        .map(({ id, link }) => ({ id, linkId: link.id, link })),

    attachTaskLink(taskId, link, provenance = {}, bindingState) {
      const url = normalizeUrl(link.url)
      if (url === '') throw new Error('attachTaskLink: a non-empty url is required')
      const provider = link.provider ?? ''
      const kind = rules.resolveLinkKind(link.kind, rules.parseProviderItemUrl(url, provider || undefined))
      const address = { kind, provider, url }
      const { addedBy = 'user', sessionId = null } = provenance
      const now = new Date().toISOString()
      return transaction(() => {
        const snapshot = link.snapshot ?? {}
        const node = nodeOf(address, snapshot)
        const stored = links.find(address)
        if (addedBy === 'system') {
          if (node && isOvertaken(node, snapshot, stored, now)) return false
          if (kind === 'issue' && holdsIssueMovedTo(taskId, provider, url)) return false
        }
        if (stored && selectHeld.get(taskId, stored.id)) return false
        const { identifier, fallbackTitle } = link
        const { after } = writeLink(address, { identifier, fallbackTitle, snapshot: link.snapshot, node }, now)
        return bind(taskId, after, { scopeRepoId: null, addedBy, sessionId, state: bindingState }, now)
      })
    },
    addTaskPrLink(taskId, { url, providerId, identifier, scopeRepoId, createdAt, provenance = {} }) {
      const address: LinkAddress = { kind: 'pr', provider: providerId, url: normalizeUrl(url) }
      if (address.url === '' || !selectTask.get(taskId)) return false
      const { addedBy = 'agent', sessionId = null } = provenance
      const now = new Date().toISOString()
      return transaction(() => {
        const stored = links.find(address)
        if (stored && selectHeld.get(taskId, stored.id)) return false
        const { after } = writeLink(address, { identifier }, now)
        const former = createdAt && selectFormerAddress.get(taskId, providerId, identifier, createdAt, scopeRepoId)
        if (former) {
          moveHold.run(former.url, after.url, taskId)
          return moveBinding.run(after.id, former.id).changes > 0
        }
        return bind(taskId, after, { scopeRepoId, addedBy, sessionId }, now)
      })
    },
    detachTaskLink: (taskId, bindingId) => deleteBinding.run(taskId, bindingId).changes > 0,
    restoreTaskLinkBindings(taskId, bindingIds, provenance) {
      if (bindingIds.length === 0) return { live: [], changed: false }
      return transaction(() => {
        const restored = restoreBindings.all(taskId, JSON.stringify(bindingIds)).map(({ id }) => id)
        if (restored.length === 0) return { live: [], changed: false }
        if (provenance) claimSystemIssueBindings(taskId, restored, provenance)
        foldMovedIssues(taskId)
        return { live: selectExisting.all(JSON.stringify(restored)).map(({ id }) => id), changed: true }
      })
    },
    claimSystemIssueBindings,
    setTaskLinkLabel: (taskId, bindingId, label) => setLabel.run(label, taskId, bindingId).changes > 0,
    scopeTaskLinkToRepo: (bindingId, repoId) => setScope.run(repoId, bindingId).changes > 0,

    refreshLinkSnapshot(kind, url, provider, snapshot) {
      const address = { kind, provider, url: normalizeUrl(url) }
      const now = new Date().toISOString()
      return transaction(() => {
        const stored = links.find(address)
        if (!stored) return []
        const node = nodeOf(address, snapshot)
        if (node && isOvertaken(node, snapshot, stored, now)) return []
        const { after, changed } = writeLink(address, { snapshot, node }, now)
        if (!changed) return []
        const holders = selectHolders.all(after.id)
        // The issue may have moved to an address that one of these tasks holds too.
        if (after.movedToUrl !== stored.movedToUrl) for (const { taskId } of holders) foldMovedIssues(taskId)
        return holders.map(({ taskId }) => taskId)
      })
    },
    fillLinkTitle: (linkId, title) => links.fillTitle(linkId, title),
    listTasksForLink(url, provider) {
      const asked = normalizeUrl(url)
      if (asked === '') return []
      const matches = selectCandidates
        .all()
        .filter((row) => !provider || !row.provider || row.provider === provider)
        .filter((row) => [row.url, row.movedToUrl].some((held) => held && isSameItem(rules, row, held, asked)))
      return [...new Set(matches.map(({ taskId }) => taskId))]
    },
    holdsIssueMovedTo,

    listSessionPrLinks(sessionId) {
      const found = selectSessionPrs.all(sessionId).map(toBoundPr)
      return { links: found, ambiguous: found.length > 1 }
    },
    listBranchPrLinks: (repoId, worktreeIds) => selectBranchPrs.all(repoId, JSON.stringify(worktreeIds)).map(toBoundPr),
    setPrLinkListener(next) {
      listener = next
    },
  }
}

type PrRow = Omit<BoundPrLink, 'merged'> & { merged: number | null }

const toBoundPr = ({ merged, ...row }: PrRow): BoundPrLink => ({
  ...row,
  merged: merged === null ? null : merged === 1,
})

/** Whether a read of an issue is older than what is known of it, or shows another issue. */
function isOvertaken(
  node: IssueNodeState,
  snapshot: LinkSnapshot,
  stored: StoredLink | undefined,
  now: string,
): boolean {
  const { fence, nodeId, differentNode, missingKnownNode, blockedByDeletedLink } = node
  if (fence.deleted || fence.supersededByWrite) return true
  if (fence.stale && (nodeId === undefined || differentNode)) return true
  if (missingKnownNode || blockedByDeletedLink) return true
  return differentNode && stored !== undefined && !isCaptureAdmissible(snapshot, stored, now)
}

function isSameItem(rules: LinkRules, item: { kind: LinkKind; provider: string }, held: string, asked: string) {
  if (item.kind === 'issue') {
    const provider = item.provider || undefined
    const identity = rules.issueIdentity(held, provider)
    const askedIdentity = rules.issueIdentity(asked, provider)
    if (identity !== null && askedIdentity !== null) return identity === askedIdentity
  }
  return rules.linkUrlKey(held, item.kind) === rules.linkUrlKey(asked, item.kind)
}

/** Gives each address one spelling, without a password. Empty for an empty text. */
export function normalizeUrl(url: string): string {
  const text = url.trim()
  const parsed = /^https?:/i.test(text) ? URL.parse(text) : null
  if (!parsed) return text
  parsed.username = ''
  parsed.password = ''
  return parsed.href
}

const prFacts = (link: StoredLink): PrLinkFacts => ({
  kind: 'pr',
  provider: link.provider,
  url: link.url,
  identifier: link.identifier,
  state: link.state,
  draft: link.draft,
  merged: link.merged,
  closedAt: link.closedAt,
  headSha: link.headSha,
  createdAt: link.providerCreatedAt,
})
