import { readFileSync, utimesSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { defaultModelKey, type CapabilityView } from '#common/agents/capabilities.ts'
import type { LaunchOverrides } from '#common/session/start-request.ts'
import { createRecordingLogger } from '#backend/foundation/logging/testing/recording-logger.ts'
import { parseNativeHookEvent } from '../hooks/native-hook-event.ts'
import { jsonLines, openStoredAgent } from '../testing/stored-agent.ts'
import { createCopilotAdapter } from './copilot.ts'
import { createChatExtensions } from './chat-extensions.ts'
import { eventMethod, observationOf, readChildAgentEvent } from './event-facts.ts'
import { modeIdOf } from './home.ts'
import { enrichCapabilities } from './options.ts'
import { resolveCopilotToken } from './token.ts'
import { readYamlScalar } from './yaml-scalar.ts'

const event = (type: string, data: object = {}) => ({ type, data, timestamp: '1970-01-01T00:00:01Z' })
const config = (members: object) => ({
  '.copilot/config.json': `// Managed automatically.\n${JSON.stringify(members)}`,
})
const user = { lastLoggedInUser: { host: 'https://github.com', login: 'octo' } }
const hosts = (block: string) => ({ '.config/gh/hosts.yml': `other.com:\n  user: no\ngithub.com: # public\n${block}` })

test.each([
  ["cwd: 'it''s' # note", "it's"],
  ['cwd: "a\\tb"', 'a\tb'],
  ['cwd: "a" b', null],
  ['cwd: "open', null],
  ['cwd: one\r\n  two#2 # note\nnext: 1', 'one two#2'],
  ['cwd: [a]', null],
  ['cwd: ~', null],
  ['  cwd: nested', null],
])('the YAML %j', (text, value) => expect(readYamlScalar(text, 'cwd')).toBe(value))

test.each([
  { files: {}, env: { GH_TOKEN: 't' }, found: { kind: 'token', source: 'env' } },
  { files: config(user), env: { GH_TOKEN: 't' }, account: 'a', found: { kind: 'none' } },
  {
    files: config({ ...user, copilotTokens: { 'https://github.com:octo': 't' } }),
    found: { kind: 'token', source: 'config' },
  },
  { files: config(user), found: { kind: 'unreadable', source: 'keychain' } },
  {
    files: config({ lastLoggedInUser: { host: 'https://github.com.evil', login: 'x' } }),
    found: { kind: 'other-host' },
  },
  { files: { '.copilot/config.json': '{' }, found: { kind: 'unreadable', source: 'unknown' } },
  { files: hosts('  users:\n    user: deep\n  user: "octo"'), found: { kind: 'unreadable', source: 'gh' } },
  { files: hosts('  user:'), found: { kind: 'none' } },
])('the token is $found, and only none refuses a launch', async ({ files, env: more, account = null, found }) => {
  using copilot = openStoredAgent(createCopilotAdapter, files as Record<string, string>)
  const env = { ...copilot.env, ...more }
  expect(await resolveCopilotToken(env, account, { platform: 'darwin' })).toMatchObject(found)
  expect(await copilot.adapter.checkAuthenticated!(env, { accountId: account })).toBe(found.kind !== 'none')
})

test('a program that is too old is refused, and a provider of its own needs no login', async () => {
  const check = async (version: string) => {
    using copilot = openStoredAgent(createCopilotAdapter, {}, { programVersion: async () => version })
    return await copilot.adapter.checkAuthenticated!(
      { ...copilot.env, COPILOT_PROVIDER_BASE_URL: 'u' },
      { accountId: null },
    )
  }
  await expect(check('0.0.396')).rejects.toThrow(
    'Copilot CLI 0.0.396 is too old. ACP support requires v1.0.0 or newer.',
  )
  expect(await check('1.0.0-3')).toBe(true)
})

test('a dialog in its terminal is a request that is answered there', () => {
  using copilot = openStoredAgent(createCopilotAdapter, {})
  const hookInput = { notification_type: 'permission_prompt', message: 'Run command: ls' }
  const posted = parseNativeHookEvent({ sessionId: 'c', event: 'Notification', hookInput })!
  const { heldResponses, parseNativeHookPayload } = copilot.adapter.hooks!
  expect(parseNativeHookPayload!(posted)).toMatchObject({ type: 'permission_request', toolName: 'Run command: ls' })
  expect(heldResponses).toBeUndefined()
})

test('a replay hides the calls of child agents, and keeps the diff of an edit', async () => {
  const edit = (toolCallId: string) => ({
    toolCallId,
    name: 'edit',
    arguments: '{"path":"f","old_str":"a","new_str":"b"}',
  })
  using copilot = openStoredAgent(createCopilotAdapter, {
    f: jsonLines(
      event('assistant.message', { content: 'Inner', parentToolCallId: 'p', toolRequests: [edit('inner')] }),
      event('tool.execution_start', { toolCallId: 'inner', toolName: 'edit' }),
      event('tool.execution_complete', { toolCallId: 'inner', success: true }),
      event('assistant.message', {
        toolRequests: [edit('good'), { toolCallId: 'i', name: 'report_intent' }, edit('bad')],
      }),
      event('tool.execution_complete', { toolCallId: 'i', success: true }),
      event('tool.execution_complete', { toolCallId: 'good', success: true, result: { content: 'Edited' } }),
      event('tool.execution_complete', { toolCallId: 'bad', success: false, error: { message: 'No match' } }),
    ),
  })
  const { updates } = await copilot.replay('f')
  expect(updates).toMatchObject([
    { title: 'Edit f', content: [{ oldText: 'a', newText: 'b' }], locations: [{ path: 'f' }] },
    { toolCallId: 'bad' },
    { toolCallId: 'good', status: 'completed', kind: 'edit' },
    { status: 'failed', content: [{ content: { text: 'No match' } }] },
  ])
  expect(updates[2]).not.toHaveProperty('content')
})

test('conversations are listed by their folder, and tell of a failed last turn', async () => {
  const error = event('session.error', { message: ' Quota ', errorType: 'quota', statusCode: '402' })
  const state = '.copilot/session-state'
  using copilot = openStoredAgent(createCopilotAdapter, {
    [`${state}/failed/workspace.yaml`]: 'cwd: /p/\nname: Named',
    [`${state}/failed/events.jsonl`]: jsonLines(event('assistant.turn_start'), error),
    [`${state}/again/workspace.yaml`]: 'cwd: /q',
    [`${state}/again/events.jsonl`]: jsonLines(error, event('assistant.turn_start')),
    [`${state}/old/workspace.yaml`]: 'cwd: /q',
    [`${state}/bare/events.jsonl`]: '',
  })
  const { adapter, stores, env } = copilot
  for (const id of ['old', 'again']) utimesSync(join(copilot.home, state, id, 'workspace.yaml'), 1, 1)
  expect(await adapter.listExternalSessions!('/p', stores)).toMatchObject([{ sessionId: 'failed', title: 'Named' }])
  expect(await adapter.listExternalSessionsShallow!(stores, { sinceMs: 5000, cap: 5 })).toHaveLength(2)
  const turns = ['failed', 'again', 'old', '../x'].map((sessionId) =>
    adapter.externalTranscripts!.readTurnFailure!({ sessionId, env }),
  )
  expect(await Promise.all(turns)).toMatchObject([
    { failure: 'Quota', failureAt: 1000, data: { copilotErrorType: 'quota' } },
    { failure: null },
    { lastStep: -1 },
    null,
  ])
  const failureSince = (since: number) => adapter.readTurnFailure!({ env, acpSessionId: 'failed', cwd: '/p', since })
  expect([await failureSince(1000), await failureSince(1001)]).toEqual(['Quota', undefined])
  const refusalWith = (more: object) =>
    adapter.promptAuthRefusal!({ env: { ...env, ...more }, acpSessionId: 'failed', since: 1000 })
  expect([await refusalWith({}), await refusalWith({ COPILOT_PROVIDER_BASE_URL: 'http://mine' })]).toEqual([
    null,
    'Quota',
  ])
})

test.each([
  ['plan', 'plan'],
  ['interactive', 'agent'],
  ['autopilot', 'autopilot'],
])('a person who goes over to %s in the terminal is followed', (newMode, mode) => {
  expect(observationOf({ type: 'session.mode_changed', data: { newMode } })).toEqual({ modeId: modeIdOf(mode) })
})

test('a conversation that might do everything asks again in a terminal once its person wants that', async () => {
  const grant = event('session.permissions_changed', { allowAllPermissions: true })
  const last = { ...event('session.shutdown'), id: 'last' }
  const path = '.copilot/session-state/s1/events.jsonl'
  using copilot = openStoredAgent(createCopilotAdapter, { [path]: jsonLines(grant, last).trimEnd() })
  const readEvents = () =>
    readFileSync(join(copilot.home, path), 'utf8')
      .trimEnd()
      .split('\n')
      .map((line) => JSON.parse(line))
  const resume = async (overrides: LaunchOverrides) => {
    const launch = { strategy: 'terminal', resumeHandle: 's1', cliVersion: null, cwd: copilot.home } as const
    await copilot.adapter.prepareLaunch!({ ...launch, env: copilot.env, overrides })
    return readEvents().slice(2)
  }
  const asking = { modeId: modeIdOf('agent') }
  expect(await resume({ ...asking, configOverrides: { allow_all: 'on' } })).toEqual([])
  expect(await resume({})).toEqual([])
  const taken = { type: grant.type, data: { allowAllPermissions: false }, parentId: 'last' }
  expect(await resume(asking)).toMatchObject([taken])
  expect(await resume(asking)).toHaveLength(1)
})

test('a child agent that failed tells why', () => {
  expect(readChildAgentEvent({ ...event('subagent.failed', { error: ' Broke ' }), agentId: 'a' })).toEqual([
    {
      type: 'subagent-link',
      sessionId: '',
      signal: { kind: 'agent-ended', agentId: 'a', end: 'failed', reason: 'Broke' },
    },
  ])
})

test('the words of a child agent and the note of a retry are told from the answer, which may read the same', () => {
  const { notifications, readChildUpdate } = createChatExtensions()
  const chunk = (text: string) => ({
    sessionId: 's',
    update: { sessionUpdate: 'agent_message_chunk', content: { type: 'text', text } },
  })
  const read = (told: object, text: string) => {
    notifications[eventMethod]!({ sessionId: 's', ...told })
    return readChildUpdate!(chunk(text))
  }
  const delta = event('assistant.message_delta', { deltaContent: 'Done' })
  const _meta = { 'github.com/copilot': { agentId: 'a' } }
  const ofChild = { ...chunk('Done'), update: { ...chunk('Done').update, _meta } }
  expect(read({ ...delta, agentId: 'a' }, 'Done')).toEqual([{ type: 'session-update', notification: ofChild }])
  expect(readChildUpdate!(ofChild)).toEqual([])
  expect(read(delta, 'Done')).toEqual([])
  const retry = event('session.info', { infoType: 'model_retry', message: 'Retrying...' })
  expect(read(retry, 'Info: Retrying...')).toEqual([{ type: 'model-retry', retry: { message: 'Retrying...' } }])
  const created = event('session.info', { infoType: 'file_created', message: '/a' })
  expect(read(created, 'Info: /a')).toMatchObject([
    { notification: { update: { sessionUpdate: 'session_info_update' } } },
  ])
})

test('options are added once, and the account loses none of its models', () => {
  const own = {
    id: 'model',
    name: 'M',
    category: 'model',
    type: 'select',
    currentValue: 'new',
    options: [{ value: 'new', name: 'New' }],
  }
  const enriched = (options: object[], catalog: Parameters<typeof enrichCapabilities>[1]) => {
    const view = { configOptionsByModel: { [defaultModelKey]: options } } as unknown as CapabilityView
    return enrichCapabilities(view, catalog).configOptionsByModel[defaultModelKey]!
  }
  const once = enriched([own], { models: ['old'] })
  expect(once).toMatchObject([
    { currentValue: 'new', options: [{ name: 'New' }, { value: 'auto' }, { value: 'old' }] },
    { id: 'contextTier' },
    { id: 'reasoning_effort' },
  ])
  expect(enriched(once, { ownProvider: true }).map(({ id }) => id)).toEqual(['contextTier', 'reasoning_effort'])
})

test('the trust mark keeps the comments of the configuration, and a damaged one is left alone', async () => {
  using copilot = openStoredAgent(createCopilotAdapter, {
    ...config({ trustedFolders: ['/a'] }),
    'other/config.json': '{',
  })
  await copilot.adapter.markFolderTrusted!(copilot.env, '/b')
  expect(readFileSync(join(copilot.home, '.copilot/config.json'), 'utf8')).toMatch(/^\/\/ Managed[^]*"\/a",\s*"\/b"/)
  const other = join(copilot.home, 'other')
  expect(await copilot.adapter.markFolderTrusted!({ COPILOT_HOME: other }, '/b')).toMatchObject({
    outcome: 'write-failed',
  })
  expect(readFileSync(join(other, 'config.json'), 'utf8')).toBe('{')
})

const quota = { entitlement: 300, percent_remaining: 25 }
test.each([
  {
    body: { quota_reset_date: '1970-01-02', quota_snapshots: { premium_interactions: quota } },
    usage: { snapshot: { windows: [{ usedPct: 75, resetAt: 86_400_000 }] } },
  },
  { body: { quota_snapshots: { chat: { ...quota, unlimited: true } } }, usage: { snapshot: { windows: [] } } },
  { body: {}, usage: { error: { code: 'parse' } } },
  { status: 401, usage: { error: { code: 'env-token-rejected' } } },
  { env: { GH_HOST: 'corp.ghe.com' }, usage: { error: { code: 'host-unsupported' } } },
])('usage is $usage', async ({ body = {}, status, env, usage }) => {
  using copilot = openStoredAgent(createCopilotAdapter, {}, { fetch: async () => Response.json(body, { status }) })
  const request = { accountId: null, now: 1, logger: createRecordingLogger().logger }
  expect(await copilot.adapter.fetchUsage!({ ...copilot.env, GH_TOKEN: 't', ...env }, request)).toMatchObject(usage)
})
