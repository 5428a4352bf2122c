/*
 * Tests small helpers on real folders, git repositories and symbolic links, and on plain values
 * where no disk is needed. Temporary folders are declared with `using`, so they are disposed when
 * their test ends. The sub-agent test depends on the order of its calls, which share one map.
 */
import { execFileSync } from 'node:child_process'
import { mkdirSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { createRecordingLogger } from '#backend/foundation/logging/testing/recording-logger.ts'
import { temporaryFolder } from '#test/kit/folders.ts'
import { findApplicationRoot } from '#backend/agents/uncalled/application-root.ts'
import { mainRepositoryOfWorktree } from './linked-worktree.ts'
import { qmToolCandidates } from './qm-tool.ts'
import { completeSubagentTask } from './subagent-tasks.ts'
import { resolveSymbolicLinks } from './symbolic-links.ts'
import { createWatchFailures } from '#backend/agents/uncalled/watch-failures.ts'

test('a linked worktree leads to its repository only when both name each other', () => {
  using folder = temporaryFolder()
  // A commit needs an identity, and `-c` gives one without relying on the settings of the machine.
  const git = (cwd: string, ...args: string[]) =>
    execFileSync('git', ['-c', 'user.name=T', '-c', 'user.email=t@t', ...args], { cwd, stdio: 'pipe' })
  const [repo, linked, bare, ofBare] = ['repo', 'linked', 'bare.git', 'of-bare'].map((name) => join(folder.path, name))
  git(folder.path, 'init', '-q', repo!)
  git(repo!, 'commit', '-q', '--allow-empty', '-m', 'first')
  git(repo!, 'worktree', 'add', '-q', linked!)
  git(folder.path, 'clone', '-q', '--bare', repo!, bare!)
  git(bare!, 'worktree', 'add', '-q', ofBare!)
  // `forged` points at the metadata of `linked`, whose `gitdir` file names `linked/.git`, so the
  // way back doesn't match.
  const forged = join(folder.path, 'forged')
  mkdirSync(forged)
  writeFileSync(join(forged, '.git'), `gitdir: ${repo}/.git/worktrees/linked\n`)
  // The bare clone's shared folder isn't called `.git`, so it is itself the answer. `repo` has a
  // `.git` folder instead of a file, and the plain word `linked` is refused for not being
  // absolute.
  expect([linked!, ofBare!, repo!, forged, 'linked'].map(mainRepositoryOfWorktree)).toEqual([
    repo,
    bare,
    null,
    null,
    null,
  ])
})

test('links are followed to where they lead, also to nothing, but not for ever', () => {
  using folder = temporaryFolder({ file: '' })
  const at = (name: string) => join(folder.path, name)
  // The targets are relative and count from the folder of the link. `gone` is never created, and
  // `a` and `b` lead to each other.
  for (const [name, target] of Object.entries({ one: 'two', two: 'file', dangling: 'gone', a: 'b', b: 'a' })) {
    symlinkSync(target, at(name))
  }
  expect(['file', 'one', 'dangling', 'gone'].map((name) => resolveSymbolicLinks(at(name)))).toEqual(
    ['file', 'file', 'gone', 'gone'].map(at),
  )
  // `realpathSync` fails on the loop, and the walk from link to link then gives up after 40 hops
  // with the same code.
  expect(() => resolveSymbolicLinks(at('a'))).toThrow(expect.objectContaining({ code: 'ELOOP' }))
})

test('a file system that cannot be watched is told of once', async () => {
  const { logger, lines } = createRecordingLogger()
  const failures = createWatchFailures(logger)
  const fail = (code: string) =>
    failures.classifyWatchError('watching', '/net', Object.assign(new Error(code), { code }))
  expect(['ENOSYS', 'ENOSYS', 'ENOENT', 'EMFILE'].map(fail)).toEqual([
    'unsupported',
    'unsupported',
    'missing',
    'transient',
  ])
  expect(await Promise.all(['/', '/no/such'].map((path) => failures.isPathMissing(path)))).toEqual([false, true])
  expect(lines.map(({ level, message }) => `${level} ${message}`)).toEqual([
    'info watching unsupported on this filesystem; live updates disabled for this path',
    'warn watching failed',
  ])
})

// The platform is an argument and picks the path rules, so the Windows case doesn't need Windows.
// A relative `XDG_DATA_HOME` counts from `/base`. Without a home, or on `freebsd`, no folder is
// known and the list is empty.
test.each([
  ['darwin', { HOME: '/me' }, '/me/Library/Application Support/QuillmereCLI/qm'],
  ['darwin', { HOME: '/me', XDG_DATA_HOME: '/data' }, '/data/QuillmereCLI/qm'],
  ['linux', { HOME: '/me', XDG_DATA_HOME: 'data' }, '/base/data/QuillmereCLI/qm'],
  ['linux', {}, undefined],
  ['freebsd', { HOME: '/me' }, undefined],
  ['win32', { HOMEDRIVE: 'C:', HOMEPATH: '\\Me' }, 'C:\\Me\\AppData\\Local\\QuillmereCLI\\qm.exe'],
] as const)('the qm tool on %s with %o', (platform, env, expected) => {
  const candidates = qmToolCandidates(env, '/base', platform)
  expect(candidates[0]).toBe(expected)
  expect(candidates).toHaveLength(expected ? 3 : 0)
})

test('the application is found from a script in it, and no other package is taken for it', () => {
  using folder = temporaryFolder({
    'package.json': '{"name":"orvane"}',
    'scripts/playwright-mcp-launcher.mjs': '',
    'dist/a/package.json': '{"name":"orvane"}',
    'x/package.json': '{"name":"other"}',
    'x/scripts/playwright-mcp-launcher.mjs': '',
  })
  // `dist/a` has the right name but no launcher script, and `x` has the script but another name,
  // so both lead up to the root.
  expect(findApplicationRoot(join(folder.path, 'dist/a'))).toBe(folder.path)
  expect(findApplicationRoot(join(folder.path, 'x'))).toBe(folder.path)
  expect(findApplicationRoot(join(folder.path, '1/2/3/4/5/6/7/8'))).toBeNull()
})

test("a sub-agent's tool call ends with its task", () => {
  const open = new Map<string, string>()
  const say = (message: object) => completeSubagentTask(open, { type: 'system', ...message })
  for (const id of ['a', 'b']) {
    expect(say({ subtype: 'task_started', task_id: id, tool_use_id: `call ${id}`, subagent_type: 'x' })).toBeUndefined()
  }
  // Without a `subagent_type` the task isn't remembered, so its completion below yields nothing.
  say({ subtype: 'task_started', task_id: 'shell', tool_use_id: 'call' })
  const done = { subtype: 'task_notification', status: 'completed' }
  expect(say({ ...done, task_id: 'a', status: 'running' })).toBeUndefined()
  expect(say({ ...done, task_id: 'a' })).toMatchObject({ toolCallId: 'call a', status: 'completed' })
  // The first completion removed the entry, so a repeated one finds no tool call.
  expect(say({ ...done, task_id: 'a' })).toBeUndefined()
  expect(say({ ...done, task_id: 'shell' })).toBeUndefined()
  // A killed task counts as failed, and the extra flag tells it from one that failed by itself.
  expect(say({ ...done, task_id: 'b', status: 'killed' })).toMatchObject({
    status: 'failed',
    _meta: { claudeCode: { subagent: true, subagentStopped: true } },
  })
})
