import type { BranchChoice } from '#ui/foundation/links/launch-strategy.ts'
import type { ProviderId } from '#common/providers/provider-ids.ts'
import type { IssueLookup, PullRequestLookup } from '#common/providers/read-requests.ts'
import type { LaunchLink } from '#common/tasks/launch.ts'
import type { RepoConfig } from '#common/tasks/repo-config.ts'

interface PastedItem {
  link: LaunchLink
  /** The repository that the address belongs to. */
  repo?: PastedRepo
}

/** An issue or a pull request whose address was pasted into a composer. `lookup` finds it at its provider. */
export type Paste = PastedItem & ({ kind: 'issue'; lookup?: IssueLookup } | { kind: 'pr'; lookup?: PullRequestLookup })

export interface PastedRepo {
  providerId?: ProviderId
  url?: string
  repoName?: string
  repoOwner?: string
  repoHost?: string
}

/** What a paste has added to the composer's resources, to be removed along with its link. */
export type PasteOwnership =
  | { kind: 'resolving' }
  /** `before`: the repository was staged already, with this configuration, which is restored when the link goes. */
  | { kind: 'repo'; chipId: string; before?: RepoConfig }
  | { kind: 'clone'; cloneUrl: string }

/**
 * A pasted link whose repository still has to be found. It ends when the place is settled, at the latest when the task
 * is launched.
 */
export interface PasteRecord {
  id: string
  /** The key of the link's repository. Records with the same key share one place. */
  key: string
  order: number
  paste: Paste
  /** For issues: the branch choice that the person had made for the repository. */
  strategy?: BranchChoice
  state: 'reading' | 'ready'
  /** The place, once it is settled. */
  location?: PasteTarget
  owns?: PasteOwnership
}

/** Where a task works for a pasted link. */
export type PasteTarget =
  | { kind: 'repo'; repoId: string; repoPath: string; strategy: BranchChoice }
  | { kind: 'clone'; cloneUrl: string; name: string; strategy: BranchChoice }
