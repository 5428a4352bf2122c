import type { ChildProcess } from 'node:child_process'
import type { EntryLifetime } from '#common/collections/promise-cache.ts'
import type { TimeoutHold } from '#backend/foundation/processes/time-limit.ts'
import type { RepositoryChange } from '../cache/changes.ts'
import type { CancelledRunError } from './errors.ts'

export type GitPriority = 'interactive' | 'background'

/** Absent arguments are dropped, so optional ones can be written in place. */
export type GitArgument = string | null | undefined

/** What the run option `caching` needs of the cache: `cache.gitResults`. */
export interface GitResultCache {
  getOrCreate(
    path: string,
    key: string,
    load: (controller: { invalidate(): void }, signal: AbortSignal) => Promise<GitResult<string | Buffer>>,
    options: EntryLifetime & { cancellation?: AbortSignal },
  ): Promise<GitResult<string | Buffer>>
  delete(path: string, key: string): unknown
}

export interface GitRunOptions {
  /** The working folder, and so the repository that the command belongs to. */
  cwd?: string
  /** What lies in the working folder while HEAD doesn't tell so yet: hooks of the command may start it. */
  bringing?: { revision: string; branch: string | undefined }
  /** With `ignore`, a failure of git is read from `completion`. A refused path and a missing git are always thrown. */
  errors?: 'throw' | 'ignore'
  /** Global options, before the subcommand: `['-c', 'key=value']`. */
  configs?: readonly string[]
  env?: NodeJS.ProcessEnv
  /** The character set of the output, or `buffer` for bytes. */
  encoding?: string
  stdin?: string | Uint8Array
  stdinEncoding?: BufferEncoding
  cancellation?: AbortSignal
  priority?: GitPriority
  /** Milliseconds; 0 is none. By default only reads have a limit, since a write that is cut off can lose work. */
  timeout?: number
  timeoutHold?: TimeoutHold
  /** Only for answers that depend on refs, the index or configuration: no cache learns of unwatched working files. */
  caching?: { cache: GitResultCache; commonPath?: string; options?: EntryLifetime; force?: boolean }
  /** What the command changes, or `infer` to read that from its command line. Announced also after a failure. */
  notify?: 'infer' | readonly RepositoryChange[]
  /** Ties the command's log line to a caller. */
  correlationKey?: string
  /** Besides 0. */
  expectedExitCodes?: readonly number[]
  /** The command only touches configuration files and starts no hook, so it does not wait for the person's tools. */
  runLocally?: boolean
  /** A status of a temporary index, which it also writes. It runs like a write. */
  refreshesIndex?: boolean
  /** Upkeep that nobody waits for: it is never reported as slow, and runs also in a folder that is still being settled. */
  selfMaintenance?: boolean
  /** The process is about to start, or has started. A read that another process starts for us has none to give. */
  onSpawn?: (child?: ChildProcess) => void
  /**
   * Asked before a command that found the index locked runs again; false gives up. Without it, only commands that
   * change nothing before they hold the lock run again.
   */
  beforeIndexLockRetry?: () => boolean | void | Promise<boolean | void>
}

export type GitCompletion =
  | { status: 'exited'; code: number }
  | { status: 'cancelled'; error: CancelledRunError; reason: CancelledRunError['reason'] }
  | { status: 'failed'; error: Error }

export interface GitResult<Output extends string | Buffer = string> {
  stdout: Output
  stderr: string
  /** Absent when the process did not exit by itself. */
  exitCode: number | undefined
  completion: GitCompletion
}

/** The refs that a write is known to have changed. */
export interface ChangedRefs {
  refs: readonly string[]
  /** A `config` change touched only the sections of these refs' branches. */
  configConfinedToRefs?: true
}
