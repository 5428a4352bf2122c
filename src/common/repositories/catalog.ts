import type { RepoRemote } from '../git/network.ts'
import type { WorktreeEntry } from '../git/worktrees.ts'

/** A repository of the catalog. */
export interface RepoRecord {
  id: string
  path: string
  name: string
  customName: string | null
  description: string | null
  addedAt: string
  lastActivityAt: string
  useCount: number
  /** Null: the repository follows the global prefix. */
  branchPrefix: string | null
  aliases: string[]
  trusted: boolean
  /** The trusted folder that holds the repository, or null when only its own mark counts. */
  trustedVia: string | null
  syncMethod: 'rebase' | 'merge' | null
  syncPush: boolean
  onWindowsDrive: boolean
}

/** What a person may say of a repository. */
export type RepoPatch = Partial<
  Pick<RepoRecord, 'customName' | 'description' | 'branchPrefix' | 'aliases' | 'trusted' | 'syncMethod' | 'syncPush'>
>

/** A repository that is to be added. It does not become trusted by that. */
export type RepoToAdd = Pick<RepoRecord, 'path'> &
  Partial<Pick<RepoRecord, 'name' | 'customName' | 'description' | 'branchPrefix' | 'addedAt' | 'lastActivityAt'>> & {
    /** What a person answers to `maybeMovedCode`: the id of the repository that was moved, or null for a copy. */
    movedFrom?: string | null
  }

/** The code of the refusal to add what may be a repository that is missing, or a copy of it. */
export const maybeMovedCode = 'repo_maybe_moved'

/** The data of that refusal. */
export interface MaybeMovedRepo {
  path: string
  repoId: string
  name: string
  formerPath: string
}

/** A folder that is no repository, or a file, that tasks can be bound to. */
export interface FsResourceRecord {
  id: string
  kind: 'folder' | 'file'
  path: string
  name: string
  description: string | null
  /** The task that the file was copied for; null for what belongs to the catalog. */
  ownerTaskId: string | null
  mimeType: string | null
  sizeBytes: number | null
  trusted: boolean
  /** The trusted folder that holds it, or null when only its own mark counts. */
  trustedVia: string | null
  addedAt: string
  lastActivityAt: string
  useCount: number
}

export type FsResourceToAdd = Pick<FsResourceRecord, 'path'> & Partial<Pick<FsResourceRecord, 'name' | 'description'>>
export type FsResourcePatch = Partial<Pick<FsResourceRecord, 'name' | 'description' | 'trusted'>>

export interface TrustedFolder {
  path: string
  addedAt: string
}

export type AddedLocation =
  /** `worktree`: the linked worktree in which the path lies. */
  | { kind: 'repo'; repo: RepoRecord; worktree?: WorktreeEntry }
  | { kind: 'folder'; resource: FsResourceRecord }
  | { kind: 'missing' | 'not-directory'; path: string }

export interface RepoImport {
  added: number
  addedRepoIds: string[]
}

export interface RepositoriesScan extends RepoImport {
  scannedFolder: string | null
  /** The repositories root does not exist. */
  nothingToScan: boolean
}

export interface RepoFacts {
  /** The name of its folder. */
  name: string
  /** The local branches; none are known of a repository that is still to be cloned. */
  branchNames: string[]
  branchCount: number | null
  /** The git host: a `ProviderId`, or the kind of one that Orvane doesn't connect to, such as `gitea`. */
  provider: string | null
  defaultBranch: string | null
  description: string | null
  descriptionOrigin: 'readme' | 'manifest' | null
}

export type RepoSourceInspection =
  | { kind: 'local'; rootPath: string; alreadyTracked: boolean; facts: RepoFacts }
  | { kind: 'clone'; url: string; cloneParent: string; facts: RepoFacts }
  | { kind: 'invalid'; reason: 'empty' | 'unrecognized' | 'missing' | 'not-directory' | 'not-repository' }

/** Where a new repository goes. Without a parent, the repositories root is meant. */
export interface NewRepositoryFolder {
  parentPath?: string
  folderName: string
}

/** How a clone is named. Without a folder name, the address gives it. */
export interface CloneOptions extends Partial<NewRepositoryFolder> {
  url: string
}

export type CloneTargetStatus = { target: string } & (
  | { status: 'clone' | 'adopt' }
  | { status: 'tracked'; repoId: string }
  | { status: 'conflict'; reason: 'not-empty' | 'different-repo' }
)

export interface BranchPrefixMatch {
  repoId: string
  /** The local branch that is in the prefix's way. */
  branch: string
}

export interface CatalogRemotes {
  repoId: string
  repoPath: string
  remotes: RepoRemote[]
  /** Git could not list them, now or before. They are those that the repository's own files name. */
  failed: boolean
}
