/*
 * Hands ticked items over to their receiver. For an existing task, each link is added and each
 * distinct worktree created at once, after cloning the repository where it is not here yet. For a
 * task still being written, nothing is created: links, worktree configurations and pending clones
 * go to the receiver's callbacks. The returned function does not wait for any of this work, so
 * failures in the first case surface only as toasts.
 */
import { useQueryClient } from '@tanstack/react-query'
import type { RepoRecord } from '#common/repositories/catalog.ts'
import type { LaunchLink } from '#common/tasks/launch.ts'
import type { LinkAttachment } from '#common/tasks/resource-changes.ts'
import type { RepoConfig } from '#common/tasks/repo-config.ts'
import { toast } from '#ui/components/toasts/toast.tsx'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { isQuiet } from '#ui/work/agents/error-kinds.ts'
import type { PendingClone } from '#ui/work/composer/staged-resources.ts'
import { useTaskLinkMutation } from '#ui/work/tasks/task-links.ts'
import { useCreateTaskWorktree } from '#ui/work/tasks/task-worktrees.ts'
import { cloneOrAdoptRepository } from '#ui/providers/data/clone-repository.ts'
import type { ExplorerCandidate } from '../candidate.ts'
import { placeConfig, placeIdentity, type PickPlace } from './place-choice.ts'

/** What somebody has ticked. An address that nobody could read has no candidate. */
export interface Pick {
  key: string
  title: string
  /**
   * Sent when the link is added to an existing task; `link` below is what a task still being
   * written collects.
   */
  input: LinkAttachment
  link: LaunchLink
  candidate?: ExplorerCandidate
  /**
   * Without a place the pick brings only its link and no worktree.
   */
  place?: PickPlace
}

/** To whom the picks go: a task that is there, or one that is still being written. */
export type PickReceiver =
  | { mode: 'task'; taskId: string }
  | {
      mode: 'collect'
      collect: (links: readonly LaunchLink[]) => void
      collectWorktree: (config: RepoConfig) => void
      collectPendingClone: (clone: PendingClone) => void
    }

/**
 * Leaves `place` unset, so a pick made here brings no worktree until a place is added to it.
 */
export function pickOf(candidate: ExplorerCandidate): Pick {
  const { identifier, input, key, kind, preview, title, url } = candidate
  // For a pull request the link carries its number as text, for an issue the candidate's own
  // identifier.
  const number = preview.type === 'pr' ? String(preview.item.pullRequest.number) : identifier
  const link = { url, kind, providerId: preview.item.providerId, identifier: number, title }
  return { key, title, input, link, candidate }
}

/** Nobody waits for it: each failure is told by itself, when the dialog may be gone. */
export function useCommitPicks(receiver: PickReceiver): (picks: readonly Pick[]) => void {
  const t = useTranslation()
  const { app, git } = useBackendClient()
  const queryClient = useQueryClient()
  const { mutateAsync: addLink } = useTaskLinkMutation({ failed: null })
  const { mutateAsync: createWorktree } = useCreateTaskWorktree({ failed: null })

  function tellFailure(name: string, err: Error): void {
    if (isQuiet(err)) return
    toast.error({ title: t('taskDetail.resources.items.addFailed', { name }), cause: err })
  }
  function commitToTask(taskId: string, picks: readonly Pick[]): void {
    // Picks with the same place get one worktree between them, set up from the first such pick.
    // The set and the map below last for one call, so a later commit starts afresh.
    const claimed = new Set<string>()
    // One clone for each address. Two picks on different branches of the same repository have
    // different places but wait for the same clone, and each then gets its own worktree.
    const clones = new Map<string, Promise<RepoRecord>>()
    for (const { candidate, input, place, title } of picks) {
      // Comes before the check for a place, because every pick adds its link even if it brings no
      // worktree. Neither waits for the other, so a link that fails does not hold back the
      // worktree.
      addLink({ taskId, input }).catch((err: Error) => tellFailure(title, err))
      if (!place || !candidate || claimed.has(placeIdentity(place))) continue
      claimed.add(placeIdentity(place))
      const { target, value } = place
      const create = (repo: { id: string; path: string }) =>
        createWorktree({ taskId, repoConfig: placeConfig(candidate, value, repo) })
      if (target.kind === 'local') {
        create(target.repo).catch((err: Error) => tellFailure(target.repo.name, err))
        continue
      }
      const { cloneUrl: url, name } = target
      const running = clones.get(url)
      const clone = running ?? cloneOrAdoptRepository(app, git, queryClient, { url })
      clones.set(url, clone)
      // The second handler hears only of a failed clone. A worktree that fails after the clone is
      // caught inside the first handler, so it is told for every pick concerned.
      clone.then(
        (repo) => void create(repo).catch((err: Error) => tellFailure(name, err)),
        // One toast for a clone, whoever waits for it.
        (err: Error) => {
          // `running` is unset only for the pick that started the clone, so if three picks wait
          // for it, the first one tells the failure and the other two stay silent.
          if (!running) tellFailure(name, err)
        },
      )
    }
  }

  return (picks) => {
    if (picks.length === 0) return
    if (receiver.mode === 'task') return commitToTask(receiver.taskId, picks)
    // All links go over in one call; worktrees and pending clones follow one at a time.
    receiver.collect(picks.map(({ link }) => link))
    for (const { candidate, place } of picks) {
      if (!place || !candidate) continue
      const { target, value } = place
      // A configuration needs the id and path of a repository that is here. For one still to be
      // cloned, the branch choice itself is handed on with the address.
      if (target.kind === 'local') receiver.collectWorktree(placeConfig(candidate, value, target.repo))
      else receiver.collectPendingClone({ cloneUrl: target.cloneUrl, name: target.name, config: value })
    }
  }
}
