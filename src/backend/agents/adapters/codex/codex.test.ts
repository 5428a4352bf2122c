/*
 * Exercises the Codex adapter's members from the outside: where the native program lies, sign-in
 * state and identity, the overrides that a launch gets, folder and hook trust, hook events, and
 * usage reads and resets. Tests that need a home build a temporary one with `homeWith` and pass
 * its variables on, so the files in that folder are the state under test. Where a running program
 * matters, a small shell or Node script answers for it, and an injected `fetch` answers for the
 * reset service.
 */
import { chmodSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { createRecordingLogger } from '#backend/foundation/logging/testing/recording-logger.ts'
import { temporaryFolder, writeFiles, type Files } from '#test/kit/folders.ts'
import { parseNativeHookEvent } from '../hooks/native-hook-event.ts'
import { askAppServer } from './app-server.ts'
import { restrictChatMode } from './config/chat-mode.ts'
import { isFolderTrusted, markFolderTrusted } from './config/folder-trust.ts'
import { carryHookTrust } from './config/hook-trust.ts'
import { codexMcp } from './config/mcp-servers.ts'
import { codexHooks } from './hooks.ts'
import { nativeBinary } from './native-program.ts'
import { readCodexAuthState, readUsageIdentity, signInMembers } from './sign-in.ts'
import { usageMembers } from './usage/members.ts'
import { buildUsageWindow, parsePlanUsage } from './usage/windows.ts'

const { logger } = createRecordingLogger()

/**
 * Returns just the two home variables, so the environment of a test holds no CODEX_HOME or API key
 * unless the test adds one. It registers the removal of the folder with the running test and so
 * has to be called inside one.
 */
function homeWith(files: Files) {
  const folder = temporaryFolder(files)
  onTestFinished(() => folder.remove())
  return { HOME: folder.path, USERPROFILE: folder.path }
}

test("the native program lies in the platform's package, else in the package itself", () => {
  // Just the Linux package exists here. The win32 lookup therefore falls back to `vendor` under
  // the package root, and a platform without a known build gives null instead of a path.
  const { HOME: root } = homeWith({
    'bin/codex.js': 'require.resolve(x, "bin")',
    'node_modules/@openai/codex-linux-x64/package.json': '{}',
  })
  const on = (platform: string, arch: string) =>
    nativeBinary({ entry: join(root, 'bin/codex.js'), root }, { platform, arch })
  expect([on('linux', 'x64'), on('win32', 'x64'), on('aix', 'ppc64')]).toEqual([
    [join(root, 'node_modules/@openai/codex-linux-x64/vendor/x86_64-unknown-linux-musl/bin/codex')],
    [join(root, 'vendor/x86_64-pc-windows-msvc/bin/codex.exe')],
    null,
  ])
})

// The two results differ on purpose: the state tells what the login file shows, the boolean
// whether a launch may go on. A file cut off in the middle proves nothing, and with an own
// provider or a keyring the login need not be in the file, so these pass without a readable login.
test.each<[Files, string, boolean]>([
  [{}, 'unauthenticated', false],
  [{ '.codex/auth.json': '{}' }, 'unauthenticated', false],
  [{ '.codex/auth.json': '{"OPENAI_API_KEY":"k"}' }, 'authenticated', true],
  [{ '.codex/auth.json': '{"tokens":' }, 'indeterminate', true],
  [{ '.codex/config.toml': 'model_provider = "own"' }, 'unauthenticated', true],
  [{ '.codex/config.toml': 'cli_auth_credentials_store = "keyring"' }, 'unauthenticated', true],
])('a launch is refused only when the program is surely signed out: %j', async (files, state, passes) => {
  const env = homeWith(files)
  expect([readCodexAuthState(env), await signInMembers.checkAuthenticated(env)]).toEqual([state, passes])
})

test.skipIf(process.platform === 'win32')('a sign-out that leaves the login is reported', async () => {
  // The first program fails and leaves the login file where it is, so the sign-out has to reject.
  // The second removes the file when its first argument is `logout`; it names `rm` by its full
  // path because this environment has no PATH.
  const env = homeWith({ '.codex/auth.json': '{"OPENAI_API_KEY":"k"}', codex: '#!/bin/sh\nexit 1\n' })
  const program = join(env.HOME, 'codex')
  chmodSync(program, 0o755)
  const signOut = () => signInMembers.logout(env, () => program)
  await expect(signOut()).rejects.toThrow('Codex could not sign out.')
  writeFiles(env.HOME, { codex: '#!/bin/sh\n[ "$1" = logout ] && /bin/rm "$HOME/.codex/auth.json"\n' })
  await signOut()
})

/**
 * Has the three-part shape of a JWT, with the claims as base64url JSON in the middle. Header and
 * signature are bare letters, so reading the claims can't depend on either.
 */
const tokenOf = (claims: object) => `x.${Buffer.from(JSON.stringify(claims)).toString('base64url')}.y`
const claims = {
  email: 'ada@example.com',
  'https://api.openai.com/auth': { chatgpt_plan_type: 'pro', chatgpt_user_id: 'u' },
}
const login = {
  '.codex/auth.json': JSON.stringify({
    tokens: { access_token: tokenOf(claims), id_token: tokenOf(claims), account_id: 'a' },
  }),
}

test('the tokens tell who is signed in', () => {
  const env = homeWith(login)
  // The label is the email claim and the detail the plan claim, with `pro` shown as `Pro`. The
  // usage identity joins the account id of the login file with the user id of the token, so two
  // people in one account stay apart.
  expect([signInMembers.readIdentity(env), readUsageIdentity(env)]).toEqual([
    { label: 'ada@example.com', detail: 'Pro' },
    '["a","u"]',
  ])
})

test('switches reach a launch, on top of what is configured, and only for servers that exist', () => {
  const env = homeWith({ '.codex/config.toml': '[mcp_servers.a]\ndisabled_tools = ["x"]\n[mcp_servers."my.server"]\n' })
  // `y` comes twice and `x` is already off in the file. The configured names go first and
  // duplicates fall away, which gives `["x","y"]`. The server `gone` is in no configuration and so
  // reaches neither launch.
  const toolsOff = [...['y', 'x', 'y'].map((tool) => ({ server: 'a', tool })), { server: 'my.server', tool: 'z' }]
  const switches = { serversOff: ['a', 'gone'], serversOn: [], toolsOff }
  const context = { cwd: null, env }
  expect(codexMcp.overlay(switches, 'terminal', context)?.args).toEqual([
    '-c',
    'mcp_servers.a.enabled=false',
    '-c',
    'mcp_servers.a.disabled_tools=["x","y"]',
  ])
  // A chat gets its switches as JSON, where a dot in a server's name does no harm, so `my.server`
  // appears here though the terminal arguments leave it out. The model that the variable already
  // held has to survive the merge.
  const launched = codexMcp.overlay(switches, 'acp', context)!.env!({ ...env, CODEX_CONFIG: '{"model":"m"}' })
  expect(JSON.parse(launched.CODEX_CONFIG)).toEqual({
    model: 'm',
    mcp_servers: { a: { enabled: false, disabled_tools: ['x', 'y'] }, 'my.server': { disabled_tools: ['z'] } },
  })
})

test("trust in the person's hooks follows them into an account's home, in one table with that of the launch", () => {
  const own = homeWith({})
  // JSON quoting also makes a valid TOML string here, so one helper serves for the table headers,
  // the inline table and the JSON that is expected below.
  const keyIn = (home: string, hook: string) => JSON.stringify(`${join(own.HOME, home, 'hooks.json')}:${hook}`)
  writeFiles(own.HOME, {
    '.codex/config.toml': ['stop', 'start']
      .map((hook) => `[hooks.state.${keyIn('.codex', hook)}]\nenabled = true\ntrusted_hash = "h"\n`)
      .join(''),
    'account/config.toml': `[hooks.state.${keyIn('account', 'start')}]\nenabled = false\n`,
  })
  // The account's home has an answer of its own for `start`, which wins, so `stop` alone is
  // carried over. Its key changes from the path under `.codex` to the one under `account`, while
  // its state stays the same.
  const env = { ...own, CODEX_HOME: join(own.HOME, 'account') }
  expect(carryHookTrust(env, 'terminal', { ours: { trusted_hash: 'o' } })?.args).toEqual([
    '-c',
    `hooks.state={${keyIn('account', 'stop')}={enabled=true,trusted_hash="h"},"ours"={trusted_hash="o"}}`,
  ])
  expect(carryHookTrust(env, 'acp')?.env?.CODEX_CONFIG).toBe(
    `{"hooks":{"state":{${keyIn('account', 'stop')}:{"enabled":true,"trusted_hash":"h"}}}}`,
  )
  // Without CODEX_HOME both homes are the same and nothing has to be carried. A CODEX_CONFIG that
  // isn't a JSON object can't be merged into, so that launch gets no override at all.
  expect([carryHookTrust(own, 'acp'), carryHookTrust({ ...env, CODEX_CONFIG: '[]' }, 'acp')]).toEqual([null, null])
})

test.each([
  ['sandbox_mode = "read-only"', 'read-only'],
  ['sandbox_mode = "workspace-write"', 'workspace-write'],
  ['sandbox_mode = "workspace-write"\napprovals_reviewer = "auto_review"', undefined],
  ['sandbox_mode = "danger-full-access"\napproval_policy = "never"', undefined],
  ['[profiles.careful]\nsandbox_mode = "read-only"', undefined],
])('with %j in the configuration, a chat begins in the mode %s', (config, mode) => {
  // An undefined mode means that the variable isn't set and the bridge keeps its own. The last row
  // shows that a sandbox mode inside a profile doesn't count, since the root table alone is read.
  expect(restrictChatMode(homeWith({ '.codex/config.toml': config })).INITIAL_AGENT_MODE).toBe(mode)
})

test('a folder is marked as trusted, unless the person has refused it', async () => {
  const env = homeWith({})
  const [refused, fresh] = [join(env.HOME, 'refused'), join(env.HOME, 'fresh')]
  const config = `[projects.${JSON.stringify(refused)}]\ntrust_level = "untrusted"`
  writeFiles(env.HOME, { '.codex/config.toml': config })
  // Both marks go to the same file at the same time, so an edit that wrote back old text would
  // lose the mark of the other.
  await Promise.all([refused, fresh].map((folder) => markFolderTrusted(env, folder)))
  expect([isFolderTrusted(env, refused), isFolderTrusted(env, fresh)]).toEqual([false, true])
  // What the person wrote stays at the front, character for character. It had no newline at its
  // end, so the new table must begin on a line of its own.
  expect(readFileSync(join(env.HOME, '.codex/config.toml'), 'utf8').startsWith(`${config}\n`)).toBe(true)
})

test.each([
  [
    'PreToolUse',
    'request_user_input',
    { tool_use_id: 't', tool_input: { questions: [] } },
    { type: 'agent_question', requestId: 't', questions: [] },
  ],
  [
    'PreToolUse',
    'request_user_input_async',
    { tool_input: { questions: [{ title: 'Which?', options: ['A', ''] }] } },
    { type: 'question_notice', questions: [{ question: 'Which?', options: [{ label: 'A' }] }] },
  ],
  ['PreToolUse', 'request_user_input_async', {}, { type: 'activity' }],
  [
    'PostModelRequest',
    undefined,
    { status: 'failed', error: 'unexpected status 429 Too Many' },
    { type: 'model_request', retryKind: 'rate_limited' },
  ],
  ['PostModelRequest', undefined, { status: 'other' }, { type: 'heartbeat' }],
])('the hook %s of %s', (event, toolName, hookInput, expected) => {
  // `toMatchObject` lets an event carry more fields than a row names, but arrays must agree in
  // length. The empty option of the second row therefore has to be gone, not just blank.
  expect(
    codexHooks.parseNativeHookPayload(parseNativeHookEvent({ sessionId: 's', event, toolName, hookInput })!),
  ).toMatchObject(expected)
})

test('plan usage is read from the limits of the whole account', () => {
  const primary = { usedPercent: 120, windowDurationMins: 300, resetsAt: 2000 }
  const credits = [
    { id: 'late', expiresAt: null },
    { id: 'used', status: 'redeemed' },
    { id: 'soon', expiresAt: 3000 },
  ]
  // 120 percent is capped at 100, 300 minutes become the `5h` window, and 2000 seconds become
  // 2,000,000 milliseconds. With one credit available, `soon` is the one listed, neither the
  // redeemed one nor the one without an expiry.
  expect(
    parsePlanUsage({ rateLimits: { primary }, rateLimitResetCredits: { availableCount: 1, credits } }, 1),
  ).toMatchObject({
    snapshot: {
      windows: [{ kind: '5h', usedPct: 100, resetAt: 2_000_000 }],
      resetCredits: { credits: [{ id: 'soon' }] },
    },
    resetCreditCount: 1,
  })
  // Null limits give null, whereas limits that can't be placed, with an odd window length or for a
  // single model, give undefined. The comparison tells the two apart, so they can't be swapped.
  const unknown = [null, { primary: { ...primary, windowDurationMins: 7 } }, { limitId: 'one-model', primary }]
  expect(unknown.map((rateLimits) => parsePlanUsage({ rateLimits }, 1))).toEqual([null, undefined, undefined])
  // A relative reset counts from the given time: 5 ms plus 90 seconds is 90,005 ms.
  expect(buildUsageWindow('5h', { used_percent: 1, resets_in_seconds: 90 }, 5, logger)?.resetAt).toBe(90_005)
  expect(buildUsageWindow('5h', { other: 1 }, 5, logger)).toBeNull()
})

test.each([
  [200, '{"code":"reset","windows_reset":2}', { code: 'reset', windowsReset: 2 }],
  [200, '{"code":"new"}', 'Unrecognised Codex reset outcome'],
  [200, '[]', 'Unrecognised Codex reset response'],
  [503, '', 'Codex reset redemption failed (HTTP 503)'],
])('a redemption that the service answers with %i %s', async (status, body, expected) => {
  let sent: RequestInit | undefined
  const fetch = async (_address: string, request: RequestInit) => ((sent = request), new Response(body, { status }))
  const members = usageMembers(async () => null, { address: 'https://service.test', fetch })
  // A failure is turned into its message, so a row holds either the parsed outcome or the text of
  // the error. An unknown code is an error even with HTTP 200.
  expect(await members.redeemUsageReset(homeWith(login), 'c', 'r').catch((err: Error) => err.message)).toEqual(expected)
  expect(sent).toMatchObject({
    body: '{"redeem_request_id":"r","credit_id":"c"}',
    headers: { 'chatgpt-account-id': 'a' },
  })
})

test("the program's refusal, or its end without an answer, is a failure of the usage read", async () => {
  // Answers the request with id 1 and refuses those with a higher id. A message without an id is a
  // notification and gets no reply.
  const refusing = `require('readline').createInterface({ input: process.stdin }).on('line', (line) => {
    const { id } = JSON.parse(line)
    if (id) console.log(JSON.stringify(id === 1 ? { id, result: {} } : { id, error: { message: 'authentication required' } }))
  })`
  const read = (script: string) =>
    usageMembers(
      (env, method) => askAppServer({ command: process.execPath, args: ['-e', script], env, cwd: '.' }, method),
      undefined,
    ).fetchUsage({}, { accountId: null, now: 1, logger })
  expect((await read(refusing)).error).toMatchObject({ code: 'unauthenticated' })
  // The script ends without reading a request. What it wrote to stderr becomes part of the
  // message, so the person sees why the program stopped.
  expect((await read('console.error("Bad config")')).error).toMatchObject({
    message: 'Codex ended without an answer. Bad config',
  })
})

test('on Windows, PowerShell is told to run the relay, whose path stands in quotes there', async () => {
  // Takes the hook commands from its own arguments, undoes the escaped quotes and lists each
  // command as a hook with the hash `h`. The `--` below keeps Node from reading the added
  // arguments as options of its own.
  const listingHooks = `require('readline').createInterface({ input: process.stdin }).on('line', (line) => {
    const { id } = JSON.parse(line)
    const commands = process.argv.flatMap((arg) => /command="(.*)"/.exec(arg)?.[1].replaceAll('\\\\"', '"') ?? [])
    const hooks = commands.map((command) => ({ source: 'sessionFlags', key: command, command, currentHash: 'h' }))
    if (id) console.log(JSON.stringify({ id, result: { data: [{ hooks }] } }))
  })`
  const command = (event: string) => `"C:/Program Files/node.exe" ${event}`
  const { settings } = await codexHooks.nativeHooks({
    relay: { command, heldTimeoutSeconds: 1, moduleUrl: '', stageFile: () => '' },
    program: { command: process.execPath, args: ['-e', listingHooks, '--'], env: {}, cwd: '.' },
    logger,
  })
  // PowerShell takes a quoted path at the start for a plain string, and `&` makes it a call. The
  // key is passed in an array because `toHaveProperty` would split a string at the dot of
  // `node.exe`.
  expect(settings?.hookTrust).toHaveProperty(['& "C:/Program Files/node.exe" Stop'], { trusted_hash: 'h' })
})
