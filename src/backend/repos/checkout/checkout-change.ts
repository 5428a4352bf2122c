import { randomBytes } from 'node:crypto'
import { mkdir, rm, stat, utimes, writeFile } from 'node:fs/promises'
import { devNull } from 'node:os'
import { createKeyedQueue } from '#common/async/keyed-queue.ts'
import { unlessMissing } from '#backend/foundation/files/error-codes.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import { signRenewalMs } from '#backend/foundation/processes/work-owner.ts'
import { refChangeKind, type RepositoryChange } from '#backend/git/cache/changes.ts'
import { normalizePath, resolvePath } from '#backend/git/paths.ts'
import { copyIndex } from '#backend/git/process/copy-index.ts'
import { lookupBatches } from '#backend/git/process/safe-arguments.ts'
import { resolveGitDirUris } from '#backend/git/process/git-dir-files.ts'
import type { GitRunOptions } from '#backend/git/process/run-options.ts'
import type { CliGitProvider } from '#backend/git/providers/cli-git-provider.ts'
import { splitNul } from '#backend/git/parsers/split-nul.ts'
import { headsPrefix } from '#backend/git/records/ref-names.ts'
import { copyWholeIndex, placeIndex } from './whole-index.ts'
import { indexLocked, recognizeFileFailure } from '../errors/to-git-command-error.ts'
import { indexLockOf, lockMarkOf, releaseIndexLock, takeIndexLock } from './index-lock.ts'
import {
  awaitOwner,
  changeFolderPrefix,
  doneMarkOf,
  finishCutOffChange,
  isThere,
  journalOf,
  keepChangeFolder,
  listChangeFolders,
  removeChangeFolder,
  writeOwner,
  type Journal,
} from './journal.ts'
import { createLateWords, takeBack, type DoneChange } from './late-words.ts'
import { readFilters } from './person-programs.ts'
import { readableName, type Place } from './place.ts'
import { copyOperation } from './operation-files.ts'
import { workInOwnIndex, type OwnIndex } from './own-index.ts'
import {
  assertUnmoved,
  checkOut,
  findElsewhere,
  isBranch,
  moveRefs,
  readHead,
  reversed,
  type RefMove,
  type RunGit,
} from './ref-moves.ts'
import { replaceText, type NewText } from './replace-text.ts'
import type { FileStep, HeldFile, Swap } from './swap-files.ts'
import { lookMarkOf, type ChosenFile } from './swap-jobs.ts'
import { createSwapThread } from './swap-thread.ts'

/**
 * The one way in which Orvane changes the refs, the index and the files of a checkout. Somebody may be working there with a
 * git of their own, so they see all of a change or nothing of it:
 *
 *   prepare    the next index and the new files, beside the checkout; nobody waits
 *   lock       git's own index.lock; whoever comes now is told, or waits
 *   compare    index and files are still what the change was prepared for; else prepare anew
 *   swap       files in place, then the index, then the refs, all or none
 *   let go
 *
 * In this order a commit that began earlier finds its branch moved or the index locked: none has the new parent and the old
 * files. A journal says what is being changed. `finishChanges` completes or takes back what a crash has cut off.
 */
export interface CheckoutWriter {
  /** Fails, and changes nothing, where git does: when a ref has moved, or when something staged is in the way. */
  change(worktreePath: string, change: CheckoutChange, options?: ChangeOptions): Promise<ChangeOutcome>
  /** Gives files second names, under which they can go to the trash while they stay in their places. */
  hold(worktreePath: string, paths: readonly string[]): Promise<HeldFiles>
  /**
   * For a git command that others must not disturb. It works in a copy of the index, which takes the place of the checkout's
   * afterwards, also when the command fails. Until then nobody else can stage or commit there. Our own changes wait for it,
   * unless it `isLong`, as a commit with its hooks: then they are told that the index is locked.
   */
  withOwnIndex<Result>(
    worktreePath: string,
    work: (index: OwnIndex) => Promise<Result>,
    options?: { isLong?: boolean },
  ): Promise<Result>
  /**
   * Gives a file another text, unless it changes after `prepare` has read it: then it answers false. What a program still
   * writes into the old file is brought along. The index may be locked.
   */
  replaceText(worktreePath: string, path: string, prepare: () => Promise<NewText>): Promise<boolean>
  /** An empty folder of a checkout's git folder. It goes with the scope, or else at the next start. */
  openFolder(worktreePath: string): Promise<CheckoutFolder>
  /** Before any agent gets a prompt there. */
  finishChanges(worktreePath: string): Promise<void>
  dispose(): void
}

export interface HeldFiles extends AsyncDisposable {
  /** In the order of the paths. */
  files: readonly HeldFile[]
}

export interface CheckoutFolder extends AsyncDisposable {
  place: Place
  folder: string
}

export interface CheckoutChange {
  /** For the reflogs. */
  reason: string
  /** Each moves only while it is where it was seen. */
  refs?: readonly RefMove[]
  /** What has to be checked out: a branch by its full name, or a commit. It fails where somebody has switched meanwhile. */
  whileOn?: string
  /** The full name of the branch, or the commit, that is checked out afterwards. */
  head?: string
  /** A git folder: what it keeps of a paused operation, or that it keeps nothing, holds for the checkout afterwards. */
  operationOf?: string
  /** Makes the next index from a copy of the present one. Is called again when another git has written that meanwhile. */
  prepare: (draft: Draft) => Promise<FilesToChange>
  /** The old files are in the trash, and with them whatever somebody still writes there. */
  keepsOldFiles?: true
}

export interface Draft {
  /**
   * Git with the next index. Its working tree is a folder of its own that holds nothing but what is to come: whatever git
   * writes there takes the place of the checkout's file.
   */
  stage: RunGit
  /** The working tree of `stage`. */
  folder: string
  /** Git with the next index and the checkout's own files, for reading them. */
  inPlace: RunGit
  /** The next index, for those who run git by other means. */
  env: { GIT_INDEX_FILE: string }
  /** For an index besides. */
  spare: { GIT_INDEX_FILE: string }
}

/**
 * `follow-index`: each file whose entry changes; a local edit of one refuses the change. Otherwise the paths that change,
 * or those that do so whatever their entries say.
 */
export type FilesToChange = 'follow-index' | readonly ChosenFile[] | { besidesIndex: readonly ChosenFile[] }

export interface ChangeOptions {
  env?: NodeJS.ProcessEnv
  /** Ends the preparation. */
  signal?: AbortSignal
  /** Where the caller knows it. */
  place?: Place
}

/** Nothing was changed. */
export interface ChangeRefusal {
  is: 'refused'
  because: 'index-locked' | 'edited-meanwhile' | 'in-the-way'
  path: string
}

export type ChangeOutcome = { is: 'done' } | ChangeRefusal

/** After that many it is prepared under the lock, since somebody there writes the index without a pause. */
const freeAttempts = 2

const firstRetryMs = 1000
const longestRetryMs = 60_000

/** Hooks and watchers of the checkout have nothing to do with a draft, and a submodule is somebody else's. */
const withoutHooks = ['-c', `core.hooksPath=${devNull}`]
const draftConfigs = [
  ...withoutHooks,
  ...[
    'core.fsmonitor=false',
    'core.splitIndex=false',
    'core.safecrlf=false',
    'diff.autoRefreshIndex=true',
    'submodule.recurse=false',
  ].flatMap((each) => ['-c', each]),
]

interface Prepared {
  steps: FileStep[]
  /** The size of the next index, in bytes. */
  size: number
  followsIndex: boolean
  /** Files with edits, so that the index knows nothing of them. */
  edited: string[]
}

export function createCheckoutWriter({
  provider,
  logger,
}: {
  provider: CliGitProvider
  logger: ScopedLogger
}): CheckoutWriter {
  const queue = createKeyedQueue()
  const thread = createSwapThread()
  const lateWords = createLateWords({ thread, logger })
  /** The folders of changes that are under way here. */
  const active = new Set<string>()
  /** The next tries, by git folder. */
  const retries = new Map<string, NodeJS.Timeout>()
  const renewal = setInterval(() => {
    const now = new Date()
    for (const folder of active) void utimes(lockMarkOf(folder), now, now).catch(() => {})
  }, signRenewalMs).unref()

  const gitIn =
    (
      cwd: string,
      env?: NodeJS.ProcessEnv,
      more?: Pick<GitRunOptions, 'bringing' | 'cancellation' | 'configs'>,
    ): RunGit =>
    async (args, { stdin, env: ofCommand } = {}) => {
      const options = { ...more, cwd, env: { ...env, ...ofCommand }, stdin, encoding: 'latin1', timeout: 0 } as const
      return (await provider.git.run(options, ...args)).stdout
    }

  async function locate(worktreePath: string): Promise<Place> {
    const facts = ['--show-toplevel', '--absolute-git-dir', '--show-object-format', '--git-path', 'hooks']
    const { stdout } = await provider.git.run({ cwd: worktreePath }, 'rev-parse', ...facts)
    const [root = '', gitDir = '', format, hooks = ''] = stdout.split(/\r?\n/)
    return {
      root: normalizePath(root),
      gitDir: normalizePath(gitDir),
      hooks: resolvePath(worktreePath, hooks),
      hashLength: format === 'sha256' ? 32 : 20,
    }
  }

  /**
   * On the file system of the files, so that they can be moved, and where git doesn't look. Without files it lies in the git
   * folder: a hook may clean the checkout.
   */
  async function makeFolder({ root, gitDir }: Place, { hasFiles = true } = {}): Promise<string> {
    const name = `${changeFolderPrefix}${process.pid}-${randomBytes(6).toString('hex')}`
    const [ofFiles, ofGit] = await Promise.all([stat(root), stat(gitDir)])
    const isBeside = !hasFiles || ofFiles.dev === ofGit.dev
    const folder = isBeside ? `${gitDir}/${name}` : `${root}/.${name}`
    active.add(folder)
    await mkdir(`${folder}/next`, { recursive: true, mode: 0o700 })
    if (!isBeside) await writeFile(`${folder}/.gitignore`, '*\n')
    await mkdir(`${folder}/kept`)
    await writeOwner(folder)
    await writeFile(lockMarkOf(folder), lockMarkOf(folder))
    return folder
  }

  async function removeFolder(folder: string): Promise<void> {
    await removeChangeFolder(folder).catch((err: unknown) =>
      logger.warn('the remains of a change of a checkout were not removed', { folder, err }),
    )
    active.delete(folder)
  }

  const keepFolder = async (folder: string) => ({ kept: await keepChangeFolder(folder) })

  async function prepare(
    place: Place,
    folder: string,
    change: CheckoutChange,
    { env, signal }: ChangeOptions,
  ): Promise<Prepared | ChangeRefusal> {
    const { root, gitDir, hashLength } = place
    const [before, draft] = [`${folder}/before`, `${folder}/draft`]
    const drafting = { configs: draftConfigs, cancellation: signal }
    const inPlace = gitIn(root, { ...env, GIT_INDEX_FILE: draft }, drafting)
    const copyIndexes = async () => {
      await copyWholeIndex(gitIn(root), gitDir, before)
      await copyIndex(before, draft)
      thread.expect({ files: 0, indexBytes: 2 * ((await unlessMissing(stat(draft)))?.size ?? 0) })
    }
    const next = `${folder}/next`
    const staging = { ...env, GIT_INDEX_FILE: draft, GIT_DIR: gitDir, GIT_WORK_TREE: next }
    const [current, filters] = await Promise.all([
      change.whileOn === undefined ? undefined : readHead(gitIn(root)),
      readFilters(provider, root),
      copyIndexes(),
    ])
    if (current !== change.whileOn) throw new Error('Another branch was checked out there meanwhile. Try again.')
    const configs = [...draftConfigs, ...filters.flatMap(([key, value]) => ['-c', `${key}=${value}`])]
    const stage = gitIn(next, staging, { ...drafting, configs })
    const files = await change.prepare({
      stage,
      inPlace,
      folder: next,
      env: { GIT_INDEX_FILE: draft },
      spare: { GIT_INDEX_FILE: `${folder}/spare` },
    })

    if (change.operationOf !== undefined) await copyOperation(change.operationOf, `${folder}/operation`, gitIn(root))
    const followsIndex = !Array.isArray(files)
    const besides = typeof files === 'object' && 'besidesIndex' in files ? files.besidesIndex : []
    const size = (await unlessMissing(stat(draft)))?.size ?? 0
    const plan = { root, folder, hashLength, chosen: Array.isArray(files) ? files : undefined, besides }
    const { steps, refused, doubtful } = await thread.run('planSwap', plan, {
      files: Array.isArray(files) ? files.length : besides.length,
      indexBytes: 2 * size,
    })
    if (refused) return { is: 'refused', ...refused }
    const edited = await findEdited(place, folder, doubtful)
    const known = new Set(besides.flatMap(({ path, facts }) => (facts === undefined ? [] : [path])))
    const inTheWay = steps.find(({ path, seen }) => seen !== null && edited.has(path) && !known.has(path))
    if (inTheWay) return { is: 'refused', because: 'edited-meanwhile', path: inTheWay.path }
    const { reason, head, operationOf } = change
    const hasOperation = operationOf !== undefined
    const moves = movesOf(change)
    const journal: Journal = {
      version: 1,
      reason,
      steps,
      time: Date.now(),
      isDated: true,
      moves,
      head,
      followsIndex,
      hasOperation,
    }
    const ready = { folder, steps, journal: JSON.stringify(journal) }
    await thread.run('makeReady', ready, { files: steps.length, indexBytes: 0 })
    return { steps, size, followsIndex, edited: [...edited, ...besides.map(({ path }) => path)] }
  }

  /** Finds the doubtful files that are not what the index says, also where git was told to overlook that. */
  async function findEdited({ root }: Place, folder: string, doubtful: readonly string[]): Promise<Set<string>> {
    await writeFile(lookMarkOf(folder), '')
    if (doubtful.length === 0) return new Set()
    const git = gitIn(root, { GIT_INDEX_FILE: `${folder}/plain` }, { configs: draftConfigs })
    const list = ['diff', '--name-only', '--no-renames', '--ignore-submodules', '--diff-filter=d', '-z', '--']
    const lists = lookupBatches(doubtful.map(readableName), list).map((paths) => git([...list, ...paths]))
    return new Set((await Promise.all(lists)).flatMap(splitNul))
  }

  /** Under the lock. */
  async function carryOut(
    place: Place,
    folder: string,
    { steps, size, followsIndex, edited }: Prepared,
    change: CheckoutChange,
  ): Promise<ChangeOutcome> {
    const { refs = [], head, whileOn, reason, keepsOldFiles, operationOf } = change
    const { root, gitDir, hooks, hashLength } = place
    const moves = movesOf(change)
    const swap = { root, folder, steps, time: Date.now() }
    const git = gitIn(root)
    const hadIndex = await isThere(`${folder}/before`)
    const takeAllBack = async () => {
      const left = await takeBack(thread, { swap, git: (env) => gitIn(root, env) })
      if (left.length === 0) return rm(journalOf(folder), { force: true })
      // The mark of the lock moves with the folder.
      await releaseIndexLock(gitDir, lockMarkOf(folder))
      logger.warn('what was written while files were replaced is kept', { left, ...(await keepFolder(folder)) })
    }
    // Files go back only with index and refs: a half, or its next commit, would undo the other half.
    let isStuck = false
    try {
      const { refused } = await thread.run(
        'carryOut',
        { swap, hashLength, edited },
        { files: steps.length, indexBytes: size },
      )
      if (refused) {
        // Somebody may have written into a new file before it went again.
        await takeAllBack()
        return { is: 'refused', ...refused }
      }
      await placeIndex(`${folder}/index`, gitDir)
      const done: (() => Promise<void>)[] = []
      // Whose code a checkout holds is told by its refs, and the hook of their move may start what has just come.
      const next = head ?? whileOn
      const to = next !== undefined && isBranch(next) ? refs.find(({ ref }) => ref === next)?.to : next
      const branch = next?.startsWith(headsPrefix) ? next.slice(headsPrefix.length) : undefined
      const bringing = to && steps.length > 0 ? { revision: to, branch } : undefined
      // Where no hook can run, nobody has to find out whose code that would be.
      const configs = (await isThere(`${hooks}/reference-transaction`)) ? undefined : withoutHooks
      const refGit = gitIn(root, undefined, { bringing, configs })
      try {
        // Else that is looked at last.
        if (head === undefined) await assertUnmoved(git, refs)
        await moveRefs(refGit, moves, reason).catch(async (err: unknown) => {
          // A hook may fail after the refs have moved.
          if ((await findElsewhere(git, moves)) !== undefined) throw err
        })
        done.push(() => moveRefs(refGit, moves.map(reversed), reason))
        if (head !== undefined) {
          const before = whileOn ?? (await readHead(git))
          await checkOut(refGit, head, reason, before)
          done.push(() => checkOut(refGit, before, reason, head))
          // A branch that is not checked out may move until the last moment.
          await assertUnmoved(git, refs)
        }
        if (operationOf !== undefined) {
          await copyOperation(gitDir, `${folder}/operation-before`, git)
          done.push(() => copyOperation(`${folder}/operation-before`, gitDir, git))
          await copyOperation(`${folder}/operation`, gitDir, git)
        }
      } catch (err) {
        isStuck = true
        for (const takeStepBack of done.toReversed()) await takeStepBack()
        await (hadIndex ? placeIndex(`${folder}/before`, gitDir) : rm(`${gitDir}/index`))
        isStuck = false
        throw err
      }
    } catch (err) {
      if (!isStuck) await takeAllBack()
      throw err
    }
    // Old files in the trash are nobody's loss, so no start needs to look at them.
    const endJournal = () => rm(journalOf(folder), { force: true })
    await (keepsOldFiles ? endJournal() : writeFile(doneMarkOf(folder), '').catch(endJournal))
    watchOldFiles({
      place,
      swap: keepsOldFiles ? { ...swap, steps: [] } : swap,
      moves,
      followsIndex: followsIndex || steps.length === 0,
      git: (env) => gitIn(root, env),
    })
    return { is: 'done' }
  }

  function watchOldFiles(done: DoneChange): void {
    const { folder } = done.swap
    lateWords.watch(done, async (isWhole) => {
      if (!isWhole) logger.warn('what was written while files were replaced is kept', await keepFolder(folder))
      await removeFolder(folder)
    })
  }

  async function changeNow(
    worktreePath: string,
    change: CheckoutChange,
    options: ChangeOptions,
  ): Promise<ChangeOutcome> {
    const place = options.place ?? (await locate(worktreePath))
    const { gitDir } = place
    await lateWords.settle(gitDir)
    await finish(place)
    for (let attempt = 0; ; attempt++) {
      const folder = await makeFolder(place)
      let isLocked = false
      let isDone = false
      const lock = async () => (isLocked ||= await takeIndexLock(gitDir, lockMarkOf(folder)))
      const locked: ChangeRefusal = { is: 'refused', because: 'index-locked', path: indexLockOf(gitDir) }
      try {
        if (attempt === freeAttempts && !(await lock())) return locked
        const stamp = await readStamp(gitDir)
        const prepared = await prepare(place, folder, change, options)
        if ('is' in prepared) return prepared
        if (!(await lock())) return locked
        if ((await readStamp(gitDir)) !== stamp) continue
        const outcome = await carryOut(place, folder, prepared, change)
        isDone = outcome.is === 'done'
        return outcome
      } finally {
        // What could not be taken back, such as a file that a program holds open, is left locked, as after a crash.
        const isHalf = !isDone && (await isThere(journalOf(folder)))
        if (isLocked && !isHalf) await releaseIndexLock(gitDir, lockMarkOf(folder))
        if (isHalf) {
          active.delete(folder)
          finishLater(worktreePath, place)
        } else if (!isDone) await removeFolder(folder)
      }
    }
  }

  /** A file that a program holds open can't be given back until that lets go. */
  function finishLater(worktreePath: string, place: Place, afterMs = firstRetryMs): void {
    if (retries.has(place.gitDir)) return
    const timer = setTimeout(() => {
      retries.delete(place.gitDir)
      const finishing = queue.run(normalizePath(worktreePath), () => finish(place))
      void finishing.catch((err: unknown) => {
        logger.warn('a change of a checkout could not be taken back yet', { root: place.root, err })
        finishLater(worktreePath, place, Math.min(afterMs * 2, longestRetryMs))
      })
    }, afterMs).unref()
    retries.set(place.gitDir, timer)
  }

  async function finish(place: Place): Promise<void> {
    for (const folder of await listChangeFolders(place)) {
      if (active.has(folder)) continue
      const git = (env?: NodeJS.ProcessEnv) => gitIn(place.root, env)
      const outcome = await finishCutOffChange(folder, place, { git, thread, removeFolder })
      // Another back end is at work, or a git that our predecessor has started. Either may be cut off, and leave its lock.
      if (outcome === 'left' && (await isThere(folder))) finishLater(place.root, place)
      if (outcome !== 'left') logger.info(`a change of a checkout that was cut off is ${outcome}`, { root: place.root })
    }
  }

  function announce(worktreePath: string, { refs = [], head, operationOf }: CheckoutChange): void {
    const kinds = new Set<RepositoryChange>(refs.flatMap(({ ref }) => refChangeKind(ref) ?? []))
    if (operationOf !== undefined) kinds.add('pausedOp').add('stash')
    const movesHead = head !== undefined || kinds.has('heads')
    provider.hooks.cache.onReset(worktreePath, 'status', ...(movesHead ? (['branches'] as const) : []))
    const ofHead = ['head', 'heads', 'worktrees', 'worktreeHead'] as const
    const names = refs.length > 0 && head === undefined ? refs.map(({ ref }) => ref) : undefined
    provider.announceWrite(
      worktreePath,
      [...new Set(['index' as const, ...kinds, ...(movesHead ? ofHead : [])])],
      names,
    )
  }

  return {
    change: (worktreePath, change, options = {}) =>
      queue.run(normalizePath(worktreePath), () =>
        provider.git.asOne(async () => {
          let outcome: ChangeOutcome | undefined
          try {
            const work = () => changeNow(worktreePath, change, options)
            return (outcome = await provider.indexRefresher.refreshAfter(worktreePath, work))
          } catch (err) {
            throw recognizeFileFailure(err, worktreePath) ?? err
          } finally {
            if (outcome?.is !== 'refused') announce(worktreePath, change)
          }
        }),
      ),
    async hold(worktreePath, paths) {
      const place = await locate(worktreePath)
      const folder = await makeFolder(place)
      try {
        const job = { folder, root: place.root, paths }
        const files = await thread.run('holdFiles', job, { files: paths.length, indexBytes: 0 })
        return { files, [Symbol.asyncDispose]: () => removeFolder(folder) }
      } catch (err) {
        await removeFolder(folder)
        throw err
      }
    },
    withOwnIndex: (worktreePath, work, { isLong } = {}) =>
      provider.git.asOne(async () => {
        const place = await locate(worktreePath)
        const inTurn = <Answer>(job: () => Promise<Answer>) => queue.run(normalizePath(worktreePath), job)
        const settle = async () => {
          await lateWords.settle(place.gitDir)
          await finish(place)
        }
        const workThere = async () => {
          const folder = await makeFolder(place, { hasFiles: false })
          try {
            return await provider.indexRefresher.refreshAfter(worktreePath, async () => {
              if (!(await takeIndexLock(place.gitDir, lockMarkOf(folder)))) throw indexLocked(indexLockOf(place.gitDir))
              return workInOwnIndex({ place, folder, thread, git: (env) => gitIn(place.root, env) }, work)
            })
          } finally {
            await removeFolder(folder)
            provider.hooks.cache.onReset(worktreePath, 'status')
            provider.announceWrite(worktreePath, ['index'])
          }
        }
        if (!isLong) return inTurn(() => settle().then(workThere))
        await inTurn(settle)
        return workThere()
      }),
    replaceText: (worktreePath, path, prepareText) =>
      queue.run(normalizePath(worktreePath), async () => {
        const place = await locate(worktreePath)
        await lateWords.settle(place.gitDir)
        const folder = await makeFolder(place)
        let swap: Swap | undefined
        try {
          swap = await replaceText({ root: place.root, folder }, path, prepareText)
        } finally {
          if (!swap) await removeFolder(folder)
        }
        if (swap) watchOldFiles({ place, swap, moves: [], followsIndex: false, git: (env) => gitIn(place.root, env) })
        return swap !== undefined
      }),
    async openFolder(worktreePath) {
      const place = await locate(worktreePath)
      const folder = await makeFolder(place)
      return { place, folder, [Symbol.asyncDispose]: () => removeFolder(folder) }
    },
    async finishChanges(worktreePath) {
      await provider.git.whenSettled(worktreePath)
      // Nearly always there is nothing to do, and no git needs to start to see that.
      const gitDir = await resolveGitDirUris(worktreePath)
      const folders = gitDir ? await listChangeFolders({ root: worktreePath, gitDir: gitDir.uri }) : []
      const others = folders.filter((folder) => !active.has(folder))
      if (others.length === 0) return
      await Promise.all(others.map(awaitOwner))
      await queue.run(normalizePath(worktreePath), async () => finish(await locate(worktreePath)))
    },
    dispose() {
      clearInterval(renewal)
      retries.forEach((timer) => clearTimeout(timer))
      lateWords.dispose()
      thread.dispose()
    },
  }
}

const movesOf = ({ refs = [] }: CheckoutChange) => refs.filter(({ from, to }) => from !== to)

/** Git replaces the file whenever it changes it. */
async function readStamp(gitDir: string): Promise<string> {
  const stats = await unlessMissing(stat(`${gitDir}/index`, { bigint: true }))
  return stats ? `${stats.ino} ${stats.size} ${stats.mtimeNs} ${stats.ctimeNs}` : 'none'
}
