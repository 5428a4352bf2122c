/*
 * Tests installs, updates and upgrades, mostly through `openTestLaunching`, with small shell
 * scripts in a temporary home acting as the agent programs and package managers. A test opens its
 * event collectors, drives `t.installs`, and then checks results, events and the files that the
 * scripts left behind. The rules for notices, version freshness and descriptions are tested by
 * calling their functions directly with made-up values. Work that goes on in the background is
 * awaited with `waitUntil`, as its events can come after the call has returned.
 */
import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { noticedUpdates } from '#common/agents/installs.ts'
import type { AgentAdapter } from '#backend/agents/adapters/agent-adapter.ts'
import type { InstallMethod } from '#backend/agents/adapters/members/install.ts'
import { createRecordingLogger } from '#backend/foundation/logging/testing/recording-logger.ts'
import { writeFiles } from '#test/kit/folders.ts'
import { isProcessAlive, waitUntil } from '#test/kit/processes.ts'
import { readAgentSettings } from '../agent-settings.ts'
import { openTestLaunching } from '../testing/test-launching.ts'
import { listAdapterBinaries, validateBinaryPath } from './adapter-binaries.ts'
import { describeUpdate } from './adapter-updates.ts'
import { createLatestVersions } from './latest-versions.ts'
import { updateQmCli } from './qm-update.ts'

/**
 * The methods are filed under the platform that runs the tests. The fields a test gives come last
 * in the spread, so they win over the defaults.
 */
const installers = (...methods: Partial<InstallMethod>[]) => ({
  installers: { [process.platform]: methods.map((method) => ({ id: 'm', command: '', shell: 'sh', ...method })) },
})

test('a global install that may not write is made into the home, and then found', async () => {
  const t = openTestLaunching([
    installers(
      { command: 'npm install --global ./no-package', needsNode: true },
      { id: 'other', requires: ['no-such-manager'] },
    ),
  ])
  // The third argument is `--prefix` only in the retry, `npm install --global --prefix …`. The
  // first try therefore prints EACCES and fails, and the second copies this very script to where
  // the agent is looked for.
  t.writeProgram(
    'npm',
    '[ "$3" = --prefix ] || { echo "npm error code EACCES"; exit 243; }; cp "$0" "$HOME/bin/made-up-agent"',
  )
  const [output, lists] = [t.collect('agent-install-output'), t.collect('adapters-changed')]
  // The method `other` isn't listed, because the manager it requires doesn't exist.
  expect(await t.installs.listAdapters()).toMatchObject([{ installed: false, installers: [{ id: 'm' }] }])

  expect(await t.installs.installAdapter('a', 'm')).toEqual({ exitCode: 0 })
  expect(output.map(({ chunk }) => chunk).join('')).toContain(
    '\n[orvane] Retrying: npm install --global --prefix "$HOME/.npm-global" ./no-package\n',
  )
  expect(lists.at(-1)).toMatchObject([{ installed: true }])
  expect(readAgentSettings(t.db, 'a').selectedInstallMethodId).toBe('m')
})

// Both commands exit with 0, so the exit code alone can't count as success. The first prints a
// line that is recognised as an error and is quoted; the second leaves nothing to quote.
test.each([
  { command: 'echo "Error: no build for this machine"', message: 'reported: Error: no build for this machine' },
  { command: 'echo done', message: 'Agent was not found' },
])('an installer that ends well and leaves no program fails: $message', async ({ command, message }) => {
  const t = openTestLaunching([installers({ command })])
  const failures = t.collect('agent-install-failed')
  await expect(t.installs.installAdapter('a', 'm')).rejects.toThrow(message)
  expect(failures[0]!.message).toContain(message)
})

test('an update behind the launcher of a version manager is noticed within the hour', async () => {
  // Only `Date` is faked; real timers keep running for the child processes.
  vi.useFakeTimers({ toFake: ['Date'] })
  onTestFinished(() => void vi.useRealTimers())
  const t = openTestLaunching([{ updateArgs: ['update'] }])
  // The script prints a file beside it, so the version can change while the program's own file
  // stays the same, as with a launcher.
  t.writeProgram('made-up-agent', 'cat "$0.version"')
  const install = async (version: string) => {
    writeFileSync(join(t.home, 'bin/made-up-agent.version'), version)
    return (await t.installs.listAdapterUpdates())[0]!.installedVersion
  }
  // The second answer is still 1.0.0, because the remembered version is used within the hour.
  expect([await install('1.0.0'), await install('2.0.0')]).toEqual(['1.0.0', '1.0.0'])
  // One millisecond more than the hour for which a version is remembered.
  vi.setSystemTime(Date.now() + 3_600_001)
  expect(await install('2.0.0')).toBe('2.0.0')
})

test('a cancelled install ends with all that it started, and one that waits never runs', async () => {
  // The child ignores TERM, and `sleep` inherits that through `exec`, so only a forced kill ends
  // it. `$!` prints its process id, which the test reads from the first chunk of output.
  const t = openTestLaunching([
    installers({ command: '(trap "" TERM; exec sleep 600) & echo $!; wait' }),
    { id: 'b', ...installers({ command: 'touch "$HOME/ran"' }) },
  ])
  const [output, failures] = [t.collect('agent-install-output'), t.collect('agent-install-failed')]
  const lists = t.collect('adapters-changed')
  const first = t.installs.installAdapter('a', 'm')
  const pid = Number((await waitUntil(() => output[0], { what: 'the installer' })).chunk)
  const second = t.installs.installAdapter('b', 'm')
  expect(await t.installs.listAdapters()).toMatchObject([{ installing: true }, { installing: true }])
  expect(output[1]).toEqual({ adapterId: 'b', chunk: '[orvane] Waiting for the install of Agent to finish.\n' })
  // `b` is cancelled first, while it still waits; the end of `a` would otherwise let it start.
  for (const id of ['b', 'a']) await t.installs.cancelAdapterMutation(id)

  for (const result of [await first, await second]) expect(result).toEqual({ exitCode: 1, stopped: 'cancelled' })
  expect(failures[1]).toMatchObject({ message: 'Install cancelled', cancelled: true })
  await waitUntil(async () => !(await isProcessAlive(pid)), { what: 'the end of its child' })
  await waitUntil(() => !JSON.stringify(lists.at(-1)).includes('installing'), { what: 'the news of their end' })
  expect(existsSync(join(t.home, 'ran'))).toBe(false)
})

test('an install and an upgrade that a quit cuts off are made by the next back end', async () => {
  // Each start adds one empty line to the named file, so the lines count the starts. Then it hangs
  // until the file `again` exists, which lets the second round finish.
  const run = (name: string) => `echo >> "$HOME/${name}"; [ -f "$HOME/again" ] || sleep 600`
  const t = openTestLaunching([
    { id: 'b', command: 'other', updateArgs: ['update'], fetchLatestVersion: async () => '2.0.0' },
    installers({ command: `${run('installed')}; cp "$HOME/bin/other" "$HOME/bin/made-up-agent"` }),
  ])
  // Only `update` goes through the counted step; any other call just prints the version. The
  // script sets HOME itself, so that it writes to the test's home whatever environment it gets.
  t.writeProgram('other', `HOME=${t.home}; [ "$1" != update ] || { ${run('upgraded')}; }; echo 1.0.0`)
  const linesOf = (name: string) => (existsSync(join(t.home, name)) ? readFileSync(join(t.home, name), 'utf8') : '')
  const begun = [t.installs.upgradeAdapter('b')]
  // The upgrade must be under way before the install is asked for, so that the install is cut off
  // while waiting and has not yet run its command.
  await waitUntil(() => linesOf('upgraded'), { what: 'the upgrade' })
  begun.push(t.installs.installAdapter('a', 'm'))
  await t.installs.cancelAllMutations()
  expect(await Promise.all(begun)).toMatchObject([{ stopped: 'cancelled' }, { stopped: 'cancelled' }])

  writeFiles(t.home, { again: '' })
  const [installed, upgraded] = [t.collect('agent-install-complete'), t.collect('agent-upgrade-complete')]
  t.installs.resumeMutations()
  await waitUntil(() => installed.length + upgraded.length === 2, { what: 'both' })
  // Two lines for the upgrade, which was cut off and then made again; one for the install, whose
  // command first ran after the resume.
  expect([linesOf('upgraded'), linesOf('installed')]).toEqual(['\n\n', '\n'])
  expect(t.db.listBegunWork('agent-install')).toEqual([])
})

// An upgrade that exits with 0 but leaves 1.0.0 in place holds 2.0.0 back, so it isn't offered
// again. One that fails stays on offer, with the reason.
test.each([
  {
    name: 'works',
    update: 'echo 2.0.0 > "$HOME/version"',
    after: { installedVersion: '2.0.0', updateAvailable: false },
  },
  { name: 'changes nothing', update: 'true', after: { installedVersion: '1.0.0', updateAvailable: false } },
  { name: 'fails', update: 'exit 2', after: { updateAvailable: true, reason: 'upgrade-failed' } },
])('an update is offered, dismissed, and its upgrade $name', async ({ update, after }) => {
  const t = openTestLaunching([{ updateArgs: ['update'], fetchLatestVersion: async () => '2.0.0' }], {
    version: '1.0.0',
  })
  t.writeProgram('made-up-agent', `HOME=${t.home}; if [ "$1" = update ]; then ${update}; else cat "$HOME/version"; fi`)
  const lists = t.collect('adapter-updates-changed')
  await t.installs.listAdapterUpdates()
  // The listing before this doesn't wait for the latest version; the first event brings it.
  expect(await waitUntil(() => lists[0], { what: 'the latest version' })).toMatchObject([{ noticePending: true }])
  await t.installs.dismissAdapterUpdateNotice()
  expect(lists.at(-1)).toMatchObject([{ updateAvailable: true, noticePending: false }])
  await t.installs.upgradeAdapter('a')
  // The last two events are the start and the end of the upgrade.
  expect(lists.slice(-2)).toMatchObject([[{ upgrading: true }], [{ upgrading: false, ...after }]])
})

test('whoever dismisses failed updates is still told of those that could be made', () => {
  const offered = { upgradeSupported: true, noticePending: true }
  const [failed, other] = [
    { ...offered, adapterId: 'a', reason: 'upgrade-failed' },
    { ...offered, adapterId: 'b' },
  ]
  // While a failed update has its notice pending, it is told alone; once that is dismissed, the
  // others get their turn.
  expect(noticedUpdates([other, failed] as never)).toEqual([failed])
  expect(noticedUpdates([other, { ...failed, noticePending: false }] as never)).toEqual([other])
})

test('a version newer than the one that was dismissed, held back or failed is offered again', () => {
  const installed = { path: '/a', version: '1.0.0', isApplicationCopy: false }
  // Path and version are taken from `installed`, because a record that differs in either is
  // ignored and would hold nothing back.
  const last = { ...installed, heldBackAt: '2.0.0', recentUpgrade: { fromVersion: null, toVersion: null, at: 0 } }
  const state = { isUpgrading: false, failed: { latestVersion: '2.0.0' }, last }
  const describeLatest = (latest: string) =>
    describeUpdate({ id: 'a', updateArgs: [] }, installed, state, latest, '2.0.0')
  expect(describeLatest('2.0.0')).toMatchObject({ noticePending: false, reason: 'upgrade-failed' })
  expect(describeLatest('2.0.1')).toMatchObject({ noticePending: true })
  expect(describeLatest('2.0.1').reason).toBeUndefined()
})

test('a failed look for the latest version keeps the earlier one, and is not repeated at once', async () => {
  const answers = ['2.0.0']
  let [now, asked] = [0, 0]
  // The first call answers 2.0.0 and later ones reject, while `asked` counts them all.
  const fetchLatestVersion = async () => answers[asked++] ?? Promise.reject(new Error('offline'))
  const latest = createLatestVersions({
    lookupFor: () => ({}) as never,
    logger: createRecordingLogger().logger,
    now: () => now,
  })
  // The loop assigns the outer `now`, which is the clock under test. At 0 the version is fetched.
  // At 1e9 ms, well past six hours, the fetch fails but renews the entry's time, so one
  // millisecond later nothing is asked.
  for (now of [0, 1e9, 1e9 + 1]) await latest.refresh([{ id: 'a', fetchLatestVersion } as unknown as AgentAdapter])
  expect([latest.peek('a'), asked]).toEqual(['2.0.0', 2])
})

test('programs are listed with their versions, and a typed path is looked at', async () => {
  const t = openTestLaunching([{}], { 'notes.txt': '' })
  t.writeProgram('made-up-agent', 'echo 1.2.3')
  const path = join(t.home, 'bin/made-up-agent')
  expect(await listAdapterBinaries(t.getAdapterMap().get('a')!, null, t)).toMatchObject({
    candidates: [{ path, version: '1.2.3' }],
  })
  // An executable, a plain file, a folder and a missing path, in the order of the verdicts below.
  const verdicts = [path, join(t.home, 'notes.txt'), t.home, '/none'].map((one) => validateBinaryPath(one, t.programs))
  expect(await Promise.all(verdicts)).toMatchObject([
    { valid: true },
    { reason: 'not-executable' },
    { reason: 'not-a-file' },
    { reason: 'not-found' },
  ])
})

test('a failed update of the qm tool is only logged', async () => {
  const t = openTestLaunching([])
  // The script echoes its arguments to stderr and fails, so the logged line shows both the failure
  // and that `alpha` became `--alpha`.
  t.writeProgram('qm', 'echo "$@" >&2; exit 1')
  await updateQmCli({ path: join(t.home, 'bin/qm'), alpha: true, env: {} }, t.logger)
  expect(JSON.stringify(t.lines)).toMatch(/qm CLI update failed.*update --alpha/)
})
