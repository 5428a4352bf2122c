/*
 * Checks the import service against an in-memory source and stubbed lookups, without disk, git or
 * database. The names of workspaces and chats steer the stubs, so a test sets up a case by
 * choosing a key. The first test follows workspaces from listing through counting to import, and
 * the second checks how discovered chats are merged with the recorded ones.
 */
import { expect, test } from 'vitest'
import { createRecordingLogger } from '#backend/foundation/logging/testing/recording-logger.ts'
import type { DiscoveredChat } from './chat-discovery.ts'
import type { RawImportWorkspace } from './import-source.ts'
import { createImportWorkspaces, type ImportWorkspacesOptions } from './import-workspaces.ts'

const hour = 3_600_000
/**
 * The folder is derived from the key, so the key `gone-done` gives /gone-done, which is missing
 * and has a task.
 */
const raw = (key: string, more: Partial<RawImportWorkspace> = {}): RawImportWorkspace => ({
  key,
  repoRoot: '/shop',
  repoName: 'shop',
  worktreePath: `/${key}`,
  branch: null,
  title: key,
  notes: null,
  mergeTarget: null,
  archived: false,
  sessions: [],
  ...more,
})
const chat = (sessionId: string, agent: string | null = 'codex') => ({ agent, sessionId, title: null })
/**
 * Every stored chat points to /ready, whichever folder is asked about. Only its agent and time set
 * it apart for a workspace with a scope.
 */
const stored = (sessionId: string, adapterId: string, lastActiveAt: number): DiscoveredChat => ({
  adapterId,
  sessionId,
  title: `Stored ${sessionId}`,
  lastActiveAt,
  selection: { accountId: null, cwd: '/ready' },
})

/**
 * In the fixture, folders whose name begins with `gone` don't exist, the chat `held` has a session already, and `lost`
 * has no transcript.
 */
function openService(workspaces: RawImportWorkspace[], found: DiscoveredChat[] = []) {
  const tracked: object[] = []
  // One entry per created task, with the ids of the chats handed over for resuming.
  const created: string[][] = []
  const options: ImportWorkspacesOptions = {
    sources: [{ id: 'orca', label: 'Orca', detect: () => true, list: async () => workspaces }],
    logger: createRecordingLogger().logger,
    findImportedTask: (folder) => (folder.endsWith('-done') ? { id: 't', name: 'Task' } : undefined),
    findStoredSession: (_adapterId, id) => (id === 'held' ? { task: { id: 'u', name: 'Other' } } : undefined),
    transcriptExists: async ({ sessionId }) => sessionId !== 'lost',
    // The same chats are found for every folder but /broken, where the search fails.
    discoverChats: () => async (folder) => (folder === '/broken' ? Promise.reject(new Error('No')) : found),
    folderExists: async (path) => !path.startsWith('/gone'),
    toAdapterId: (agent) => (agent === 'other' ? null : agent),
    async createTask({ title }, chats) {
      // Throws before the task is recorded, so a failed import leaves no entry in `created`.
      if (title === 'full') throw new Error('The disk is full')
      created.push(chats.map(({ sessionId }) => sessionId))
      return { chatsResumed: chats.length, chatsFailed: 0 }
    },
    track: (_event, data) => tracked.push(data),
  }
  return { service: createImportWorkspaces(options), tracked, created }
}

test('each workspace tells whether it can become a task, and why not', async () => {
  // `gone-done` shows that an existing task outweighs a missing folder, and `elsewhere` that a
  // chat held by another task is enough to count as imported.
  const { service, tracked, created } = openService([
    raw('ready', { sessions: [chat('a'), chat('a'), chat('lost'), chat('b', 'other')], lastActiveAt: 5 }),
    raw('gone'),
    raw('gone-done'),
    raw('gone-old', { archived: true }),
    raw('elsewhere', { sessions: [chat('held')] }),
    raw('full'),
  ])
  const listed = await service.listWorkspaces('orca')
  expect(listed.map(({ status, importedTask }) => [status, importedTask?.id])).toEqual([
    ['ready', undefined],
    ['missing-folder', undefined],
    ['imported', 't'],
    ['archived', undefined],
    ['imported', 'u'],
    ['ready', undefined],
  ])
  // Four recorded chats become three, because `a` is there twice.
  expect(listed[0]).toMatchObject({
    lastActiveAt: 5,
    sessions: [{ resumable: true }, { sessionId: 'lost', resumable: false }, { adapterId: null, resumable: false }],
  })
  // `ready` and `full` count as importable. The second call gives the same number but sends no
  // second usage event.
  expect([await service.countImportable('orca'), await service.countImportable('orca')]).toEqual([2, 2])
  expect(tracked).toEqual([{ sourceId: 'orca', total: 6, importable: 2 }])

  const scope = service.createScope()
  // The imports run side by side on one scope, and the failure of `full` must not disturb the
  // others.
  const outcomes = await Promise.all(
    ['ready', 'gone', 'gone-old', 'gone-done', 'unknown', 'full'].map((key) =>
      service.importWorkspace('orca', key, scope),
    ),
  )
  expect(outcomes).toEqual([
    { kind: 'imported', chatsResumed: 1, chatsFailed: 0 },
    { kind: 'skipped', reason: 'folderMissing' },
    { kind: 'skipped', reason: 'archived' },
    { kind: 'skipped', reason: 'alreadyImported' },
    { kind: 'skipped', reason: 'notFound' },
    { kind: 'failed', title: 'full', message: 'The disk is full' },
  ])
  expect(created).toEqual([['a']])
})

test('what agents stored in the folder completes the chats, within the time in which they ran there', async () => {
  const run = { agents: ['codex', 'other'], since: 10 * hour, until: 11 * hour, folders: ['/ready/api'] }
  // For the scoped workspace, `a` is too early, `held` has a session, and `alien` belongs to an
  // agent that the run doesn't name. `new` is one minute past the end and still counts, while
  // `late` is an hour and a half past it and doesn't.
  const found = [
    stored('a', 'codex', 1),
    stored('held', 'codex', 10.5 * hour),
    stored('new', 'codex', 11 * hour + 60_000),
    stored('late', 'codex', 12.5 * hour),
    stored('alien', 'pi', 10.5 * hour),
  ]
  const { service } = openService(
    [
      raw('ready', { sessions: [{ ...chat('a'), title: 'Mine' }] }),
      raw('scoped', { chatScope: { runs: [run] } }),
      raw('broken', { sessions: [chat('a')] }),
    ],
    found,
  )
  const titles = (await service.listWorkspaces('orca')).map(({ sessions }) => sessions.map(({ title }) => title))
  // Without a scope, time and agent don't matter, and the recorded title `Mine` beats the stored
  // one. For `broken`, the recorded chat remains, with its null title.
  expect(titles).toEqual([['Mine', 'Stored new', 'Stored late', 'Stored alien'], ['Stored new'], [null]])
})
