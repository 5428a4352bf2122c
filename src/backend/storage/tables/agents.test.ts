/*
 * Checks the stores for agents' accounts, capabilities, defaults, launch catalogues, sends,
 * transcripts and tool switches against a test database. A test that needs storage opens its own
 * fixture with `using`, so its rows are gone from the next test's view and the fixture is disposed
 * of at the end of the scope. Data goes in through the store methods and is read back through
 * them, while raw SQL damages stored values and row counts show what really remains in the tables.
 * The steps within a test build on one another, so their order matters.
 */
import { expect, test } from 'vitest'
import type { AccountModelCatalog, AdapterCapabilities } from './adapter-capabilities.ts'
import { readLaunchCatalog } from './launch-catalogs.ts'
import { openTestDatabase } from './testing/test-database.ts'

const at = '2026-01-01T00:00:00.000Z'

test('an agent’s own slot comes first and exists once', () => {
  using fixture = openTestDatabase()
  const { database } = fixture
  const slot = { baseAdapterId: 'codex', historyMode: 'isolated' } as const
  // The sort order of -5 is lower than the own slot's 3, so sorting by that number alone would put
  // this account first. The list sorts by the own-program flag before it.
  const second = database.insertClaudeAccount({ ...slot, label: 'b', isCli: false, sortOrder: -5, color: 'red' })
  const own = database.insertClaudeAccount({ ...slot, label: '', isCli: true, sortOrder: 3 })
  // Another sort order doesn't make a second own slot acceptable: the insert reports that no row
  // was added, and the store turns that into an error.
  expect(() => database.insertClaudeAccount({ ...slot, label: '', isCli: true, sortOrder: -1 })).toThrow('already has')

  database.updateClaudeAccountOwnConfigEntries(second.id, ['config.toml'])
  database.updateClaudeAccountHistoryMode(second.id, 'shared')
  // An insert returns what the caller passed plus the id and the creation time. The own slot was
  // given no colour, so the stored defaults are added here; an empty list of entries is written as
  // null and read back as a list.
  expect(database.listAccountRows()).toEqual([
    { ...own, color: null, ownConfigEntries: [] },
    { ...second, historyMode: 'shared', ownConfigEntries: ['config.toml'] },
  ])
  expect([database.getClaudeAccountHistoryMode(second.id), database.getClaudeAccountHistoryMode('x')]).toEqual([
    'shared',
    undefined,
  ])
  database.deleteClaudeAccount(second.id)
  expect(database.listAccountRows()).toHaveLength(1)
})

test('each account keeps its newest observations of the prompt cache; one request counts once', () => {
  using fixture = openTestDatabase()
  const { database } = fixture
  const observe = (count: number) =>
    Array.from({ length: count }, (_, index) => ({
      requestId: `r${index}`,
      gapMs: index,
      hit: index % 2 === 0,
      at: index,
    }))
  const key = { adapterId: 'claude-code', accountId: null }
  // Account a gets r0 and r1 first. The default account then records the same ids and still counts
  // all 600, so a request id is unique only within an account.
  expect(database.recordPromptCacheObservations({ ...key, accountId: 'a' }, observe(2))).toBe(2)
  expect(database.recordPromptCacheObservations(key, observe(600))).toBe(600)
  // The two repeated requests are r598 and r599, which are still among the samples listed below.
  expect(database.recordPromptCacheObservations(key, observe(600).slice(-2))).toBe(0)

  const samples = database.listPromptCacheSamples(key)
  // Newest first, 500 of 600 remain: gaps 599 down to 100. Even indexes are hits, so 599 is a miss
  // and 100 is a hit.
  expect([samples.length, samples[0], samples.at(-1)]).toEqual([
    500,
    { gapMs: 599, hit: false },
    { gapMs: 100, hit: true },
  ])
  expect(database.deletePromptCacheObservationsForAccount('a')).toBe(2)
  expect(database.listPromptCacheSamples(key)).toHaveLength(500)
})

test('capabilities come back as they were saved, without the catalogues that make no sense', () => {
  using fixture = openTestDatabase()
  const { database, sql } = fixture
  const option = { id: 'model', name: 'Model', type: 'select', currentValue: 'm', options: [] } as never
  const catalog: AccountModelCatalog = {
    modelOption: option,
    configOptionsByModel: { m: [option] },
    defaultModelId: null,
    availableModes: [],
    currentModeId: 'plan',
    source: 'probe',
    lastUpdatedAt: at,
    binaryPath: '/bin/agent',
    binaryIdentity: '1',
    identityHash: null,
  }
  const capabilities: AdapterCapabilities = {
    adapterId: 'codex',
    availableModes: [{ id: 'plan', name: 'Plan' }],
    currentModeId: null,
    configOptionsByModel: { m: [option] },
    defaultModelId: 'm',
    lastUpdatedAt: at,
    source: 'session',
    uniformModelOptions: true,
    advertisesFork: false,
    accountCatalogs: { '': catalog },
  }
  database.saveAdapterCapabilities({ ...capabilities, advertisesSteering: true })
  // The second save leaves out the steering flag, which the store writes as null. The earlier true
  // must not survive, whereas a false fork flag must come back as false and not as unknown.
  database.saveAdapterCapabilities(capabilities)
  expect(database.getAdapterCapabilities('codex')).toEqual(capabilities)

  // A lone brace is no JSON, so the modes fall back to an empty list. The catalogue added for
  // account a is a valid object without the required fields, so it alone is dropped and the
  // default account's stays.
  sql(
    `UPDATE adapter_capabilities SET available_modes = '{', model_catalogs = json_set(model_catalogs, '$.a', json('{}'))`,
  )
  expect(database.getAdapterCapabilities('codex')).toEqual({ ...capabilities, availableModes: [] })
})

test('defaults and the effort that an agent applies are kept for each account and repository', () => {
  using fixture = openTestDatabase()
  const { database } = fixture
  const target = ['codex', null, 'repo'] as const
  const save = (answer: unknown, fingerprint = 'f') =>
    database.saveDefaultEffortAnswer(...target, answer, fingerprint, null, at)
  // The first answer has no predecessor, so it counts as changed. The second differs only in its
  // fingerprint, which doesn't count. Null differs from the record before it, and is saved with
  // fingerprint f again.
  expect([save({ m: 'high' }), save({ m: 'high' }, 'g'), save(null)]).toEqual([true, false, true])
  const defaults = { defaultModelId: 'm', defaultModeId: null, defaultConfigValues: { effort: 'low' } }
  database.saveAgentDefaults({ adapterId: 'codex', accountId: null, repoId: 'repo', ...defaults })
  // Saving the defaults writes to the same row without touching the effort columns. The null
  // answer still counts as an answer, because it is stored inside a record.
  expect(database.getAgentDefaults(...target)).toMatchObject({
    ...defaults,
    defaultEffort: { answer: null, fingerprint: 'f' },
  })
  expect(database.getAgentDefaults('codex', 'a', 'repo')).toBeUndefined()
  expect([database.clearDefaultEffortAnswer(...target), database.clearDefaultEffortAnswer(...target)]).toEqual([
    true,
    false,
  ])
  // Clearing empties the effort columns but keeps the row, so the defaults are still found and the
  // property is left out altogether.
  expect(database.getAgentDefaults(...target)).not.toHaveProperty('defaultEffort')
})

test.each([
  {
    name: 'ids and records with ids',
    catalog: { models: ['a', { id: 'b' }], effortByModel: { a: ['low'] }, more: 1 },
    read: true,
  },
  { name: 'an empty catalogue', catalog: {}, read: true },
  { name: 'a model without an id', catalog: { models: [{ name: 'b' }] }, read: false },
  { name: 'efforts that are no list', catalog: { effortByModel: { a: 'low' } }, read: false },
  { name: 'no record', catalog: [], read: false },
])('a launch catalogue: $name', ({ catalog, read }) => {
  // A readable catalogue comes back whole, including the unknown key `more`; one bad part makes
  // the whole result null.
  expect(readLaunchCatalog(catalog)).toEqual(read ? catalog : null)
})

test('launch catalogues are kept by account, and one that cannot be read is passed over', () => {
  using fixture = openTestDatabase()
  const { database, sql } = fixture
  const record = { adapterId: 'auggie', binaryPath: '/a', binaryIdentity: '1', catalog: { models: ['m'] }, probedAt: 1 }
  database.saveLaunchCatalog(record)
  database.saveLaunchCatalog({ ...record, probedAt: 2 })
  database.saveLaunchCatalog({ ...record, account: 'a' })
  expect(database.getLaunchCatalogs()).toEqual([
    { ...record, account: null, probedAt: 2 },
    { ...record, account: 'a' },
  ])
  // The number 0 is neither an id nor a record with an id, so this row can no longer be read.
  sql(`UPDATE launch_catalogs SET catalog = '{"models":[0]}' WHERE account_key = ''`)
  expect(database.getLaunchCatalogs().map(({ account }) => account)).toEqual(['a'])
  database.deleteLaunchCatalog('auggie', 'a')
  // The row left over is the unreadable one: reading skips it but doesn't delete it.
  expect(fixture.countRows().launch_catalogs).toBe(1)
})

test('a send is recorded once under its id until it is old or taken back', () => {
  using fixture = openTestDatabase()
  const { database } = fixture
  const send = { callerSessionId: 's', sendId: '1', targetSessionId: 't', as: 'prompt', interrupt: true, digest: 'd' }
  database.beginMcpSend({ ...send, createdAt: 10 }, 0)
  database.finishMcpSend('s', '1', '{}')
  // The same id within the allowed age changes nothing: the first digest, result and time are
  // still there below.
  database.beginMcpSend({ ...send, digest: 'e', createdAt: 11 }, 0)
  expect(database.getMcpSend('s', '1', 10)).toEqual({ ...send, state: 'sent', result: '{}', createdAt: 10 })
  // The last argument is the earliest creation time that counts, inclusive: 10 finds the send made
  // at 10, and 11 doesn't.
  expect(database.getMcpSend('s', '1', 11)).toBeUndefined()
  // With a limit of 11, the send made at 10 is too old, so the id is free again and starts afresh
  // without a result.
  database.beginMcpSend({ ...send, createdAt: 20 }, 11)
  expect(database.getMcpSend('s', '1', 0)).toMatchObject({ state: 'sending', result: null, createdAt: 20 })
  database.deleteMcpSend('s', '1')
  expect(fixture.countRows()).toEqual({})
})

test('transcript files are known by agent, conversation and account; the default account is one of its own', () => {
  using fixture = openTestDatabase()
  const { database } = fixture
  const key = { adapterId: 'codex', platformSessionId: 'c', accountId: null }
  const checkpoint = { filePath: '/a', lineEnd: 1, fingerprint: 'f', stateJson: '{}' }
  const long = new Date('2025-01-01')
  database.saveTranscriptFeedCheckpoint(key, checkpoint, long)
  database.saveTranscriptFeedCheckpoint(key, { ...checkpoint, lineEnd: 2 }, long)
  database.saveTranscriptFeedCheckpoint({ ...key, accountId: 'a' }, checkpoint, new Date('2026-01-01'))
  database.saveTranscriptPath(key, '/a')
  database.saveTranscriptPath({ ...key, accountId: 'a' }, '/b')
  expect(fixture.countRows()).toEqual({ transcript_feed_checkpoints: 2, transcript_paths: 2 })
  expect(database.getTranscriptFeedCheckpoint(key)).toEqual({ ...checkpoint, lineEnd: 2 })
  // An account without a path of its own gets null, not the default account's path.
  expect([database.getTranscriptPath(key), database.getTranscriptPath({ ...key, accountId: 'b' })]).toEqual([
    '/a',
    null,
  ])

  // The argument acts as the present time, not as a cutoff, since both checkpoints were saved
  // before it. The one that is 366 days old goes, and the one that is a day old stays for the
  // deletion below.
  expect(database.pruneTranscriptFeedCheckpoints(new Date('2026-01-02'))).toBe(1)
  expect([
    database.deleteTranscriptFeedCheckpointsForAccount('a'),
    database.deleteTranscriptPathsForAccount('a'),
  ]).toEqual([1, 1])
})

test('switches of MCP servers hold for one agent, account and folder', () => {
  using fixture = openTestDatabase()
  const { database } = fixture
  const target = { adapterId: 'codex', accountId: null, cwd: '/work/repo/' }
  database.setMcpSessionServer(target, 'docs', false)
  database.setMcpSessionTool(target, 'docs', 'search', false)
  database.setMcpSessionTool(target, 'docs', 'read', false)
  database.setMcpSessionTool(target, 'docs', 'read', true)
  const switches = { servers: { docs: false }, toolsOff: [{ server: 'docs', tool: 'search' }] }
  // The folder was saved with a trailing slash and is found without it. The tool that was switched
  // on again is missing from the list, which holds only tools that are off.
  expect(database.getMcpSessionSwitches({ ...target, cwd: '/work/repo' })).toEqual(switches)
  // A target without a folder doesn't take over the switches of one that has a folder.
  expect(database.getMcpSessionSwitches({ ...target, cwd: null })).toEqual({ servers: {}, toolsOff: [] })
})
