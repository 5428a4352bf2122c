/*
 * Checks how transcripts of agent programs become session history, read through a test manager. A
 * helper stores one session, 's', and replaces the transcript port with fakes; tests vary the
 * stored row, the port's functions or the adapter and then look at the page. The first tests cover
 * which sessions may show a transcript and how a whole read falls back to its end. The last two
 * store updates of the session's own and check how terminal turns join that log.
 */
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import type { AgentAdapter } from '#backend/agents/adapters/agent-adapter.ts'
import { openCodeConversations } from '#backend/agents/adapters/opencode/conversation.ts'
import { createConversationReads } from '#backend/agents/conversations/conversation-reads.ts'
import { createTranscriptFiles } from '#backend/agents/terminal/transcripts/transcript-files.ts'
import { createRecordingLogger } from '#backend/foundation/logging/testing/recording-logger.ts'
import type { SessionMetadata } from '#backend/storage/tables/session-metadata.ts'
import type { TranscriptFiles, TranscriptRead } from '../ports/transcript-files.ts'
import { temporaryFolder } from '#test/kit/folders.ts'
import { openCodeStore } from '#test/kit/terminal-programs/opencode-store.ts'
import { noTranscriptFiles } from '../testing/quiet-ports.ts'
import { openTestManager, scripted } from '../testing/test-manager.ts'

const at = '2026-01-01T00:00:00.000Z'
const read: TranscriptRead = {
  epoch: 'file',
  log: [{ seq: 1, update: { type: 'user_prompt', text: 'End' }, at }],
  transcriptStatus: 'ok',
  transcriptTruncated: true,
}
/**
 * Has two entries where `read` has one, so `lastSeq` tells which of them was served. The closing
 * entry adds one more: 3 stands for the whole transcript, 2 for its end.
 */
const whole = { ...read, log: [read.log[0]!, { ...read.log[0]!, seq: 2 }], transcriptTruncated: false }

/**
 * Overrides are spread last in the port, the adapter and the row, so a test can replace any
 * default, even the resume handle. The spied `read` is handed back so that its calls can be
 * checked.
 */
function openTranscript(
  row: Partial<SessionMetadata>,
  files: Partial<TranscriptFiles> = {},
  adapter?: Partial<AgentAdapter>,
) {
  const transcripts = {
    ...noTranscriptFiles,
    read: vi.fn<TranscriptFiles['read']>(async () => read),
    locate: async () => '/transcript',
    readWhole: async () => whole,
    ...files,
  }
  // The readers turn away an adapter without `externalTranscripts`; an empty object is enough to
  // pass that check.
  const test = openTestManager({ options: { transcripts }, adapter: { externalTranscripts: {}, ...adapter } })
  test.db.saveSessionMetadata({
    id: 's',
    adapterId: scripted,
    createdAt: at,
    lastActiveAt: at,
    resumeHandle: 'c',
    worktreePath: '/w',
    ...row,
  })
  return { ...test, transcripts }
}

// The rows reach different exits. A plain chat and a handle with a path in it are both turned down
// by the transcript reader and end at the empty stored log, hence the null epoch. A scope that
// differs from the account's current one gives a page of its own, marked as unreadable.
test.each<{ name: string; row: Partial<SessionMetadata>; adapter?: Partial<AgentAdapter>; expected: object }>([
  {
    name: 'a session in a terminal shows what its program wrote, with its end',
    row: { strategy: 'terminal' },
    expected: { epoch: 'file~closed:process:failed', lastSeq: 2, transcriptTruncated: true, transcriptStatus: 'ok' },
  },
  { name: 'so does one that was taken over', row: { origin: 'import' }, expected: { lastSeq: 2 } },
  { name: 'a chat has only its own log', row: {}, expected: { epoch: null, updates: [] } },
  {
    name: 'no id leads out of the program’s folder',
    row: { strategy: 'terminal', resumeHandle: '../c' },
    expected: { epoch: null },
  },
  {
    name: 'a conversation of another account stays closed',
    row: { strategy: 'terminal', conversationScope: 'other' },
    adapter: { conversationStore: () => 'store' },
    expected: { epoch: null, updates: [], transcriptStatus: 'unreadable' },
  },
])('$name', async ({ row, adapter, expected }) => {
  const { manager } = openTranscript(row, {}, adapter)
  expect(await manager.getSessionHistory('s')).toMatchObject(expected)
})

// Each failing case makes the whole read answer undefined: no path, a status other than ok, or a
// rejected promise. The usual page is then read again, with one entry and its closing entry, so 2.
test.each<{ name: string; files: Partial<TranscriptFiles>; lastSeq: number }>([
  { name: 'is read to its beginning', files: {}, lastSeq: 3 },
  { name: 'whose file is gone keeps its end', files: { locate: async () => undefined }, lastSeq: 2 },
  {
    name: 'that can’t be read keeps its end',
    files: { readWhole: async () => ({ ...whole, transcriptStatus: 'unreadable' }) },
    lastSeq: 2,
  },
  { name: 'whose read fails keeps its end', files: { readWhole: () => Promise.reject(new Error('EIO')) }, lastSeq: 2 },
])('a long transcript $name', async ({ files, lastSeq }) => {
  const { manager } = openTranscript({ strategy: 'terminal' }, files)
  expect(await manager.readWholeTranscript('s')).toMatchObject({ lastSeq })
})

// The fake changes the row while the whole read is under way, so its result belongs to a
// conversation that the session has left. It must be dropped, although the read itself succeeded.
test('a session that goes on to another conversation during the read shows that one', async () => {
  const { db, manager, transcripts } = openTranscript(
    { strategy: 'terminal' },
    {
      async readWhole() {
        db.updateSessionMetadata('s', { resumeHandle: 'next' })
        return whole
      },
    },
  )
  expect(await manager.readWholeTranscript('s')).toMatchObject({ lastSeq: 2 })
  // The usual page is read twice here, before and after the whole read. The last call must carry
  // the new handle, which shows that the first page wasn't simply reused.
  expect(transcripts.read).toHaveBeenLastCalledWith(expect.objectContaining({ platformSessionId: 'next' }))
})

// The first prompt stands both in the stored log and in the transcript, with the same text and
// time, so a merge that didn't recognize it would show it twice.
test('the turns of a chat that went on in a terminal join its log, once and in their place', async () => {
  const timeOf = (minute: number) => `2026-01-01T00:0${minute}:00.000Z`
  const entry = (text: string, minute: number) => ({
    seq: minute,
    update: { type: 'user_prompt' as const, text },
    at: timeOf(minute),
  })
  // The fake hands out this same array on each call, so the entry that is pushed further down
  // appears in the next read.
  const log = [entry('In the chat', 1), entry('In the terminal', 3)]
  const { db, manager } = openTranscript(
    { strategy: 'terminal', strategySwitchFrom: 'acp' },
    { readWhole: async () => ({ ...whole, log }) },
    { terminalCommand: 'agent', setStrategy: () => {} },
  )
  db.appendSessionUpdate('s', log[0]!.update, timeOf(1))
  db.appendSessionUpdate('s', { type: 'turn_complete', stopReason: 'end_turn' }, timeOf(2))
  const prompts = async () =>
    (await manager.getSessionHistory('s')).updates.flatMap(({ update }) =>
      update.type === 'user_prompt' ? update.text : [],
    )

  // It is to resume in a terminal, and has not been in one yet.
  expect(await prompts()).toEqual(['In the chat'])
  // With the pending switch cleared, the session counts as having been in the terminal, and its
  // turns may join.
  db.updateSessionMetadata('s', { strategySwitchFrom: null })
  const both = ['In the chat', 'In the terminal']
  // Two reads at once must not both add the terminal's turn.
  expect(await Promise.all([prompts(), prompts()])).toEqual([both, both])
  log.push(entry('There again', 4))
  // The session is on its way back to a chat, but what was written in the terminal until then must
  // still be taken over.
  db.updateSessionMetadata('s', { strategy: 'acp', strategySwitchFrom: 'terminal' })
  expect(await prompts()).toEqual([...both, 'There again'])
})

test('what has joined a log already is read again only once its own conversation has gone on', async () => {
  using folder = temporaryFolder()
  const path = join(folder.path, 'opencode.db')
  // Declared after the folder, so it is disposed of first, while its database file still has a
  // place.
  using store = openCodeStore(path)
  for (const id of ['c', 'other']) store.addSession(id, folder.path)
  store.say('c', 'user', 'In the terminal')
  store.say('c', 'assistant', 'Yes')
  const { logger } = createRecordingLogger()
  const files = createTranscriptFiles({
    reader: createConversationReads({ [scripted]: openCodeConversations }, logger),
    // `context` is declared only further down. That works because this function isn't called
    // before `openTranscript` has returned.
    getAdapterMap: () => context.launching.getAdapterMap(),
    conversationScope: () => undefined,
    logger,
  })
  // Counts the whole reads while still passing them on to the real files.
  const readWhole = vi.fn<TranscriptFiles['readWhole']>((...read) => files.readWhole(...read))
  const { context, db, manager } = openTranscript(
    { strategy: 'terminal' },
    { ...files, locate: async () => path, readWhole },
    { terminalCommand: 'agent', setStrategy: () => {} },
  )
  // With an update of its own, the session no longer gets its transcript as a page. The terminal's
  // words can appear only by joining this log.
  db.appendSessionUpdate('s', { type: 'user_prompt', text: 'In the chat' }, at)
  const show = async () => JSON.stringify((await manager.getSessionHistory('s')).updates)
  expect(await show()).toContain('In the terminal')
  // All of the program's conversations share one file.
  store.say('other', 'assistant', 'Something else')
  await show()
  // The shared file has changed, but conversation 'c' has not, so the count stays at the one read
  // of the first `show`.
  expect(readWhole).toHaveBeenCalledTimes(1)
  store.say('c', 'assistant', 'And there again')
  expect(await show()).toContain('And there again')
})
