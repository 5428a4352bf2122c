import { AsyncLocalStorage } from 'node:async_hooks'
import type { ChildProcess } from 'node:child_process'
import { homedir } from 'node:os'
import { CancellationError, isCancellation, rejectOnAbort } from '#common/async/cancellation.ts'
import { compareVersions } from '#common/text/version-order.ts'
import { isGone } from '#backend/foundation/files/is-gone.ts'
import { sleep } from '#backend/foundation/processes/sleep.ts'
import { normalizePath, resolvePath } from '../paths.ts'
import { parseGitCommandLine, usesNetwork, words, type GitCommandLine } from './command-line.ts'
import { logGitCommandComplete, slowCommandMs, type CommandChannel, type GitRunnerHooks } from './command-log.ts'
import { CommandQueue, queueLimits, type QueueName } from './command-queue.ts'
import { buildGitEnvironment } from './environment.ts'
import { gitErrorPatterns } from './error-patterns.ts'
import {
  CancelledRunError,
  fatalExitCode,
  GitError,
  MissingFolderError,
  RemovedWorktreeError,
  UntrustedPathError,
  type RemovedPlace,
} from './errors.ts'
import { EventLoopMonitor } from './event-loop-monitor.ts'
import { failureByExit, failureWithoutExit } from './exec.ts'
import { gitFeatures, type GitFeature } from './features.ts'
import type { GitLocator } from './locator.ts'
import { diffReadConfigs } from './read-configs.ts'
import { queryGitDir, queryTopLevel, queryWorkTreeOfGitDir } from './repository-queries.ts'
import type { GitArgument, GitResult, GitRunOptions } from './run-options.ts'
import type { ReadStarter } from './reads/read-starter.ts'
import { copyIndexForDiff } from './temporary-index.ts'
import { startProcess, type ProcessOptions, type ProcessOutcome, type Spawn } from './start-process.ts'
import { pathsToTrust } from './trust.ts'
import { prepareNotify, type WriteListener } from './write-notifier.ts'

export interface GitOptions {
  isTrusted: (path: string) => boolean
  /** Asked for paths that are not trusted. */
  findRemoved: (path: string) => RemovedPlace | undefined
  /** Further variables for commands that may start the person's own programs: writes and network commands. */
  getEnvironment: (folder: string, line: GitCommandLine) => Promise<NodeJS.ProcessEnv>
  hooks: GitRunnerHooks
  /** Git was to run in a folder that is gone. */
  onMissingFolder: (path: string) => void
  /** For every git process. */
  env?: NodeJS.ProcessEnv
  spawn?: Spawn
  /** Takes over the reads that it can. */
  reads?: ReadStarter
  logger?: CommandChannel
}

type AnyResult = GitResult<string | Buffer>

interface Command {
  options: GitRunOptions
  args: string[]
  line: GitCommandLine
  /** "git" and the arguments: the log's text and the cache's key. */
  text: string
}

const readTimeoutMs = 120_000
const slowQueueMs = 2000
const vanishedWorktreeRetries = 5
const indexLockRetryDelaysMs = [50, 100, 200, 400, 800]
/**
 * Commands that take the index lock before they change anything. A rebase or a stash may fail halfway and can't just
 * run again.
 */
const repeatableVerbs = words(
  'add apply checkout checkout-index commit mv read-tree reset restore rm switch update-index',
)

/** The one road by which the back end runs git: trust, cache, queue, process, log line, announcement. */
export class Git {
  readonly #locator: GitLocator
  readonly #options: GitOptions
  readonly #queues = new Map<QueueName, CommandQueue>()
  readonly #monitor = new EventLoopMonitor()
  /** What may be ended at shutdown. A write is left to finish. */
  readonly #endable = new Set<AbortController>()
  readonly #writes = new Set<Promise<unknown>>()
  readonly #adapters = new Map<string, (env: NodeJS.ProcessEnv) => NodeJS.ProcessEnv>()
  /** The end of the operation that a command is part of. */
  readonly #operation = new AsyncLocalStorage<Promise<unknown>>()
  /** What is still being done in worktrees that were just made. */
  readonly #settling = new Map<string, Promise<unknown>>()
  #listener: WriteListener | undefined
  #disposed = false

  constructor(locator: GitLocator, options: GitOptions) {
    this.#locator = locator
    this.#options = options
  }

  run(options: GitRunOptions & { encoding: 'buffer' }, ...args: GitArgument[]): Promise<GitResult<Buffer>>
  run(options: GitRunOptions, ...args: GitArgument[]): Promise<GitResult>
  async run(options: GitRunOptions, ...args: GitArgument[]): Promise<AnyResult> {
    const command = this.#admit(options, args)
    const announce = options.notify && this.#listener && (await prepareNotify(this.#listener, options, command.args))
    const running = this.#runCached(command)
    if (!isEndable(command) && !options.selfMaintenance) {
      this.#letFinish(running)
      this.#letFinish(this.#operation.getStore())
    }
    try {
      const result = await running
      // Nothing else would name the changes. Git has freed enough of a full disk by now.
      const lost = gitErrorPatterns.unstoredAutostash.exec(result.stderr)?.[1]
      if (lost) await this.run({ cwd: options.cwd, errors: 'ignore' }, 'stash', 'store', '--message', 'autostash', lost)
      if (options.errors !== 'ignore') throwUnlessExpected(command, result)
      return result
    } finally {
      await announce?.()
    }
  }

  /**
   * The output of a read as text, chunk by chunk and only as fast as it is taken. Leaving the loop ends the process; a
   * failure is thrown after the last chunk. It has no time limit unless one is given.
   */
  async *stream(options: Omit<GitRunOptions, 'caching' | 'notify' | 'encoding'>, ...args: GitArgument[]) {
    const leaving = new AbortController()
    const cancellation = AbortSignal.any([leaving.signal, ...(options.cancellation ? [options.cancellation] : [])])
    const command = this.#admit({ timeout: 0, ...options, cancellation }, args)
    const started = Promise.withResolvers<{ child: ChildProcess; release: () => void }>()
    const running = this.#runCore(command, { onStarted: started.resolve, left: leaving.signal })
    try {
      const process = await Promise.race([started.promise, running.then(() => undefined)])
      try {
        for await (const chunk of process?.child.stdout?.setEncoding('utf8') ?? []) {
          // A reader that pauses, or runs other commands in its loop, must not keep them waiting for its slot.
          process?.release()
          yield chunk as string
        }
      } catch (err) {
        // The output of a process that was ended breaks off; its result says why.
        if ((await running).completion.status === 'exited') throw err
      }
      const result = await running
      if (options.errors !== 'ignore' || result.completion.status === 'cancelled') throwUnlessExpected(command, result)
    } finally {
      leaving.abort()
    }
  }

  isPathTrusted(path: string): boolean {
    return this.#options.isTrusted(resolvePath(path))
  }

  assertPathTrusted(path: string): void {
    if (this.isPathTrusted(path)) return
    const removed = this.#options.findRemoved(resolvePath(path))
    throw removed ? new RemovedWorktreeError(path, removed) : new UntrustedPathError(path)
  }

  /** Every git that runs in the folder gets the environment that `adapt` makes of its own. Answers what ends that. */
  adaptEnvironment(folder: string, adapt: (env: NodeJS.ProcessEnv) => NodeJS.ProcessEnv): () => void {
    const key = resolvePath(folder)
    this.#adapters.set(key, adapt)
    return () => void this.#adapters.delete(key)
  }

  /** Whatever else is to run in the folder waits for `work`. That never fails, and its commands are `selfMaintenance`. */
  settle(folder: string, work: Promise<void>): void {
    const key = resolvePath(folder)
    const end = work.finally(() => this.#settling.get(key) === end && this.#settling.delete(key))
    this.#settling.set(key, end)
  }

  async whenSettled(folder: string): Promise<void> {
    await this.#settling.get(resolvePath(folder))
  }

  /** Until a provider is bound, no write is announced. */
  bindWriteListener(listener: WriteListener): void {
    this.#listener = listener
  }

  /** No caller loses its answer by this: a read that had not started runs later, and sees what was written. */
  clearPendingCommands(repoPaths: Iterable<string>): void {
    const paths = new Set(repoPaths)
    for (const queue of this.#queues.values()) queue.requeueReads(paths)
  }

  async getDiffReadConfigs(): Promise<readonly string[]> {
    return diffReadConfigs
  }

  async version(): Promise<string> {
    return (await this.#locator()).version
  }

  async supports(feature: GitFeature): Promise<boolean> {
    // Builds add words of their own: `2.45.1.windows.1`, `2.39.5 (Apple Git-154)`.
    const installed = /^\d+(?:\.\d+){0,2}/.exec(await this.version())?.[0] ?? '0'
    return compareVersions(installed, gitFeatures[feature]) >= 0
  }

  async ensureSupports(feature: GitFeature, message: (required: string, installed: string) => string): Promise<void> {
    if (!(await this.supports(feature))) throw new Error(message(gitFeatures[feature], await this.version()))
  }

  /** The features below this one that the installed git has. */
  async supported(feature: GitFeature): Promise<GitFeature[]> {
    const below = (Object.keys(gitFeatures) as GitFeature[]).filter((key) => key.startsWith(`${feature}:`))
    const answers = await Promise.all(below.map((key) => this.supports(key)))
    return below.filter((_key, index) => answers[index])
  }

  /** Whoever is about to read much says so, and what helps with that gets ready. */
  expectReads(count: number): void {
    this.#options.reads?.expect(count)
  }

  rev_parse__git_dir(path: string): ReturnType<typeof queryGitDir> {
    return queryGitDir(this, path)
  }

  rev_parse__show_toplevel(path: string): ReturnType<typeof queryTopLevel> {
    return queryTopLevel(this, path)
  }

  rev_parse__work_tree_of_git_dir(gitDir: string): Promise<string | undefined> {
    return queryWorkTreeOfGitDir(this, gitDir)
  }

  /** Runs steps that belong together: once one has written, a shutdown waits for the others too. */
  async asOne<Result>(work: () => Promise<Result>): Promise<Result> {
    if (this.#operation.getStore()) return work()
    const { promise, resolve } = Promise.withResolvers<void>()
    return this.#operation.run(promise, work).finally(resolve)
  }

  /** Settles when no write runs. A hook that tells something after the back end has gone is broken off, and the write too. */
  async whenWritten(): Promise<void> {
    while (this.#writes.size > 0) await Promise.all(this.#writes)
  }

  dispose(): void {
    this.#disposed = true
    this.#monitor.stop()
    for (const controller of this.#endable) controller.abort()
  }

  #letFinish(work: Promise<unknown> | undefined): void {
    const end = work?.catch(() => {}).finally(() => this.#writes.delete(end!))
    if (end) this.#writes.add(end)
  }

  #admit(options: GitRunOptions, given: GitArgument[]): Command {
    const args = given.filter((arg) => typeof arg === 'string')
    const line = parseGitCommandLine([...(options.configs ?? []), ...args])
    if (options.refreshesIndex) line.readOnly = false
    line.bringing = options.bringing
    for (const path of pathsToTrust(options.cwd, line, options.env)) this.assertPathTrusted(path)
    return { options, args, line, text: `git ${args.join(' ')}` }
  }

  async #runCached(command: Command): Promise<AnyResult> {
    const { caching, cwd = '', cancellation, encoding, stdin } = command.options
    // The key holds no input, and no change is announced for FETCH_HEAD itself.
    if (!caching || stdin !== undefined || command.text.includes('FETCH_HEAD')) return this.#runRetrying(command)
    const path = caching.commonPath ?? cwd
    const key = encoding && encoding !== 'utf8' ? `${command.text}\0${encoding}` : command.text
    if (caching.force) caching.cache.delete(path, key)
    try {
      return await caching.cache.getOrCreate(
        path,
        key,
        async (controller, signal) => {
          const result = await this.#runSteadily({ ...command, options: { ...command.options, cancellation: signal } })
          if (!isExpected(command, result)) controller.invalidate()
          return result
        },
        { ...caching.options, cancellation },
      )
    } catch (err) {
      if (!isCancellation(err)) throw err
      return toResult(command, abortedOutcome)
    }
  }

  /** Git reads all worktrees for much of what it tells, and gives up where one of them is removed meanwhile. */
  async #runSteadily(command: Command): Promise<AnyResult> {
    let result = await this.#runCore(command)
    for (let left = vanishedWorktreeRetries; left > 0 && command.line.readOnly; left--) {
      if (!result.exitCode || !gitErrorPatterns.vanishedWorktree.test(result.stderr)) break
      result = await this.#runCore(command)
    }
    return result
  }

  async #runRetrying(command: Command): Promise<AnyResult> {
    const { beforeIndexLockRetry, cancellation } = command.options
    let result = await this.#runSteadily(command)
    if (!beforeIndexLockRetry && !repeatableVerbs.has(command.line.verb)) return result
    for (const delayMs of indexLockRetryDelaysMs) {
      // A hook may have met the lock of another repository, and would run again.
      if (result.exitCode !== fatalExitCode || !gitErrorPatterns.indexLocked.test(result.stderr)) break
      await sleep(delayMs, { signal: cancellation })
      if (!cancellation?.aborted && (await beforeIndexLockRetry?.()) === false) break
      result = await this.#runCore(command)
    }
    return result
  }

  async #runCore(command: Command, streaming?: Streaming): Promise<AnyResult> {
    const { options, line } = command
    const network = usesNetwork(line)
    const timeout = options.timeout ?? (line.readOnly ? readTimeoutMs : 0)
    const ending = new AbortController()
    const cancellation = options.cancellation ? AbortSignal.any([options.cancellation, ending.signal]) : ending.signal
    if (isEndable(command)) {
      if (this.#disposed) return toResult(command, abortedOutcome)
      this.#endable.add(ending)
    }
    let release: (() => void) | undefined
    try {
      const { path } = await this.#locator()
      if (!options.selfMaintenance) await unlessAborted(this.whenSettled(options.cwd || '.'), cancellation)
      const needsTools = network || !(line.readOnly || options.runLocally)
      const provided = needsTools
        ? await unlessAborted(this.#options.getEnvironment(resolvePath(options.cwd || '.'), line), cancellation)
        : undefined

      if (!this.#disposed) this.#monitor.start()
      const queuedAt = performance.now()
      release = await this.#waitForSlot(command, cancellation)
      const startedAt = performance.now()
      await using index = await copyIndexForDiff(line, options)
      const own = { ...options.env, ...index?.env }
      const asked = buildGitEnvironment([process.env, provided, this.#options.env], own, line.readOnly)
      const env = this.#adapters.get(resolvePath(options.cwd || '.'))?.(asked) ?? asked
      const stream = streaming && ((child: ChildProcess) => release && streaming.onStarted({ child, release }))
      const ended = cancellation.aborted
        ? abortedOutcome
        : toldInFolder(command, await this.#runProcess(path, command, { env, cancellation, timeout }, stream))
      const result = toResult(command, ended)
      const times = { queuedAt, startedAt, waiting: !release, timeout }
      if (ended.startError instanceof MissingFolderError) harmless(() => this.#options.onMissingFolder(options.cwd!))
      harmless(() => this.#report(command, streaming?.left.aborted ? undefined : result, times))
      return result
    } finally {
      release?.()
      this.#endable.delete(ending)
    }
  }

  async #runProcess(
    path: string,
    { options, args, line }: Command,
    limits: Pick<ProcessOptions, 'env' | 'cancellation' | 'timeout'>,
    stream?: (child: ChildProcess) => void,
  ): Promise<ProcessOutcome> {
    const { stdin, stdinEncoding, timeoutHold, onSpawn } = options
    const cwd = options.cwd || (line.verb === 'config' && line.rest.includes('--global') ? homedir() : undefined)
    const run = { ...limits, cwd, stdin, stdinEncoding }
    const programArgs = [...(options.configs ?? []), ...args]
    // A write is never handed on: if the helper were lost, nobody would know what came of it.
    const mayHandOn = line.readOnly && !stream && !timeoutHold
    const handedOn = mayHandOn ? this.#options.reads?.run(path, programArgs, run) : undefined
    if (handedOn) onSpawn?.()
    const answered = await handedOn
    if (answered) return answered

    const { child, outcome } = startProcess(path, programArgs, {
      ...run,
      timeoutHold,
      onSpawn,
      spawn: this.#options.spawn,
      streams: stream !== undefined,
      mayLeaveChildren: !line.readOnly,
    })
    if (child?.pid !== undefined) stream?.(child)
    return outcome
  }

  async #waitForSlot({ options, line }: Command, cancellation: AbortSignal) {
    const { cwd, priority: asked } = options
    const network = asked === 'background' ? 'background-network' : 'network'
    const priority = asked !== 'interactive' && usesNetwork(line) ? network : (asked ?? 'default')
    let queue = this.#queues.get(priority)
    if (!queue) this.#queues.set(priority, (queue = new CommandQueue(queueLimits[priority])))
    const queuedAt = performance.now()
    const release = await queue.acquire(line.readOnly && cwd ? normalizePath(cwd) : undefined, cancellation)
    const waitMs = Math.round(performance.now() - queuedAt)
    const { active, queued, maxConcurrent } = queue
    if (waitMs > slowQueueMs) {
      harmless(() => this.#options.hooks.onSlowQueue({ priority, waitMs, active, queued, maxConcurrent }))
    }
    return release
  }

  /** Without a result, the reader of a stream had seen enough, which is no failure. */
  #report(command: Command, result: AnyResult | undefined, { queuedAt, startedAt, waiting, timeout }: RunTimes) {
    const { options, line } = command
    const { hooks, logger } = this.#options
    const now = performance.now()
    const runMs = waiting ? 0 : Math.round(now - startedAt)
    const eventLoopDelay = this.#monitor.maxDelaySince(Date.now() - runMs)
    // For a caller that ignores errors, any exit is an answer.
    const isAnswer =
      !result || (options.errors === 'ignore' ? result.exitCode !== undefined : isExpected(command, result))
    const failure = isAnswer ? undefined : failureOf(command, result)
    const operation = line.verb

    logGitCommandComplete(
      {
        command: command.text,
        failure,
        totalMs: Math.round(now - queuedAt),
        runMs,
        waiting,
        eventLoopDelayMs: eventLoopDelay,
        correlationKey: options.correlationKey,
      },
      logger,
    )
    if (failure instanceof CancelledRunError) {
      hooks.onAborted({ operation, reason: failure.reason, duration: runMs, timeout })
    }
    if (runMs > slowCommandMs && !options.selfMaintenance) {
      const slownessCategory = usesNetwork(line) ? 'network' : line.readOnly ? 'read' : 'write'
      hooks.onSlowCommand({ operation, cwd: options.cwd, duration: runMs, eventLoopDelay, slownessCategory })
    }
  }
}

/** A clone that is cut off begins anew. */
const isEndable = ({ line: { readOnly, verb } }: Command) => readOnly || verb === 'fetch' || verb === 'clone'

interface Streaming {
  onStarted(process: { child: ChildProcess; release: () => void }): void
  left: AbortSignal
}

interface RunTimes {
  queuedAt: number
  startedAt: number
  waiting: boolean
  timeout: number
}

const noOutput = { stdout: Buffer.alloc(0), stderr: Buffer.alloc(0) }
const abortedOutcome: ProcessOutcome = { ...noOutput, endedBy: 'aborted' }

function unlessAborted<T>(promise: Promise<T>, signal: AbortSignal): Promise<T | undefined> {
  return rejectOnAbort(promise, signal).catch((err: unknown) => {
    if (!signal.aborted) throw err
    return undefined
  })
}

function harmless(report: () => void) {
  try {
    report()
  } catch {
    // A failing hook or log must not change what the command did, and there is no log left to tell.
  }
}

/** Nothing starts in a folder that is gone, and a read breaks off when it goes. The system would call git missing. */
function toldInFolder({ text, options: { cwd }, line }: Command, ended: ProcessOutcome): ProcessOutcome {
  const mayBeGone = ended.startError?.code === 'ENOENT' || (line.readOnly && ended.exitCode === fatalExitCode)
  if (!mayBeGone || !cwd || !isGone(cwd)) return ended
  return { ...noOutput, startError: new MissingFolderError(cwd, text) }
}

/** On a full disk git switches to another branch, or goes on without what it had put aside, and exits with 0 all the same. */
const isHalfDone = ({ verb, rest }: GitCommandLine, stderr: string): boolean =>
  verb === 'checkout'
    ? /^error: unable to (?:write|create) (?:file|symlink) /m.test(stderr)
    : // One that is only given up gives nothing back.
      gitErrorPatterns.unstoredAutostash.test(stderr) && !rest.includes('--quit')

function toResult({ text, line, options: { encoding = 'utf8' } }: Command, outcome: ProcessOutcome): AnyResult {
  const stdout = decode(outcome.endedBy ? Buffer.alloc(0) : outcome.stdout, encoding)
  const stderr = outcome.stderr.toString()
  const exitCode = outcome.exitCode === 0 && isHalfDone(line, stderr) ? 1 : outcome.exitCode
  if (exitCode !== undefined) return { stdout, stderr, exitCode, completion: { status: 'exited', code: exitCode } }
  const error = failureWithoutExit(text, outcome, { stdout: stdout.toString(), stderr })
  const completion =
    error instanceof CancelledRunError
      ? ({ status: 'cancelled', error, reason: error.reason } as const)
      : ({ status: 'failed', error } as const)
  return { stdout, stderr, exitCode, completion }
}

function decode(bytes: Buffer, encoding: string): string | Buffer {
  if (encoding === 'buffer') return bytes
  return Buffer.isEncoding(encoding) ? bytes.toString(encoding) : new TextDecoder(encoding).decode(bytes)
}

/** A "no" that git gives after it has lost its way in a damaged history is none. */
const isExpected = ({ options }: Command, { exitCode, stderr }: AnyResult): boolean =>
  exitCode === 0 ||
  (exitCode !== undefined &&
    options.expectedExitCodes?.includes(exitCode) === true &&
    !gitErrorPatterns.unreadObject.test(stderr))

function failureOf({ text }: Command, { completion, stdout, stderr }: AnyResult): Error {
  if (completion.status === 'cancelled') return completion.error
  if (completion.status === 'failed') return new GitError(completion.error)
  return new GitError(failureByExit(text, completion.code, stdout.toString(), stderr))
}

function throwUnlessExpected(command: Command, result: AnyResult): void {
  if (isExpected(command, result)) return
  const failure = failureOf(command, result)
  throw failure instanceof CancelledRunError ? new CancellationError(failure, failure.reason) : failure
}
