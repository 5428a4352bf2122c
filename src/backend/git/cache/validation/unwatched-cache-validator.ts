import { homedir } from 'node:os'
import { waitWithTimeout } from '#common/async/cancellation.ts'
import { LruCache } from '#common/collections/lru-cache.ts'
import { Logger } from '#backend/foundation/logging/log-scope.ts'
import { commonGitDirOf, type GitDir } from '#backend/git/process/git-dir-files.ts'
import type { RepositoryChange } from '../changes.ts'
import type { GitCache, ReadValidator } from '../git-cache.ts'
import { classifyGitDirChange, parseAdminPath } from '../git-dir-changes.ts'
import { FileSystemGate } from './file-system-gate.ts'
import { commonProbes, ProbedGitDir, rootProbes, type Probe, type ProbeTools } from './probed-git-dir.ts'
import { RacyReadings } from './racy-readings.ts'
import { diskStats, StatBatcher, type StatPorts } from './stat-batcher.ts'

export interface ValidatorOptions {
  cache: GitCache
  /** Since when, by `performance.now()`, a watcher reports every change of the path's git directories. */
  watchedSince(path: string): number | undefined
  getIgnoredWorktreeRoots(path: string): Promise<readonly string[]>
  /** What git's reads are started with. It says where the global configuration lies. */
  env: NodeJS.ProcessEnv
  /** The longest that a reader waits. */
  timeoutMs?: number
  maxFsThreads?: number
  stats?: StatPorts
}

interface Target {
  /** What it was made for; a path that is registered anew gets a new target. */
  location: string
  run(): Promise<void>
  running?: { startedAt: number; done: Promise<void> }
  /** Follows the running one, for readers that came too late for it. */
  next?: Promise<void>
  /** When the last validation that has ended began, and when it ended. */
  lookedAt: number
  settledAt: number
  /** A reader gave up waiting for the running one, and so do the later ones. */
  slow?: boolean
  /** Between two looks, where it is longer than the default. */
  restMs?: number
}

/** Shorter than any git process takes, so a read never misses a command that ended before it. */
const recheckMs = 1
/** The global configuration is changed by hand, and every read of a watched repository would pay for the look. */
const globalConfigRestMs = 500
const maxTargets = 500
const maxSiblings = 8

const everyRootChange: readonly RepositoryChange[] = ['head', 'heads', 'index', 'pausedOp', 'config', 'lastFetched']
const everyCommonChange: readonly RepositoryChange[] = [
  'heads',
  'remotes',
  'tags',
  'stash',
  'config',
  'ignores',
  'lastFetched',
  'worktrees',
  'worktreeHead',
]

/** The marks of probes that stand for no path of the git directory. */
const relocated = '<.git>'
const mainHead = '<main HEAD>'

/**
 * Lets the cache keep answers for repositories that no watcher covers: before a read it compares the git directories
 * with what it saw last, and drops only what changed. It never starts git.
 */
export class UnwatchedCacheValidator implements ReadValidator {
  readonly #options: ValidatorOptions
  readonly #timeoutMs: number
  readonly #tools: ProbeTools
  readonly #roots = new LruCache<string, Target>({ maxEntries: maxTargets })
  readonly #commons = new LruCache<string, Target>({ maxEntries: maxTargets })
  readonly #globalConfig: Target
  readonly #counters = { validations: 0, validationsApplied: 0, waitsTimedOut: 0, gitDirLookups: 0 }

  constructor(options: ValidatorOptions) {
    const { timeoutMs = 5000, maxFsThreads = 3, stats = diskStats } = options
    const gate = new FileSystemGate(timeoutMs, maxFsThreads)
    this.#options = options
    this.#timeoutMs = timeoutMs
    this.#tools = { gate, stats: new StatBatcher(gate, stats), racy: new RacyReadings() }
    this.#globalConfig = this.#globalConfigTarget()
  }

  covers(path: string): boolean {
    return this.#options.cache.isRegistered(path) && this.#options.watchedSince(path) === undefined
  }

  validateBeforeRead(path: string): Promise<void> | undefined {
    const { cache } = this.#options
    const gitDir = cache.gitDir.get(path)
    if (!gitDir || !cache.isRegistered(path)) return undefined
    // A shared read goes on through the other worktrees; their first look must not drop what it has read by then.
    const siblings = this.#roots.has(path)
      ? []
      : cache.getRepositoryPaths(path).filter((other) => other !== path && !this.#roots.has(other))
    const targets = [
      this.#commonTarget(cache.getCommonPath(path), gitDir),
      ...[path, ...siblings.slice(0, maxSiblings)].flatMap((each) => this.#rootTarget(each) ?? []),
    ]
    // A watched path needs one look more, for what changed before its watcher started.
    const watchedSince = this.#options.watchedSince(path) ?? Infinity
    const waits = targets.flatMap((target) => (target.lookedAt > watchedSince ? [] : (this.#validate(target) ?? [])))
    const globalWait = this.#validate(this.#globalConfig)
    if (globalWait) waits.push(globalWait)
    if (waits.length === 0) return undefined
    return waitWithTimeout(Promise.all(waits), this.#timeoutMs).then((inTime) => {
      if (inTime) return
      this.#counters.waitsTimedOut++
      for (const target of [...targets, this.#globalConfig]) target.slow = target.running !== undefined
    })
  }

  getResourceUsage(): Record<string, number> {
    const { gate, stats } = this.#tools
    const counts = {
      ...this.#counters,
      fsCalls: gate.calls,
      fsCallsStuck: gate.stuckCalls,
      statBatchesFailed: stats.failedBatches,
      gitDirs: this.#roots.size + this.#commons.size,
    }
    return Object.fromEntries(
      Object.entries(counts).map(([name, count]) => [`unwatchedValidation.${name}.count`, count]),
    )
  }

  #validate(target: Target): Promise<void> | undefined {
    const { running } = target
    const now = performance.now()
    if (target.slow) return undefined
    if (target.next) return target.next
    if (!running) return now - target.settledAt < (target.restMs ?? recheckMs) ? undefined : this.#start(target)
    if (now - running.startedAt < recheckMs) return running.done
    return (target.next = running.done.then(() => {
      delete target.next
      return this.#start(target)
    }))
  }

  #start(target: Target): Promise<void> {
    this.#counters.validations++
    const startedAt = performance.now()
    const done = target
      .run()
      .catch((err: unknown) => Logger.error(err, 'validating the git cache failed'))
      .then(() => {
        delete target.running
        target.slow = false
        target.lookedAt = startedAt
        target.settledAt = performance.now()
      })
    target.running = { startedAt, done }
    return done
  }

  #rootTarget(path: string): Target | undefined {
    const { cache } = this.#options
    const gitDir = cache.gitDir.get(path)
    if (!gitDir) return undefined
    const location = `${gitDir.uri} ${cache.getCloseGeneration(path)}`
    const known = this.#roots.get(path)
    if (known?.location === location) return known

    this.#counters.gitDirLookups++
    const probes: Probe[] = [...rootProbes, { path: `${path}/.git`, emitAs: relocated, identityOnly: true }]
    if (gitDir.commonUri) probes.push({ path: 'FETCH_HEAD' })
    probes.push({ path: 'reftable/tables.list', emitAs: 'HEAD' })
    const probed = new ProbedGitDir(this.#tools, { basePath: gitDir.uri, gateKey: commonGitDirOf(gitDir), probes })
    const run = async () => {
      const moved = await probed.validate()
      if (moved?.size !== 0) this.#counters.validationsApplied++
      // What the worktrees share is the common target's to look after.
      if (!moved) cache.applyLinkedWorktreeChanges(path, everyRootChange, 'share')
      else if (moved.has(relocated)) this.#forget(path)
      else if (moved.size > 0) cache.onRepositoryChanged(path, [...moved].flatMap(changesOf))
    }
    const target = { location, run, lookedAt: -Infinity, settledAt: -Infinity }
    this.#roots.set(path, target)
    return target
  }

  #commonTarget(commonPath: string, gitDir: GitDir): Target {
    const { cache } = this.#options
    const location = commonGitDirOf(gitDir)
    const known = this.#commons.get(commonPath)
    if (known?.location === location) return known

    const probed = new ProbedGitDir(this.#tools, {
      basePath: location,
      gateKey: location,
      probes: [...commonProbes, { path: 'HEAD', emitAs: mainHead }, ...globalConfigProbes(this.#options.env)],
      common: { getIgnoredWorktreeRoots: () => this.#options.getIgnoredWorktreeRoots(commonPath) },
    })
    const run = async () => {
      const moved = await probed.validate()
      if (moved?.size === 0) return
      this.#counters.validationsApplied++
      const changes = new Set(moved ? [...moved].flatMap(changesOf) : everyCommonChange)
      // Without a snapshot nothing was derived from the qm config file, and reading it now would be for nobody.
      if (!cache.qmConfig.getSnapshot(commonPath)) changes.delete('qmConfig')
      else if (!moved) changes.add('qmConfig')
      const movedWorktrees = moved && [...moved].flatMap((path) => parseAdminPath(path)?.id ?? [])
      cache.onRepositoryChanged(commonPath, changes, { movedWorktrees })
    }
    const target = { location, run, lookedAt: -Infinity, settledAt: -Infinity }
    this.#commons.set(commonPath, target)
    return target
  }

  /** The person's global configuration. It lies in no git directory, so no watcher reports it. */
  #globalConfigTarget(): Target {
    const location = homedir()
    const probed = new ProbedGitDir(this.#tools, {
      basePath: location,
      gateKey: location,
      probes: globalConfigProbes(this.#options.env),
    })
    const run = async () => {
      if ((await probed.validate())?.size !== 0) this.#options.cache.deleteConfig(undefined, '')
    }
    return { location, run, restMs: globalConfigRestMs, lookedAt: -Infinity, settledAt: -Infinity }
  }

  /** The folder was deleted, or another repository or worktree lies there now. */
  #forget(path: string) {
    this.#options.cache.evictCaches(path)
    this.#options.cache.unregisterRepoPath(path)
  }
}

function changesOf(path: string): readonly RepositoryChange[] {
  if (path === 'FETCH_HEAD') return ['lastFetched']
  return path === mainHead ? ['worktrees', 'worktreeHead'] : (classifyGitDirChange(path) ?? [])
}

function globalConfigProbes({ GIT_CONFIG_GLOBAL, XDG_CONFIG_HOME }: NodeJS.ProcessEnv): Probe[] {
  const files = [`${homedir()}/.gitconfig`, `${XDG_CONFIG_HOME || `${homedir()}/.config`}/git/config`]
  return (GIT_CONFIG_GLOBAL ? [GIT_CONFIG_GLOBAL] : files).map((path) => ({ path, emitAs: 'config' }))
}
