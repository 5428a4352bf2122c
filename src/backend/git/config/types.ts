import type { GitDir } from '../process/git-dir-files.ts'

export interface GitUser {
  name: string | undefined
  email: string | undefined
}

export interface IgnoreConfig {
  excludesFile?: string
  /** As written. */
  ignoreCase?: string
}

export interface SigningConfig {
  enabled: boolean
  format: string
  signingKey?: string
  gpgProgram?: string
  sshProgram?: string
  allowedSignersFile?: string
}

export interface ConfigWriteOptions {
  file?: string
  global?: boolean
  throwOnError?: boolean
}

/** Keys are in git's normalized form: `qm.applied.untrackedcache`. */
export interface QmConfigMap {
  values: ReadonlyMap<string, string>
  /** The file could not be read, so the values say nothing. */
  failed: boolean
}

export interface QmWriteOptions {
  /** Derived entries that this write leaves alone. With any, no change of merge targets is announced either. */
  skipInvalidation?: readonly ('branchOverviews' | 'baseBranchName')[]
  throwOnError?: boolean
}

/** Orvane's own keys for a repository, in `qm/config` of its common git directory. */
export interface QmConfig {
  /** The three reads answer nothing where the file can't be read. */
  getQmConfig(path: string, key: string): Promise<string | undefined>
  getQmConfigRegex(path: string, regex: string): Promise<Map<string, string>>
  getQmConfigMap(path: string): Promise<QmConfigMap>
  /** Reads the file itself, and fails where it can't. @uncalled */
  getQmConfigStrict(path: string, key: string): Promise<string | undefined>
  /** Without a value, removes the key. */
  setQmConfig(path: string, key: string, value: string | undefined, options?: QmWriteOptions): Promise<void>
  /** The section commands answer whether they succeeded. @uncalled */
  runQmConfigSectionCommand(path: string, branch: string, ...args: string[]): Promise<boolean>
  renameQmConfigBranchSection(path: string, oldName: string, newName: string): Promise<boolean>
  removeQmConfigBranchSection(path: string, branch: string): Promise<boolean>
}

/** Where a path's git data lies. */
export interface GitDirReader {
  /** For a folder that is no repository, its `.git`. */
  getGitDir(path: string): Promise<GitDir>
  /** Whether the files alone tell; the answer is then in `cache.gitDir`. @uncalled */
  resolveGitDirWithoutGit(path: string): Promise<boolean>
  /** The main worktree; nothing for a bare repository's linked worktree. */
  getDefaultWorktreePath(path: string): Promise<string | undefined>
}

export interface GitConfig {
  getConfig(path: string, key: string): Promise<string | undefined>
  /** Key to the value that counts. */
  getConfigRegex(path: string, regex: string): Promise<Map<string, string>>
  /** Key to all its values, read through the common path. */
  getConfigRegexAll(path: string, regex: string): Promise<ReadonlyMap<string, string[]>>
  /** Not cached. Without a path, the global configuration. */
  getConfigRegexCore(
    path: string | undefined,
    regex: string,
    options?: { file?: string; global?: boolean },
  ): Promise<Map<string, string>>
  /** Without a value, unsets the key. Announces nothing. */
  setConfigCore(
    path: string | undefined,
    key: string,
    value: string | undefined,
    options?: ConfigWriteOptions,
  ): Promise<void>
  getIgnoreConfig(path: string): Promise<IgnoreConfig>
  getSigningConfig(path: string): Promise<SigningConfig>
  /** @uncalled */
  setSigningConfig(path: string, config: Partial<SigningConfig>, options?: { global?: boolean }): Promise<void>
}

export interface ConfigGitSubProvider extends GitConfig, GitDirReader, QmConfig {
  getCurrentUser(path: string): Promise<GitUser | undefined>
}
