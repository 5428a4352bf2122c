/*
 * Tests the maintenance optimizations, their lock and the file probes against real git in
 * temporary repositories. `open` builds a repository and a library whose global configuration lies
 * beside it, and can put shell scripts in place of chosen git commands. The tests then compare
 * configuration and marker files as text before and after, so that anything left behind shows up.
 */
import { spawn } from 'node:child_process'
import { chmodSync, existsSync, readdirSync, readFileSync, truncateSync, utimesSync, writeFileSync } from 'node:fs'
import { hostname } from 'node:os'
import { dirname, join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { createTestLibrary } from '#backend/repos/library/testing/test-library.ts'
import { temporaryFolder, writeFiles } from '#test/kit/folders.ts'
import { createRepository } from '#test/kit/repositories.ts'
import type { OptimizationId } from './capabilities.ts'
import { probeLockOwner, withLockFile } from './marker-lock.ts'
import { hasBloomFilterChunk, probeLooseRefs, probeMultiPackIndex } from '#backend/git/uncalled/structure-probes.ts'

/** `scripts`: by a part of git's command line, the shell script that runs in its place. */
async function open(scripts: Record<string, string> = {}) {
  const repository = await createRepository({ 'a/one': '1', 'b/two': '2' })
  const { path } = repository
  // The repository's parent folder serves as home, so `../global` in the tests is the global
  // configuration, and the one of this machine stays untouched.
  const home = dirname(path)
  const library = createTestLibrary({
    env: { GIT_CONFIG_GLOBAL: join(home, 'global'), HOME: home, XDG_CONFIG_HOME: home },
    spawn(command, args, options) {
      const line = args.join(' ')
      // The first entry whose key occurs anywhere in the command line wins. With `maintenance
      // start` as a key, `git maintenance start` runs the script, while `git maintenance
      // unregister` runs as it is.
      const script = Object.entries(scripts).find(([part]) => line.includes(part))?.[1]
      // The same options go along, so a script runs in the same folder and environment as the git
      // command that it replaces.
      return script ? spawn('sh', ['-c', script], options) : spawn(command, args, options)
    },
  })
  onTestFinished(() => [library, repository].forEach((each) => each[Symbol.dispose]()))
  const read = (file: string) => readFileSync(join(path, file), 'utf8')
  const setMarker = (key: string, value: string) => repository.git('config', '--file', '.git/qm/config', key, value)
  const { maintenance } = library.library.forRepo(path)
  return { repository, path, maintenance, provider: library.provider, read, setMarker }
}

// Git's own test of the file system sleeps for six seconds, and `start` would schedule jobs on this machine.
const quickTest = { '--test-untracked-cache': 'true' }
/**
 * Registering writes the entry and the settings without scheduling anything, which leaves the
 * revert something real to undo.
 */
const unscheduled = { 'maintenance start': 'git maintenance register' }

test.for(['untrackedCache', 'manyFiles', 'fsmonitor', 'backgroundMaintenance'] as const)(
  '%s, applied twice and reverted, leaves the configuration as it was',
  async (id) => {
    // `true` exits with 0 and prints nothing, so the monitor seems to work without a daemon being
    // started.
    const daemon = { 'fsmonitor--daemon': 'true', 'status --porcelain': 'true' }
    const { repository, maintenance, read } = await open({ ...quickTest, ...unscheduled, ...daemon })
    // Values that were there before: the revert has to write `off` and `true` back, and merely
    // unsetting the keys would fail the comparison.
    await repository.git('config', 'core.fsmonitor', 'off')
    await repository.git('config', 'maintenance.auto', 'true')
    const before = read('.git/config')

    expect(await maintenance.applyOptimization(id)).toBe(true)
    // The second run must not record our own value as the earlier one. With a marker of
    // `was:true`, the revert would leave the setting on.
    await maintenance.applyOptimization(id)
    expect([read('.git/config') === before, (await maintenance.probeQmMarkers()).applied[id]]).toEqual([false, true])
    await maintenance.revertOptimization(id)
    // The same text as before, and no marker left.
    expect([read('.git/config'), read('.git/qm/config')]).toEqual([before, ''])
    expect(await maintenance.readRegisteredMaintenancePaths()).toEqual([])
  },
)

test("the person's own settings are neither applied over nor reverted", async () => {
  const { repository, path, maintenance, read } = await open()
  await repository.git('config', 'core.untrackedCache', 'false')
  await repository.git('config', 'feature.manyFiles', 'true')
  await repository.git('config', 'core.fsmonitor', '.git/hooks/own-monitor')
  // An entry made without a marker, as a person would have made it.
  await repository.git('config', '--file', '../global', 'maintenance.repo', path)
  const before = [read('.git/config'), read('../global')]
  for (const id of ['untrackedCache', 'manyFiles', 'fsmonitor', 'backgroundMaintenance'] as const) {
    expect(await maintenance.applyOptimization(id)).toBe(false)
    await maintenance.revertOptimization(id)
  }
  // The reverts found no markers, so both files are unchanged to the letter.
  expect([read('.git/config'), read('../global')]).toEqual(before)
})

/**
 * Succeeds while the setting is on. Negated below, it makes `status` fail with the monitor and
 * work without it, which puts the blame on the monitor. An exit with 9 in both cases is a failure
 * of git itself, and is raised.
 */
const monitorOn = 'test "$(git config core.fsmonitor)" = true'
test.for<{ id: OptimizationId; scripts: Record<string, string>; ends: RegExp }>([
  {
    id: 'manyFiles',
    scripts: { '--test-untracked-cache': 'exit 1' },
    ends: /^false.*untrackedCacheNotApplicable = true/s,
  },
  {
    id: 'fsmonitor',
    scripts: { 'daemon ': 'true', 'status --p': `! ${monitorOn}` },
    ends: /^false.*fsmonitorNotApplicable = true/s,
  },
  { id: 'fsmonitor', scripts: { 'daemon ': 'true', 'status --p': 'exit 9' }, ends: /of FSMonitor \(git exited 9\)$/ },
  {
    id: 'backgroundMaintenance',
    scripts: { ' start': 'git maintenance register; echo No cron >&2; exit 1' },
    ends: /No cron\s*$/,
  },
])('$id that cannot work is taken back: $ends', async ({ id, scripts, ends }) => {
  const { maintenance, read } = await open(scripts)
  const before = read('.git/config')
  // A rejection becomes its message, so that one pattern can match either outcome.
  const answer = await maintenance.applyOptimization(id).catch((err: Error) => err.message)
  // The marker file is appended to the answer. A pattern that ends in `$` right after the message
  // therefore also proves that no marker was left.
  expect(`${answer}${read('.git/qm/config')}`).toMatch(ends)
  expect([read('.git/config'), await maintenance.readRegisteredMaintenancePaths()]).toEqual([before, []])
})

test("a killed process's lock is taken over, and its half-made changes are finished or discarded", async () => {
  const { repository, path, maintenance, read, setMarker } = await open()
  const lock = join(path, '.git/qm/maintenance.lock')
  // A process that has ended supplies an id that was real and is now free.
  const ended = spawn('git', ['--version'], { stdio: 'ignore' })
  await new Promise((resolve) => ended.once('close', resolve))
  // The id is dead here, but that says nothing about a process on another host.
  writeFiles(path, { '.git/qm/maintenance.lock': JSON.stringify({ host: 'elsewhere', pid: ended.pid }) })
  expect(await probeLockOwner(lock)).toBe('unverifiable')
  // Its id went to another process: to us.
  writeFileSync(lock, JSON.stringify({ host: hostname(), pid: process.pid, startIdentity: 'earlier' }))
  // Both get the same pending change, but just one has its setting written. `untrackedCache` is
  // finished: its marker becomes `was:keep`, and the revert restores `keep`. `manyFiles` has no
  // value yet, so its change is discarded.
  const pending = JSON.stringify({ value: 'true', prior: 'was:keep' })
  await setMarker('qm.pending.untrackedCache', pending)
  await setMarker('qm.pending.manyFiles', pending)
  await repository.git('config', 'core.untrackedCache', 'true')

  await maintenance.revertOptimization('untrackedCache')
  expect([await maintenance.getLocalConfig('core.untrackedCache'), read('.git/qm/config')]).toEqual(['keep', ''])
  // Host and id match a live process, yet the other system makes the id meaningless here.
  writeFileSync(lock, JSON.stringify({ host: hostname(), pid: process.pid, system: 'another container' }))
  expect(await probeLockOwner(lock)).toBe('unverifiable')
  // Sets the lock's time back to 1970. The verdict is then polled for up to 60 seconds.
  utimesSync(lock, 0, 0)
  await vi.waitUntil(async () => (await probeLockOwner(lock)) === 'dead', 60_000)
  // An empty lock names no owner, so its age is all there is to go by.
  writeFileSync(lock, '')
  utimesSync(lock, 0, 0)
  // Three claims at once for an interval of one hour: one gets the pass, and the lock is gone
  // afterwards.
  const claims = await Promise.all([1, 2, 3].map(() => maintenance.claimMaintenancePass(3_600_000)))
  expect([claims.filter(Boolean).length, existsSync(lock)]).toEqual([1, false])
})

test('a lock that another has taken over while this machine slept stays theirs', async () => {
  using folder = temporaryFolder()
  const lock = join(folder.path, 'lock')
  // The work overwrites the lock's content, as a new owner would. The release must notice that and
  // leave the file.
  await withLockFile(lock, async () => writeFileSync(lock, 'theirs'))
  expect(readFileSync(lock, 'utf8')).toBe('theirs')
})

test('a sparse index is turned on in cone mode only, and off only where it is ours', async () => {
  const { repository, maintenance } = await open()
  // A sparse index lists the folder left out as `b/`, a full one lists the file `b/two`.
  const isSparse = async () => (await repository.git('ls-files', '--sparse')).endsWith('b/')
  expect(await maintenance.applyOptimization('sparseIndex')).toBe(false)
  await repository.git('sparse-checkout', 'set', '--cone', 'a')
  expect([await maintenance.applyOptimization('sparseIndex'), await isSparse()]).toEqual([true, true])
  await maintenance.revertOptimization('sparseIndex')
  expect(await isSparse()).toBe(false)

  // Now git itself turns it on, without a marker of ours, so the revert has to leave it and
  // applying has nothing to do.
  await repository.git('sparse-checkout', 'reapply', '--sparse-index')
  await maintenance.revertOptimization('sparseIndex')
  expect([await maintenance.applyOptimization('sparseIndex'), await isSparse()]).toEqual([false, true])
})

test('one commit graph is written for all worktrees, and the probes read what git wrote', async () => {
  const { repository, path, maintenance, provider } = await open()
  const linked = await repository.addWorktree('topic')
  // Evaluated in order. The first call writes the graph and claims the common git directory; the
  // second comes from another path but meets that claim within the ten minutes.
  expect([await maintenance.ensureCommitGraph(), await provider.maintenance.ensureCommitGraph(linked)]).toEqual([
    true,
    false,
  ])
  // An incremental write splits the graph into a chain, which git keeps in this folder.
  const graphs = join(path, '.git/objects/info/commit-graphs')
  const graph = readdirSync(graphs).find((name) => name.endsWith('.graph'))!
  expect([await hasBloomFilterChunk(join(graphs, graph)), await hasBloomFilterChunk(join(path, 'a/one'))]).toEqual([
    true,
    false,
  ])

  // Three files but two refs: `held.lock` is a lock and doesn't count.
  writeFiles(path, { 'refs/heads/x/a': '', 'refs/heads/held.lock': '', 'refs/tags/v1': '' })
  expect(await probeLooseRefs(join(path, 'refs'))).toEqual({ count: 2, exact: true })

  const packs = join(path, '.git/objects/pack')
  expect(await probeMultiPackIndex(packs)).toEqual({ present: false, packNames: new Set() })
  // Gives the task a pack to index; until then the probe finds no index.
  await repository.git('repack')
  expect(await maintenance.runMaintenanceTask('incremental-repack')).toBe(true)
  const probe = { present: true, packNames: new Set(readdirSync(packs).filter((name) => name.endsWith('.pack'))) }
  expect(await probeMultiPackIndex(packs)).toEqual(probe)

  const index = join(packs, 'multi-pack-index')
  const hash = 'a'.repeat(40)
  // A chain file names one layer by its hash, and the layer is a copy of the plain index, so both
  // forms must give the same answer.
  writeFiles(packs, { 'layered/multi-pack-index.d/multi-pack-index-chain': `${hash}\n` })
  writeFileSync(join(packs, `layered/multi-pack-index.d/multi-pack-index-${hash}.midx`), readFileSync(index))
  expect(await probeMultiPackIndex(join(packs, 'layered'))).toEqual(probe)
  // Git writes the index read-only, and it has to be cut short next.
  chmodSync(index, 0o644)
  // With just 80 bytes left the names can't be read. The answer is `undefined` and not an empty
  // set, which would mean an index without packs.
  truncateSync(index, 80)
  expect(await probeMultiPackIndex(packs)).toEqual({ present: true, packNames: undefined })
})
