import { chmodSync, readFileSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { pathToFileURL } from 'node:url'
import { expect, onTestFinished, test } from 'vitest'
import { readConversation } from '#backend/agents/conversations/testing/read-conversation.ts'
import { createRecordingLogger } from '#backend/foundation/logging/testing/recording-logger.ts'
import { temporaryFolder, writeFiles, type Files } from '#test/kit/folders.ts'
import { listConversationIds, listConversations, probeConversation, probeLastStep } from './conversations.ts'
import { forgetCredential, isAuthenticated, normalizeCredential, readCredential } from './credential.ts'
import { dataFolderOf, ruleSizeLimitBytes, summariesFileName } from './program.ts'
import { readModelBuckets, readModelQuotas } from './quotas.ts'
import { buildRuleFiles } from './rule-files.ts'
import { usageMembers } from './usage.ts'

const { logger } = createRecordingLogger()

function homeWith(files: Files) {
  const home = temporaryFolder()
  onTestFinished(() => home.remove())
  const env = { HOME: home.path, USERPROFILE: home.path, PATH: dataFolderOf({ HOME: home.path }) }
  writeFiles(dataFolderOf(env), files)
  return { env, folder: dataFolderOf(env) }
}

function writeDatabase(path: string, sql: string): void {
  using db = new DatabaseSync(path)
  db.exec(sql)
}

test('results find their calls in any order, and a call without one is ended', async () => {
  const steps = [
    { type: 'USER_INPUT', step_index: 0, content: '<USER_REQUEST>\nGo\n</USER_REQUEST><NOTE>x</NOTE>' },
    { type: 'RUN_COMMAND', step_index: 2, content: 'Early' },
    {
      type: 'PLANNER_RESPONSE',
      step_index: 1,
      thinking: 'x',
      tool_calls: [{ name: 'run_command', args: { CommandLine: '"ls"' } }, {}],
    },
    { type: 'PLANNER_RESPONSE', tool_calls: [{ name: 'without_index' }] },
    { type: 'CHECKPOINT', step_index: 3 },
  ]
  const { folder } = homeWith({ log: `broken\n${steps.map((step) => JSON.stringify(step)).join('\n')}` })
  const conversation = { adapterId: 'antigravity', conversationId: 'id', path: join(folder, 'log') }
  const { updates } = await readConversation(conversation)
  expect(updates).toMatchObject(
    [
      { content: { text: 'Go' } },
      { content: { text: '\n\n' } },
      { content: { text: 'x' } },
      { toolCallId: 'agy-1-0', title: 'run_command ls', kind: 'execute' },
      { toolCallId: 'agy-1-0', status: 'completed' },
      { toolCallId: 'agy-1-1', kind: 'other' },
      { toolCallId: 'agy-1-1', status: 'failed' },
    ].map((update) => ({ update })),
  )
})

test('conversations are listed from whatever columns there are, and a damaged store is no empty one', () => {
  const { folder } = homeWith({ note: '' })
  const work = resolve('/my work')
  const uris = JSON.stringify([pathToFileURL(work).href])
  expect(listConversationIds(folder, work)).toEqual([])
  writeDatabase(
    join(folder, summariesFileName),
    `CREATE TABLE conversation_summaries (conversation_id, workspace_uris, last_modified_time, step_count, preview);
     INSERT INTO conversation_summaries VALUES ('a', '${uris}', '2026-01-01 01:00:00.5+01:00', 2, 'Hello'),
       ('empty', '${uris}', 1, 0, ''), ('../b', '${uris}', 1, 1, ''), ('nowhere', '[]', 1, 1, '')`,
  )
  expect(listConversations(folder)).toMatchObject([
    { sessionId: 'a', cwd: work, title: 'Hello', lastActiveAt: Date.UTC(2026, 0, 1) + 500 },
  ])
  expect(listConversationIds(folder, work)).toEqual(['a', 'empty'])
  writeFiles(folder, { [summariesFileName]: 'not a database, but long enough to be read as one' })
  expect(listConversationIds(folder, work)).toBeUndefined()
})

test('the last step tells a failure, also when its payload is cut short', () => {
  const { folder } = homeWith({ 'conversations/damaged.db': 'not a database' })
  // Field 1 of four bytes, then 24 → 3 → 1, each longer than what follows.
  const payload = `0d00000000c2017f1a7f0a7f${Buffer.from('Quota').toString('hex')}`
  writeDatabase(
    join(folder, 'conversations/a.db'),
    `CREATE TABLE trajectory_meta (cascade_id, trajectory_id); INSERT INTO trajectory_meta VALUES ('a', 't');
     CREATE TABLE steps (idx INTEGER, step_type, metadata, step_payload);
     INSERT INTO steps VALUES (0, 14, NULL, x'00'), (1, 17, x'0a0308ac02', x'${payload}')`,
  )
  const ids = ['a', 'none', 'damaged', '../a']
  expect(ids.map((id) => probeConversation(folder, id))).toEqual(['present', 'absent', 'unknown', 'unknown'])
  expect(ids.map((id) => probeLastStep(folder, id))).toMatchObject([
    { lastStep: 1, failure: 'Quota', failureAt: 300_000 },
    { lastStep: -1 },
    null,
    null,
  ])
})

test('instructions that are too long for one rule become several, and lose nothing', () => {
  const text = 'ä'.repeat(ruleSizeLimitBytes / 2 + 1)
  const rules = buildRuleFiles(`\n\n${text}\nend`)
  expect(Object.keys(rules).map((path) => path.slice(-12))).toEqual(['orvane-01.md', 'orvane-02.md'])
  expect(Object.values(rules).join('').replaceAll('---\ntrigger: always_on\n---\n\n', '')).toBe(`${text}\nend`)
})

const holding = (members: object) => expect.objectContaining(members)
const stored = JSON.stringify({ token: { access_token: 'token', expiry: '2026-01-01T00:00:00Z' }, refresh_token: 'r' })

test.each([
  [
    `go-keyring-base64:${btoa(stored)}`,
    holding({ accessToken: 'token', renewable: true, expiresAt: Date.UTC(2026, 0, 1) }),
  ],
  [stored, holding({ accessToken: 'token' })],
  ['go-keyring-encoded:6A6B', holding({ accessToken: 'jk', renewable: false })],
  ['go-keyring-base64:QR==', null],
  ['{"cut', null],
  [{ refreshToken: 'r' }, holding({ accessToken: null })],
])('the stored credential %j', (value, expected) => {
  expect(normalizeCredential(value)).toEqual(expected)
})

test.runIf(process.platform === 'linux')(
  'the keyring is asked once at a time, never over SSH, and not again after a miss',
  async () => {
    const { env, folder } = homeWith({ 'secret-tool': '#!/bin/sh\necho "$@" >> "$0.log"\n', 'secret-tool.log': '' })
    chmodSync(join(folder, 'secret-tool'), 0o755)
    await readCredential({ ...env, SSH_TTY: 'tty' })
    await Promise.all([readCredential(env), readCredential(env)])
    await readCredential(env)
    expect(readFileSync(join(folder, 'secret-tool.log'), 'utf8')).toBe('lookup service gemini username antigravity\n')
  },
)

test.each([
  { expires_in: '60', expected: true },
  { expires_in: '0', expected: false },
  { expires_in: 60, isForgotten: true, expected: false },
])('a token with $expires_in seconds left', async ({ expires_in, isForgotten, expected }) => {
  const { env } = homeWith({ 'oauth_creds.json': stored })
  const fetch = async () => (isForgotten && forgetCredential(env), Response.json({ expires_in, aud: 'a', scope: 's' }))
  expect(await isAuthenticated(env, fetch)).toBe(expected)
})

const quota = (remainingFraction: number, more: object = {}) => ({
  remainingFraction,
  resetTime: '2025-06-01T00:00:00Z',
  ...more,
})

test('quotas become labelled windows', () => {
  const models = {
    a: { quotaInfo: { resetTime: '2025-06-01' }, weeklyQuotaInfo: quota(0.5) },
    b: { quotaInfo: quota(1, { resetTime: '1970-01-01' }), weeklyQuotaInfo: quota(1) },
  }
  expect(readModelQuotas(models, 1)).toMatchObject([
    { label: 'a', kind: 'cycle', usedPct: 100 },
    { label: 'a · Weekly', usedPct: 50 },
    { label: 'b', kind: '7d' },
  ])
  const buckets = [
    quota(0.5, { modelId: 'm', window: '5h' }),
    quota(0.25, { modelId: 'm', window: '5h' }),
    quota(1, { modelId: 'm' }),
  ]
  expect(readModelBuckets({ buckets }, 1)).toMatchObject([
    { label: 'm · 5-hour', usedPct: 75 },
    { kind: '7d', durationMs: null },
  ])
})

test('usage is offered only with a safe address, and gathers credits and quotas', async () => {
  const answers = [
    { planInfo: { monthlyPromptCredits: 10 }, availablePromptCredits: 4 },
    { groups: [{ displayName: 'Large', buckets: [quota(0.5, { window: '5h' }), quota(0, { disabled: true })] }] },
  ]
  const membersAt = (ORVANE_ANTIGRAVITY_QUOTA_URL?: string) =>
    usageMembers({ ORVANE_ANTIGRAVITY_QUOTA_URL }, async () => Response.json(answers.shift()))
  expect([membersAt(), membersAt('http://quota.test')]).toEqual([{}, {}])
  const { env } = homeWith({ 'oauth_creds.json': stored })
  const read = (now: number) =>
    membersAt('https://quota.test').fetchUsage!(env, {
      accountId: null,
      now,
      logger,
    })
  expect((await read(1)).snapshot).toMatchObject({
    usedCredits: 6,
    windows: [{ label: 'Large · 5-hour', usedPct: 50 }],
  })
  expect((await read(Date.UTC(2027, 0))).error?.code).toBe('token-expired')
})
