import type { BranchChoice } from '#ui/foundation/links/launch-strategy.ts'
import type { ProviderId } from '#common/providers/provider-ids.ts'
import type { IssueLookup, PullRequestLookup } from '#common/providers/read-requests.ts'
import type { LaunchLink } from '#common/tasks/launch.ts'
import type { RepoConfig } from '#common/tasks/repo-config.ts'

interface PastedItem {
  link: LaunchLink
  /** The repository that the address names. */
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

/** What a record has put among the composer's resources. */
export type PasteOwnership =
  | { kind: 'resolving' }
  /** `before`: the place was there, and is so again when the link goes. */
  | { kind: 'repo'; chipId: string; before?: RepoConfig }
  | { kind: 'clone'; cloneUrl: string }

/** A pasted link from its paste until the place that it needs is settled, at the latest when the task is launched. */
export interface PasteRecord {
  id: string
  /** The link's repository: records of the same one compete for one place. */
  key: string
  order: number
  paste: Paste
  /** Of issues: the branch choice that the person had made for the repository. */
  strategy?: BranchChoice
  state: 'reading' | 'ready'
  /** Of a ready record. */
  location?: PasteTarget
  owns?: PasteOwnership
}

/** Where a task works for a pasted link. */
export type PasteTarget =
  | { kind: 'repo'; repoId: string; repoPath: string; strategy: BranchChoice }
  | { kind: 'clone'; cloneUrl: string; name: string; strategy: BranchChoice }
