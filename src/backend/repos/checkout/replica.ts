import { hash } from 'node:crypto'
// oxlint-disable-next-line no-restricted-imports -- the source is checked first
import { constants, copyFile, mkdir, readlink, rm, symlink, writeFile } from 'node:fs/promises'
import type { PathLike } from 'node:fs'
import { posix } from 'node:path'
import { isCancellation } from '#common/async/cancellation.ts'
import { readOutsideFile, refuseOwnFile } from '#backend/foundation/files/outside-files.ts'
import { ancestorsOf } from '#backend/git/paths.ts'
import { copyIndex, maxIndexBytes } from '#backend/git/process/copy-index.ts'
import { readDotGitFile } from '#backend/git/providers/paused-operations/markers.ts'
import { headsPrefix } from '#backend/git/records/ref-names.ts'
import { settleFiles } from '#backend/git/providers/worktrees/settle-files.ts'
import { commandFailed } from '../errors/git-command-error.ts'
import { configEnvironment } from '../facade/config-environment.ts'
import type { GitLibrary } from '../library/git-library.ts'
import type { RepositoryHandle } from '../library/repository-handle.ts'
import type { CheckoutChange, CheckoutFolder, Draft } from './checkout-change.ts'
import { splitNul } from '#backend/git/parsers/split-nul.ts'
import { parseIndex } from './index-file.ts'
import { copyOperation, keepsRefsInTables } from './operation-files.ts'
import { readFilters, readOwnSettings, tellHook, writeHooks, type CheckoutHook } from './person-programs.ts'
import { isBranch, readRefs, type RunGit } from './ref-moves.ts'
import { registerReplica } from './replica-places.ts'
import { collapseIndex, leaveOut, markFiles } from './sparse-index.ts'
import { factsOf, placeOf, statsOf } from './swap-files.ts'
import type { ChosenFile } from './swap-jobs.ts'
import { bringTree, throwUnlessDone } from './tree-moves.ts'
import { changeEntries, copyWholeIndex } from './whole-index.ts'

/** Somebody may commit, or write into the same files, before the result comes. */
const maxAttempts = 4
const maxComparedBytes = 256 * 1024 * 1024

/**
 * For a git command that merges, replays or resets in many steps. It works in a replica of the checkout, with the same
 * commit, index, edits and paused operation, and what it leaves there, conflicts too, comes into the checkout in one step.
 * When the work fails, nothing has changed.
 */
export async function workInReplica<Result>(
  lib: GitLibrary,
  repo: RepositoryHandle,
  /** Runs once the result has come. */
  hook: CheckoutHook | undefined,
  work: (there: RepositoryHandle) => Promise<Result>,
  /** Files besides the edited ones that have to lie there, with one character for each byte. */
  needed: readonly string[] = [],
): Promise<Result> {
  const [from] = await repo.refs.resolveCommits(['HEAD'])
  // Before the first commit, there is none that could take something away.
  if (!from) return work(repo)
  for (let attempt = 1; ; attempt++) {
    await using folder = await lib.checkouts.openFolder(repo.path)
    using replica = await createReplica(lib, folder, needed)
    const isLast = attempt === maxAttempts
    const worked = await work(replica.repo).then(
      (result) => ({ result }),
      async (err: unknown) => {
        await replica.dropAutostash()
        // Its commit and its index may be of two moments, so that git finds changes which nobody has made.
        if (isLast || isCancellation(err) || !(await replica.isOutdated())) throw err
        return undefined
      },
    )
    if (!worked) continue
    const { to, change } = await replica.readChange()
    const outcome = await lib.checkouts
      .change(repo.path, change, { place: folder.place })
      .catch(async (err: unknown) => {
        if (!(await replica.isOutdated())) throw err
        if (isLast)
          throw commandFailed('Somebody goes on committing there, so nothing was changed. Try again in a while.')
        return undefined
      })
    if (outcome?.is === 'done') {
      if (hook && from !== to) await replica.tell(hook, to)
      return worked.result
    }
    await replica.dropAutostash()
    if (outcome && (isLast || outcome.because === 'in-the-way')) throwUnlessDone(outcome)
  }
}

/** What an edited file was when the replica got it. */
interface Copied {
  facts: string | null
  content: string | null
}

async function createReplica(
  lib: GitLibrary,
  { place: { root, gitDir, hashLength }, folder }: CheckoutFolder,
  needed: readonly string[],
) {
  const [path, ownGitDir] = [`${folder}/files`, `${folder}/git`]
  const gitIn =
    (cwd: string, env?: NodeJS.ProcessEnv): RunGit =>
    async (args, { stdin, env: more } = {}) => {
      const options = { cwd, env: { ...env, ...more }, stdin, encoding: 'latin1', timeout: 0 } as const
      return (await lib.provider.git.run(options, ...args)).stdout
    }
  const git = gitIn(root)

  await mkdir(path)
  await mkdir(ownGitDir)
  const copyChanges = async () => {
    await copyWholeIndex(git, gitDir, `${ownGitDir}/index`)
    return readChanges(git, { GIT_INDEX_FILE: `${ownGitDir}/index` })
  }
  const [there, changes, filters, hooks, commonDir, stash, isSparse] = await Promise.all([
    readPosition(git),
    copyChanges(),
    readFilters(lib.provider, root),
    writeHooks(git, root, `${folder}/hooks`),
    lib.provider.findCommonGitDir(root),
    readStash(git),
    lib.provider.git.supports('git:checkout-index:sparse'),
  ])
  const settings = [
    ...filters,
    hooks,
    ...['submodule.recurse', 'core.fsmonitor', 'core.splitIndex', 'index.sparse'].map((key) => [key, 'false'] as const),
  ]
  if (isSparse) settings.push(['core.sparseCheckout', 'true'], ['core.sparseCheckoutCone', 'true'])
  using closing = new DisposableStack()
  closing.defer(registerReplica(path, root))
  closing.defer(lib.provider.git.adaptEnvironment(path, (env) => ({ ...env, ...configEnvironment(settings, env) })))
  closing.defer(() => lib.close(path))
  const inside = gitIn(path)
  const resolve = async (run: RunGit, name: string) => (await run(['rev-parse', '--verify', name])).trim()

  // A worktree to git, but one that no list has.
  const { commit: head, name: whileOn } = there
  const hasTables = keepsRefsInTables(gitDir)
  const pointers = {
    commondir: commonDir,
    gitdir: `${path}/.git`,
    HEAD: hasTables ? `ref: ${headsPrefix}.invalid` : head,
  }
  for (const [name, text] of Object.entries(pointers)) await writeFile(`${ownGitDir}/${name}`, `${text}\n`)
  await writeFile(`${path}/.git`, `gitdir: ${ownGitDir}\n`)
  if (hasTables) {
    await mkdir(`${ownGitDir}/reftable`)
    await inside(['update-ref', '--no-deref', 'HEAD', head])
  }
  settings.push(...(await readOwnSettings(lib.provider, root, path, settings)))
  await copyOperation(gitDir, ownGitDir, git)
  if (statsOf(`${gitDir}/modules`)) await symlink(`${gitDir}/modules`, `${ownGitDir}/modules`, 'junction')

  const rebased = await readRebasedBranch(ownGitDir)
  if (rebased !== undefined) await writeRebasedBranch(ownGitDir, 'detached HEAD')
  const branch = [rebased, whileOn].find((name) => name !== undefined && isBranch(name))
  const tip = branch === whileOn ? head : branch && (await resolve(git, branch))

  if (isSparse) {
    await mkdir(`${ownGitDir}/info`)
    const paths = [...changes.edited, ...changes.staged, ...changes.conflicted, ...needed]
    const folders = new Set(paths.flatMap((each) => [...ancestorsOf(each)]))
    const cone = coneOf(folders)
    await writeFile(`${ownGitDir}/info/sparse-checkout`, cone ?? '/*\n', 'latin1')
    const whole = parseIndex(await readOutsideFile(`${ownGitDir}/index`, { maxBytes: maxIndexBytes }), hashLength)
    if (whole.hasAnnounced) await leaveOut(inside, whole, folders)
    else {
      // The index has a single entry for each folder that is not laid down.
      settings.push(['index.sparse', 'true'])
      const index = cone && (await collapseIndex(inside, head, whole, folders))
      if (index) await writeFile(`${ownGitDir}/index`, index)
      else await inside(['sparse-checkout', 'reapply'])
    }
  }
  await inside(['checkout-index', '--all', '--force', '--index', '--quiet'], { env: { GIT_LFS_SKIP_SMUDGE: '1' } })
  await settleFiles(path, { exec: inside })
  const copied = new Map<string, Copied>()
  for (const edited of changes.edited) {
    const found = statsOf(placeOf(root, edited))
    const facts = found && !found.isDirectory() ? factsOf(found) : null
    await copyOver(root, path, edited)
    copied.set(edited, { facts, content: await identify(placeOf(path, edited)) })
  }
  const before = await readTree(inside, ownGitDir, head, changes)

  async function prepare(draft: Draft, after: IndexTree & { edited: ReadonlySet<string> }) {
    const { inPlace, folder: next } = draft
    const takeOut = before.conflicts.map((entry) => `0 ${entry.split(' ')[1]}\t${pathOf(entry)}`)
    if (takeOut.length > 0) await changeEntries(inPlace, takeOut)
    await bringTree(before.tree, after.tree)(draft)
    if (after.conflicts.length > 0) await changeEntries(inPlace, after.conflicts)
    // What was staged is seen, also where git was told to overlook the file. It has to be once it is no longer staged.
    const unstaged = changes.staged.intersection(after.edited).difference(new Set(after.conflicts.map(pathOf)))
    for (const mark of unstaged.size > 0 ? ['--no-skip-worktree', '--no-assume-unchanged'] : [])
      await markFiles(inPlace, mark, unstaged)

    const files: ChosenFile[] = []
    for (const edited of new Set([...copied.keys(), ...after.edited])) {
      const earlier = copied.get(edited)
      const stays = earlier !== undefined && earlier.content === (await identify(placeOf(path, edited)))
      if (!stays) await copyOver(path, next, edited)
      files.push({ path: edited, facts: earlier?.facts, stays })
    }
    return { besidesIndex: files }
  }

  const opened = closing.move()
  return {
    repo: lib.forRepo(path),
    tell: (hook: CheckoutHook, to: string) => tellHook(git, root, hook, head, to),
    /** Git had put edits aside there that have never left the checkout. */
    async dropAutostash() {
      const isNew = (await readStash(git)) !== stash
      if (isNew && (await git(['log', '-1', '--format=%s', 'refs/stash'])).includes('autostash'))
        await git(['stash', 'drop', '--quiet'])
    },
    /** Whether somebody has committed, or switched, since it was made. */
    async isOutdated() {
      const { commit, name } = await readPosition(git)
      return name !== whileOn || commit !== head || (branch !== undefined && (await resolve(git, branch)) !== tip)
    },
    async readChange(): Promise<{ to: string; change: CheckoutChange }> {
      const [{ commit: to, name: switched }, left, reason] = await Promise.all([
        readPosition(inside),
        readChanges(inside),
        inside(['log', '--walk-reflogs', '-1', '--format=%gs', 'HEAD']).catch(() => ''),
      ])
      const tree = await readTree(inside, ownGitDir, to, left)
      const isRebasing = (await readRebasedBranch(ownGitDir)) !== undefined
      if (isRebasing && branch) await writeRebasedBranch(ownGitDir, branch)
      // It may have switched to another branch.
      const then = isBranch(switched) ? switched : isRebasing ? to : (branch ?? to)
      const from = then === branch && !isRebasing ? tip! : to
      const change: CheckoutChange = {
        reason: reason.trim() || 'reset',
        whileOn,
        refs: [
          ...(isBranch(then) ? [{ ref: then, from, to }] : []),
          ...(branch && branch !== then ? [{ ref: branch, from: tip!, to: tip! }] : []),
        ],
        head: then === whileOn ? undefined : then,
        operationOf: ownGitDir,
        prepare: (draft) => prepare(draft, { ...tree, edited: left.edited }),
      }
      return { to, change }
    },
    [Symbol.dispose]: () => opened.dispose(),
  }
}

/**
 * Git merges and replays the other files in the index alone, and lays down those that get conflicts. The whole folders of
 * the paths, since git compares each file of the checkout with each single path.
 */
function coneOf(folders: ReadonlySet<string>): string | undefined {
  // The list has one a line.
  if ([...folders].some((folder) => folder.includes('\n'))) return undefined
  const escaped = [...folders].map((folder) => folder.replaceAll(/[\\*?[]/g, String.raw`\$&`)).toSorted()
  return ['/*', '!/*/', ...escaped.flatMap((folder) => [`/${folder}/`, `!/${folder}/*/`])].join('\n') + '\n'
}

const rebaseFolders = ['rebase-merge', 'rebase-apply']

/** In full, or `detached HEAD`; nothing when no rebase is paused. */
async function readRebasedBranch(gitDir: string): Promise<string | undefined> {
  for (const folder of rebaseFolders) {
    const name = await readDotGitFile(gitDir, [folder, 'head-name'])
    if (name !== undefined) return name
  }
  return undefined
}

async function writeRebasedBranch(gitDir: string, name: string): Promise<void> {
  for (const folder of rebaseFolders)
    if (statsOf(`${gitDir}/${folder}/head-name`)) await writeFile(`${gitDir}/${folder}/head-name`, `${name}\n`)
}

/** An index whose conflicts are kept beside its tree: mode, hash, stage and path of each. */
interface IndexTree {
  tree: string
  conflicts: string[]
}

const pathOf = (entry: string) => entry.slice(entry.indexOf('\t') + 1)

interface Changes {
  /** Files that are not what the index has, conflicts among them. */
  edited: Set<string>
  /** What the index has, and the commit has not. */
  staged: Set<string>
  conflicted: Set<string>
}

async function readChanges(git: RunGit, env?: NodeJS.ProcessEnv): Promise<Changes> {
  const options = ['--porcelain=v2', '-z', '--untracked-files=no', '--no-renames', '--ignore-submodules=dirty']
  const entries = splitNul(await git(['status', ...options], { env })).map((line) => {
    const [kind, states = '', submodule = ''] = line.split(' ', 3)
    const path = line
      .split(' ')
      .slice(kind === 'u' ? 10 : 8)
      .join(' ')
    return {
      path,
      isConflict: kind === 'u',
      isStaged: kind === '1' && states[0] !== '.',
      isEdited: states[1] !== '.' && submodule[0] !== 'S',
    }
  })
  const pathsOf = (some: typeof entries) => new Set(some.map(({ path }) => path))
  return {
    edited: pathsOf(entries.filter(({ isEdited, isConflict }) => isEdited || isConflict)),
    staged: pathsOf(entries.filter(({ isStaged }) => isStaged)),
    conflicted: pathsOf(entries.filter(({ isConflict }) => isConflict)),
  }
}

/** What is checked out, and its commit. */
async function readPosition(git: RunGit): Promise<{ commit: string; name: string }> {
  const [commit = '', name = ''] = (await git(['rev-parse', 'HEAD', '--symbolic-full-name', 'HEAD'])).split(/\r?\n/)
  return { commit, name: isBranch(name) ? name : commit }
}

const readStash = async (git: RunGit) => (await readRefs(git, ['refs/stash'])).get('refs/stash')

async function readTree(
  git: RunGit,
  gitDir: string,
  commit: string,
  { staged, conflicted }: Changes,
): Promise<IndexTree> {
  if (staged.size + conflicted.size === 0) return { tree: commit, conflicts: [] }
  const conflicts = conflicted.size > 0 ? splitNul(await git(['ls-files', '--unmerged', '-z'])) : []
  const env = { GIT_INDEX_FILE: `${gitDir}/index` }
  if (conflicts.length > 0) {
    env.GIT_INDEX_FILE = `${gitDir}/merged`
    await copyIndex(`${gitDir}/index`, env.GIT_INDEX_FILE)
    const stdin = Buffer.from([...new Set(conflicts.map(pathOf))].map((path) => `${path}\0`).join(''), 'latin1')
    await git(['update-index', '--force-remove', '-z', '--stdin'], { env, stdin })
  }
  return { tree: (await git(['write-tree'], { env })).trim(), conflicts }
}

/** Copies a file from one folder to another, or that there is none. */
async function copyOver(from: string, to: string, path: string): Promise<void> {
  const [source, target] = [placeOf(from, path), placeOf(to, path)]
  const [stats, there] = [statsOf(source), statsOf(target)]
  const isFile = stats !== undefined && !stats.isDirectory()
  // Where no file is to come, a folder has those of other paths.
  if (there && (isFile || !there.isDirectory())) await rm(target, { force: true, recursive: true })
  if (!isFile) return
  await mkdir(placeOf(to, posix.dirname(path)), { recursive: true })
  if (stats.isSymbolicLink()) return symlink(await readlink(source, 'buffer'), target)
  await refuseOwnFile(source.toString())
  await copyFile(source, target, constants.COPYFILE_FICLONE)
}

/** Null when there is no file. */
async function identify(place: PathLike): Promise<string | null> {
  const stats = statsOf(place)
  if (!stats || stats.isDirectory()) return null
  if (stats.isSymbolicLink()) return `link ${await readlink(place, 'latin1')}`
  // One that can't be compared is taken for another.
  const content = await readOutsideFile(place.toString(), { maxBytes: maxComparedBytes }).catch(() => undefined)
  return content ? `${stats.mode & 0o100n} ${hash('sha1', content)}` : `${stats.ino} ${stats.mtimeNs}`
}
