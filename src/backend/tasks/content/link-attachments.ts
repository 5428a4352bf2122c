/*
 * Attaches web links to tasks, sets pull requests and issues aside, and detaches or labels links.
 * An address is first normalized and classified; then `attachTaskLinkOnce` looks for bindings the
 * task already has and either updates those or makes a new link, for which the host may be asked.
 * Since asking takes time, the task and its bindings are checked again before anything is written.
 * Changes are announced only after the database has accepted them.
 */
import { withTimeout } from '#common/async/cancellation.ts'
import { chooseLinkKind, classifyLink } from '#common/providers/addresses/classify-link.ts'
import { parseWebUrl } from '#common/providers/addresses/hosts.ts'
import type { AttachedLink, LinkAttachment } from '#common/tasks/resource-changes.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { ProviderReads } from '#backend/providers/data/reads/provider-reads.ts'
import { normalizeUrl, type NewTaskLink, type TaskLinkBinding } from '#backend/storage/tables/task-links.ts'
import { findLinkBindings } from '../links/snapshots/link-bindings.ts'
import type { LinkSnapshotService } from '../links/snapshots/link-snapshots.ts'
import { requireTask, TaskRequestRefusal } from '../service/task-errors.ts'
import { userChange, type ChangeSource, type ContentParts } from './content-parts.ts'

/**
 * With `held`, the task had a binding before the call, and `changed` says whether the call made a
 * difference that the caller should report.
 */
export type AttachOutcome =
  | { status: 'held'; binding: TaskLinkBinding; changed: boolean; titleFilled: boolean }
  /** The link was made; `unchanged` says that the database refused it, because the task has it already. */
  | { status: 'attached' | 'unchanged'; link: NewTaskLink }

/** Adds links to tasks, for the person and for agents, and removes them. */
export interface LinkAttachments {
  /** Adds a link. When its host does not answer, only the snapshot is missing. */
  attach(taskId: string, item: LinkAttachment, source: ChangeSource): Promise<AttachedLink>
  /** Hides an item from the task. Orvane will not link it again by itself. */
  setAside(taskId: string, item: LinkAttachment): Promise<void>
  /** Removes links, and answers those that were removed. */
  detach(taskId: string, bindingIds: readonly string[]): TaskLinkBinding[]
  setLabel(taskId: string, bindingId: string, label: string | null): boolean
}

/** How long to wait for the snapshot of a new link. When the host is slower, the background reads fetch it later. */
const readBudgetMs = 8_000

const isLive = ({ bindingState }: TaskLinkBinding) => bindingState === 'live'
const idsOf = (bindings: readonly TaskLinkBinding[]) => bindings.map(({ id }) => id)

/** Adds a link unless the task has it. `makeLink` is called only for a new one. */
export async function attachTaskLinkOnce(
  { db, events, telemetry }: ContentParts,
  taskId: string,
  address: string,
  source: ChangeSource,
  makeLink: () => Promise<NewTaskLink>,
  { title }: { title?: string | null } = {},
): Promise<AttachOutcome> {
  const { addedBy = 'user' } = source
  // Reads the database on each call, because the bindings can change while `makeLink` waits.
  const findBindings = () => findLinkBindings(db.listTaskLinks(taskId), address)
  // Lets a person take over live bindings that the system made. A source without `addedBy` counts
  // as a person; agents and the system claim nothing.
  const claim = (bindings: TaskLinkBinding[]) =>
    addedBy === 'user' && db.claimSystemIssueBindings(taskId, idsOf(bindings.filter(isLive)), source) > 0
  // True for a link that the system added and that has since moved, when the task holds the issue
  // at its new address.
  const isFoldedAway = ({ addedBy: adder, link }: TaskLinkBinding) =>
    adder === 'system' && link.movedTo !== null && db.holdsIssueMovedTo(taskId, link.provider, link.movedTo.url)

  function keep(bindings: TaskLinkBinding[], binding: TaskLinkBinding): AttachOutcome {
    // An agent doesn't bring back an issue that gave way to its moved successor. A person who adds
    // the same address does.
    const staysAside = addedBy !== 'user' && !bindings.some(isLive) && bindings.some(isFoldedAway)
    const claimed = !staysAside && claim(bindings)
    const author = addedBy === 'user' ? source : undefined
    // Restores all bindings of the address, but only if none is live. For a person adding an
    // archived link, nothing is live, so it is restored and `changed` is true. If the link is live
    // and already theirs, `changed` stays false unless a missing title is filled.
    const restored =
      !staysAside && !bindings.some(isLive) && db.restoreTaskLinkBindings(taskId, idsOf(bindings), author).changed
    // A title is filled only where the link has none. On a link that stays aside this is still
    // announced, but doesn't count as `changed`.
    const titleFilled = Boolean(title && !binding.link.title && db.fillLinkTitle(binding.link.id, title))
    if (claimed || restored || titleFilled) events.emit('task-resources-changed', { taskId })
    return { status: 'held', binding, titleFilled, changed: claimed || restored || (titleFilled && !staysAside) }
  }

  const held = findBindings()
  if (held[0]) return keep(held, held[0])
  const link = await makeLink()
  // The task may have gone while the host was asked.
  requireTask(db, taskId)
  // Another spelling of the address may have been attached while the host was asked.
  if (findBindings().length > 0 || !db.attachTaskLink(taskId, link, source)) {
    // The link that got in first may come from the system, so a person's request still claims it.
    claim(findBindings())
    return { status: 'unchanged', link }
  }
  events.emit('task-resources-changed', { taskId })
  telemetry?.track('taskResourceAdded', { taskId, kind: 'link', linkKind: link.kind ?? 'url', addedBy })
  return { status: 'attached', link }
}

/**
 * A link that the task doesn't have is stored as archived right away, so that there is a record of
 * the choice. Otherwise each live binding is archived; `filter` is used because `some` would stop
 * after the first. If all are archived already, nothing is announced.
 */
export function setLinkAside({ db, events }: Omit<ContentParts, 'telemetry'>, taskId: string, link: NewTaskLink): void {
  if (link.kind !== 'pr' && link.kind !== 'issue') {
    throw new TaskRequestRefusal('Only a pull request or an issue can be set aside.')
  }
  const bindings = findLinkBindings(db.listTaskLinks(taskId), link.url)
  const changed =
    bindings.length === 0
      ? db.attachTaskLink(taskId, link, userChange, 'archived')
      : bindings.filter((binding) => isLive(binding) && db.setLinkBindingState(taskId, binding.id, 'archived')).length >
        0
  if (changed) events.emit('task-resources-changed', { taskId })
}

export function createLinkAttachments(
  parts: ContentParts & {
    provider: Pick<ProviderReads, 'listProviders'>
    snapshots: Pick<LinkSnapshotService, 'captureLinkSnapshot'>
    logger: ScopedLogger
  },
): LinkAttachments {
  const { db, events, telemetry, provider, snapshots, logger } = parts

  async function classify(taskId: string, item: LinkAttachment) {
    const url = normalizeUrl(item.url)
    // Pages open links, so a script or a file must not pass for one.
    if (!parseWebUrl(url)) throw new TaskRequestRefusal('A link must be a web address that begins with http or https.')
    // If the providers can't be listed, the link is classified without them instead of being
    // refused.
    const found = classifyLink({ ...item, url }, await provider.listProviders().catch(() => []))
    requireTask(db, taskId)
    return { ...found, url, kind: chooseLinkKind(item.kind, found) }
  }

  return {
    async attach(taskId, item, source) {
      const { url, kind, provider: providerId, identifier } = await classify(taskId, item)
      const title = item.title?.trim() || null

      async function makeLink(): Promise<NewTaskLink> {
        const link = { kind, url, provider: providerId ?? null, identifier: identifier ?? null }
        // Other kinds are never read from a host; the given title is all their snapshot can hold.
        if (kind !== 'pr' && kind !== 'issue') return { ...link, snapshot: title ? { title } : null }
        // Without a provider, or when the read fails or takes over 8 seconds, the link is still
        // made and the given title serves as `fallbackTitle`.
        const snapshot =
          providerId &&
          (await withTimeout(snapshots.captureLinkSnapshot(providerId, kind, url), readBudgetMs).catch(
            (err: unknown) => {
              logger.debug('a new link could not be read', { url, err })
              return undefined
            },
          ))
        return { ...link, identifier: snapshot?.identifier ?? link.identifier, snapshot, fallbackTitle: title }
      }

      const outcome = await attachTaskLinkOnce(parts, taskId, url, source, makeLink, { title })
      if (outcome.status !== 'held') {
        return { attached: outcome.status === 'attached', url, kind, title: outcome.link.snapshot?.title ?? title }
      }
      const { link } = outcome.binding
      // The binding was read before the title was filled, so its own title would still be empty.
      return {
        attached: outcome.changed,
        url: link.url,
        kind: link.kind,
        title: outcome.titleFilled ? title : link.title,
      }
    },

    async setAside(taskId, item) {
      setLinkAside(parts, taskId, { ...(await classify(taskId, item)), fallbackTitle: item.title })
    },

    detach(taskId, bindingIds) {
      // `filter` both detaches and selects: ids that the task doesn't have, or that the database
      // doesn't detach, are missing from the answer. The transaction undoes all of them if one
      // throws.
      const detached = db.transaction(() =>
        db.listTaskLinks(taskId).filter(({ id }) => bindingIds.includes(id) && db.detachTaskLink(taskId, id)),
      )
      if (detached.length > 0) events.emit('task-resources-changed', { taskId })
      for (const { link } of detached)
        telemetry?.track('taskResourceRemoved', { taskId, kind: 'link', linkKind: link.kind })
      return detached
    },

    setLabel(taskId, bindingId, label) {
      const isSet = db.setTaskLinkLabel(taskId, bindingId, label)
      if (isSet) events.emit('task-resources-changed', { taskId })
      return isSet
    },
  }
}
