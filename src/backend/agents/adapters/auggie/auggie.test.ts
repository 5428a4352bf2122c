/*
 * Tests the Auggie adapter from the outside: launches, model listings, settings, updates, sign-in,
 * usage and hook events. Tests that need a data folder get a temporary one through
 * AUGMENT_CACHE_DIR, and the service is played by a function that answers with listed statuses.
 * Several tables put a result and an error message in the same column, so the tests turn a thrown
 * error into its message before comparing.
 */
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import type { CapabilityView } from '#common/agents/capabilities.ts'
import { launchSelectOption, valuesOf } from '#common/agents/selection/config-options.ts'
import { temporaryFolder, writeFiles, type Files } from '#test/kit/folders.ts'
import { parseNativeHookEvent } from '../hooks/native-hook-event.ts'
import type { LaunchToPrepare } from '../members/acp-launch.ts'
import { checkStoredSession, createSignInOutputFilter, signInMembers } from './account/sign-in.ts'
import { fetchAuggieUsage } from './account/usage.ts'
import { parseNativeHookPayload } from './hook-events.ts'
import { prepareLaunch } from './launch.ts'
import { readMcpSettings } from './mcp-servers.ts'
import { enrichCapabilities, parseModelCatalog } from './models.ts'
import { checkInstalledPackage, chooseUpdate } from './updates.ts'

/**
 * Returns an environment that can be passed on as it is. It must be called while a test runs,
 * since the folder's removal is tied to that test's end.
 */
function dataFolderWith(files: Files) {
  const folder = temporaryFolder(files)
  onTestFinished(() => folder.remove())
  return { AUGMENT_CACHE_DIR: folder.path }
}

/**
 * One conversation in each of the two folder layouts. The working folder in the newer one matches
 * the cwd of the launches below.
 */
const history = {
  'sessions/old.json': '{}',
  'sessions-v2/--work--/new.jsonl': '{"id":"new","cwd":"/work"}',
}
const picked = (reasoning_effort: string) => ({ modelId: 'm', launchConfigOverrides: { reasoning_effort } })

// A list names the ORVANE_AUGGIE_ variables that the launch must set, without that prefix and in
// order; a string is the error it must fail with. An empty list therefore means that the launch
// succeeds and sets none of them.
test.each<[Partial<LaunchToPrepare>, string[] | string]>([
  [{ cliVersion: '0.36.0 (commit 7c)', resumeHandle: 'old' }, []],
  [{ resumeHandle: 'new' }, ['HISTORY_SELECTION_SECRET', 'REQUIRE_SAFE_CONTINUATION']],
  [{ overrides: picked('default') }, []],
  [{ overrides: picked('high') }, ['REQUIRE_EXPLICIT_EFFORT', 'LAUNCH_SELECTION_SECRET']],
  [{ overrides: picked('high'), strategy: 'terminal' }, ['REQUIRE_EXPLICIT_EFFORT']],
  [{ overrides: picked('--print') }, 'Cannot apply Auggie reasoning effort: "--print" is not an effort level.'],
  [
    { cliVersion: '1.3.0', overrides: { modelId: 'm' } },
    'Cannot apply the Auggie model: the selected executable version is unverified.',
  ],
  [{ cliVersion: null, resumeHandle: 'old' }, expect.stringContaining('Cannot continue this Auggie conversation')],
])('the launch %j', async (launch, expected) => {
  // The row is spread last, so it overrides these defaults; a cliVersion of null replaces 1.2.1 as
  // well.
  const outcome = await prepareLaunch({
    cliVersion: '1.2.1',
    overrides: {},
    cwd: '/work',
    strategy: 'acp',
    env: dataFolderWith(history),
    ...launch,
  }).then(
    ({ env }) => Object.keys(env).flatMap((name) => /^ORVANE_AUGGIE_(.*)/.exec(name)?.[1] ?? []),
    (err: Error) => err.message,
  )
  expect(outcome).toEqual(expected)
})

test('each model gets the efforts of the listing, and a listing with a hole counts for nothing', () => {
  // Of the four levels of the first model just one "low" must remain: the repeat, "default" and
  // "-x" are dropped. The second model has no levels and must get no entry.
  const models = [
    { id: 'a', provider: 'other', selectableEffortLevels: ['low', 'low', 'default', '-x'] },
    { id: 'b', provider: 'augment' },
  ]
  const catalog = parseModelCatalog(JSON.stringify({ models, defaultModelId: 'a' }), '1.2.1')
  expect(catalog).toEqual({
    models: ['other/a', 'augment/b'],
    modelNames: { 'other/a': 'a', 'augment/b': 'b' },
    effortByModel: { 'other/a': ['low'] },
    availableModes: [],
  })
  // The third model lacks a provider, and that must void the whole listing and not just its own
  // entry.
  expect(parseModelCatalog(JSON.stringify({ models: [...models, { id: 'c' }] }), '1.2.1')).toBeNull()

  const values = ['other/a', 'augment/b'].map((value) => ({ value, name: value }))
  const view = {
    defaultModelId: null,
    configOptionsByModel: { __default__: [launchSelectOption({ id: 'model', name: 'Model', values })] },
  }
  const { configOptionsByModel: lists } = enrichCapabilities(view as unknown as CapabilityView, catalog)
  // The model with efforts gets a second option, with "default" put before "low". The other keeps
  // the model option alone, hence the length of 1.
  expect([valuesOf(lists['other/a']![1]).map(({ value }) => value), lists['augment/b']!.length]).toEqual([
    ['default', 'low'],
    1,
  ])
})

// The middle column is the strict flag, and undefined stands for the fixed validation error. A
// trailing comma is tolerated without strict, but makes the file unwritable. With strict, a
// "__proto__" key and a relative webhook address are refused, while a deny rule with a pattern
// passes.
test.each([
  ['{"mcpServers":{"a":{}},}', false, { servers: { a: {} }, writable: false }],
  ['', false, { servers: {}, writable: false }],
  ['{"mcpServers":[]}', false, undefined],
  ['{"a":[{"__proto__":1}]}', true, undefined],
  [
    '{"toolPermissions":[{"toolName":"t","permission":{"type":"webhook-policy","webhookUrl":"/relative"}}]}',
    true,
    undefined,
  ],
  [
    '{"toolPermissions":[{"toolName":"t","permission":{"type":"deny"},"shellInputRegex":"^rm"}]}',
    true,
    { servers: {}, writable: true },
  ],
])('the settings %s', async (text, strict, expected) => {
  const path = join(dataFolderWith({ file: text }).AUGMENT_CACHE_DIR, 'file')
  // The async wrapper turns an error thrown at once into a rejection, so the catch below sees it
  // either way.
  const read = async () => readMcpSettings(path, strict)
  expect(await read().catch((err: Error) => err.message)).toEqual(
    expected ?? 'Auggie MCP settings could not be validated',
  )
})

test('an update stays in its family, and is checked when it is installed', () => {
  // Each version is there to be chosen or passed over: 0.38.0 is deprecated, 0.39.0-rc.1 is a
  // prerelease, 1.2.1 is of another family, and 0.9.0 would beat 0.37.0 if versions were compared
  // as text.
  const versions = Object.fromEntries(
    ['0.9.0', '0.37.0', '0.38.0', '0.39.0-rc.1', '1.2.1'].map((version) => [
      version,
      { version, deprecated: version === '0.38.0' },
    ]),
  )
  expect(chooseUpdate({ versions }, '0.36.0 (commit 7c)')).toBe('0.37.0')
  // Above 0.38.0 the family has just the prerelease left, so there is nothing to offer.
  expect(() => chooseUpdate({ versions }, '0.38.0')).toThrow('No current stable')
  expect(() => chooseUpdate({ versions }, '2.0.0')).toThrow('Cannot update')
  // The package's bin points to a file that exists but lies outside the package folder.
  const { AUGMENT_CACHE_DIR: root } = dataFolderWith({
    outside: '',
    'in/package.json': '{"name":"@augmentcode/auggie","version":"1","bin":"../outside"}',
  })
  // Version 2 doesn't match the manifest's 1. With the right version the check gets further and
  // fails on the bin instead.
  expect(() => checkInstalledPackage(join(root, 'in'), '2')).toThrow('identity changed')
  expect(() => checkInstalledPackage(join(root, 'in'), '1')).toThrow('Cannot verify')
})

test('a sign-in is prepared for its version, and shows only what the person needs', async () => {
  const prepare = (version: string) =>
    signInMembers(async () => version, fetch).prepareAuthMethod({ id: 'augment_login_remote', name: '' })
  expect(await prepare('1.9.0')).toMatchObject({ args: ['auth', 'login', '--headless', '--json'], env: {} })
  expect(await prepare('0.36.0')).toMatchObject({
    args: ['login', '--headless'],
    env: { SSH_CONNECTION: '127.0.0.1 0 127.0.0.1 22' },
  })
  await expect(prepare('1.1.0')).rejects.toThrow('not been verified')
  // The question is split over two chunks and starts with an escape code, and an echoed answer
  // follows it. The JSON line contains the text of a success, yet must not show, and the text
  // after "failed" must be lost.
  const chunks = [
    '\x1b[1mContinue with reauthentication? The saved local',
    ' session will be replaced after success. [y/N] y\r\nOpen https://login.test/?client_id=c now\n',
    '{"code":"secret","note":"Successfully authenticated"}\nNoise\nAuthentication failed: secret\n',
  ]
  // The filter is created once for all the chunks; a new one for each would miss the split
  // question.
  expect(chunks.map(createSignInOutputFilter()).join('')).toBe(
    'Replace the saved sign-in? [y/N]\r\nhttps://login.test/?client_id=c\r\nAuthentication failed\r\n',
  )
})

const sessionOf = (tenantURL = 'https://tenant.test') => JSON.stringify({ tenantURL, accessToken: 'token' })
/**
 * One body that both readers accept. The primary finds 5 and the secondary 7, so the remaining
 * amount tells which endpoint was believed.
 */
const balance = {
  usage_units_remaining: 5,
  usage_units_total: 0,
  display_info: { usage_unit_display_name: 'USD ' },
  amount_remaining: '7',
}

/** A service that answers its requests with these statuses, in order. */
function tenantAnswers(statuses: number[], meanwhile = () => {}) {
  const asked: string[] = []
  const answer = async (address: string) => {
    // Runs while the request is under way, which lets a test change the stored file before the
    // answer arrives.
    meanwhile()
    // The push returns the new length, so the first request takes the first status, the second the
    // next, and so on.
    return Response.json(balance, { status: statuses[asked.push(new URL(address).pathname) - 1] })
  }
  return { asked, answer }
}

test('the endpoint that answered is asked first the next time, and a token never travels in the clear', async () => {
  const env = dataFolderWith({ 'session.json': sessionOf() })
  // The first fetch gets 404 from the primary and 200 from the secondary. The second starts at the
  // secondary, gets 500, and falls back to the primary. The third starts at the primary again,
  // because that answer ended the preference, and stops at 429.
  const { asked, answer } = tenantAnswers([404, 200, 500, 200, 429])
  expect((await fetchAuggieUsage(answer, env)).result.snapshot?.planBalance).toMatchObject({ remaining: 7 })
  expect((await fetchAuggieUsage(answer, env)).result.snapshot?.planBalance).toMatchObject({
    remaining: 5,
    unit: 'usd',
    grantedTotal: null,
  })
  expect((await fetchAuggieUsage(answer, env)).result.error?.code).toBe('rate-limited')
  const inTheClear = { AUGMENT_SESSION_AUTH: sessionOf('http://tenant.test') }
  expect((await fetchAuggieUsage(answer, inTheClear)).result.error?.code).toBe('unauthenticated')
  // Five requests for four fetches: the one with the unencrypted address was refused before
  // anything was sent.
  expect(asked.map((path) => path.split('-')[1])).toEqual(['credit', 'billing', 'billing', 'credit', 'credit'])
})

// In the second row the 401 must outlast the 404 that follows it. In the last row both requests
// are refused, but the file changes meanwhile, so the refusal must not count.
test.each([
  { statuses: [200], verdict: 'accepted' },
  { statuses: [401, 404], verdict: 'rejected' },
  { statuses: [500, 500], verdict: 'inconclusive' },
  { statuses: [401, 401], isRewritten: true, verdict: 'inconclusive' },
])('a stored session is $verdict after $statuses', async ({ statuses, isRewritten, verdict }) => {
  const env = dataFolderWith({ 'session.json': sessionOf() })
  // The added space leaves the JSON's meaning alone, which shows that the raw text is compared and
  // not just the parsed session.
  const rewrite = () => isRewritten && writeFiles(env.AUGMENT_CACHE_DIR, { 'session.json': `${sessionOf()} ` })
  expect(await checkStoredSession(tenantAnswers(statuses, rewrite).answer, env)).toBe(verdict)
})

test('a hook event must name itself and its process', () => {
  // The name in hook_type agrees with the event, while hook_event_name differs on purpose and must
  // not matter.
  const hookInput = {
    conversation_id: 'c',
    hook_type: 'PreToolUse',
    hook_event_name: 'Other',
    tool_name: 'AskUserQuestion',
    workspace_roots: ['/work'],
  }
  const parse = (more: object) =>
    parseNativeHookPayload(parseNativeHookEvent({ event: 'PreToolUse', pid: 7, hookInput, ...more })!)
  expect(parse({})).toMatchObject({ type: 'activity', sessionId: 'c', cwd: '/work', toolName: 'AskUserQuestion' })
  // The event "Stop" contradicts the hook_type, and 0 is no usable process id; both must give
  // null.
  expect([parse({ event: 'Stop' }), parse({ pid: 0 })]).toEqual([null, null])
})
