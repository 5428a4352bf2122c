/*
 * Runs sign-ins from start to outcome against shell scripts and scripted agents, each test in a
 * temporary home of its own. A login is mostly just a file named `login` in that home, which the
 * scripts create and the checks look for. Tests start a sign-in, feed its terminal or flow, and
 * then compare the outcome with the events collected on the bus. Later tests cover pasted
 * callbacks and login files pushed from elsewhere.
 */
import { once } from 'node:events'
import { existsSync, readFileSync, renameSync, rmSync, statSync, symlinkSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import type { AgentAdapter, Environment } from '#backend/agents/adapters/agent-adapter.ts'
import { createRecordingLogger } from '#backend/foundation/logging/testing/recording-logger.ts'
import { createTestTerminals } from '#backend/terminals/service/testing/test-service.ts'
import { isProcessAlive, waitUntil } from '#test/kit/processes.ts'
import { scriptedAgent } from '#test/kit/scripted-agent.ts'
import { accountSlotOf } from '../accounts.ts'
import { openTestLaunching } from '../testing/test-launching.ts'
import { completeCallback } from './auth-callback.ts'
import { createSignInPrograms } from './sign-in-programs.ts'

/**
 * The slot of agent `a` without an account, which is what the tests that pass `null` as account id
 * work on.
 */
const slot = accountSlotOf('a', null)
const hasLogin = async (env: Environment) => existsSync(join(env.HOME!, 'login'))

/** An agent that is signed in while the file `login` lies in its home; `script` is its program. */
function openSignIn(adapter: Partial<AgentAdapter>, script = '') {
  // The adapter's own members come last, so a test can replace the file check with one of its own.
  const t = openTestLaunching([{ checkAuthenticated: hasLogin, isAuthenticated: hasLogin, ...adapter }])
  t.writeProgram('made-up-agent', script)
  const rig = createTestTerminals()
  onTestFinished(() => rig[Symbol.asyncDispose]())
  const terminals = rig.service
  // The spread hands over the events and the logger of the test launching, so `collect` hears what
  // the sign-in programs emit.
  const programs = createSignInPrograms({ ...t, launching: t, terminals })
  const start = (methodId: string, vars = {}) =>
    programs.authentications.start({ adapterId: 'a', methodId, vars, accountId: null, isLocal: true })
  return { ...t, ...programs, terminals, start, changes: t.collect('adapter-auth-changed') }
}

// The check reads `passes` on each call, so the test can change the answer while the services run.
test('a refused login stays refused though it passes checks, until one has failed', async () => {
  let passes = true
  const t = openSignIn({ checkAuthenticated: async () => passes, isAuthenticated: async () => passes })
  t.signIns.recordNeedsSignIn(slot, 'Revoked')
  expect(await t.signIns.checkAdapterAuth('a')).toBe(true)
  // The check itself says true, but the refusal stands: the change that was sent makes no claim
  // about being signed in, and the status still carries the message.
  expect(t.changes.at(-1)).not.toHaveProperty('authenticated')
  expect(await t.signIns.getAdapterAuthStatus('a')).toEqual({
    authenticated: false,
    identity: null,
    refusal: { message: 'Revoked' },
  })
  // The loop assigns the outer `passes`. The failed check ends the refusal, so the passing one
  // after it counts as a new login.
  for (passes of [false, true]) await t.signIns.checkAdapterAuth('a')
  expect(t.changes.at(-1)).toMatchObject({ authenticated: true })
  expect(await t.signIns.getAdapterAuthStatus('a')).toEqual({ authenticated: true, identity: null })
})

// Each method asks for one variable that is named like its id.
test('a form stores only what its method asks for, in place of what was stored before', async () => {
  const method = (id: string) => ({ id, name: id, type: 'env_var', vars: [{ name: id }] })
  let holdsOn = true
  const logout = async () => {
    if (holdsOn) throw new Error('The keyring is locked')
  }
  const t = openSignIn({ logout, filterAuthMethods: () => [method('FIRST'), method('SECOND')] })
  await expect(t.start('FIRST')).rejects.toThrow('FIRST is required.')
  await t.start('FIRST', { FIRST: '1' })
  // `SECOND` replaces the stored `FIRST`, and `NODE_OPTIONS` is dropped because the method doesn't
  // list it. Otherwise a form could set any variable of the agent's process.
  await t.start('SECOND', { SECOND: '2', NODE_OPTIONS: '--require evil' })
  expect(t.authEnv.get('a')).toEqual({ is: 'open', variables: { SECOND: '2' } })
  // What Orvane keeps goes also when the program holds on to its own login, and pages hear of it.
  await expect(t.signIns.clearAdapterAuth('a', null)).rejects.toThrow('The keyring is locked')
  // The variables are gone although the logout failed. The event reports the empty list but has no
  // `authenticated`, since the program's own login may still be there.
  expect([t.authEnv.get('a'), t.changes.at(-1)]).toEqual([
    { is: 'open', variables: {} },
    { adapterId: 'a', accountId: null, envVarsConfigured: [] },
  ])
  // Now the logout succeeds and the home holds no `login` file, so the event may say signed out.
  holdsOn = false
  await t.signIns.clearAdapterAuth('a', null)
  expect([t.authEnv.get('a'), t.changes.at(-1)]).toMatchObject([{}, { authenticated: false, envVarsConfigured: [] }])
})

// The adapter has no `logout`, so clearing can't remove the file and must look again afterwards.
// It fails while the login is there, and succeeds once the file has been deleted by other means.
test('an agent that only its own screens sign out is not said to be signed out before it is', async () => {
  const t = openSignIn({})
  writeFileSync(join(t.home, 'login'), '')
  await expect(t.signIns.clearAdapterAuth('a', null)).rejects.toThrow('Agent is still signed in')
  expect(await t.signIns.isAdapterAuthenticated('a')).toBe(true)
  rmSync(join(t.home, 'login'))
  await t.signIns.clearAdapterAuth('a', null)
  expect(t.changes.at(-1)).toMatchObject({ authenticated: false })
})

// Entries that are null or have no id are left out. A name that isn't text gives way to the id,
// and `vars` that isn't a list becomes an empty one.
test('ways to sign in that an agent describes wrongly are offered as far as they can be understood', async () => {
  using agent = scriptedAgent({
    initialize: {
      authMethods: [
        null,
        { name: 'Without an id' },
        { id: 'key', type: 'env_var', name: 7, vars: { name: 'KEY' } },
        { id: 'keys', type: 'env_var', name: 'Keys', vars: [null, {}, { name: 'KEY', secret: 'no', label: [] }] },
        { id: 'shell', type: 'terminal', name: 'Shell', args: 'login', env: ['A'], _meta: { 'terminal-auth': 1 } },
      ],
    },
  })
  // The test launching searches only the home's `bin`, `/usr/bin` and `/bin`, so the scripted
  // agent is given the search path of the test process.
  const t = openSignIn({ command: agent.command, args: agent.args, env: { PATH: process.env.PATH! } })
  // What remains of the three entries in `keys`: null and the one without a name are dropped. The
  // label `[]` becomes null, and `secret: 'no'` isn't a boolean, so the variable counts as secret.
  const variable = { name: 'KEY', label: null, description: null, secret: true, optional: false }
  expect(await t.methods.list(t.getAdapterMap().get('a')!)).toEqual([
    { id: 'key', name: 'key', description: null, type: 'env_var', link: null, vars: [] },
    { id: 'keys', name: 'Keys', description: null, type: 'env_var', link: null, vars: [variable] },
    { id: 'shell', name: 'Shell', description: null, type: 'terminal' },
  ])
})

// The three ways an `authenticate` request can end: a result, an error whose message is passed on,
// and no answer at all until the user cancels.
test.each([
  { answer: { result: {} }, outcome: { status: 'authenticated' } },
  { answer: { error: { message: 'No such user' } }, outcome: { status: 'failed', message: 'No such user' } },
  { answer: 'never' as const, outcome: { status: 'cancelled' } },
])("the agent's own way ends $outcome.status, and leaves no process", async ({ answer, outcome }) => {
  using agent = scriptedAgent({
    initialize: { authMethods: [{ id: 'own', name: 'Own' }] },
    answers: { authenticate: answer },
  })
  const t = openSignIn({ command: agent.command, args: agent.args, env: { PATH: process.env.PATH! } })
  const { requestId } = await t.start('own')
  // The request must have arrived before the test cancels, because it tells the process id that is
  // checked at the end.
  const { pid } = await waitUntil(() => agent.received('authenticate')[0], { what: 'the request' })
  if (answer === 'never') await t.authentications.cancel('a', requestId)
  expect(await t.authentications.wait('a', requestId)).toEqual(outcome)
  // There is no waiting here: by the time the outcome is told, the process must already be gone.
  expect(await isProcessAlive(pid)).toBe(false)
})

const inTerminal = { filterAuthMethods: () => [{ id: 'login', name: 'Log in', type: 'terminal', args: ['login'] }] }
/**
 * An agent whose login counts only when the terminal shows the pattern, and then still needs the
 * user's confirmation.
 */
const marked = {
  ...inTerminal,
  terminalAuthRequiresSuccessMarker: true,
  describeAuthMethod: () => ({ successPattern: { source: 'Signed in' }, successRequiresConfirmation: true }),
}

// In the second case `Sign`, a code for bold and, after a pause, `ed in` must be joined and
// stripped to match `Signed in`. `String.raw` leaves `\033` for the shell's `printf` to turn into
// the escape character. The third case creates the login file too, yet fails, because the marker
// never shows.
test.each([
  {
    name: 'is verified',
    adapter: { ...inTerminal, verifyTerminalLogin: hasLogin },
    says: '',
    status: 'authenticated',
    isConfirmed: true,
  },
  {
    name: 'says so in two pieces',
    adapter: marked,
    says: String.raw`printf 'Sign\033[1m'; sleep 0.1; echo ed in`,
    status: 'unconfirmed',
    isConfirmed: true,
  },
  { name: 'ends without saying so', adapter: marked, says: '', status: 'failed', isConfirmed: false },
])('a sign-in in a terminal that $name', async ({ adapter, says, status, isConfirmed }) => {
  // The script fails unless it is started with the method's `login` argument, and it makes the
  // login only after it has read a line from the terminal.
  const t = openSignIn(adapter, `[ "$1" = login ] || exit 1; read answer; touch "$HOME/login"; ${says}`)
  const { requestId, terminalId } = await t.start('login')
  t.terminals.sendInput(terminalId!, 'yes\r')
  expect(await t.authentications.wait('a', requestId)).toMatchObject({ status })
  // Confirming works after the program has ended. It also returns true for a login that was
  // verified already, but can't turn a failed one into a success.
  expect(await t.authentications.confirmTerminal('a', terminalId!, null)).toBe(isConfirmed)
  expect(t.changes.some(({ authenticated }) => authenticated)).toBe(isConfirmed)
})

// `bad` keeps running for ten minutes after `Wrong`, so the flow has to end on the pattern and not
// on the exit. `idle` exits normally but leaves no login file, which counts as signed out. `crash`
// must pass on its exit code and last words.
test.each([
  { code: 'good', needsTerminal: false, outcome: { success: true } },
  { code: 'good', needsTerminal: true, outcome: { success: true } },
  { code: 'bad', needsTerminal: false, outcome: { success: false, reason: 'invalid-code' } },
  { code: 'idle', needsTerminal: false, outcome: { success: false, reason: 'signed-out' } },
  {
    code: 'crash',
    needsTerminal: false,
    outcome: { success: false, exitCode: 3, output: expect.stringMatching(/No such user$/) },
  },
])('a flow that is given the code $code (terminal: $needsTerminal)', async ({ code, needsTerminal, outcome }) => {
  const t = openSignIn(
    { signInSpecs: { typed: { kind: 'typed-code', args: [], needsTerminal, invalidCodePattern: /Wrong/ } } },
    `printf 'Open https://example.test/au'; sleep 0.1; echo 'th?x=1'; read code
     case $code in good) touch "$HOME/login";; bad) echo Wrong; sleep 600;; crash) echo 'No such user'; exit 3;; esac`,
  )
  // Collecting begins before the flow does, so that no event is missed.
  const [addresses, outcomes] = [t.collect('adapter-sign-in-url'), t.collect('adapter-sign-in-complete')]
  const { flowId } = await t.flows.start('a', 'typed', null)
  expect(await waitUntil(() => addresses[0], { what: 'the address' })).toMatchObject({
    flowId,
    url: 'https://example.test/auth?x=1',
  })
  // The code comes with a line break, as a pasted one may, and the script must still read the bare
  // word.
  t.flows.submitCode(flowId, `${code}\n`)
  expect(await waitUntil(() => outcomes[0], { what: 'the outcome' })).toMatchObject({ flowId, ...outcome })
})

// The script puts its own process id, `$$`, into the address, so the test can tell the two runs
// apart.
test('a new flow ends the earlier one of its account', async () => {
  const t = openSignIn(
    { signInSpecs: { device: { kind: 'device-code', args: [] } } },
    'echo "https://example.test/$$ ABCD-1234"; sleep 600',
  )
  const addresses = t.collect('adapter-sign-in-url')
  for (const nth of [0, 1]) {
    await t.flows.start('a', 'device', null)
    expect(await waitUntil(() => addresses[nth], { what: 'the code' })).toMatchObject({ userCode: 'ABCD-1234' })
  }
  expect(await isProcessAlive(Number(addresses[0]!.url.split('/').at(-1)))).toBe(false)
  // Every plain object inherits `constructor`, so a lookup that didn't ask for own keys would find
  // something here.
  await expect(t.flows.start('a', 'constructor', null)).rejects.toThrow("Unknown sign-in 'constructor' for 'a'")
})

test('a pasted callback goes only where the program waits', async () => {
  const asked: string[] = []
  // `/callback` redirects to `/done` on the same host, and `/done` redirects to `localhost`, which
  // is another host by name. The handler reads `port` only when a request comes, after it has been
  // set.
  await using server = createServer(({ url = '' }, response) => {
    asked.push(url)
    response
      .writeHead(302, {
        location: url === '/done' ? `http://localhost:${port}/elsewhere` : '/done',
        connection: 'close',
      })
      .end()
  })
  // Port 0 lets the system choose a free one, which is known only once the server listens.
  await once(server.listen(0, '127.0.0.1'), 'listening')
  const { port } = server.address() as AddressInfo
  const callback = `http://127.0.0.1:${port}/callback`
  // The program's output as a terminal gets it: the address is underlined by escape codes, and the
  // callback is encoded within it.
  const output = `Open \u001b[4mhttps://example.test/?state=s&redirect_uri=${encodeURIComponent(callback)}\u001b[0m\r\n`
  const paste = (url: string) => completeCallback(url, output, createRecordingLogger().logger)
  // In turn a wrong state, a path that resolves to `/admin`, and a host other than the one the
  // program named.
  for (const url of [
    `${callback}?state=other`,
    `${callback}/../admin?state=s`,
    'https://example.test/callback?state=s',
  ]) {
    expect(await paste(url)).toEqual({ outcome: 'rejected', reason: 'mismatch' })
  }
  expect(await paste(`${callback}?state=s&code=c`)).toEqual({ outcome: 'delivered', status: 302 })
  // The list shows both that the rejected addresses were never requested and that the redirect to
  // `localhost` wasn't followed.
  expect(asked).toEqual(['/callback?state=s&code=c', '/done'])
})

// The sender passes the modification time it last knew; the first push knows none and creates the
// file.
test('a pushed login replaces the old one, unless that is newer than the sender knows', async () => {
  const { signIns, home } = openSignIn({ loginFile: (env) => join(env.HOME!, 'agent/auth.json') })
  const file = join(home, 'agent/auth.json')
  await signIns.pushAdapterAuthCache('a', '{"n":1}', undefined, null)
  const mtime = (await signIns.getAdapterAuthCacheMtime('a', null))!
  // A sender whose knowledge is a minute older than the file must not overwrite it.
  await expect(signIns.pushAdapterAuthCache('a', '{"n":2}', mtime - 60_000, null)).rejects.toMatchObject({
    code: 'remote-cache-newer',
  })
  await expect(signIns.pushAdapterAuthCache('a', '{', mtime, null)).rejects.toThrow('not valid JSON')
  expect(readFileSync(file, 'utf8')).toBe('{"n":1}')
  // The login file becomes a link, as in a home whose settings are kept elsewhere. Renaming keeps
  // the modification time, so `mtime` still fits.
  renameSync(file, join(home, 'elsewhere.json'))
  symlinkSync(join(home, 'elsewhere.json'), file)
  await signIns.pushAdapterAuthCache('a', '{"n":3}', mtime, null)
  expect([readFileSync(file, 'utf8'), statSync(file).mode & 0o777]).toEqual(['{"n":3}', 0o600])
  // The push wrote through the link. Had it replaced the link by a file, the target would still
  // hold `{"n":1}`.
  expect(readFileSync(join(home, 'elsewhere.json'), 'utf8')).toBe('{"n":3}')
})
