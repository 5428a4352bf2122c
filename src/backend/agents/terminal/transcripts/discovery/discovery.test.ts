/*
 * Tests discovery together with taking over conversations, against real transcript files and a
 * database. `open` builds a world of two agents: Claude Code with two stored conversations, and
 * the agent of the hook ground, whose members a test can replace. The `world` object is shared
 * state that the stubs read and write, so a test can change the store scope or see which sessions
 * were started. The tests at the end cover the fair selection and the search for a folder's
 * repository.
 */
import { utimesSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import type { SessionRecord } from '#common/session/record.ts'
import { folderWorktreeId } from '#common/terminal/calls.ts'
import { readerHere } from '#backend/agents/conversations/testing/read-conversation.ts'
import type { AgentAdapter } from '#backend/agents/adapters/agent-adapter.ts'
import { openHookGround } from '#backend/agents/terminal/hooks/testing/test-hook-server.ts'
import { writeFiles } from '#test/kit/folders.ts'
import { answer, claudeCodeIn, prompt, title, toLines } from '../testing/test-feed.ts'
import { createTranscriptFiles } from '../transcript-files.ts'
import { createCommonDirectoryCache, repoIdForPath } from './common-directories.ts'
import { createConversationDiscovery } from './conversation-discovery.ts'
import { selectRecentFairly } from './select-recent.ts'
import { createConversationTakeOver } from './take-over.ts'

const adapterId = 'claude-code'
/**
 * Ids in the form of a UUID that differ in their first block, such as
 * `11111111-0000-4000-8000-000000000000`; the first digit also appears in the title, as in `Of 1`.
 */
const [older, newer] = ['1', '2'].map((digit) => `${digit.repeat(8)}-0000-4000-8000-000000000000`) as [string, string]
const identity = { adapterId, sessionId: newer, cwd: '/work' }
const idsOf = (found: { sessionId: string }[]) => found.map(({ sessionId }) => sessionId)

/** Claude Code with two conversations in `/work`, beside the agent of the hook ground. */
async function open(members: Partial<AgentAdapter> = {}) {
  const ground = openHookGround(members)
  const { db, logger, folder } = ground
  const { external, post } = await ground.start()
  for (const id of [older, newer])
    writeFiles(folder, { [`projects/-work/${id}.jsonl`]: toLines(prompt('Hi'), answer('Ho'), title(`Of ${id[0]}`)) })
  // Both files are written at nearly the same moment. Setting one back by a minute gives the pair
  // a definite order.
  utimesSync(
    join(folder, `projects/-work/${older}.jsonl`),
    new Date(Date.now() - 60_000),
    new Date(Date.now() - 60_000),
  )
  db.setSetting('externalSessions.enabled', 'true')
  // Both agents are always present, so a test that replaces members of one also shows that the
  // other still works.
  const adapters = new Map([claudeCodeIn(folder), ground.adapter].map((adapter) => [adapter.id, adapter]))
  const world = { scope: 'one', started: [] as string[] }
  const shared = { db, logger, getAdapterMap: () => adapters }
  const discovery = createConversationDiscovery({
    ...shared,
    files: createTranscriptFiles({ ...shared, reader: readerHere(), conversationScope: () => world.scope }),
    // Builds the list afresh on each call, so a change of `world.scope` shows at once as changed
    // stores. Only the hook ground's agent gets a scope.
    storesOf: (id) => [
      {
        accountId: null,
        env: { CLAUDE_CONFIG_DIR: folder },
        ...(id === 'agent' && { conversationScope: world.scope }),
      },
    ],
    isFollowed: () => false,
  })
  const sessions = {
    // A session counts as driven once it was started, which lets a second request see that the
    // first has done the work.
    reconnectSession: async (id: string) => world.started.push(id),
    findSessionRecord: (id: string) => ({ id }) as SessionRecord,
    drives: (id: string) => world.started.includes(id),
    announceSessions() {},
  }
  const takeOver = createConversationTakeOver({
    ...shared,
    discovery,
    external,
    sessions,
    placeOf: () => ({ repoId: '', worktreeId: '' }),
  })
  return { ...ground, discovery, takeOver, world, external, post }
}

test('a stored conversation is listed and previewed until it is resumed, which two requests do once', async () => {
  const { discovery, takeOver, db, world } = await open()
  expect(await discovery.listDiscoveredSessions('/work')).toMatchObject([
    { ...identity, title: 'Of 2', previewAvailable: true },
    { sessionId: older },
  ])
  // Two conversations against a limit of one: the newer is returned, and the other shows as
  // `truncated`.
  expect(await discovery.listResumableSessions({ limit: 1 })).toMatchObject({
    sessions: [{ ...identity, title: 'Of 2' }],
    truncated: true,
  })
  expect(await discovery.getDiscoveredSessionHistory(identity)).toMatchObject({ lastSeq: 3, transcriptStatus: 'ok' })

  // Both requests start before either has finished, so they meet in the middle of the work. One
  // start and one stored row prove that the second joined the first.
  const [first, second] = await Promise.all(
    [identity, identity].map((input) => takeOver.resumeDiscoveredSession(input)),
  )
  expect([second!.id, world.started]).toEqual([first!.id, [first!.id]])
  expect(db.getAllSessionMetadata()).toMatchObject([
    { resumeHandle: newer, label: 'Of 2', origin: 'import', worktreePath: '/work' },
  ])
  // From here on a session holds the newer conversation, so the folder list, the recent list and
  // the single lookup must all leave it out.
  expect(idsOf(await discovery.listDiscoveredSessions('/work'))).toEqual([older])
  expect(idsOf((await discovery.listResumableSessions()).sessions)).toEqual([older])
  expect(await discovery.findDiscoveredSession(adapterId, newer)).toEqual({ status: 'missing' })
  expect(await discovery.findDiscoveredSession(adapterId, older)).toMatchObject({ status: 'found' })
})

test('a conversation that its program has not named goes by its first prompt', async () => {
  const { discovery, folder } = await open()
  const unnamed = '3'.repeat(8) + '-0000-4000-8000-000000000000'
  // There is no title line here. The line break and the space in the prompt become one space in
  // the expected title, and the later prompt plays no part.
  const lines = toLines({ ...prompt('Sort the\n goods'), cwd: '/work' }, answer('Sorted'), prompt('Thanks'))
  writeFiles(folder, { [`projects/-work/${unnamed}.jsonl`]: lines })
  const expected = expect.arrayContaining([expect.objectContaining({ sessionId: unnamed, title: 'Sort the goods' })])
  expect(await discovery.listDiscoveredSessions('/work')).toEqual(expected)
  expect((await discovery.listResumableSessions()).sessions).toEqual(expected)
})

test('what a script asked once is no conversation to go on with', async () => {
  const { discovery, folder } = await open()
  // The entry point marks the transcript as the work of a script.
  const script = { ...prompt('Sum it up'), cwd: '/work', entrypoint: 'sdk-cli' }
  const id = '4'.repeat(8) + '-0000-4000-8000-000000000000'
  writeFiles(folder, { [`projects/-work/${id}.jsonl`]: toLines(script, answer('Done')) })
  // The folder list still shows it; only the list of recent conversations leaves it out.
  expect(idsOf(await discovery.listDiscoveredSessions('/work'))).toContain(id)
  expect(idsOf((await discovery.listResumableSessions()).sessions)).toEqual([newer, older])
})

// Values that look like a yes, such as `1` or `TRUE`, must not switch detection on.
test.each(['false', '1', 'TRUE'])('with the setting at %s nothing is found', async (value) => {
  const { discovery, db } = await open()
  db.setSetting('externalSessions.enabled', value)
  expect(await discovery.listDiscoveredSessions('/work')).toEqual([])
  expect(await discovery.findDiscoveredSession(adapterId, newer)).toEqual({ status: 'detection-off' })
})

test('what a page names is checked before a session is made of it', async () => {
  const { discovery, takeOver, addTasks, db } = await open()
  addTasks('task')
  // The path leads back to an existing transcript, so a plain join of folder and id would find the
  // file. The answer must be `not-found` all the same.
  const climbing = { ...identity, sessionId: `../-work/${newer}` }
  expect(await discovery.getDiscoveredSessionHistory(climbing)).toEqual({
    epoch: null,
    lastSeq: 0,
    updates: [],
    transcriptStatus: 'not-found',
  })
  await expect(takeOver.resumeDiscoveredSession(climbing)).rejects.toThrow('no longer has this conversation')
  // The conversation is genuine this time, but the worktree is not one of the task's, so the
  // request fails for that reason.
  await expect(
    takeOver.resumeDiscoveredSession({ ...identity, taskId: 'task', repoId: 'r', worktreeId: 'w' }),
  ).rejects.toThrow('Worktree w (repo r) does not belong to task task')
  // Neither refusal may leave a session behind.
  expect(db.getAllSessionMetadata()).toEqual([])
})

test('an agent whose stores change during its scan is left out, and the others are listed', async () => {
  const { discovery, world, lines } = await open({
    // Without this member the check for changed stores would not apply to the agent.
    conversationStore: () => '/store',
    // The scope changes while the scan runs, after the stores were noted and before they are
    // compared, so the entry it returns must be dropped.
    listExternalSessions: async () => ((world.scope = 'two'), [{ sessionId: 'x', cwd: '/work', lastActiveAt: 1 }]),
  })
  expect(idsOf(await discovery.listDiscoveredSessions('/work'))).toEqual([newer, older])
  expect(lines.at(-1)).toMatchObject({ message: 'folder conversation scan failed' })
  // The identity carries no scope, which an agent with stores requires for a preview.
  await expect(discovery.getDiscoveredSessionHistory({ ...identity, adapterId: 'agent' })).rejects.toThrow(
    'Refresh the conversation list',
  )
})

test('a conversation that runs outside is forked at any time, but taken over mid-turn only knowingly', async () => {
  const { takeOver, post, external, addTasks, db, folder } = await open()
  addTasks('task')
  const { id: repoId } = db.addFsResource({ kind: 'folder', path: folder, name: 'folder' })
  db.bindTaskFsResource('task', repoId)
  // A submitted prompt opens a turn, and no event ends it, so the conversation counts as at work
  // for the rest of the test.
  await post({ providerId: 'agent', event: 'UserPromptSubmit', sessionId: 'c', cwd: folder })
  const { id: sessionId } = external.getExternalSession('agent', 'c')!
  const move = { sessionId, taskId: 'task', repoId, worktreeId: folderWorktreeId(repoId), whileActive: false }
  // A fork goes through although `whileActive` is false, as the running conversation stays where
  // it is.
  const fork = await takeOver.adoptExternalSession({ ...move, mode: 'fork' })
  expect(db.getSessionMetadata(fork.id)).toMatchObject({ resumeHandle: 'c', forkPending: true, taskId: 'task' })
  await expect(takeOver.adoptExternalSession({ ...move, mode: 'continue-here' })).rejects.toThrow('has begun to work')
  // The same request as the refused one, now with the consent to interrupt a turn.
  await takeOver.adoptExternalSession({ ...move, mode: 'continue-here', whileActive: true })
  // The adopted session keeps the id it had while it was followed, and is no longer listed as
  // external.
  expect(db.getSessionMetadata(sessionId)).toMatchObject({ resumeHandle: 'c', taskId: 'task', hasMessages: true })
  expect(external.getSessionByOrvaneId(sessionId)).toBeUndefined()
})

// At times 1 and 2 the second copy, `copy1`, is newer and wins. At 2 and 2 neither is newest, so
// no source is chosen.
test.each([
  [[1, 2], 'copy1'],
  [[2, 2], undefined],
])('of copies last active at %j the session resumes from %s', async (times, family) => {
  const copies = times.map((lastActiveAt, n) => ({
    sessionId: 'c',
    cwd: '/work',
    lastActiveAt,
    resumeSource: { version: 1, store: 's', family: `copy${n}` },
  }))
  const { takeOver, db, addSessions } = await open({
    resumeSourceCopies: 'newest',
    listExternalSessions: async () => copies,
  })
  addSessions('session')
  // The handle ties the session to the copies, which all have the id `c`.
  db.updateSessionMetadata('session', { resumeHandle: 'c' })
  await takeOver.reconcileResumeCopies(new AbortController().signal)
  expect(db.getSessionMetadata('session')?.resumeSource?.family).toBe(family)
})

test('a busy agent does not push the few conversations of another out of the recent ones', () => {
  const of = (id: string, count: number, from: number) =>
    Array.from({ length: count }, (_, n) => ({ adapterId: id, lastActiveAt: from + n }))
  // Agent `a` has times 100 to 119 and `b` has 0 and 1. By time alone `a` would fill all ten
  // places; instead `b` keeps its two and `a` gets its newest eight, 119 to 112. Twelve of the 22
  // are left over, hence `truncated`.
  const { selected, truncated } = selectRecentFairly([...of('b', 2, 0), ...of('a', 20, 100)], 10)
  expect(selected.map(({ lastActiveAt }) => lastActiveAt)).toEqual([119, 118, 117, 116, 115, 114, 113, 112, 1, 0])
  expect(truncated).toBe(true)
})

test('a folder belongs to the innermost repository, else to its worktree, else to that of its git directory', async () => {
  const { folder } = openHookGround()
  // A linked worktree as git lays it out: `gone/.git` points into `main/.git/worktrees/w`, whose
  // `commondir` leads two levels up, to `main/.git`.
  writeFiles(folder, {
    'main/.git/HEAD': '',
    'main/.git/worktrees/w/commondir': '../..\n',
    'gone/.git': `gitdir: ${folder}/main/.git/worktrees/w\n`,
    'gone/src/a': '',
  })
  const clock = { now: 0 }
  const commonDirectories = createCommonDirectoryCache({ now: () => clock.now })
  const repos = [
    { id: 'main', path: `${folder}/main` },
    { id: 'inner', path: `${folder}/main/inner` },
  ]
  const worktrees = [
    { id: '1', repoId: 'main', path: `${folder}/live`, goneAt: null },
    { id: '2', repoId: 'inner', path: `${folder}/gone`, goneAt: 'then' },
  ]
  const ownerOf = (path: string) => repoIdForPath({ repos, worktrees, commonDirectories }, join(folder, path))
  // `main/innermost` merely begins like `main/inner` and must not count as inside it. `gone/src`
  // has no owner yet: its worktree is gone, and its git directory has not been looked up.
  expect(['main/inner/a', 'main/innermost', 'live/a', 'gone/src'].map(ownerOf)).toEqual(['inner', 'main', 'main', ''])
  await Promise.all([commonDirectories.resolve(join(folder, 'gone/src')), commonDirectories.resolve('/')])
  // The lookup climbs from `gone/src` to `gone` and arrives at `main`, although the worktree's
  // record names `inner`. The root has no git directory, which is remembered as null.
  expect([ownerOf('gone/src'), commonDirectories.peek('/')]).toEqual(['main', null])
  // Exactly the standard lifetime of a null: 60,000 is not less than 60,000, so the entry for the
  // root has expired, while the directory that was found remains.
  clock.now = 60_000
  expect([ownerOf('gone/src'), commonDirectories.peek('/')]).toEqual(['main', undefined])
})
