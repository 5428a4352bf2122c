/*
 * Tests how the requests of the contract are bound to handlers, and what happens around a call.
 * Small handler sets take the place of the tunnel group, buildApiHandlers joins them with the root
 * of a test back end, and the tests then call the result or expect the build to throw. Other tests
 * go straight to the pieces: result hooks, the summary of call arguments for reports, and the
 * checks of request bodies. The crash reporter gets a fake client, so a test can read exactly what
 * would have been sent.
 */
import { expect, test, vi } from 'vitest'
import { requestMethods, type RequestName } from '#contract/requests/calls.ts'
import { initCrashReporter } from '#backend/foundation/crash-privacy/crash-reporter.ts'
import { summarizeCallArguments } from '../reports/call-reports.ts'
import { openTestBackend } from '../testing/test-backend.ts'
import { buildApiHandlers, type HandlerSets } from './bind.ts'
import { handlerSets } from './handler-sets.ts'
import { chainResultHooks } from './result-hooks.ts'
import {
  validateDiscoveredConversation,
  validateFileSearchRequest,
  validateImportRunRequest,
  validateSyncRunParams,
} from './request-checks.ts'

/**
 * The assertion relies on the contract listing a method for the name; RequestName keeps other
 * names out of the table that uses it.
 */
const methodOf = (name: RequestName) => requestMethods.find((method) => method.name === name)!

/** Handlers in which the tunnel group has only these methods. */
const withTunnel = (...sets: object[]): HandlerSets => ({
  ...handlerSets,
  tunnel: sets.map((set) => () => set),
})
const tunnelMethods = requestMethods.filter(({ group }) => group === 'tunnel')
/**
 * Answers each tunnel request with undefined. Spread into a set, it makes the group complete, so a
 * test can add or replace one method without the build failing over the others.
 */
const silentTunnel = Object.fromEntries(tunnelMethods.map(({ method }) => [method, () => undefined]))

test('a back end does not start with a request that nobody, or more than one, would answer', () => {
  const { root } = openTestBackend()
  const build = (...sets: object[]) => buildApiHandlers(root, withTunnel(...sets))
  const enable = () => 1

  // The second set is complete by itself, so the enable of the first is the only duplicate.
  expect(() => build({ enable }, { ...silentTunnel, enable })).toThrow('Two handler sets offer tunnel.enable')
  // The misspelt name is deliberate. The set is otherwise complete, which leaves the unknown name
  // as the only reason to refuse it.
  expect(() => build({ ...silentTunnel, enabel: enable })).toThrow('No request of the contract: tunnel.enabel')
  // With enable alone the other tunnel requests stay unanswered. The pattern leaves open which of
  // them the message names.
  expect(() => build({ enable })).toThrow(/^Nothing handles tunnel\./)
})

test('a failure is reported without what people wrote, and reaches the caller as it is', async () => {
  const capture = vi.fn<(...args: unknown[]) => void>()
  const build = { dsn: 'https://key@crash.example/1', environment: 'test', version: '1' }
  initCrashReporter({ client: { start() {}, capture }, build })
  const { root } = openTestBackend()
  const failure = new TypeError('x is undefined')
  // The error is recognised by its name and its timedOut mark, so a plain Error with both can
  // stand for a git command that ran out of time.
  const timeout = Object.assign(new Error('git took too long'), { name: 'GitCommandError', timedOut: true })
  // The egress hook belongs to listDevices alone; the three failing methods have none.
  const handlers = buildApiHandlers(
    { ...root, egress: { results: { tunnel: { listDevices: (answer) => [answer, 'hooked'] } } } },
    withTunnel({
      ...silentTunnel,
      revokeDevice: () => Promise.reject(failure),
      enable: () => Promise.reject(timeout),
      disable: () => Promise.reject(new DOMException('gone', 'AbortError')),
      listDevices: () => 'devices',
    }),
  )
  // toBe asks for the same object: a wrapped or copied error would fail here. The argument has 12
  // characters, and the report below may state only that length.
  await expect(handlers.tunnel.revokeDevice('my own words')).rejects.toBe(failure)
  await expect(handlers.tunnel.enable()).rejects.toBe(timeout)
  // The same timeout fails twice for the caller, yet the captures below hold it once.
  await expect(handlers.tunnel.enable()).rejects.toBe(timeout)
  // An AbortError reaches the caller too, but it must leave no capture.
  await expect(handlers.tunnel.disable()).rejects.toThrow('gone')
  expect(await handlers.tunnel.listDevices()).toEqual(['devices', 'hooked'])
  // The whole list is compared, so an extra report fails the test as surely as a lacking one. Four
  // calls failed and two reports remain: the TypeError, and one timeout with a fingerprint of its
  // group and method.
  expect(capture.mock.calls).toEqual([
    [
      failure,
      expect.objectContaining({
        tags: { 'api.group': 'tunnel', 'api.method': 'revokeDevice' },
        extra: { callArgs: ['[string: 12 chars]'] },
      }),
    ],
    [timeout, expect.objectContaining({ fingerprint: ['git-timed-out', 'tunnel', 'enable'] })],
  ])
})

test('results pass through the hook of their name', async () => {
  const handlers = { now: (by: number) => by + 1, later: async (by: number) => by + 1, plain: () => 'x' }
  // For 1 both handlers give 2 and the hooks make it 20. The hook of later gets the number and not
  // the promise, or the product would be NaN. plain has no hook and keeps its answer.
  const hooked = chainResultHooks(handlers, { now: (result) => result * 10, later: (result) => result * 10 })
  expect([hooked.now(1), await hooked.later(1), hooked.plain()]).toEqual([20, 20, 'x'])
  // Without a hook that fits, the very same object comes back, also when the only hook names a
  // method that the handlers lack.
  expect(chainResultHooks(handlers)).toBe(handlers)
  expect(chainResultHooks(handlers, { other: () => 1 })).toBe(handlers)
})

test('a notice that one page closes is closed in every window', async () => {
  const { root } = openTestBackend()
  const closed: unknown[] = []
  root.events.on('notice-dismissed', (notice) => closed.push(notice))
  // The longest id that is accepted: 1024 characters pass, and the loop below tries 1025.
  const noticeId = 'n'.repeat(1024)
  const { dismissNotice } = buildApiHandlers(root).app
  await dismissNotice(noticeId)
  for (const wrong of ['', `${noticeId}n`, 1]) {
    await expect(dismissNotice(wrong as string)).rejects.toThrow('dismissNotice requires a non-empty notice id')
  }
  // One event for four calls: a refused id must not reach the windows.
  expect(closed).toEqual([{ noticeId }])
})

// Each row gives a request, its arguments and what a report may show of them. Undefined means that
// nothing is shown, and a prompt is replaced as a whole. Of 12 array items the first ten stay and
// the rest become "[+2 more]"; the object under c is cut to "[object]", and a key with spaces is
// not shown by name. The last row has 200 arguments of 10 texts with 60 characters, 120,000 in
// all, so only their number and size remain.
test.each<[RequestName, unknown[], unknown]>([
  ['agent.listSessions', [], undefined],
  ['agent.sendPrompt', ['s1', 'a secret plan'], ['[redacted: sensitive arguments]']],
  ['app.getTask', ['task-1'], ['task-1']],
  [
    'app.deleteTasks',
    [[...Array(12).keys()], { a: { b: { c: { d: 1 } } }, 'not a key': 1 }],
    [[0, 1, 2, 3, 4, 5, 6, 7, 8, 9, '[+2 more]'], { a: { b: { c: '[object]' } }, '[otherKeys]': 1 }],
  ],
  [
    'app.createTask',
    Array.from({ length: 200 }, () => Array(10).fill('x'.repeat(60))),
    [expect.stringMatching(/^\[200 argument\(s\), \d+ bytes — omitted/)],
  ],
])('%s is reported with its arguments as %#', (name, args, expected) => {
  expect(summarizeCallArguments(methodOf(name), args)).toEqual(expected)
})

/**
 * The smallest identity that passes. The rows below add to it, so that each refusal has one cause.
 */
const conversation = { adapterId: 'a', sessionId: 's', cwd: '/' }
const store = { version: 1, store: 'main', family: 'x' }

// A check returns the text of its refusal, or null when it accepts the input. Some rules depend on
// a second field: an empty source id passes for a folder but not for a repo, a conversationScope
// needs a resumeSource, and a resumeSource needs an accountId, which may be null but not left out.
test.each<[check: (input: unknown) => string | null, input: unknown, refusal: string | null]>([
  [validateFileSearchRequest, [], 'request body must be a JSON object'],
  [validateFileSearchRequest, { openId: '' }, 'openId is required'],
  [
    validateFileSearchRequest,
    { openId: 'o', sources: [{ id: '', root: '/r', kind: 'repo' }] },
    'each source needs an id, a kind and a root',
  ],
  [validateFileSearchRequest, { openId: 'o', sources: [{ id: '', root: '/r', kind: 'folder' }] }, null],
  [validateImportRunRequest, null, 'request body must carry a request object'],
  [validateImportRunRequest, { origin: 'x' }, 'request.origin must be "onboarding" or "dialog"'],
  [
    validateImportRunRequest,
    { origin: 'dialog', sources: [{ sourceId: 's', workspaceKeys: [1], automationKeys: [] }] },
    'each source needs a sourceId, workspaceKeys and automationKeys',
  ],
  [
    validateImportRunRequest,
    { origin: 'dialog', sources: [{ sourceId: 's', workspaceKeys: ['w'], automationKeys: [] }] },
    null,
  ],
  [validateSyncRunParams, 'main', 'request body must carry a params object'],
  [validateSyncRunParams, { type: 'squash', target: 'main' }, 'params.type must be "rebase" or "merge"'],
  [validateSyncRunParams, { target: '' }, 'params.target must be a non-empty string'],
  [validateSyncRunParams, { target: '-x' }, 'params.target must not start with a dash'],
  [validateSyncRunParams, { target: 'main', ai: 1 }, 'params.ai must be a boolean'],
  [validateSyncRunParams, { target: 'main', push: 'yes' }, 'params.push must be a boolean'],
  [validateSyncRunParams, { target: 'main' }, null],
  [validateDiscoveredConversation, { adapterId: 'a' }, 'A discovered conversation identity is required'],
  [
    validateDiscoveredConversation,
    { ...conversation, resumeSource: { ...store, version: 2 } },
    'Refresh the conversation list and choose this conversation again',
  ],
  [
    validateDiscoveredConversation,
    { ...conversation, conversationScope: 1 },
    'A selected conversation store is required',
  ],
  [
    validateDiscoveredConversation,
    { ...conversation, resumeSource: store },
    'A selected conversation account is required',
  ],
  [validateDiscoveredConversation, { ...conversation, accountId: 1 }, 'The selected conversation account is invalid'],
  [validateDiscoveredConversation, { ...conversation, resumeSource: store, accountId: null }, null],
  [validateDiscoveredConversation, conversation, null],
])('%o of %j: %j', (check, input, refusal) => {
  expect(check(input)).toBe(refusal)
})
