import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { failureText } from '#backend/git/errors/failure-output.ts'
import { goOnWithout, unlessMissingRevision } from '#backend/git/providers/failed-reads.ts'
import { headsPrefix } from '#backend/git/records/ref-names.ts'
import { moveHead } from '../checkout/head-moves.ts'
import { commandFailed } from '../errors/git-command-error.ts'
import type { GitLibrary } from '../library/git-library.ts'
import type { RepositoryHandle } from '../library/repository-handle.ts'
import { refusePaused } from './refuse-paused.ts'
import { createGitExecPort, runGit } from './run-git.ts'
import { splitNul } from './untracked-in-the-way.ts'
import { findUnfinished, takeBackFiles, unwrittenFile } from './unwritten-files.ts'

/** Checks a branch out, unless that would leave commits behind that nothing else names. */
export async function switchBranch(lib: GitLibrary, repo: RepositoryHandle, name: string): Promise<void> {
  await refusePaused(repo)
  const onlyHere = ['rev-list', '-n1', 'HEAD', '--not', '--branches', '--tags', '--remotes', '--']
  if ((await unlessMissingRevision(runGit(lib, repo.path, onlyHere)))?.stdout)
    throw commandFailed(`${repo.path} has commits that are on no branch. Create a branch for them first.`)
  const [tip] = await repo.refs.resolveCommits([headsPrefix + name])
  const isHere = async () => (await repo.worktrees.listWorktreesNow()).some(({ branchName }) => branchName === name)
  if (tip && !(await isHere())) {
    const { stdout } = await runGit(lib, repo.path, ['rev-parse', '--abbrev-ref', 'HEAD'], { errors: 'ignore' })
    const reason = `checkout: moving from ${stdout.trim()} to ${name}`
    if (await moveHead(lib, repo, { to: tip, branch: name, reason, hook: 'post-checkout' })) return
  }
  await repo.operations.checkout(name).catch(async (err: unknown) => {
    const output = failureText(err)
    if (unwrittenFile.test(output)) await goBack(lib, repo, name, output).catch(goOnWithout('going back to the branch'))
    throw err
  })
}

async function goBack(lib: GitLibrary, repo: RepositoryHandle, name: string, output: string): Promise<void> {
  const port = createGitExecPort(lib, repo.path)
  if (!/^Switched to /m.test(output)) return takeBackFiles(port, { from: 'HEAD', to: name, head: 'HEAD', output })
  // A file that was cut short counts as changed, and would be in the way.
  const brought = await port.exec(['diff-tree', '-r', '--no-renames', '--name-only', '-z', 'HEAD@{1}', 'HEAD'])
  for (const path of findUnfinished(output).intersection(new Set(splitNul(brought))))
    await rm(join(repo.path, path), { force: true })
  await repo.operations.checkout('-')
}
