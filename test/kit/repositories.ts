import { appendFileSync, mkdirSync, readFileSync } from 'node:fs'
import { devNull } from 'node:os'
import { join } from 'node:path'
import { once } from '#common/collections/once.ts'
import { runChild } from '#backend/foundation/processes/child-run.ts'
import { temporaryFolder, writeFiles, type Files, type TemporaryFolder } from './folders.ts'
import { openSmallShell, type SmallShell } from './small-shell.ts'

/** A real repository in a temporary folder, with its worktrees and remotes beside it; all go together. */
export interface TestRepository extends Disposable {
  path: string
  /** Runs git in the repository and answers what it printed, without the last line's end. */
  git(...args: string[]): Promise<string>
  /** Writes the files, commits everything that changed and answers the commit's hash. */
  commit(files: Files, message?: string): Promise<string>
  /** Creates a branch with one commit on it; the current branch stays checked out. */
  addBranch(name: string, files: Files): Promise<void>
  /** Checks a branch out in a folder of its own, creates the branch where it is missing, and answers the folder. */
  addWorktree(branch: string): Promise<string>
  /** Creates a bare repository, pushes every branch to it and answers its path. */
  addRemote(name?: string): Promise<string>
}

/**
 * The environment of git. Neither the person's own settings nor a hook that runs the tests may reach the repositories.
 */
const environment: NodeJS.ProcessEnv = {
  ...Object.fromEntries(Object.entries(process.env).filter(([name]) => !name.startsWith('GIT_'))),
  GIT_CONFIG_GLOBAL: devNull,
  GIT_CONFIG_NOSYSTEM: '1',
  GIT_TERMINAL_PROMPT: '0',
}

let shell: SmallShell | undefined

async function git(cwd: string, args: string[]): Promise<string> {
  const { exitCode, stdout, stderr } =
    process.platform === 'win32'
      ? await runChild('git', args, { cwd, env: environment, timeoutMs: 0 })
      : await (shell ??= openSmallShell(environment)).run(cwd, 'git', args)
  if (exitCode !== 0) throw new Error(`git ${args.join(' ')}: ${String(stderr)}${String(stdout)}`)
  return String(stdout).replace(/\n$/, '')
}

/** The commit that was just made. Its branch lies in a file of its own then, unless the repository keeps its branches otherwise. */
function readNewCommit(path: string): Promise<string> | string {
  const read = (name: string) => readFileSync(join(path, '.git', name), 'utf8').trim()
  try {
    const head = read('HEAD')
    return head.startsWith('ref: ') ? read(head.slice('ref: '.length)) : head
  } catch {
    return git(path, ['rev-parse', 'HEAD'])
  }
}

const readNewConfig = once(async () => {
  using folder = temporaryFolder()
  await git(folder.path, ['init', '--quiet'])
  return readFileSync(join(folder.path, '.git/config'), 'utf8')
})

/**
 * Makes a repository's folder as `git init` does, which would be one more of the thousands of times that git is
 * started.
 */
async function initGitDir(path: string, { bare = false } = {}): Promise<void> {
  const config = await readNewConfig()
  const ofBare = config.replace('bare = false', 'bare = true').replace(/^.*logallrefupdates.*\n/m, '')
  writeFiles(path, { HEAD: 'ref: refs/heads/main\n', config: bare ? ofBare : config })
  for (const name of ['objects', 'refs/heads', 'hooks', 'info']) mkdirSync(join(path, name), { recursive: true })
}

/** Makes a repository on the branch `main`, with one commit that holds the files. */
export async function createRepository(files: Files = { 'README.md': '# Test\n' }): Promise<TestRepository> {
  const folder = temporaryFolder()
  await initGitDir(join(folder.path, 'repository/.git'))
  const repository = openRepository(folder, 'Ada Lovelace')
  await repository.commit(files, 'First commit')
  return repository
}

/** What a colleague has who works against the same remote. */
export async function cloneRepository(remote: string): Promise<TestRepository> {
  const folder = temporaryFolder()
  await git(folder.path, ['clone', '--quiet', remote, 'repository'])
  return openRepository(folder, 'Grace Hopper')
}

function openRepository(folder: TemporaryFolder, person: string): TestRepository {
  const path = join(folder.path, 'repository')
  const email = `${person.split(' ')[0]?.toLowerCase()}@example.com`
  // Kept in the repository itself, so that commits which the product makes there work too. Written rather than told to git,
  // which is started thousands of times as it is. No test cuts the power, and none is there long enough to be tidied up:
  // git would start another git for that after each commit and fetch.
  const settings = [
    `[user]\n\tname = ${person}\n\temail = ${email}\n`,
    '[commit]\n\tgpgsign = false\n',
    '[core]\n\tautocrlf = false\n\tfsync = none\n',
    '[maintenance]\n\tauto = false\n',
  ]
  appendFileSync(join(path, '.git/config'), settings.join(''))

  const repository: TestRepository = {
    path,
    git: (...args) => git(path, args),
    async commit(files, message = 'Change files') {
      writeFiles(path, files)
      await git(path, ['add', '--all'])
      await git(path, ['commit', '--quiet', '--allow-empty', '-m', message])
      return readNewCommit(path)
    },
    async addBranch(name, files) {
      await git(path, ['switch', '--quiet', '--create', name])
      await repository.commit(files, `Work on ${name}`)
      await git(path, ['switch', '--quiet', '-'])
    },
    async addWorktree(branch) {
      const worktree = join(folder.path, 'worktrees', branch)
      const isKnown = (await git(path, ['branch', '--list', branch])) !== ''
      await git(path, ['worktree', 'add', '--quiet', worktree, ...(isKnown ? [branch] : ['-b', branch])])
      return worktree
    },
    async addRemote(name = 'origin') {
      const remote = join(folder.path, 'remotes', `${name}.git`)
      await initGitDir(remote, { bare: true })
      const lines = [
        `[remote "${name}"]`,
        `url = ${JSON.stringify(remote)}`,
        `fetch = +refs/heads/*:refs/remotes/${name}/*`,
      ]
      appendFileSync(join(path, '.git/config'), `${lines.join('\n\t')}\n`)
      await git(path, ['push', '--quiet', '--set-upstream', '--all', name])
      return remote
    },
    [Symbol.dispose]: () => folder.remove(),
  }
  return repository
}
