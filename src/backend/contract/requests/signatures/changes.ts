import type { LogEntry, LogRequest } from '#common/git/branch-log.ts'
import type { BranchRecord } from '#common/git/branch-record.ts'
import type {
  Diff,
  DiffFileReference,
  DiffSearchAnswer,
  DiffSearchRequest,
  DiffSearchTarget,
  DiffSource,
  DiffSummary,
} from '#common/git/diffs.ts'
import type { ContentKind, FileContents, FileContentsRequest, WriteFileRequest } from '#common/git/file-contents.ts'
import type { FoundLines, LinesRequest } from '#common/git/found-lines.ts'
import type { BranchRenameRequest, MergeBaseAnswer, MergeTargetState } from '#common/git/merge-targets.ts'
import type { RepoRemote } from '#common/git/network.ts'
import type { SeenFile } from '#common/git/seen-files.ts'
import type { ConflictSide, RemovalOptions, StatusAnswer } from '#common/git/status.ts'

/** What the changes view reads and writes: status, log, diffs, files, and a branch's target and upstream. */
export interface ChangesSignatures {
  'git.status': (repoPath: string) => StatusAnswer
  'git.log': (repoPath: string, params?: LogRequest) => LogEntry[]

  'git.diffStaged': (repoPath: string) => Diff
  'git.diffUnstaged': (repoPath: string) => Diff
  /**
   * Answers one diff for each file, in order. The diff is empty for an unchanged or untracked file. A file can also be
   * given as a list `[path, oldPath?]`. With `whole`, the diff has all lines of each file.
   */
  'git.diffFiles': (
    repoPath: string,
    params: { source: DiffSource; files: (DiffFileReference | string[])[]; whole?: boolean },
  ) => Diff[]
  'git.diffWorkingSummary': (repoPath: string) => DiffSummary
  'git.diffBaseSummary': (repoPath: string, baseSha?: string) => DiffSummary
  'git.diffCommitSummary': (repoPath: string, hash: string) => DiffSummary
  'git.diffRangeSummary': (repoPath: string, params: { from: string; to: string }) => DiffSummary
  /** Fails with `CANCELLED` once the same page searches the same source again, and with `SEARCH_TOO_SLOW`. */
  'git.diffSearch': (repoPath: string, params: DiffSearchRequest) => DiffSearchAnswer
  'git.diffSearchPrepare': (repoPath: string, params: DiffSearchTarget) => void

  /** Lists what git ignores. A folder that is ignored as a whole is one entry that ends in a slash. */
  'git.listIgnoredEntries': (repoPath: string) => string[]
  'git.folderHoldsIgnored': (repoPath: string, folder: string) => boolean
  'git.listUntrackedFolderFiles': (repoPath: string, folder: string) => { folder: string; files: string[] }
  'git.classifyUntrackedFile': (repoPath: string, path: string) => ContentKind
  'git.getFileContents': (repoPath: string, params: FileContentsRequest) => FileContents[]
  'git.findLines': (repoPath: string, params: LinesRequest) => FoundLines | null
  /** Fails with `STALE_EDIT` when the file changed on disk. */
  'git.writeWorktreeFile': (repoPath: string, params: WriteFileRequest) => { hash: string }
  'git.deleteWorktreeFiles': (
    repoPath: string,
    paths: readonly string[],
    options?: RemovalOptions,
  ) => { trashed: boolean }

  /**
   * Stages these files, or everything without `files`. It answers the repositories among them, whose own files are not
   * staged. A file that differs from what the person saw is not staged either, with `CHANGED_SINCE_SEEN`.
   */
  'git.stage': (repoPath: string, files?: readonly string[], seen?: readonly SeenFile[]) => string[]
  'git.resolveConflicts': (
    repoPath: string,
    paths: readonly string[],
    side: ConflictSide,
    options?: RemovalOptions,
  ) => { trashed: boolean }

  'git.mergeBase': (repoPath: string, target?: string) => MergeBaseAnswer
  'git.getMergeTargetState': (repoPath: string, branch: string) => MergeTargetState
  /** Null goes back to the automatic target. */
  'git.setMergeTarget': (repoPath: string, branch: string, target: string | null) => void
  'git.setUpstream': (repoPath: string, branch: string, upstream: string | null) => void
  'git.branchRename': (repoPath: string, params: BranchRenameRequest) => string
  'git.branchList': (repoPath: string) => BranchRecord[]
  'git.listRemotes': (repoPath: string) => RepoRemote[]
}
