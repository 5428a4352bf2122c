/*
 * Turns a stored link into the row that tools show, leaving out optional keys that have no value.
 */
import { pullRequestStatus } from '#common/tasks/link-status.ts'
import type { LinkResource } from '#common/tasks/task-resources.ts'

/** A link as the tools show it. */
export interface LinkRow {
  url: string
  movedTo?: string
  kind: LinkResource['linkKind']
  title: string | null
  state?: string
  branch?: string
  /** Set when the link's host has never been read. */
  unsynced?: true
}

export function toLinkRow(link: LinkResource): LinkRow {
  const { url, movedTo, linkKind: kind, headBranch, status } = link
  // Only pull requests and issues can be unsynced; other kinds keep their status without a sync
  // time.
  const unsynced = (kind === 'pr' || kind === 'issue') && !link.syncedAt
  // An unsynced link shows no state, even when a status is stored.
  const state = unsynced ? undefined : kind === 'pr' ? pullRequestStatus({ ...link, state: status }) : status
  return {
    url,
    ...(movedTo && { movedTo: movedTo.url }),
    kind,
    title: link.label ?? link.title,
    ...(state && { state }),
    ...(headBranch && { branch: headBranch }),
    ...(unsynced && { unsynced }),
  }
}
