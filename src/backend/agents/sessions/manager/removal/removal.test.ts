/*
 * Exercises archiving, deleting, stopping and the removal of accounts and repositories through the
 * manager's own methods, with a scripted agent. Most tests start from `openSession`, which runs a
 * session to the end of its first prompt and then records three events in `told`. Since archiving
 * goes on in the background, tests wait for the length of `told` before they look at the result.
 * Other states are written straight into the database, and failures come from spies on the
 * context.
 */
import { existsSync, mkdirSync, readdirSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { expect, test, vi } from 'vitest'
import type { SessionMetadataWrite } from '#backend/storage/tables/session-metadata.ts'
import type { SessionRecord } from '#common/session/record.ts'
import { OrbiterHostError } from '#backend/terminals/orbiter-host/errors.ts'
import { isProcessAlive, waitUntil } from '#test/kit/processes.ts'
import { promptOf } from '#test/kit/scripted-agent.ts'
import type { ObservedConversation } from '../ports/observed-conversations.ts'
import { openTestManager, scripted, type TestManagerSetup } from '../testing/test-manager.ts'
import { noTerminalAgents, nothingObserved } from '../testing/quiet-ports.ts'

const at = '2026-01-01T00:00:00.000Z'

/**
 * Subscribes to the events only after the first session has settled, so that `told` holds what the
 * test itself causes. `start` opens further sessions with the same request, in the same place.
 */
async function openSession(setup: TestManagerSetup = {}, place: { repoId?: string } = {}) {
  const test = openTestManager({ road: 'Orbiter', ...setup })
  const { manager, db, folder, settled, agent, context } = test
  if (place.repoId) db.addRepo({ path: folder, name: 'Repository', trusted: true }, place.repoId)
  const request = { adapterId: scripted, worktreePath: folder, initialPrompt: 'say hello', ...place }
  const start = async () => {
    const { sessionId } = await manager.startSession(request)
    await settled(sessionId, 'unread')
    return sessionId
  }
  const sessionId = await start()
  const told: string[] = []
  for (const name of ['archived-sessions-changed', 'session-archive-failed', 'session-end-unconfirmed'] as const) {
    context.events.on(name, () => told.push(name))
  }
  // One pid for each start in the agent's log, so `areRunning` gives one answer per process: two
  // sessions that have ended give [false, false].
  const pids = () => agent.log().flatMap(({ kind, pid }) => (kind === 'start' ? [pid] : []))
  const areRunning = () => Promise.all(pids().map(isProcessAlive))
  return { ...test, start, sessionId, told, areRunning }
}

/**
 * A row with the least that storage asks for. `row` is spread last, so a test can replace any
 * default.
 */
const writeRow = (row: Partial<SessionMetadataWrite> & { id: string }): SessionMetadataWrite => ({
  adapterId: scripted,
  createdAt: at,
  lastActiveAt: at,
  worktreePath: '/',
  ...row,
})

test('a deleted session leaves nothing behind', async () => {
  const { manager, context, db, folder, sessionId, areRunning, told } = await openSession()
  const attachment = join(folder, 'attachments', 'none', sessionId, 'x', 'a.txt')
  mkdirSync(dirname(attachment), { recursive: true })
  writeFileSync(attachment, 'a')
  const logs = db.getOrbiterSession(sessionId)!.logDirectory!
  // Not awaited yet, so that the reconnect below meets a deletion that is still under way.
  const deletion = manager.deleteSession(sessionId)
  await expect(manager.reconnectSession(sessionId)).rejects.toMatchObject({ code: 'session_closed' })
  await deletion
  const left = [db.getSessionMetadata(sessionId), db.getOrbiterSession(sessionId), context.live.get(sessionId)]
  expect(left).toEqual([undefined, undefined, undefined])
  // Two levels above `a.txt` lies the folder named after the session; it has to go as a whole, and
  // so does the parent of the log directory.
  expect([existsSync(dirname(dirname(attachment))), existsSync(dirname(logs))]).toEqual([false, false])
  expect([await areRunning(), told]).toEqual([[false], ['archived-sessions-changed']])
  // Neither id has a row, an object or a running start now, so both calls return early without an
  // error.
  await expect(manager.deleteSession(sessionId)).resolves.toBeUndefined()
  await expect(manager.deleteSession('unknown')).resolves.toBeUndefined()
})

test('an archived session ends in the background, and can be restored', async () => {
  const { manager, db, sessionId, areRunning, told } = await openSession()
  await manager.closeSession(sessionId)
  // The mark is stored, but the end still runs in the background, hence `archiving`.
  expect(manager.listSessions()).toMatchObject([{ archived: true, archiving: true }])
  // The first event comes with the archive mark, the second once the agent has ended.
  await waitUntil(() => told.length === 2, { what: 'the end' })
  expect([await areRunning(), manager.listSessions()]).toEqual([[false], []])
  // Has messages, but neither a resume handle nor unsent words, so the list has to leave it out.
  db.saveSessionMetadata(writeRow({ id: 'without-conversation', archived: true, hasMessages: true }))
  const rows = db.getAllSessionMetadata()
  const { resumeHandle: handle } = db.getSessionMetadata(sessionId)!
  expect(await manager.listArchivedSessions(rows)).toEqual([
    expect.objectContaining({ sessionId, handle, accountId: null, taskId: null, strategy: 'acp' }),
  ])
})

test('an archived session whose agent never began is listed while it holds what its person wrote', async () => {
  const staged: SessionRecord['terminalPromptDelivery'] = {
    status: 'waiting_for_user',
    reason: 'readiness_unverified',
    promptPreview: 'A third one',
    promptTruncated: false,
    attachmentNames: [],
    canSubmit: false,
    canCancel: true,
  }
  // The command doesn't exist, so the agent never begins and the first prompt stays pending.
  const { manager, db, folder, settled } = openTestManager({
    adapter: { command: '/missing' },
    options: {
      terminals: { ...noTerminalAgents, storedPromptDelivery: (id) => (id === 'in-terminal' ? staged : undefined) },
    },
  })
  const { sessionId } = await manager.startSession({
    adapterId: scripted,
    worktreePath: folder,
    initialPrompt: 'A long story',
  })
  await settled(sessionId, 'errored')
  await manager.closeSession(sessionId)
  // Each session from here on has one source of unsent words or none: `drafted` an editor draft,
  // `in-terminal` a prompt staged in its terminal, `empty` nothing. The session started above has
  // its pending prompt.
  db.saveSessionMetadata(writeRow({ id: 'drafted', archived: true }))
  db.setEditorDraft('session', 'drafted', 'prompt', 'Another one')
  db.saveSessionMetadata(writeRow({ id: 'in-terminal', archived: true, strategy: 'terminal' }))
  db.saveSessionMetadata(writeRow({ id: 'empty', archived: true }))
  const list = async () =>
    (await manager.listArchivedSessions(db.getAllSessionMetadata())).map((archived) => archived.sessionId)
  // Tried repeatedly, because the closed session is missing from the list until its `archive`
  // operation has ended.
  await vi.waitFor(async () => expect(new Set(await list())).toEqual(new Set([sessionId, 'drafted', 'in-terminal'])))

  await expect(manager.restoreSession('empty')).rejects.toMatchObject({ code: 'session_restore_refused' })
  for (const id of await list()) await manager.restoreSession(id)
  expect(await list()).toEqual([])
  expect(db.getSessionPendingPrompts(sessionId)).toMatchObject([{ text: 'A long story' }])
})

test.each(['is stopped', 'is archived', 'loses its account'])(
  'a session that %s at work keeps what is still to be sent',
  async (how) => {
    const { manager, db, sessionId, told, settled } = await openSession()
    // This prompt never finishes, so the next one has to wait in the queue, where each of the
    // three ways must leave it.
    await manager.sendPrompt(sessionId, { text: promptOf({ do: 'hang' }) })
    await settled(sessionId, 'running')
    await manager.sendPrompt(sessionId, { text: 'say next' })
    if (how === 'is stopped') {
      await manager.stopSession(sessionId)
    } else if (how === 'is archived') {
      await manager.closeSession(sessionId)
      await waitUntil(() => told.length === 2, { what: 'the end' })
      await manager.restoreSession(sessionId)
    } else {
      // Handed over as a session to keep, with nothing to purge, so losing the account ends the
      // agent but must not delete the session.
      const kept = { id: sessionId, taskId: null, archived: false, lastActiveAt: at, live: true }
      await manager.removeAccountSessions('work', { keep: [kept], purge: [] }, () => {})
    }
    expect(db.getSessionPendingPrompts(sessionId)).toMatchObject([{ text: 'say next' }])
  },
)

test.each([
  { name: 'comes back when its end fails', wasArchived: false, failure: new Error('disk full') },
  { name: 'stays archived when it was before', wasArchived: true, failure: new Error('disk full') },
  { name: 'stays archived when only its end is in doubt', failure: new OrbiterHostError('unresponsive', 'no answer') },
])('a session that is archived $name', async ({ wasArchived = false, failure }) => {
  const { manager, context, db, sessionId, told } = await openSession()
  await manager.stopSession(sessionId)
  db.updateSessionMetadata(sessionId, { sleptAt: at })
  db.setSessionArchived(sessionId, wasArchived)
  // `endForGood` waits here after its first stop. The agent has been stopped already, so this
  // failure alone decides how the archive ends.
  vi.spyOn(context.operations, 'whenSettled').mockRejectedValue(failure)
  await manager.closeSession(sessionId)
  await waitUntil(() => told.length > 1, { what: 'the end' })
  const isRestored = !wasArchived && !(failure instanceof OrbiterHostError)
  const { archived, sleptAt } = db.getSessionMetadata(sessionId)!
  // The three cases give [false, at], [true, undefined] and [true, undefined]. `sleptAt` comes
  // back only together with the session, as `closeSession` clears it even for one that was
  // archived before.
  expect([archived, sleptAt]).toEqual([!isRestored, isRestored ? at : undefined])
  const isInDoubt = failure instanceof OrbiterHostError
  expect(told).toContain(isInDoubt ? 'session-end-unconfirmed' : 'session-archive-failed')
})

test('an archived session whose agent does not confirm its end is in the list, and comes back from there', async () => {
  const { manager, context, db, sessionId, told } = await openSession()
  const failure = new OrbiterHostError('unresponsive', 'no answer')
  // Fails once, so the agent's object stays in `live` while the archive goes through.
  vi.spyOn(context.live.acp.get(sessionId)!, 'terminate').mockRejectedValueOnce(failure)
  await manager.closeSession(sessionId)
  // Three events: the mark, the report that the end is unconfirmed, and the announcement after it.
  await waitUntil(() => told.length > 2, { what: 'the end' })
  expect(context.live.has(sessionId)).toBe(true)
  expect(await manager.listArchivedSessions(db.getAllSessionMetadata())).toMatchObject([{ sessionId }])
  await manager.restoreSession(sessionId)
  expect(manager.listSessions()).toMatchObject([{ id: sessionId, archived: false }])
})

test('conversations that run outside of Orvane are ended there', async () => {
  const outside = { id: 's', state: 'running' } as ObservedConversation
  const observed = { ...nothingObserved, getSessionByOrvaneId: () => outside }
  const { manager } = openTestManager({ options: { observed } })
  // The three refusals differ in how they go on but begin alike, and `toThrow` with a string looks
  // for just that part.
  for (const end of ['stopSession', 'closeSession', 'deleteSession'] as const) {
    await expect(manager[end]('s')).rejects.toThrow('Stop the externally managed agent')
  }
})

test('the sessions of a removed repository go together or not at all', async () => {
  const { manager, context, db, start, sessionId, areRunning } = await openSession({}, { repoId: 'r' })
  const second = await start()
  db.saveSessionMetadata(writeRow({ id: 'stored', repoId: 'r' }))
  db.saveSessionMetadata(writeRow({ id: 'other', repoId: 'another' }))
  // The first removal of artifacts fails, which must make the whole call fail before any row is
  // gone.
  const removal = vi.spyOn(context.orbiters!, 'removeStoppedArtifacts').mockRejectedValueOnce(new Error('disk full'))
  await expect(manager.removeRepositorySessions('r')).rejects.toThrow('disk full')
  // The two started sessions, `stored` and `other` are all still there.
  expect(db.getAllSessionMetadata()).toHaveLength(4)
  // The failed removal must leave the second session usable, not marked as deleted or fenced.
  await manager.sendPrompt(second, { text: 'say again' })
  removal.mockRestore()
  await manager.removeRepositorySessions('r')
  expect(db.getAllSessionMetadata().map(({ id }) => id)).toEqual(['other'])
  expect([new Set(await areRunning()), context.live.has(sessionId)]).toEqual([new Set([false]), false])
})

test('one agent of a task that does not stop keeps none of the others', async () => {
  const { manager, context, db, start, sessionId, told } = await openSession()
  const second = await start()
  db.createTask({ id: 'task', name: 'Task' } as never)
  for (const id of [sessionId, second]) db.updateSessionMetadata(id, { taskId: 'task' })
  // A plain error, not one that speaks of doubt about the process; `stopTaskAgents` reports it to
  // the person all the same.
  vi.spyOn(context.live.acp.get(sessionId)!, 'terminate').mockRejectedValue(new Error('no'))
  await manager.stopTaskAgents(['task'])
  expect([context.live.has(sessionId), context.live.has(second)]).toEqual([true, false])
  expect(told).toEqual(['session-end-unconfirmed'])
})

test('a deletion that the end of the back end interrupts is finished by it', async () => {
  const { manager, context, db, folder, sessionId } = await openSession()
  const root = join(folder, 'attachments', 'none')
  mkdirSync(join(root, sessionId), { recursive: true })
  // Puts the session where `deleteSession` would have it midway, with the operation begun and none
  // of its work done.
  context.operations.begin(sessionId, 'delete', { attachmentRoot: root })
  manager.terminateAll()
  // Read with no `await` after `terminateAll`, so the row and the folder must be gone by the time
  // that call returns.
  expect([db.getSessionMetadata(sessionId), readdirSync(root)]).toEqual([undefined, []])
})

test('sessions outlive their account when the agent’s own login can go on with them', async () => {
  const owns = new Set(['own'])
  const accountTranscripts = { listIds: async () => owns }
  const locate = (id: string) => (id === 'general' ? '/transcript' : undefined)
  const { manager, context, db, folder } = openTestManager({
    adapter: { accountTranscripts, externalTranscripts: { locate } },
  })
  // `own` is found only among the account's transcripts, `general` only by the agent's own lookup,
  // `elsewhere` in neither, and `empty` has no handle to look for. Only `own` would lose its
  // conversation with the account, so it alone is purged.
  const rows = { own: 'own', general: 'general', elsewhere: 'elsewhere', empty: '' }
  for (const [id, resumeHandle] of Object.entries(rows)) {
    db.saveSessionMetadata(writeRow({ id, resumeHandle, accountId: 'work', worktreePath: folder }))
  }
  const impact = await manager.accountRemovalImpact('work')
  expect([impact.keep, impact.purge].map((list) => list.map(({ id }) => id).toSorted())).toEqual([
    ['elsewhere', 'empty', 'general'],
    ['own'],
  ])
  // Stands in for a removal of the account that fails. The marks and fences set for it must be
  // lifted again, and the rows must still name the account.
  const refuse = () => {
    throw new Error('no')
  }
  await expect(manager.removeAccountSessions('work', impact, refuse)).rejects.toThrow('no')
  expect([context.operations.isDeleted('own'), context.operations.fence.has('general')]).toEqual([false, false])
  expect(db.getSessionMetadata('general')?.accountId).toBe('work')
  await manager.removeAccountSessions('work', impact, () => {})
  // What is kept loses its account but not its row; what is purged has no row left.
  expect([db.getSessionMetadata('general')?.accountId, db.getSessionMetadata('own')]).toEqual([null, undefined])
})
