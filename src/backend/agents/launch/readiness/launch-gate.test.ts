/*
 * Tests how launches are judged and how the gate makes them wait. A table checks the pure
 * verdicts, with and without somebody watching. The other two tests run real gates: one lets
 * obstacles come and go in a temporary set-up with a real login shell, the other has a keyring
 * question that stays open. Both read what a launch waits for from the last call of its `onWait`.
 */
import { renameSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { AdapterAuthRequiredError } from '../launch-errors.ts'
import type { SettingsCipher } from '../settings-cipher.ts'
import { openTestLaunching } from '../testing/test-launching.ts'
import type { LaunchWait } from './launch-gate.ts'
import { createLaunchGate } from './launch-gate.ts'
import { judgeLaunch, type LaunchReadiness } from './launch-readiness.ts'

/**
 * Nothing here stands in the way, so each row of the table names only the facts that differ.
 */
const ready: LaunchReadiness = {
  account: { is: 'own' },
  environment: { is: 'told' },
  secrets: { is: 'open' },
  program: { is: 'found', path: '/bin/agent' },
  signIn: { is: 'yes' },
}
const refusal = new AdapterAuthRequiredError('a', 'Agent', [])

// The two verdicts differ where a person would learn more from the start itself. With a missing
// program, a watched launch is refused but an unwatched one waits; with an unknown sign-in, the
// watched one goes ahead.
test.each<{ facts: Partial<LaunchReadiness>; watched: string; alone: string }>([
  { facts: {}, watched: 'ready', alone: 'ready' },
  { facts: { environment: { is: 'waived' } }, watched: 'ready', alone: 'ready' },
  { facts: { account: { is: 'gone', accountId: 'x' } }, watched: 'refuse account', alone: 'refuse account' },
  { facts: { secrets: { is: 'lost', names: ['KEY'] } }, watched: 'refuse secrets', alone: 'refuse secrets' },
  { facts: { program: { is: 'missing' } }, watched: 'refuse program', alone: 'wait program' },
  { facts: { signIn: { is: 'no', refusal } }, watched: 'refuse signIn', alone: 'refuse signIn' },
  { facts: { signIn: { is: 'unknown', reason: 'silent' } }, watched: 'ready', alone: 'wait signIn' },
  // One question: without the shell, nobody knows where the program is.
  {
    facts: { environment: { is: 'failed', reason: 'x' }, program: { is: 'missing' } },
    watched: 'wait environment',
    alone: 'wait environment',
  },
  {
    facts: { environment: { is: 'pending' }, secrets: { is: 'locked', names: ['KEY'] } },
    watched: 'wait environment secrets',
    alone: 'wait environment secrets',
  },
])('a launch with $facts', ({ facts, watched, alone }) => {
  const verdictOf = (isWatched: boolean) => {
    const verdict = judgeLaunch({ ...ready, ...facts }, { name: 'Agent' }, { isWatched })
    // Joins the verdict and its obstacles in order, so that a row can say "wait environment
    // secrets".
    return [verdict.is, ...(verdict.is === 'ready' ? [] : verdict.obstacles.map(({ fact }) => fact))].join(' ')
  }
  expect([verdictOf(true), verdictOf(false)]).toEqual([watched, alone])
})

test.skipIf(process.platform === 'win32')(
  'a start waits for what may still come, says so, and can be given up',
  async () => {
    // The profile blocks until the file `go` exists, which lets the test decide when the shell is
    // done. Only then is `bin` on the search path, so the program can't be found earlier.
    const slowProfile = 'while [ ! -e "$HOME/go" ]; do sleep 0.1; done\nexport PATH="$HOME/bin:$PATH" PROXY=company\n'
    const launching = openTestLaunching(
      [{ command: 'made-up-agent' }],
      { '.profile': slowProfile },
      { PATH: '/usr/bin:/bin' },
    )
    launching.writeProgram('made-up-agent', 'exit 0')
    const { gate, authEnv, home } = launching
    const adapter = launching.getAdapterMap().get('a')!
    const admit = (stopped = new AbortController()) => {
      const onWait = vi.fn<LaunchWait['onWait']>()
      // Undefined until `onWait` is first called, which is why the callers poll.
      const facts = () => onWait.mock.lastCall?.[0].map(({ fact }) => fact)
      return { stopped, facts, admitted: gate.admit(adapter, null, { signal: stopped.signal, onWait }) }
    }
    void launching.loginShell.captureLoginShellPath()
    const [first, second] = [admit(), admit()]
    await expect.poll(first.facts).toEqual(['environment'])
    // Answers while the shell still hangs. The program can't be found either, but that isn't
    // listed as a second obstacle.
    expect(await gate.judgeUnwatched(adapter, null)).toMatchObject({ is: 'wait', obstacles: [{ fact: 'environment' }] })
    // Giving up one start must leave the other waiting, which is admitted below.
    second.stopped.abort(new Error('stopped'))
    await expect(second.admitted).rejects.toThrow('stopped')
    writeFileSync(join(home, 'go'), '')
    await first.admitted
    // The gate ends a wait that it has reported with an empty list.
    expect(first.facts()).toEqual([])
    expect(launching.launchCommands.buildAgentEnv(adapter, null)).toMatchObject({ PROXY: 'company' })

    const program = join(home, 'bin/made-up-agent')
    // The program was found moments ago, so its absence counts as an upgrade and the start waits
    // for it instead of passing the problem on.
    renameSync(program, `${program}.old`)
    const upgraded = admit()
    await expect.poll(upgraded.facts).toEqual(['program'])
    renameSync(`${program}.old`, program)
    await upgraded.admitted

    const get = vi.spyOn(authEnv, 'get').mockReturnValue({ is: 'locked', names: ['KEY'] })
    const unlocked = admit()
    await expect.poll(unlocked.facts).toEqual(['secrets'])
    // Building the environment throws while the secrets are locked, so the gate has to hold the
    // start back before that step.
    expect(() => launching.launchCommands.buildAgentEnv(adapter, null)).toThrow('is locked')
    // Nothing announces this change; the waiting start notices it when it looks again, about a
    // second later.
    get.mockRestore()
    await unlocked.admitted
  },
)

test('a keyring whose question nobody answers is told of, asks once, and keeps no start from being stopped', async () => {
  // Node's own executable surely exists, so the program is no obstacle here.
  const launching = openTestLaunching([{ command: process.execPath }])
  vi.spyOn(launching.authEnv, 'get').mockReturnValue({ is: 'locked', names: ['KEY'] })
  // Asking the person never settles, while the silent attempt reports at once that the keyring is
  // still locked.
  const unlock = vi.fn<SettingsCipher['unlock']>(({ mayAsk }) =>
    mayAsk ? new Promise<boolean>(() => {}) : Promise.resolve(false),
  )
  const { accounts, getAdapterMap } = launching
  const parts = { scopes: accounts.scopes, cipher: { unlock }, isInstalling: () => false }
  const gate = createLaunchGate({ ...launching, ...parts, findAdapter: (id) => getAdapterMap().get(id) })
  const stopped = new AbortController()
  const starts = [vi.fn<LaunchWait['onWait']>(), vi.fn<LaunchWait['onWait']>()].map((onWait) => ({
    onWait,
    admitted: gate.admit(getAdapterMap().get('a')!, null, { signal: stopped.signal, onWait }),
  }))
  // A start reports the keyring only after giving the question about a second, and the login shell
  // may come first. The default timeout of `poll` would be too short for that.
  for (const { onWait } of starts) {
    await expect.poll(() => onWait.mock.lastCall?.[0], { timeout: 20_000 }).toMatchObject([{ fact: 'secrets' }])
  }
  // One signal stops both starts, although the question that they share is still open.
  stopped.abort(new Error('stopped'))
  for (const { admitted } of starts) await expect(admitted).rejects.toThrow('stopped')
  // Silent attempts are repeated with each look, so only the calls that may ask are counted.
  expect(unlock.mock.calls.filter(([{ mayAsk }]) => mayAsk)).toHaveLength(1)
})
