import { pausedOperationName } from '#backend/git/errors/paused-operation-errors.ts'
import type { GitPausedOperationStatus } from '#backend/git/providers/paused-operations/types.ts'
import { workInReplica } from '../checkout/replica.ts'
import type { GitLibrary } from '../library/git-library.ts'
import type { RepositoryHandle } from '../library/repository-handle.ts'
import { GitCommandError } from '../errors/git-command-error.ts'
import { untrackedInTheWay } from '../errors/reason-mappings.ts'
import { createGitExecPort, runGit } from '../facade/run-git.ts'
import { splitNul } from '#backend/git/parsers/split-nul.ts'
import { findUntrackedInTheWay } from '../facade/untracked-in-the-way.ts'
import { backupAuthor } from '../facade/workdir-backup.ts'

export interface AbortOutcome {
  stashed: boolean
  keptBranch?: string
}

/**
 * Gives up what is paused. Git resets the files then, and with them what somebody wrote beside the operation: that is put
 * back. Where it doesn't fit the branch, it stays in the stash. What was committed during a rebase stays on a branch.
 */
export async function abortOperation(lib: GitLibrary, repo: RepositoryHandle): Promise<AbortOutcome> {
  const abort = (bringsBack: boolean) =>
    workInReplica(lib, repo, undefined, (there) => abortThere(lib, there, { bringsBack }))
  return abort(true).catch((err: unknown) => {
    if (err instanceof EditsConflict) return abort(false)
    throw err
  })
}

/** Git leaves its marks of a conflict in the files then, for whoever commits next. */
class EditsConflict extends Error {}

async function abortThere(
  lib: GitLibrary,
  repo: RepositoryHandle,
  { bringsBack }: { bringsBack: boolean },
): Promise<AbortOutcome> {
  const operation = await repo.pausedOps.getPausedOperationStatus({ force: true })
  if (operation && isUnbegun(operation)) {
    await repo.pausedOps.abortPausedOperation({ quit: true })
    return { stashed: operation.autostash !== undefined }
  }
  const edits = operation && (await stashEdits(lib, repo, operation))
  let keptBranch: string | undefined
  let fits = false
  try {
    if (operation?.type === 'rebase') keptBranch = await keepNewCommits(lib, repo, operation)
    await repo.pausedOps.abortPausedOperation()
    if (edits !== undefined && bringsBack) {
      const applied = await repo.stash.applyStash(edits).catch(() => undefined)
      if (applied?.conflicted) throw new EditsConflict()
      fits = applied !== undefined
    }
  } catch (err) {
    // Git refuses where HEAD has left its commits: then the operation is over all the same.
    if (keptBranch !== undefined) await repo.branches.deleteLocalBranch(keptBranch).catch(() => {})
    if (edits !== undefined) await dropStash(repo, edits)
    throw err
  }
  const kept = keptBranch !== undefined && { keptBranch }
  if (edits === undefined) return { stashed: false, ...kept }
  return { stashed: !fits || !(await dropStash(repo, edits)), ...kept }
}

/**
 * Some files count as changed right after their checkout, for example those with line ends that their attributes don't allow.
 * Git then puts all changes aside for a rebase, refuses to begin, and can neither go on nor abort.
 */
const isUnbegun = ({ type, incoming, onto }: GitPausedOperationStatus): boolean =>
  type === 'rebase' && incoming.sha === undefined && onto === undefined

/** What git resets the files to. */
const targetOf = ({ type, incoming, start = 'HEAD' }: GitPausedOperationStatus): string =>
  (type === 'rebase' && incoming.sha) || start

/** Gives a branch to commits that the rebase didn't bring. One that it did keeps its author and their time. */
async function keepNewCommits(
  lib: GitLibrary,
  repo: RepositoryHandle,
  { incoming, onto, toEdit, wasEdited }: GitPausedOperationStatus,
): Promise<string | undefined> {
  if (incoming.sha === undefined || onto === undefined) return undefined
  const list = async (...revisions: string[]) => {
    const args = ['log', '--no-show-signature', '--format=%H %at %ae', `^${onto}`, ...revisions]
    return (await runGit(lib, repo.path, args)).stdout.split('\n').filter(Boolean)
  }
  const authorship = (line: string) => line.slice(line.indexOf(' '))
  const rebased = new Set((await list(incoming.sha)).map(authorship))
  const made = await list('HEAD', '--not', '--branches')
  const [head] = made[0]?.split(' ') ?? []
  const mayBeAmended = wasEdited || (toEdit !== undefined && head !== toEdit)
  if (head === undefined || (!mayBeAmended && made.every((line) => rebased.has(authorship(line))))) return undefined
  const branch = `during-rebase-${head.slice(0, 10)}`
  await repo.branches.createBranch(branch, head, { noTracking: true })
  return branch
}

/** Answers whether it is gone: a stash that git has made meanwhile lies on top of it. */
const dropStash = (repo: RepositoryHandle, sha: string): Promise<boolean> =>
  repo.stash.deleteStash('stash@{0}', sha).then(
    () => true,
    () => false,
  )

/**
 * Stashes what an abort would take away and the operation hasn't brought. The working tree stays as it is. Refuses where an
 * untracked file, which no stash would hold, stands in the place of one that comes back.
 */
async function stashEdits(
  lib: GitLibrary,
  repo: RepositoryHandle,
  operation: GitPausedOperationStatus,
): Promise<string | undefined> {
  const list = async (...args: string[]) => {
    const options = ['--name-only', '--no-renames', '--ignore-submodules', '-z']
    const { stdout } = await runGit(lib, repo.path, [args[0]!, ...options, ...args.slice(1)])
    return splitNul(stdout)
  }
  const { type, commit, start = 'HEAD' } = operation
  const listResolved = async () => {
    const { stdout } = await runGit(lib, repo.path, ['ls-files', '--resolve-undo', '-z'])
    return splitNul(stdout).map((entry) => entry.slice(entry.indexOf('\t') + 1))
  }
  const listIncoming = async () => {
    if (type !== 'merge') return commit && list('log', '-1', '-m', '--first-parent', '--format=', commit.sha)
    // Histories may have no common beginning.
    return list('diff', 'HEAD...MERGE_HEAD').catch(() => list('diff', 'HEAD', 'MERGE_HEAD'))
  }
  // After a conflict, git keeps the tree that it made of both sides, in which a file may have another name than in what came
  // in. Older ones don't. What conflicted may be deleted by now.
  const merged = await list('diff', 'HEAD', 'AUTO_MERGE').catch(() => undefined)
  const conflicted = await list('diff', '--diff-filter=U')
  const resolved = await listResolved()
  // What a rebase brings without a conflict is committed by the time it stops, as for edits.
  const isCommitted = type === 'rebase' && conflicted.length + resolved.length === 0
  const brought = new Set(merged || isCommitted ? [...(merged ?? []), ...resolved] : await listIncoming())
  const inIndex = new Set(await list('diff', '--cached', '--diff-filter=u'))
  const staged = [...inIndex.difference(brought)]
  // Git lists a conflicted file a second time, as a changed one.
  const changed = (await list('diff', '--diff-filter=u')).filter((path) => !conflicted.includes(path))
  const reset = start === 'HEAD' ? inIndex : new Set(await list('diff', '--cached', '--diff-filter=u', start))
  // All others leave alone what they don't reset, but refuse where such a file was changed again.
  const changedAgain = type === 'rebase' ? [] : changed.filter((path) => reset.has(path))
  const unstaged = type === 'rebase' ? changed : changedAgain

  const missing = await list('diff', '--diff-filter=D', targetOf(operation))
  const returning = type === 'rebase' ? missing : missing.filter((path) => reset.has(path))
  const port = createGitExecPort(lib, repo.path)
  const inTheWay = await findUntrackedInTheWay((args) => port.exec(args), returning)
  if (inTheWay !== undefined) throw new GitCommandError('LOCAL_CHANGES', untrackedInTheWay(inTheWay))
  if (staged.length + unstaged.length === 0) return undefined

  await using temporary = await repo.staging.createTemporaryIndex('current')
  const run = async (args: readonly string[], stdin?: string) =>
    (await runGit(lib, repo.path, args, { env: { ...backupAuthor, ...temporary.env }, stdin })).stdout.trim()
  const update = (paths: readonly string[]) =>
    run(['update-index', '--add', '--remove', '--replace', '-z', '--stdin'], paths.map((path) => `${path}\0`).join(''))
  const message = `Changes made during the ${pausedOperationName(type)}`
  const save = async (...parents: string[]) =>
    run(['commit-tree', await run(['write-tree']), ...parents.flatMap((parent) => ['-p', parent]), '-m', message])

  // Git writes no tree with conflicts. As both commits have them, they are no part of the stash.
  await update(conflicted)
  await repo.staging.unstageFiles(staged, { index: temporary })
  const before = await save('HEAD')
  // A stash has a second parent, for the index.
  const beforeIndex = await save(before)
  await update([...staged, ...unstaged])
  const edits = await save(before, beforeIndex)
  await repo.staging.stageFiles(changedAgain, { tracked: true })
  await runGit(lib, repo.path, ['stash', 'store', '--message', message, edits])
  return edits
}
