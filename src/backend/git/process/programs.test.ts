/*
 * Checks how programs are found and started, and what can be learned from a repository's files
 * without running git. Small shell scripts stand in for git, so that versions, failures and search
 * paths can be chosen freely. The locator tests build a new locator over the same cache file to
 * imitate a restart, and wait for `settled` before the next one reads that file.
 */
import { chmodSync, existsSync, symlinkSync } from 'node:fs'
import { relative } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { temporaryFolder, writeFiles } from '#test/kit/folders.ts'
import { createRepository } from '#test/kit/repositories.ts'
import { InvalidGitConfigError, UnableToFindGitError } from './errors.ts'
import { Exec } from './exec.ts'
import { readHeadState } from './head-state.ts'
import { createGitLocator, findGitPath } from './locator.ts'
import { probeRepositoryDirs } from '../uncalled/probe-repository-dirs.ts'
import { lookupExecutable, resolveSpawnCommand } from './spawn-command.ts'

function writeGit(folder: string, script: string) {
  writeFiles(folder, { git: `#!/bin/sh\n${script}\n` })
  chmodSync(`${folder}/git`, 0o755)
}

test('only absolute entries of the search path are searched', () => {
  using folder = temporaryFolder()
  writeGit(folder.path, '')
  // An empty entry, a dot and a relative path are all skipped, though the last leads to a real
  // git. The bare name coming back means that nothing was found.
  expect(lookupExecutable('git', { env: { PATH: `:.:${relative('.', folder.path)}` } })).toBe('git')
  expect(lookupExecutable('git', { env: { PATH: `/nowhere:${folder.path}` } })).toBe(`${folder.path}/git`)
})

test('on Windows a batch file gets quoted arguments, and a program wins over it', () => {
  using folder = temporaryFolder()
  const machine = { platform: 'win32', env: { PATH: folder.path } } as const
  writeFiles(folder.path, { 'git.cmd': '', 'git.ps1': '' })
  const { cmd, args } = resolveSpawnCommand('git', ['a&calc', '%PATH%'], machine)
  // Each percent sign becomes `%%cd:~,%`. There cmd.exe expands `%cd:~,%` to nothing and leaves a
  // single percent sign, so the argument arrives as the text `%PATH%` and not as the variable's
  // value.
  expect([cmd.endsWith('cmd.exe'), args.at(-1)]).toEqual([
    true,
    `""${folder.path}/git.cmd" "a&calc" "%%cd:~,%PATH%%cd:~,%""`,
  ])
  expect(() => resolveSpawnCommand('git', ['a"&calc'], machine)).toThrow('cannot be passed')
  // The batch file is still there, but the program is now chosen, and its arguments go through
  // unquoted because no cmd.exe reads them.
  writeFiles(folder.path, { 'git.exe': '' })
  expect(resolveSpawnCommand('git', ['a&b'], machine)).toEqual({ cmd: `${folder.path}/git.exe`, args: ['a&b'] })
})

const whenPathKnown = async () => {}

test("the git of the person's terminal serves once their shell has told of it, and at once from the next start on", async () => {
  using folder = temporaryFolder()
  const [system, own] = [`${folder.path}/system`, `${folder.path}/own`]
  writeGit(system, 'echo git version 2.39.0')
  writeGit(own, 'echo git version 2.50.0')
  onTestFinished(() => void vi.unstubAllEnvs())
  // The first round has no cache and answers with the system's 2.39.0, until the shell's path
  // leads to 2.50.0, which is cached. The second round starts with the system's path again, yet
  // answers 2.50.0 at once from the cache.
  for (const first of ['2.39.0', '2.50.0']) {
    vi.stubEnv('PATH', system)
    const shell = Promise.withResolvers<void>()
    const locator = createGitLocator({ cacheFile: `${folder.path}/cache.json`, whenPathKnown: () => shell.promise })
    const version = async () => (await locator()).version
    expect(await version()).toBe(first)
    vi.stubEnv('PATH', `${own}:${system}`)
    shell.resolve()
    // The second lookup runs in the background and replaces the answer when it is done, so the
    // locator has to be asked repeatedly.
    await vi.waitUntil(async () => (await version()) === '2.50.0')
    await locator.settled()
  }
})

test('where git lies is remembered for as long as the executable is unchanged', async () => {
  using folder = temporaryFolder()
  vi.stubEnv('PATH', folder.path)
  onTestFinished(() => void vi.unstubAllEnvs())
  // One mock serves all the locators, so its count adds up: 1 after the first search, still 1 when
  // the cache answers, 2 once the executable has changed.
  const locate = vi.fn<() => ReturnType<typeof findGitPath>>(() => findGitPath())
  const find = async () => {
    const locator = createGitLocator({ cacheFile: `${folder.path}/cache.json`, whenPathKnown, locate })
    const { path, version } = await locator()
    await locator.settled()
    return [path, version, locate.mock.calls.length]
  }
  writeGit(folder.path, 'echo git version 2.1.0')
  expect(await find()).toEqual([`${folder.path}/git`, '2.1.0', 1])
  expect(await find()).toEqual([`${folder.path}/git`, '2.1.0', 1])
  // The new script is one byte longer, so the remembered size no longer matches, even if the file
  // times were equal.
  writeGit(folder.path, 'echo git version 2.50.0')
  expect(await find()).toEqual([`${folder.path}/git`, '2.50.0', 2])
  // A broken configuration must surface as such. It would stop any other git too, so no further
  // search follows.
  writeGit(folder.path, 'echo "fatal: bad config line 1" >&2; exit 128')
  await expect(find()).rejects.toThrow(InvalidGitConfigError)
})

test('on macOS the stub without developer tools is no git', async () => {
  using folder = temporaryFolder()
  const cacheFile = `${folder.path}/cache.json`
  // Platform and search path are passed in, which lets the test run on any system.
  const machine = { cacheFile, whenPathKnown, platform: 'darwin', gitsOnPath: () => ['/usr/bin/git'] } as const
  await expect(createGitLocator({ ...machine, hasAppleGit: async () => false })()).rejects.toThrow(UnableToFindGitError)
  const locator = createGitLocator({
    ...machine,
    hasAppleGit: async () => true,
    // With the tools present the stub is a valid answer, but its location is not written to the
    // cache.
    locate: async (path) => ({ path, version: '2' }),
  })
  await locator()
  await locator.settled()
  expect(existsSync(cacheFile)).toBe(false)
})

test('a program that fails, talks too much or does not exist says so', async () => {
  const run = (script: string, options = {}) => Exec.run(process.execPath, ['-e', script], 'utf8', options)
  await expect(run('console.error("why"); process.exit(3)')).rejects.toMatchObject({ code: 3, stderr: 'why\n' })
  // The script prints 99 characters and a line break, far past the limit of 10 bytes.
  await expect(run('console.log("x".repeat(99))', { maxBuffer: 10 })).rejects.toThrow('larger value than 10 bytes')
  expect(await run('process.stdin.pipe(process.stdout)', { stdin: 'echo' })).toBe('echo')
  expect(await Exec.run('/nowhere/git', [], 'utf8', { exitCodeOnly: true })).toBe('ENOENT')
})

test('the files tell what HEAD names, or that git must be asked', async () => {
  using repo = await createRepository()
  const read = () => readHeadState(repo.path, { gitDir: new Map() })
  const sha = await repo.git('rev-parse', 'HEAD')
  // Packing removes the loose file of `main`. Failing to read it must still give the branch.
  await repo.git('pack-refs', '--all')
  expect(await read()).toEqual({ branch: 'refs/heads/main' })
  // Entries without a second element expect undefined: a name with `/.` in it, and a branch whose
  // own file is again a symbolic ref.
  for (const [head, state] of [[sha, 'detached'], ['ref: refs/heads/.invalid'], ['ref: refs/heads/alias']]) {
    writeFiles(repo.path, { '.git/HEAD': `${head}\n`, '.git/refs/heads/alias': 'ref: refs/heads/main\n' })
    expect(await read()).toBe(state)
  }
})

test('git directories are probed only in simple layouts', async () => {
  using repo = await createRepository()
  const commonGitDir = `${repo.path}/.git`
  const linked = await repo.addWorktree('linked')
  symlinkSync(linked, `${linked}-link`)
  expect(await probeRepositoryDirs(repo.path)).toEqual({ gitDir: commonGitDir, commonGitDir })
  expect(await probeRepositoryDirs(`${linked}-link`)).toEqual({
    gitDir: `${commonGitDir}/worktrees/linked`,
    commonGitDir,
  })

  await repo.git('init', 'inner')
  expect(await probeRepositoryDirs(`${repo.path}/inner`)).toBeDefined()
  // The setting belongs to the outer repository, yet the inner folder, which has just been
  // answered, is refused from now on as well.
  await repo.git('config', 'core.worktree', `${repo.path}/inner`)
  for (const path of [repo.path, `${repo.path}/inner`, 'relative'])
    expect(await probeRepositoryDirs(path)).toBeUndefined()
})
