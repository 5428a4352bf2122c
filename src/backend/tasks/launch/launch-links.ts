import { chooseLinkKind, classifyLink } from '#common/providers/addresses/classify-link.ts'
import { linkUrlKey } from '#common/providers/addresses/link-keys.ts'
import type { ProviderId } from '#common/providers/provider-ids.ts'
import { CodedError } from '#common/server/coded-error.ts'
import type { LaunchLink, LaunchTaskInput } from '#common/tasks/launch.ts'
import type { PlacePullRequest } from '#common/tasks/repo-config.ts'
import type { ProviderReads } from '#backend/providers/data/reads/provider-reads.ts'
import { normalizeUrl } from '#backend/storage/tables/task-links.ts'
import type { Provenance } from '#backend/storage/tables/task-worktrees.ts'
import { toIssueSnapshot } from '../links/snapshots/item-snapshots.ts'
import { findLinkBindings } from '../links/snapshots/link-bindings.ts'
import { buildIssueNotes, type IssueRead } from './issue-notes.ts'
import type { LaunchParts } from './launch-parts.ts'

const maxAddressLength = 4096

export interface ResolvedLink {
  url: string
  kind: NonNullable<LaunchLink['kind']>
  provider: ProviderId | undefined
  identifier: string | undefined
  title: string | undefined
  /** The repository of a place, when the link is the pull request that the place follows. */
  place?: { repoId: string; snapshot: PlacePullRequest | undefined }
}

/** Makes a link of an address. Only web addresses are accepted, because pages open them. */
export function resolveLink({ url: given, kind, providerId, identifier, title }: LaunchLink): ResolvedLink {
  if (given.length > maxAddressLength || !/^https?:$/.test(URL.parse(given.trim())?.protocol ?? '')) {
    const message = 'A link of the task is not a web address. Use one that starts with http:// or https://.'
    throw new CodedError('invalid_link', message, { kind: 'invalid' })
  }
  const url = normalizeUrl(given)
  const found = classifyLink({ url, provider: providerId })
  return {
    url,
    kind: kind ?? found.kind,
    provider: found.provider,
    identifier: identifier || found.identifier,
    title: title?.trim() || undefined,
  }
}

/**
 * All links of a launch, each item once: the issue that the task is for, the pull requests of its places, and then the
 * others.
 */
export function resolveLaunchLinks({ issueLink, repos, links = [] }: LaunchTaskInput): ResolvedLink[] {
  const ofPlaces = repos.flatMap(({ repoId, prUrl: url, prProviderId: providerId, prSnapshot: snapshot }) => {
    if (!url) return []
    const { identifier, title } = snapshot ?? {}
    return { ...resolveLink({ url, kind: 'pr', providerId, identifier, title }), place: { repoId, snapshot } }
  })
  const all = [
    ...(issueLink ? [resolveLink({ ...issueLink, kind: 'issue' })] : []),
    ...ofPlaces,
    ...links.map(resolveLink),
  ]
  const keys = all.map(({ url, kind }) => linkUrlKey(url, kind))
  return all.filter((_, index) => keys.indexOf(keys[index]!) === index)
}

/** Finds out to which items addresses on self-hosted services lead. That is known only for connected hosts. */
export async function recognizeLinks(
  { provider: hosts }: { provider: Pick<ProviderReads, 'listProviders'> },
  links: readonly ResolvedLink[],
): Promise<readonly ResolvedLink[]> {
  if (links.every(({ provider }) => provider)) return links
  const providers = await hosts.listProviders().catch(() => [])
  return links.map((link) => {
    if (link.provider) return link
    const found = classifyLink(link, providers)
    const { kind, identifier = found.identifier } = link
    return { ...link, provider: found.provider, kind: chooseLinkKind(kind, found), identifier }
  })
}

/** Adds the links to the task without asking any host. Their snapshots follow with the next refresh. */
export function attachLaunchLinks(
  { db, events, track }: Pick<LaunchParts, 'db' | 'events' | 'track'>,
  taskId: string,
  links: readonly ResolvedLink[],
  provenance: Provenance,
): void {
  const attached = db.transaction(() =>
    links.filter(({ url, kind, provider, identifier, title, place }) => {
      const link = { url, kind, provider, identifier, fallbackTitle: title, snapshot: place?.snapshot }
      const isHeld = findLinkBindings(db.listTaskLinks(taskId), url).length > 0
      if (isHeld || !db.attachTaskLink(taskId, link, provenance)) return false
      const binding = place && db.listTaskLinks(taskId).find((held) => held.link.url === url)
      if (binding) db.scopeTaskLinkToRepo(binding.id, place.repoId)
      return true
    }),
  )
  const addedBy = provenance.addedBy ?? 'user'
  for (const { kind } of attached) track?.('taskResourceAdded', { taskId, kind: 'link', linkKind: kind, addedBy })
  if (attached.length > 0) events.emit('task-resources-changed', { taskId })
}

/** Stores what was read of issues with the links, and gives the agent each description as a note. */
export function storeIssueReads(
  { db, events, logger, taskContext }: Pick<LaunchParts, 'db' | 'events' | 'logger' | 'taskContext'>,
  taskId: string,
  reads: readonly IssueRead[],
): void {
  if (reads.length === 0) return
  db.transaction(() => {
    for (const { link, issue, error, githubIssueReadGeneration } of reads) {
      if (error) logger.info('a linked issue could not be read at launch', { taskId, err: error })
      if (!issue) continue
      db.refreshLinkSnapshot('issue', link.url, link.provider, { ...toIssueSnapshot(issue), githubIssueReadGeneration })
    }
    const firstLine = (content: string | null) => content?.split('\n', 1)[0]
    const present = new Set(db.listTaskFiles(taskId).map(({ content }) => firstLine(content)))
    for (const { note } of buildIssueNotes(reads)) {
      if (present.has(firstLine(note.content))) continue
      taskContext.addItem(taskId, note, { origin: 'launch', provenance: { addedBy: 'system' } })
    }
  })
  events.emit('task-context-changed', { taskId })
  events.emit('task-resources-changed', { taskId })
}
