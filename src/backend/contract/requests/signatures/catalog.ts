import type { TrustedLocation } from '#common/git/error-codes.ts'
import type { DeclaredInterest } from '#common/git/interest.ts'
import type {
  AddedLocation,
  BranchPrefixMatch,
  CatalogRemotes,
  CloneOptions,
  CloneTargetStatus,
  FsResourcePatch,
  FsResourceRecord,
  FsResourceToAdd,
  NewRepositoryFolder,
  RepoPatch,
  RepoRecord,
  RepositoriesScan,
  RepoSourceInspection,
  RepoToAdd,
  TrustedFolder,
} from '#common/repositories/catalog.ts'

/** The repositories and folders that Orvane knows, and which of them the person trusts. */
export interface CatalogSignatures {
  'app.getRepos': () => RepoRecord[]
  'app.addRepo': (repo: RepoToAdd) => RepoRecord
  'app.updateRepo': (id: string, patch: RepoPatch) => RepoRecord
  'app.removeRepo': (id: string) => void
  'app.removeUnusedRepos': (repoIds: string[]) => { removedRepoIds: string[] }
  'app.rescanDefaultRepositoriesRoot': () => RepositoriesScan
  'app.inspectRepoSource': (source: string) => RepoSourceInspection
  /** Without a repository, all repositories that follow the global prefix are checked. */
  'app.checkBranchPrefix': (prefix: string, repoId?: string) => BranchPrefixMatch[]
  'app.listFsResources': () => FsResourceRecord[]
  'app.addFsResource': (resource: FsResourceToAdd) => FsResourceRecord
  'app.addLocationByPath': (path: string) => AddedLocation
  'app.updateFsResource': (id: string, patch: FsResourcePatch) => FsResourceRecord
  'app.removeFsResource': (id: string) => void
  'app.trustLocations': (locations: readonly TrustedLocation[]) => void
  'app.listTrustedFolders': () => TrustedFolder[]
  'app.addTrustedFolder': (path: string) => boolean
  'app.removeTrustedFolder': (path: string) => boolean

  /** Reports whether somebody looks at the calling page. A `true` is repeated within `presenceLeaseMs`. */
  'app.reportAttendance': (attended: boolean, timeZone?: string) => void
  'git.declareInterest': (interest: DeclaredInterest) => void
  'git.listCatalogRemotes': () => CatalogRemotes[]
  'git.inspectCloneTarget': (opts: CloneOptions) => CloneTargetStatus
  /** Answers the path of the new folder, which `addRepo` then adds. */
  'git.cloneRepo': (opts: CloneOptions) => string
  'git.initRepo': (opts: NewRepositoryFolder) => string
  /** Answers a template (see `fillWorktreeRoot`). */
  'git.getDefaultWorktreeRoot': () => string
  'git.getDefaultRepositoriesRoot': () => string
  'git.getDefaultTasksRoot': () => string
}
