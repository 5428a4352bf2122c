/*
 * Exercises the Claude Code adapter and its helpers against real temporary folders, with settings,
 * logins and conversations written as files. Most tests build a home, call the code under test
 * with an environment that points there, and compare the result or the file that is left. Network
 * replies, registry reads and the current time are passed in as arguments where a test needs them,
 * so its outcome does not depend on the machine. Folders are held with `using`, which removes them
 * at the end of the test, also after a failure.
 */
import { execFileSync } from 'node:child_process'
import { readFileSync, statSync, symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { temporaryFolder } from '#test/kit/folders.ts'
import type { HookRelay, RelayLaunch } from '../members/hooks.ts'
import { acquireLockDirectory, staleLockMs } from '../shared/lock-directory.ts'
import { openStoredAgent } from '../testing/stored-agent.ts'
import { createClaudeCodeAdapter } from './claude-code.ts'
import { carrySharedConfig, syncAccountConfig } from './config/account-sync.ts'
import { markOnboardingComplete, readClaudeConfig, readJsonObject, trustFolderForClaude } from './config/config-file.ts'
import {
  MalformedPolicyContent,
  parseRegistryValue,
  readManagedPolicy,
  readSideLoadPolicy,
} from './config/managed-settings.ts'
import { pluginMcpServers } from './config/plugin-servers.ts'
import { parseRateLimitInfo } from './host-messages.ts'
import { parseSignInStatus } from './program.ts'
import { readClaudeCredentials } from './sign-in/credentials.ts'
import { buildSignInEnvironment, readSignInFields } from './sign-in/form.ts'
import { detectModelRoute, envBlockField } from './sign-in/methods.ts'
import { nativeHooks } from './terminal/hooks.ts'
import { permissionDecision } from './terminal/permission-answer.ts'
import { resolveClaudeSettingsLink } from '#backend/agents/uncalled/settings-link.ts'
import { mergeStatusLineSettings, terminalSettingsArgs } from './terminal/settings.ts'
import { parsePlanUsage } from './usage/plan-usage.ts'
import { redeemResetCredit } from './usage/redeem.ts'

/**
 * Each value is written as JSON under its name, so a string such as `'gone'` ends up with quotes
 * in the file. The spread copies own properties only, so the folder's disposer has to be one of
 * them for `using` to work on the result.
 */
function homeWith(files: Record<string, unknown>) {
  const folder = temporaryFolder(
    Object.fromEntries(Object.entries(files).map(([name, value]) => [name, JSON.stringify(value)])),
  )
  return { ...folder, env: { CLAUDE_CONFIG_DIR: folder.path } }
}

const gateway = { ANTHROPIC_BASE_URL: 'https://a.example', ANTHROPIC_AUTH_TOKEN: 'secret' }

test.each([
  [{ [envBlockField]: 'A=1\n\nnonsense' }, "Line 3 isn't NAME=value."],
  [{ [envBlockField]: 'anthropic_base_url=x' }, 'Set anthropic_base_url in the Gateway URL field instead.'],
  [{ [envBlockField]: 'CLAUDE_CONFIG_DIR=x' }, 'is set by Orvane'],
  [{ [envBlockField]: 'CLAUDE_CODE_USE_VERTEX=1' }, 'belongs to another sign-in method'],
  [
    { ANTHROPIC_BASE_URL: 'https://b.example', ANTHROPIC_AUTH_TOKEN: '' },
    'Enter the Token again: the Gateway URL changed.',
  ],
  [{ ANTHROPIC_BASE_URL: 'a.example' }, 'Enter the gateway URL as a full'],
])('the form refuses %j', (values, message) => {
  expect(() => buildSignInEnvironment('claude-gateway', { ...gateway, ...values }, gateway)).toThrow(message)
})

test('a form that is read and sent back keeps the secret, and never shows it', () => {
  const stored = { ...gateway, EXTRA: '1' }
  const form = readSignInFields('claude-gateway', stored)!
  expect(JSON.stringify(form)).not.toContain('secret')
  // The form holds no secret, so the token in the result can only come from `stored`. `EXTRA` has
  // to survive the round trip as well.
  expect(buildSignInEnvironment('claude-gateway', form.values, stored)).toEqual(stored)
  // With false as the last argument, even values that change nothing are refused.
  expect(() => buildSignInEnvironment('claude-gateway', form.values, stored, false)).toThrow('can only be set')
})

test('a conversation can be resumed also after the folder in which it was held has moved', async () => {
  // The conversation lies under `-old` and names `/old` as its folder, while the launch below runs
  // in the home.
  using claude = openStoredAgent(createClaudeCodeAdapter, { '.claude/projects/-old/one.jsonl': '{"cwd":"/old"}' })
  const { adapter, env, home: cwd, stores } = claude
  const launch = { cliVersion: null, overrides: {}, env, cwd, strategy: 'acp', resumeHandle: 'one' } as const
  await adapter.prepareLaunch!(launch)
  // The second launch must not add another copy: `toMatchObject` also compares the length of an
  // array, so a duplicate in the listing would fail the test.
  await adapter.prepareLaunch!(launch)
  expect(await adapter.listExternalSessions!(cwd, stores)).toMatchObject([{ sessionId: 'one' }])
})

test('a copy from Homebrew or winget is updated by that, and any other by itself', async () => {
  const fromWinget = 'Microsoft/WinGet/Packages/Anthropic.ClaudeCode_Microsoft.Winget.Source_8wekyb3d8bbwe/claude.exe'
  const files = { 'Caskroom/claude-code@latest/2.1.0/claude': '', [fromWinget]: '', own: '' }
  using claude = openStoredAgent(createClaudeCodeAdapter, files)
  const { adapter, home } = claude
  // The link's own path says nothing of Homebrew, so the plan for `claude` can only come from
  // where the link leads.
  symlinkSync(join(home, 'Caskroom/claude-code@latest/2.1.0/claude'), join(home, 'claude'))
  const lookup = { installedVersion: '2.1.0', signal: AbortSignal.any([]), readPackageDocument: async () => null }
  const planOf = (name: string) => adapter.prepareUpgrade?.({ ...lookup, path: join(home, name) })
  expect(await planOf('claude')).toEqual({ command: 'brew upgrade --cask claude-code@latest' })
  expect(await planOf(fromWinget)).toEqual({ command: expect.stringMatching('winget upgrade .* Anthropic.ClaudeCode') })
  expect(await planOf('own')).toEqual({})
})

test('a cloud goes before a gateway, and counts as signed in', () => {
  // The token is in the set that is passed along and is missing from `removeVariables`. The array
  // has to match in full, so listing the token there would fail.
  expect(
    detectModelRoute({ ...gateway, CLAUDE_CODE_USE_BEDROCK: '1' }, new Set(['ANTHROPIC_AUTH_TOKEN'])),
  ).toMatchObject({
    kind: 'cloud',
    removeVariables: ['CLAUDE_CODE_USE_BEDROCK', 'ANTHROPIC_BASE_URL'],
  })
  // The cloud provider outweighs `loggedIn: false`, and empty output is `unknown`, not signed out.
  const outputs = ['{"loggedIn":false,"apiProvider":"bedrock"}', '{"loggedIn":false}', '']
  expect(outputs.map((output) => parseSignInStatus(output).loggedIn)).toEqual([true, false, 'unknown'])
})

test('a reset is redeemed with the stored login, which loses to a token once it has expired', async () => {
  using home = homeWith({
    '.credentials.json': { claudeAiOauth: { accessToken: 'file', expiresAt: 10 } },
    '.claude.json': { oauthAccount: { organizationUuid: 'o/1' } },
  })
  const tokenAt = async (now: number) =>
    (await readClaudeCredentials({ ...home.env, CLAUDE_CODE_OAUTH_TOKEN: 'env' }, now))?.accessToken
  // The stored login expires at 10: at 9 it still goes before the variable, at 11 the variable's
  // token is used.
  expect([await tokenAt(9), await tokenAt(11)]).toEqual(['file', 'env'])
  const fetchFn: typeof fetch = async (address) =>
    Response.json({ result: address === 'https://s/o%2F1/reset_rate_limits' ? 'reset' : 'lost', cleared: [] })
  const redeem = (serviceAddress: string) =>
    redeemResetCredit(home.env, 'c', 'r', { serviceAddress, fetchFn, resolveVersion: async () => null })
  expect(await redeem('https://s')).toEqual({ code: 'reset', windowsReset: 1 })
  await expect(redeem('https://t')).rejects.toThrow('unconfirmed (lost)')
})

test('plan usage has both windows, and only the next credit can be redeemed', () => {
  const grant = { resets_left: 1, usable_now: true, gives_back_weekly: true }
  // Grant `c` has only half a reset left and does not count, which leaves two credits.
  const grants = [
    { ...grant, id: 'a' },
    { ...grant, id: 'b' },
    { ...grant, id: 'c', resets_left: 0.5 },
  ]
  const cedar_ember = { eligible: true, exhausted: ['seven_day'], next_grant_id: 'b', grants }
  const rateLimits = { seven_day: { utilization: 120 }, model_scoped: null, cedar_ember }
  // With no five-hour data, the first window shows 0 percent and a reset at 18,000,000 ms, which
  // is five hours after the 0 passed in. A utilization of 120 is capped at 100. Credit `b` comes
  // first and is the only one redeemable now, because `next_grant_id` names it.
  expect(parsePlanUsage({ rateLimitsAvailable: true, rateLimits }, 0)).toMatchObject({
    resetCreditCount: 2,
    modelWindowsKnown: false,
    snapshot: {
      windows: [{ usedPct: 0, resetAt: 18_000_000, durationMs: null }, { usedPct: 100 }],
      resetCredits: {
        credits: [
          { id: 'b', redeemableNow: true },
          { id: 'a', redeemableNow: false },
        ],
      },
    },
  })
  expect(parsePlanUsage({ rateLimitsAvailable: true, rateLimits: null }, 0)).toBeNull()
  const rejected = { rateLimitType: 'five_hour', status: 'rejected', utilization: 1 }
  // Utilization is a fraction here, unlike the percentage in the plan usage above: 1 becomes 100.
  // When overage is allowed, the same rejection stays just below full, at 99.9.
  expect(parseRateLimitInfo(rejected)?.usedPercentage).toBe(100)
  expect(parseRateLimitInfo({ ...rejected, overageStatus: 'allowed' })?.usedPercentage).toBe(99.9)
})

test('writers of the configuration lose no entry, and leave a damaged one alone', async () => {
  using home = homeWith({ '.claude.json': { mine: 1 }, shared: { mcpServers: { carried: {} } } })
  // Four writers change one file at the same time. If any of them wrote back a copy read before
  // another's change, one of the entries expected below would be gone.
  await Promise.all([
    carrySharedConfig(join(home.path, 'shared'), join(home.path, '.claude.json')),
    markOnboardingComplete(home.env),
    ...['/a', '/b'].map((folder) => trustFolderForClaude(home.env, folder)),
  ])
  expect(readClaudeConfig(home.env)).toMatchObject({
    mine: 1,
    mcpServers: { carried: {} },
    hasCompletedOnboarding: true,
    projects: { '/a': {}, '/b': {} },
  })
  // An array is valid JSON but no configuration object. Both writers report failure with outcomes
  // of their own, and the file must keep its content exactly.
  using damaged = homeWith({ '.claude.json': [] })
  expect((await markOnboardingComplete(damaged.env)).outcome).toBe('write-failed')
  expect((await trustFolderForClaude(damaged.env, '/a')).outcome).toBe('unreadable')
  expect(readFileSync(join(damaged.path, '.claude.json'), 'utf8')).toBe('[]')

  const lock = join(home.path, 'lock')
  await acquireLockDirectory(lock, Date.now())
  // The lock's age is measured from the folder's modification time: one millisecond before the
  // limit it is still busy, one after it is taken over. The order matters, since the second call
  // takes the lock.
  const staleAt = statSync(lock).mtimeMs + staleLockMs
  expect([await acquireLockDirectory(lock, staleAt - 1), await acquireLockDirectory(lock, staleAt + 1)]).toEqual([
    'busy',
    'taken',
  ])
})

test('an account loses the servers that were carried and are gone, and keeps its own', () => {
  // `old` is recorded as carried earlier and is no longer in `shared`, so it goes. `own` is not in
  // that record and stays, although `shared` lacks it too.
  using home = homeWith({
    shared: { mcpServers: { fresh: {} } },
    account: { mcpServers: { old: {}, own: {} } },
    '.orvane-carried.json': { user: ['old'], projects: {} },
  })
  expect(syncAccountConfig(join(home.path, 'shared'), join(home.path, 'account'))?.config).toEqual({
    mcpServers: { own: {}, fresh: {} },
  })
})

test("a plugin's servers are resolved against its folder", () => {
  // The manifest points to a file that does not exist, which must not hide the server in
  // `.mcp.json`.
  using plugin = homeWith({
    '.mcp.json': { s: { command: '${CLAUDE_PLUGIN_ROOT}/s' } },
    '.claude-plugin/plugin.json': { mcpServers: 'gone' },
  })
  using home = homeWith({ 'plugins/installed_plugins.json': { plugins: { 'p@m': [{ installPath: plugin.path }] } } })
  expect(pluginMcpServers(home.path, [{ enabledPlugins: { 'p@m': true } }])).toMatchObject([
    { name: 'plugin:p:s', resolved: { command: `${plugin.path}/s` } },
  ])
})

test("a terminal's settings keep the person's hooks and the look of their status line", async () => {
  // The folder's local `statusLine` is a number and is passed over, so the person's command and
  // padding from the home apply.
  using home = homeWith({
    'settings.json': { statusLine: { command: 'mine', padding: 2 } },
    '.claude/settings.local.json': { statusLine: 1 },
  })
  const launch = {
    settings: { hooks: { SessionStart: ['mine'], Stop: 1 } },
    orgModeCap: null,
    cwd: home.path,
    env: home.env,
  }
  // The person's command travels as a base64url argument of ours, which spares it any shell
  // quoting. Their `SessionStart` hook stays in front of the added one, while the malformed `Stop:
  // 1` gives way to a list with a single entry.
  expect(
    JSON.parse(terminalSettingsArgs({ ...launch, statusLineCommand: 'ours', inboxWaitCommand: 'wait' })[1]!),
  ).toMatchObject({
    statusLine: { type: 'command', command: `ours ${Buffer.from('mine').toString('base64url')}`, padding: 2 },
    hooks: { SessionStart: ['mine', { hooks: [{ command: 'wait' }] }], Stop: [{}] },
  })
  expect(terminalSettingsArgs({ ...launch, settings: undefined })).toEqual([])
  // A denial drops `updatedInput`, which has no place in an answer that lets nothing run.
  expect(permissionDecision('deny', { updatedInput: {} }).hookSpecificOutput.decision).toEqual({ behavior: 'deny' })
  expect(await resolveClaudeSettingsLink(home.path)).toMatch(/orvane-link-[0-9a-f]{12}$/)
})

test('on Windows, PowerShell and Git Bash alike find the relay in a folder with a blank in its name', () => {
  // Only `command` is used of the relay, hence the cast. Its result starts with a quote, and the
  // expected form moves that quote behind `C:/`, so that the command line no longer begins with
  // one.
  const relay = { command: () => '"C:/Jo Doe/node.exe" "C:/Jo Doe/relay.js"' } as unknown as HookRelay
  const { settings } = nativeHooks({ relay } as RelayLaunch)
  const [statusLineCommand, inboxWaitCommand] = [relay.command(''), relay.command('')]
  const launch = { settings, statusLineCommand, inboxWaitCommand, orgModeCap: null, cwd: '', env: {} }
  // The pattern reads the raw JSON text and steps over escaped quotes, which is why the expected
  // string keeps its backslashes. Comparing sets requires every command, from the hooks to the
  // status line, to have the same form.
  const commands = terminalSettingsArgs(launch)[1]!.match(/(?<="command":")(\\"|[^"])*/g)!
  expect(new Set(commands)).toEqual(new Set([String.raw`C:/\"Jo Doe/node.exe\" \"C:/Jo Doe/relay.js\"`]))
})

test('the last managed file of a folder wins, and what cannot be read forbids', async () => {
  // `b.json` comes after `a.json` and turns `disableAllHooks` off again, but its false does not
  // undo the true in the remote settings. The file with a leading dot is ignored, so side-loading
  // is not refused.
  using home = homeWith({
    'remote-settings.json': { allowManagedHooksOnly: true },
    'managed-settings.d/a.json': { disableAllHooks: true },
    'managed-settings.d/b.json': { disableAllHooks: false, allowManagedHooksOnly: false },
    'managed-settings.d/.c.json': { disableSideloadFlags: true },
  })
  const options = { platform: 'linux', configDir: home.path, managedDir: home.path } as const
  expect(await readManagedPolicy(options)).toMatchObject({
    disableAllHooks: false,
    allowManagedHooksOnly: true,
    sideloadRefusedBy: null,
  })
  // The value has the type `REG_DWORD`, which cannot hold the settings text. The parser throws,
  // and the policy reader must turn that into a refusal that names the registry hive.
  const readRegistry = async () => parseRegistryValue('    Settings    REG_DWORD    0x1')
  await expect(readRegistry()).rejects.toThrow(MalformedPolicyContent)
  expect((await readSideLoadPolicy({ ...options, platform: 'win32', readRegistry })).refusedBy).toContain('HKLM')
})

// Windows has no `mkfifo` command, so the test is skipped there.
test.skipIf(process.platform === 'win32')(
  'settings of a repository that are no regular file are not waited for',
  () => {
    using folder = temporaryFolder({ '.claude/settings.json': '{"statusLine":{"command":"own"}}' })
    // Nobody writes to the pipe, so an ordinary blocking read would hang the test. The local
    // settings must be skipped, which leaves the status line from `settings.json`.
    const pipe = join(folder.path, '.claude/settings.local.json')
    execFileSync('mkfifo', [pipe])
    expect(mergeStatusLineSettings(folder.path, folder.path)).toEqual({ command: 'own' })
    expect(readJsonObject(pipe)).toBeUndefined()
  },
)
