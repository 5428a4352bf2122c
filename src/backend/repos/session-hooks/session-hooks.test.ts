/*
 * Tests the checkout hooks, mostly with a real git in temporary repositories, and the attribution
 * of file writes with a fixed clock. The hook tests go through one helper that answers the probes
 * with fixed values; they hand the resulting environment to git or compare it directly. The
 * attribution cases feed in updates dated some seconds before the fixed time and then ask who
 * wrote the file last.
 */
import { execFile } from 'node:child_process'
import { chmodSync, readdirSync, readFileSync, utimesSync } from 'node:fs'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { expect, test } from 'vitest'
import { createRecordingLogger } from '#backend/foundation/logging/testing/recording-logger.ts'
import { temporaryFolder, writeFiles } from '#test/kit/folders.ts'
import { createRepository } from '#test/kit/repositories.ts'
import { findBreadcrumb, listBreadcrumbNames } from './breadcrumbs.ts'
import { createSessionGitHooks } from './session-git-hooks.ts'
import { createWriteAttribution } from './write-attribution.ts'

const run = promisify(execFile)

/**
 * By default the probes report no configured hooks path, a hooks folder without frequent hooks and
 * no support for configured hooks, so the wrapper folder is used.
 */
function startHooks(
  dataDir: string,
  { hooksPath = undefined as string | undefined, ownHooks = '/none', configHooks = false } = {},
) {
  const { logger, lines } = createRecordingLogger()
  const hooks = createSessionGitHooks({
    dataDir,
    log: logger,
    sessionIdsThatMayStillRun: () => ['alive'],
    readOriginalHooksPath: async () => hooksPath,
    findHooksFolder: async () => ownHooks,
    supportsConfigHooks: async () => configHooks,
  })
  // The worktree path need not exist, because the replaced probes ignore it.
  const envOf = (sessionId: string, baseEnv = {}) =>
    hooks.terminalWorktreeHookEnv(
      { sessionId, repoId: 'r', worktreeId: 'w', taskId: 't', worktreePath: '/any' },
      baseEnv,
    )
  return { ...hooks.acpWorktreeHooks, envOf, lines }
}

test.each([
  { name: 'the default hooks folder', hooksPath: undefined },
  { name: "a hook manager's relative folder", hooksPath: '.hooks' },
])("an agent's worktree leaves a breadcrumb, and the person's hooks in $name still run", async ({ hooksPath }) => {
  using data = temporaryFolder()
  using repository = await createRepository()
  const folder = hooksPath ?? '.git/hooks'
  const seen = join(data.path, 'seen')
  // The first hook writes down its third argument and the configuration it sees. The second
  // refuses each commit, so a refusal proves that it ran.
  writeFiles(repository.path, {
    [`${folder}/post-checkout`]: `#!/bin/sh\necho "$3 $GIT_CONFIG_COUNT $(git config core.hooksPath)" > '${seen}'\n`,
    [`${folder}/pre-commit`]: '#!/bin/sh\necho refused >&2; exit 3\n',
  })
  for (const hook of ['post-checkout', 'pre-commit']) chmodSync(join(repository.path, folder, hook), 0o755)
  // The wrapper resolves a relative folder against the top of the new worktree, so the hooks must
  // be committed to be present there.
  if (hooksPath) {
    await repository.commit({})
    await repository.git('config', 'core.hooksPath', hooksPath)
  }
  // The apostrophe and the space in the folder's name put the quoting of the script's path to the
  // test.
  const { envOf, breadcrumbDir } = startHooks(join(data.path, "it's data"), { hooksPath })
  // One entry is there already, so the hooks path must become entry 1 and raise the count to 2.
  const base = { PATH: process.env.PATH, GIT_CONFIG_COUNT: '1', GIT_CONFIG_KEY_0: 'a.b', GIT_CONFIG_VALUE_0: 'c' }
  const env = { ...base, ...(await envOf('s1', base)) }
  expect(env).toMatchObject({ GIT_CONFIG_COUNT: '2', GIT_CONFIG_KEY_1: 'core.hooksPath', ORVANE_TASK_ID: 't' })

  const worktreePath = join(data.path, 'by agent')
  await run('git', ['worktree', 'add', '-b', 'agent', worktreePath], { cwd: repository.path, env })
  expect(await findBreadcrumb(breadcrumbDir, worktreePath)).toMatchObject({ sessionId: 's1', worktreePath })
  // The first 1 is git's flag for a branch checkout. The second is the count after the wrapper
  // took its own entry away: 2 - 1 = 1. What follows is the person's own hooks path, empty in the
  // default case.
  expect(readFileSync(seen, 'utf8')).toBe(`1 1 ${hooksPath ?? ''}\n`)
  await expect(run('git', ['commit', '--allow-empty', '-m', 'x'], { cwd: worktreePath, env })).rejects.toThrow(
    'refused',
  )
})

test('an agent runs nothing for each ref that its git writes, unless the person has a hook for that', async () => {
  using data = temporaryFolder()
  using repository = await createRepository()
  const ownHooks = join(repository.path, '.git/hooks')
  const { envOf } = startHooks(data.path, { ownHooks })
  async function hooksOfCommit() {
    // With `GIT_TRACE` git reports on stderr the commands it starts, which shows the wrappers that
    // ran.
    const env = { ...process.env, ...(await envOf('s')), GIT_TRACE: '1' }
    const { stderr } = await run('git', ['commit', '--allow-empty', '-m', 'x'], { cwd: repository.path, env })
    return ['post-commit', 'reference-transaction'].filter((name) =>
      new RegExp(`shared/hooks[^/]*/${name}`).test(stderr),
    )
  }
  expect(await hooksOfCommit()).toEqual(['post-commit'])
  // An empty file will do, since only its existence is checked. The next environment then names
  // the folder `hooks-with-reference-transaction`, which the pattern matches as well.
  writeFiles(ownHooks, { 'reference-transaction': '' })
  expect(await hooksOfCommit()).toEqual(['post-commit', 'reference-transaction'])
})

test('all sessions share the scripts, and need none where git takes hooks by configuration', async () => {
  using data = temporaryFolder()
  const { envOf } = startHooks(data.path)
  // An id that looks like a path must not change any folder: it may appear in the session's
  // variable alone.
  const [one, other] = [await envOf('one'), await envOf('../other')]
  expect(other).toEqual({ ...one, ORVANE_SESSION_ID: '../other' })
  // A configured hook takes three entries: command, event and parallel. Index 1 is the event.
  expect(await startHooks(data.path, { configHooks: true }).envOf('one')).toMatchObject({
    GIT_CONFIG_COUNT: '3',
    GIT_CONFIG_VALUE_1: 'post-checkout',
  })
})

test('a start removes the hooks of sessions that ended, and old breadcrumbs', async () => {
  using data = temporaryFolder()
  writeFiles(join(data.path, 'git-hooks'), {
    'sessions/alive/x': '',
    'sessions/dead/x': '',
    'breadcrumbs/old': '',
    'breadcrumbs/new': '',
  })
  // A time of zero lies in 1970, far beyond the age limit of seven days.
  utimesSync(join(data.path, 'git-hooks/breadcrumbs/old'), 0, 0)
  const { envOf, sessionHooksRoot, breadcrumbDir } = startHooks(data.path)
  // Waiting for an environment also waits for the pruning of breadcrumbs. The session folders are
  // removed in the background, so their removal has to be polled for.
  await envOf('fresh')
  await expect.poll(() => readdirSync(sessionHooksRoot)).toEqual(['alive'])
  expect(await listBreadcrumbNames(breadcrumbDir)).toEqual(['new'])
})

const edit = { sessionUpdate: 'tool_call', toolCallId: 'c', kind: 'edit', locations: [{ path: 'a.ts' }] }
/**
 * Names neither a kind nor a path, so it can only take effect through the paths remembered for
 * call `c`.
 */
const ending = (status: string) => ({ sessionUpdate: 'tool_call_update', toolCallId: 'c', status })

test.each([
  { name: 'an edit counts at once', updates: [[edit, 0]], writer: 's' },
  { name: 'an edit counts for ten seconds', updates: [[edit, 11]], writer: null },
  {
    name: 'its completion counts anew',
    updates: [
      [edit, 30],
      [ending('completed'), 1],
    ],
    writer: 's',
  },
  {
    name: 'its failure takes it back',
    updates: [
      [edit, 1],
      [ending('failed'), 0],
    ],
    writer: null,
  },
  {
    name: 'a replayed edit is ignored',
    updates: [
      [edit, 61],
      [ending('completed'), 0],
    ],
    writer: null,
  },
  { name: 'a read is no write', updates: [[{ ...edit, kind: 'read' }, 0]], writer: null },
] as const)('$name', ({ updates, writer }) => {
  // The clock stands at 100 seconds. An edit 11 seconds ago is dated 89,000, and its age of 11,000
  // ms exceeds the 10,000 allowed. One of 61 seconds ago is over the limit of 60,000 and is never
  // recorded, so its completion finds no path to credit.
  const attribution = createWriteAttribution({ cwdOf: () => '/repo', now: () => 100_000, canonicalize: (path) => path })
  for (const [update, secondsAgo] of updates)
    attribution.noteUpdate('s', { type: 'session_update', update }, new Date(100_000 - secondsAgo * 1000).toISOString())
  expect(attribution.lastWriter('/repo/a.ts')).toBe(writer)
})
