/*
 * Holds what is known of a commit: its sha, author and committer are fixed at construction, while
 * message, files and statistics may come later. A loader can ask `hasFullDetails` whether
 * something is lacking and pass what it read to `update`, which changes the object in place;
 * `with` builds a second object instead. Both bring filesets in through `applyFileset`, which
 * keeps the selected file in step with them. Sums over the files are put off until the statistics
 * are read.
 */
import { once } from '#common/collections/once.ts'
import { abbreviatedShaLength, isUncommittedRevision, stagedRevision } from '#common/git/revisions.ts'
import type { _GitFileChange } from './file-change.ts'
import { selectFile, sumFileStats, type GitCommitFileset, type GitCommitStats } from './fileset.ts'

export interface GitCommitIdentity {
  name: string
  email?: string
  date: Date
  /** The identity is the repository's own user. */
  current?: true
}

export interface GitIdentityUser {
  name?: string
  email?: string
}

/** Git gives times in seconds; `timeMs` is in milliseconds. */
export function createCommitIdentity(
  name: string,
  email: string | undefined,
  timeMs: number,
  currentUser: GitIdentityUser | undefined,
): GitCommitIdentity {
  const identity: GitCommitIdentity = { name, email, date: new Date(timeMs) }
  // The key is left out, not set to false, for anybody else.
  if (isCurrentUser(currentUser, name, email)) identity.current = true
  return identity
}

/** Whatever is configured of name and address must match. */
export function isCurrentUser(user: GitIdentityUser | undefined, name: string | undefined, email: string | undefined) {
  // With neither value configured, both tests below would pass for everyone.
  if (!user?.name && !user?.email) return false
  // A user with only a name configured matches that name with whatever address.
  return (!user.name || user.name === name) && (!user.email || user.email === email)
}

export interface GitCommitLine {
  sha: string
  previousSha?: string
  /** In the commit's version of the file. */
  originalLine: number
  /** In the blamed version. */
  line: number
}

export interface GitCommitInit {
  repoPath: string
  sha: string
  author: GitCommitIdentity
  committer: GitCommitIdentity
  summary: string
  parents: string[]
  message?: string
  fileset?: GitCommitFileset
  stats?: GitCommitStats
  lines?: GitCommitLine | GitCommitLine[]
  /** `stash@{2}`; makes the commit a stash entry. */
  stashName?: string
  stashOnRef?: string
  abbreviatedShaLength?: number
}

/** What loading a commit's details can fill in. */
export interface GitCommitUpdate {
  workingTreeStamp?: number
  message?: string
  summary?: string
  fileset?: GitCommitFileset
  stats?: GitCommitStats
  stashUntrackedFilesLoaded?: boolean
  resolvedPreviousSha?: string
  /**
   * Has the totals summed anew from the files when `stats` is next read.
   */
  recomputeStats?: boolean
  parents?: string[]
}

export interface FullDetailsOptions {
  allowFilteredFiles?: boolean
  include?: { stats?: boolean; uncommittedFiles?: boolean }
  /** The repository's stamp now. Uncommitted work that was read at another one is out of date. */
  workingTreeStamp?: number
}

const noFile = () => undefined

/** A commit, a stash entry, or the uncommitted work. It starts with what one log line gives, and grows on demand. */
export class _GitCommit {
  readonly repoPath: string
  readonly sha: string
  readonly ref: string
  readonly shortSha: string
  readonly refType: 'revision' | 'stash'
  readonly author: GitCommitIdentity
  readonly committer: GitCommitIdentity
  readonly stashName: string | undefined
  readonly stashOnRef: string | undefined
  readonly stashNumber: string | undefined
  readonly lines: GitCommitLine[]
  /**
   * Not readonly, because `update` can fill it in. Uncommitted work without parents counts as not
   * fully loaded.
   */
  parents: string[]

  #summary: string
  #message: string | undefined
  #stats: GitCommitStats | undefined
  #fileset: GitCommitFileset | undefined
  /**
   * A function and not a value, so that a file is selected only when somebody asks for it.
   */
  #file: () => _GitFileChange | undefined = noFile
  #recomputeStats = false
  /**
   * The state of the working tree that the uncommitted files were read at; `hasFullDetails`
   * compares it with the present one.
   */
  #workingTreeStamp: number | undefined
  #stashUntrackedFilesLoaded = false
  #resolvedPreviousSha: string | undefined

  constructor(init: GitCommitInit) {
    const { sha, summary, message, stashName, lines = [] } = init
    this.repoPath = init.repoPath
    this.sha = this.ref = sha
    this.shortSha = sha.slice(0, init.abbreviatedShaLength ?? abbreviatedShaLength)
    this.refType = stashName ? 'stash' : 'revision'
    this.author = init.author
    this.committer = init.committer
    this.parents = init.parents
    this.stashName = stashName
    this.stashOnRef = init.stashOnRef
    // The number stays text: `stash@{2}` gives `2`.
    this.stashNumber = stashName && /\{(\d+)\}$/.exec(stashName)?.[1]
    this.lines = Array.isArray(lines) ? lines : [lines]
    this.#stats = init.stats

    // Uncommitted work that comes without a message gets a fixed one and keeps its summary as
    // given. For others, summary `Fix` with message `Fix` stays `Fix`, but with a longer message,
    // or none loaded, it becomes `Fix …`.
    const isBareWork = message === undefined && this.isUncommitted
    this.#message = isBareWork ? 'Uncommitted Changes' : message
    // The ellipsis says that there is, or may be, more to read.
    this.#summary = isBareWork || summary === message ? summary : `${summary} …`
    if (init.fileset) this.applyFileset(init.fileset)
  }

  get summary(): string {
    return this.#summary
  }

  get message(): string | undefined {
    return this.#message
  }

  get authorDate(): Date {
    return this.author.date
  }

  get committedDate(): Date {
    return this.committer.date
  }

  get fileset(): GitCommitFileset | undefined {
    return this.#fileset
  }

  /** The one file of a filtered fileset. */
  get file(): _GitFileChange | undefined {
    return this.#file()
  }

  /**
   * The full list is preferred even when it is empty; the filtered one steps in only where there
   * is no full list.
   */
  get anyFiles(): _GitFileChange[] | undefined {
    return this.#fileset?.files ?? this.#fileset?.filtered?.files
  }

  /**
   * Reading this may first carry out a pending summation, and so change the stored totals.
   */
  get stats(): GitCommitStats | undefined {
    this.computeFileStats()
    return this.#stats
  }

  get resolvedPreviousSha(): string | undefined {
    return this.#resolvedPreviousSha
  }

  get isUncommitted(): boolean {
    return isUncommittedRevision(this.sha)
  }

  get isUncommittedStaged(): boolean {
    return this.sha === stagedRevision
  }

  applyFileset(fileset: GitCommitFileset | undefined): void {
    // Has to be read before `#file` is replaced below, as the new selection takes the earlier file
    // into account.
    const previous = this.file
    const filtered = fileset?.filtered && {
      ...fileset.filtered,
      pathspec: fileset.filtered.pathspec.replace(/\*$/, ''),
    }
    this.#fileset = filtered ? { ...fileset, filtered } : fileset
    this.#file = filtered ? once(() => selectFile(filtered, previous, this.isUncommitted)) : noFile
  }

  /**
   * Tells whether a loader can be spared. Filtered files suffice only if the caller allows them,
   * and a missing message always means no.
   */
  hasFullDetails({ allowFilteredFiles, include, workingTreeStamp }: FullDetailsOptions = {}): boolean {
    const files = allowFilteredFiles ? this.anyFiles : this.#fileset?.files
    if (this.#message === undefined || !files) return false
    // A stash's untracked files are loaded in a step of their own, so a file list alone does not
    // prove that it is complete.
    if (this.refType === 'stash' && !this.#stashUntrackedFilesLoaded && !allowFilteredFiles) return false
    if (include?.stats && files.some(({ stats }) => !stats)) return false
    // A commit's content cannot go out of date, but uncommitted work can: read at stamp 4 and
    // asked about with 5, it has to be loaded again.
    return !this.isUncommitted || (this.parents.length > 0 && this.#workingTreeStamp === workingTreeStamp)
  }

  computeFileStats(): void {
    // Without a fileset the request stays pending, and the sum is made once one has arrived.
    if (!this.#recomputeStats || !this.#fileset) return
    this.#recomputeStats = false
    this.#stats = sumFileStats(this.anyFiles ?? [], this.#stats)
  }

  /** A copy. What `changes` lacks stays as it is here. */
  with(
    changes: Partial<Pick<GitCommitInit, 'sha' | 'parents' | 'message' | 'fileset' | 'stats' | 'lines'>> &
      Pick<GitCommitUpdate, 'stashUntrackedFilesLoaded' | 'resolvedPreviousSha'>,
  ): _GitCommit {
    // For `fileset`, `stats` and `lines` a key that is present counts even if its value is
    // undefined: `{ fileset: undefined }` drops the files, while `{}` keeps them. Kept lines go
    // into a new array, so the two commits do not share it.
    const copy = new _GitCommit({
      repoPath: this.repoPath,
      sha: changes.sha ?? this.sha,
      author: this.author,
      committer: this.committer,
      summary: this.#summary,
      parents: changes.parents ?? this.parents,
      message: changes.message ?? this.#message,
      fileset: 'fileset' in changes ? changes.fileset : this.#fileset,
      stats: 'stats' in changes ? changes.stats : this.stats,
      lines: 'lines' in changes ? changes.lines : [...this.lines],
      stashName: this.stashName,
      stashOnRef: this.stashOnRef,
      abbreviatedShaLength: this.shortSha.length,
    })
    // The constructor would add a second ellipsis, making `Fix … …` of `Fix …`, so the summary is
    // put back as it was. The stamp and the stash flag have no constructor parameter and can only
    // be set this way.
    copy.update({
      summary: this.#summary,
      workingTreeStamp: this.#workingTreeStamp,
      stashUntrackedFilesLoaded: changes.stashUntrackedFilesLoaded ?? this.#stashUntrackedFilesLoaded,
      resolvedPreviousSha: changes.resolvedPreviousSha,
    })
    return copy
  }

  /** For the loader of details. A value that is not given leaves its field alone. */
  update(changes: GitCommitUpdate): void {
    this.#workingTreeStamp = changes.workingTreeStamp ?? this.#workingTreeStamp
    this.#message = changes.message ?? this.#message
    this.#summary = changes.summary ?? this.#summary
    this.#stats = changes.stats ?? this.#stats
    this.#stashUntrackedFilesLoaded = changes.stashUntrackedFilesLoaded ?? this.#stashUntrackedFilesLoaded
    this.#resolvedPreviousSha = changes.resolvedPreviousSha ?? this.#resolvedPreviousSha
    // An explicit false calls off a pending summation; leaving it out does not.
    this.#recomputeStats = changes.recomputeStats ?? this.#recomputeStats
    this.parents = changes.parents ?? this.parents
    // An absent fileset cannot clear the present one here; only `applyFileset` or `with` can do
    // without.
    if (changes.fileset) this.applyFileset(changes.fileset)
  }
}
