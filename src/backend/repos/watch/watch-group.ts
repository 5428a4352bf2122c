import { statSync } from 'node:fs'
import { refChangeKind, type RepositoryChange } from '#backend/git/cache/changes.ts'
import { classifyGitDirChange, parseAdminPath } from '#backend/git/cache/git-dir-changes.ts'
import { commonProbes, rootProbes } from '#backend/git/cache/validation/probed-git-dir.ts'
import { pathBelow } from '#backend/git/paths.ts'
import { adminIdOf, readSmallFile, type GitDir } from '#backend/git/process/git-dir-files.ts'
import { diffConfig, parseConfigSections, type ConfigDifference, type ConfigSections } from './config-difference.ts'
import type { GitDirPoller, PollTarget } from './git-dir-poller.ts'
import type { ChangeDetails } from './watch-events.ts'
import type { FileEvent, Reliability, Watcher, WatchingProvider } from './watching-provider.ts'
import { WorktreeReports } from './worktree-reports.ts'

type Changes = readonly RepositoryChange[]

export interface GroupSessionHooks {
  /** `repeated`: another session has just been told the same change of what they share. */
  onRepoChanged(kinds: Changes, details: ChangeDetails, repeated: boolean): void
  onFetchHeadChanged(): void
  onIgnoresChanged(): void
  onUnwatchableChanged(): void
}

interface GroupSession {
  gitDir: GitDir
  /** The admin id; the main worktree has none. */
  worktreeId: string | undefined
  hooks: GroupSessionHooks
  joinedAt: number
  /**
   * Files as they were when a write of ours was announced to the session, by their path below the common git directory.
   */
  announced: Map<string, string>
  /** For a linked worktree's own git directory, while polling. */
  target?: PollTarget
}

export interface WatchGroupOptions {
  commonGitDir: string
  watchingProvider: WatchingProvider
  poller: GitDirPoller
  ignoredWorktreeRoots: Promise<readonly string[]>
  ignoredWorktreeFolders: readonly string[]
}

/** What a fetch brings beyond it is read once more. */
const maxNotedFiles = 32

const neverWatched = ['objects', 'logs', 'lfs', 'hooks', 'rr-cache', 'fsmonitor--daemon']
const excludes = ['', 'modules/**/', 'worktrees/*/', 'worktrees/*/modules/**/'].flatMap((folder) =>
  neverWatched.map((name) => folder + name),
)
const sharedPath = /^(?:config|qm\/config|info\/exclude|packed-refs|shallow|FETCH_HEAD)$|^(?:refs|reftable)(?:\/|$)/
const undetailedConfigChange: ConfigDifference = { kinds: ['config', 'remotes'] }
const worktreeListChanges: Changes = ['worktrees', 'worktreeHead']
const everyChange: Changes = [
  'head',
  'heads',
  'index',
  'remotes',
  'tags',
  'stash',
  'config',
  'qmConfig',
  'ignores',
  'pausedOp',
  ...worktreeListChanges,
]

/**
 * Watches the git directories of one repository. The linked worktrees' own lie inside the common one, so one watcher
 * covers them all for as long as any worktree is watched, and nothing is handed over when the main worktree leaves.
 */
export class WatchGroup {
  readonly #options: WatchGroupOptions
  readonly #sessions = new Map<string, GroupSession>()
  readonly #reports: WorktreeReports
  readonly #watcher: Watcher
  #reliability: Reliability = 'reliable'
  #started: boolean
  /** Since when no change can have been missed. */
  #reliableSince: number | undefined
  #target: PollTarget | undefined
  #config: Promise<ConfigSections | undefined>
  #configRereadQueued = false

  constructor(options: WatchGroupOptions) {
    const { commonGitDir, watchingProvider } = options
    this.#options = options
    this.#reports = new WorktreeReports(commonGitDir, options.ignoredWorktreeRoots)
    this.#config = this.#readConfig()
    this.#started = !watchingProvider.callsOnDidStart
    this.#watcher = watchingProvider.createWatcher(commonGitDir, '**', (event) => this.#onEvent(event), {
      excludes: [...excludes, ...options.ignoredWorktreeFolders],
      onDidStart: () => {
        this.#started = true
        this.#followReliability()
      },
      onDidChangeReliability: (reliability) => this.#setReliability(reliability),
    })
    this.#followReliability()
  }

  get size(): number {
    return this.#sessions.size
  }

  get isUnwatchable(): boolean {
    return this.#reliability === 'unwatchable'
  }

  has(repoPath: string): boolean {
    return this.#sessions.has(repoPath)
  }

  /** Since when, by `performance.now()`, the watcher reports every change for the path; nothing while it does not. */
  watchedSince(repoPath: string): number | undefined {
    const session = this.#sessions.get(repoPath)
    if (!session || this.#reliableSince === undefined) return undefined
    return session.gitDir.commonUri && !session.worktreeId ? undefined : Math.max(this.#reliableSince, session.joinedAt)
  }

  addSession(repoPath: string, gitDir: GitDir, hooks: GroupSessionHooks): void {
    const joinedAt = performance.now()
    this.#sessions.getOrInsert(repoPath, {
      gitDir,
      worktreeId: adminIdOf(gitDir),
      hooks,
      joinedAt,
      announced: new Map(),
    })
    this.#followReliability()
  }

  /** Whoever reads from now on sees the files as they are now: for that state, the watcher's own report comes too late. */
  noteAnnounced(repoPath: string, kinds: Changes, { refs = [], movedWorktrees = [] }: ChangeDetails): void {
    const session = this.#sessions.get(repoPath)
    if (!session || (session.gitDir.commonUri && !session.worktreeId)) return
    const own = session.worktreeId ? `worktrees/${session.worktreeId}/` : ''
    const files = [
      ...(kinds.includes('index') ? [`${own}index`] : []),
      ...(kinds.includes('head') ? [`${own}HEAD`, `${own}ORIG_HEAD`] : []),
      ...refs.filter((ref) => ref.startsWith('refs/') && kinds.includes(refChangeKind(ref) ?? 'heads')),
      ...movedWorktrees.map((id) => `worktrees/${id}/HEAD`),
    ]
    session.announced.clear()
    for (const file of files.slice(0, maxNotedFiles)) {
      const stamp = readStamp(`${this.#options.commonGitDir}/${file}`)
      if (stamp) session.announced.set(file, stamp)
    }
  }

  removeSession(repoPath: string): void {
    this.#sessions.get(repoPath)?.target?.stop()
    this.#sessions.delete(repoPath)
  }

  dispose(): void {
    for (const repoPath of this.#sessions.keys()) this.removeSession(repoPath)
    this.#target?.stop()
    this.#watcher.dispose()
  }

  #setReliability(reliability: Reliability) {
    const wasUnwatchable = this.isUnwatchable
    this.#reliability = reliability
    this.#followReliability()
    if (wasUnwatchable === this.isUnwatchable) return
    // Before the start, polling has seen everything.
    if (this.#started) this.#onOverflow()
    for (const { hooks } of this.#sessions.values()) hooks.onUnwatchableChanged()
  }

  /** Polls exactly while the watcher is not to be relied on, which includes the time that it takes to start. */
  #followReliability() {
    const { commonGitDir, poller, ignoredWorktreeRoots } = this.#options
    if (this.#started && this.#reliability === 'reliable') {
      this.#reliableSince ??= performance.now()
      this.#target?.finish()
      this.#target = undefined
      for (const session of this.#sessions.values()) {
        session.target?.finish()
        delete session.target
      }
      return
    }

    this.#reliableSince = undefined
    const onPolled = (prefix: string) => (paths: ReadonlySet<string> | undefined) => {
      if (!paths) this.#onOverflow()
      // A poll also names a file for another one that has changed.
      for (const { announced } of this.#sessions.values()) announced.clear()
      for (const path of paths ?? []) this.#onChange(prefix + path, 'change', false)
    }
    const common = { getIgnoredWorktreeRoots: () => ignoredWorktreeRoots.catch(() => []) }
    const probes = [...commonProbes, ...rootProbes]
    this.#target ??= poller.pollGitDir({ basePath: commonGitDir, gateKey: commonGitDir, probes, common }, onPolled(''))
    for (const session of this.#sessions.values()) {
      if (!session.worktreeId) continue
      session.target ??= poller.pollGitDir(
        { basePath: session.gitDir.uri, gateKey: commonGitDir, probes: [...rootProbes, { path: 'FETCH_HEAD' }] },
        onPolled(`worktrees/${session.worktreeId}/`),
      )
    }
  }

  #onEvent({ path, reason }: FileEvent) {
    if (reason === 'overflow') return this.#onOverflow()
    const relativePath = pathBelow(this.#options.commonGitDir, path)
    if (relativePath) this.#onChange(relativePath, reason, true)
  }

  #onOverflow() {
    this.#reports.rebaseline()
    this.#config = this.#config.then(() => this.#readConfig())
    for (const { hooks } of this.#sessions.values()) {
      hooks.onRepoChanged(everyChange, {}, false)
      hooks.onIgnoresChanged()
    }
  }

  /** A poll names folders of refs; only a watcher's path is exact. */
  #onChange(path: string, reason: FileEvent['reason'], isExact: boolean) {
    if (path.endsWith('.lock') && path !== 'refs/stash.lock') return
    if (path === 'config') return this.#onConfigChanged()
    const admin = parseAdminPath(path)
    if (path === 'worktrees' || admin) return this.#onWorktreeChange(path, admin, reason)

    const isShared = sharedPath.test(path)
    const isMain = ({ gitDir }: GroupSession) => !gitDir.commonUri
    this.#deliverPath((session) => (isShared || isMain(session)) && this.#isNews(session, path), path, isExact)
    if (path === 'HEAD') this.#deliver((session) => !isMain(session), worktreeListChanges, {})
  }

  #onWorktreeChange(path: string, admin: ReturnType<typeof parseAdminPath>, reason: FileEvent['reason']) {
    const isOwner = ({ worktreeId }: GroupSession) => admin !== undefined && worktreeId === admin.id
    // Where refs are kept in tables, that is where a linked worktree's HEAD lies.
    const file = admin?.file?.startsWith('reftable/') ? 'HEAD' : admin?.file
    if (file) this.#deliverPath((session) => isOwner(session) && this.#isNews(session, path), file, true)

    const kinds = classifyGitDirChange(admin && file ? `worktrees/${admin.id}/${file}` : path)
    if (!kinds) return
    void this.#reports.decide(path, reason).then((decision) => {
      if (decision === 'list') this.#deliver(() => true, worktreeListChanges, {})
      if (decision !== 'report') return
      // The owner has heard of its own HEAD already.
      const isTold = (session: GroupSession) => (file !== 'HEAD' || !isOwner(session)) && this.#isNews(session, path)
      this.#deliver(isTold, kinds, { movedWorktrees: admin && [admin.id] })
    })
  }

  #isNews({ announced }: GroupSession, path: string): boolean {
    const stamp = announced.get(path)
    return stamp === undefined || stamp !== readStamp(`${this.#options.commonGitDir}/${path}`)
  }

  #deliverPath(isTold: (session: GroupSession) => boolean, path: string, isExact: boolean) {
    const kinds = classifyGitDirChange(path)
    if (kinds) this.#deliver(isTold, kinds, { refs: isExact ? refsOf(path) : [] })
    for (const { hooks } of this.#sessions.values().filter(isTold)) {
      if (path === 'FETCH_HEAD') hooks.onFetchHeadChanged()
      else if (path === 'info/exclude') hooks.onIgnoresChanged()
    }
  }

  #deliver(isTold: (session: GroupSession) => boolean, kinds: Changes, details: ChangeDetails) {
    const stamped = { ...details, observedAt: performance.now() }
    for (const [index, { hooks }] of [...this.#sessions.values()].filter(isTold).entries()) {
      hooks.onRepoChanged(kinds, stamped, index > 0)
    }
  }

  #onConfigChanged() {
    if (this.#configRereadQueued) return
    this.#configRereadQueued = true
    this.#config = this.#config.then(async (before) => {
      this.#configRereadQueued = false
      const after = await this.#readConfig()
      const difference = before && after ? diffConfig(before, after) : undetailedConfigChange
      if (difference) this.#deliver(() => true, difference.kinds, difference)
      return after
    })
  }

  #readConfig(): Promise<ConfigSections | undefined> {
    return readSmallFile(`${this.#options.commonGitDir}/config`).then(parseConfigSections, () => undefined)
  }
}

/** Git replaces these files whole. Nothing for one that is missing, or whose times are too coarse to tell two states apart. */
function readStamp(path: string): string | undefined {
  try {
    const { ino, size, mtimeMs, ctimeMs } = statSync(path)
    return mtimeMs % 1000 === 0 ? undefined : [ino, size, mtimeMs, ctimeMs].join(' ')
  } catch {
    return undefined
  }
}

function refsOf(path: string): string[] {
  if (path === 'HEAD' || path === 'ORIG_HEAD') return [path]
  if (path.startsWith('refs/stash')) return ['refs/stash']
  return /^refs\/[^/]+\/./.test(path) ? [path] : []
}
