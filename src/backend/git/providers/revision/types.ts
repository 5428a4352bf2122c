import type { GitTreeEntry } from '#backend/git/parsers/tree-entries.ts'

export interface ContentOptions {
  /** The path is relative to the repository already. */
  literalPath?: boolean
  /** The text that git stores and merges, and not what a `textconv` of the repository makes of it. */
  stored?: boolean
  /** Raise `ShowError` for an absent file, too. */
  errors?: 'throw'
  cancellation?: AbortSignal
}

export interface ResolvedRevision {
  /** `missingRevision` where there is none. */
  sha: string
  revision: string
  /** The file's name in that commit, when a path was given. */
  path?: string
}

export interface TreeReads {
  /**
   * Whether a file exists. True for any file in the index, whatever the revision: `getTreeEntryForRevision` tells
   * exactly.
   */
  exists(
    repoPath: string,
    path: string,
    revisionOrOptions?: string | { untracked?: 'only' | 'include' },
  ): Promise<boolean>
  /** A checked-out submodule gives its commit. A path that is not there is left out. */
  getBlobIds(
    repoPath: string,
    paths: readonly string[],
    source: 'index' | 'working-tree',
    signal?: AbortSignal,
  ): Promise<Map<string, string>>
  getTreeEntryForRevision(repoPath: string, path: string, revision: string): Promise<GitTreeEntry | undefined>
  getTrackedFiles(repoPath: string, options?: { paths?: readonly string[] }, signal?: AbortSignal): Promise<string[]>
  /** Recursive, with the folders. */
  getTreeForRevision(
    repoPath: string,
    revision: string,
    options?: { paths?: readonly string[] },
    signal?: AbortSignal,
  ): Promise<GitTreeEntry[]>
  getEmptyTreeSha(repoPath: string): Promise<string>
}

export interface RevisionGitSubProvider extends TreeReads {
  /** A file's text after git's text conversion; nothing when the revision lacks the file. */
  showContentCore(
    repoPath: string,
    path: string,
    revision: string,
    options?: ContentOptions & { encoding?: string },
  ): Promise<string | undefined>
  /** Reads the file's content as bytes. */
  getRevisionContent(
    repoPath: string,
    path: string,
    revision: string,
    options?: ContentOptions,
  ): Promise<Buffer | undefined>
  /** Replaces what looks like a sha by every commit that it abbreviates. @uncalled */
  resolveShas(repoPath: string, candidates: Iterable<string>, signal?: AbortSignal): Promise<Set<string>>
  /** With a path, the last commit up to the revision that changed the file. */
  resolveRevision(
    repoPath: string,
    revision: string,
    path?: string,
    options?: { force?: boolean },
  ): Promise<ResolvedRevision>
}
