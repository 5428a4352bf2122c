/*
 * Runs transcript feeds against real files and a real database in temporary folders, and checks
 * what they report, what they read and when they make pages start over. Most tests write a
 * transcript, open a feed on it, change the file and poll by hand, then look at what was heard.
 * Feeds opened from the same transcript share a world that holds the checkpoint, the clock and the
 * watch state, so opening a second one plays a restart.
 */
import { appendFileSync, renameSync, truncateSync, utimesSync, writeFileSync } from 'node:fs'
import { open as openFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { recordOf, textOf } from '#common/json/read.ts'
import type { SessionUpdate } from '#common/session/updates.ts'
import { kindOf } from '#backend/agents/adapters/shared/turn-boundaries.ts'
import { readerHere } from '#backend/agents/conversations/testing/read-conversation.ts'
import { temporaryFolder } from '#test/kit/folders.ts'
import { openCodeStore } from '#test/kit/terminal-programs/opencode-store.ts'
import { answer, claudeCodeIn, feedsOn, prompt, timeAt, title, toLines } from '../testing/test-feed.ts'
import type { FeedOptions } from './feed-options.ts'

const claude = claudeCodeIn('/nowhere').externalTranscripts!

/**
 * Without content no file is written, so a feed finds nothing until the first append creates it.
 */
function transcript(content?: string, options?: Partial<FeedOptions>) {
  const folder = temporaryFolder()
  onTestFinished(() => folder.remove())
  const path = join(folder.path, 'conversation.jsonl')
  if (content !== undefined) writeFileSync(path, content)
  return {
    path,
    append: (...records: object[]) => appendFileSync(path, toLines(...records)),
    ...feedsOn(path, options),
  }
}

/** Counts the bytes that are read from files. The result answers how many there were since it was last asked. */
async function countBytesRead(path: string) {
  await using file = await openFile(path)
  // The spy sits on the prototype that file handles share, so reads through handles the feed opens
  // later are counted too.
  const read = vi.spyOn(Object.getPrototypeOf(file) as typeof file, 'read')
  onTestFinished(() => read.mockRestore())
  return () => {
    const bytes = read.mock.settledResults.reduce(
      (sum, { value }) => sum + (value as { bytesRead: number }).bytesRead,
      0,
    )
    // Clearing makes the next call count from here.
    read.mockClear()
    return bytes
  }
}

const kindsOf = ({ log }: { log: { update: SessionUpdate }[] }) => log.map(({ update }) => kindOf(update))
/**
 * One line is a little over 10,000 bytes, so 1000 of them exceed the 8 MiB (8,388,608 bytes) from
 * which on the history is cut to a window.
 */
const filler = (count: number) => toLines(answer('x'.repeat(10_000))).repeat(count)

test('a long transcript is read once: pieces that cut characters, and a restart, cost only what is new', async () => {
  const { path, open, append } = transcript(toLines(title('First')) + filler(1000))
  const bytesRead = await countBytesRead(path)
  const { feed, heard } = open({ phase: 'running' })
  await feed.pollOnce()
  expect(await feed.history()).toMatchObject({ transcriptTruncated: true })
  bytesRead()

  const added = Buffer.from(toLines(prompt('Grüße 🌍')))
  // The emoji takes four bytes in UTF-8. The pieces end after its second and its third byte, so
  // neither of the first two polls sees a whole character or a finished line.
  const inEmoji = added.indexOf('🌍') + 2
  for (const piece of [added.subarray(0, inEmoji), added.subarray(inEmoji, inEmoji + 1), added.subarray(inEmoji + 1)]) {
    appendFileSync(path, piece)
    await feed.pollOnce()
  }
  expect(heard.updates.at(-1)).toEqual({ type: 'user_prompt', text: 'Grüße 🌍' })
  // Leaves room for comparing the first and last 512 bytes at each poll, but not for reading the
  // ten million bytes again.
  expect(bytesRead()).toBeLessThan(8000)
  await feed.pollOnce()
  // Same file, time and size: there is no need to read at all.
  expect(bytesRead()).toBe(0)

  append(answer('While nobody looked'))
  const next = open()
  await next.feed.pollOnce()
  expect([next.outcome(), next.heard.titles]).toEqual(['resumed', ['First']])
  // A fingerprint samples at most 16 × 4096 = 65,536 bytes, so the limit has room for three of
  // them. The title is known although its line is at the far start of the file.
  expect(bytesRead()).toBeLessThan(200_000)
})

/**
 * The new title is as long as the old one, so the size stays the same. Its place also escapes the
 * cheap checks: with lines of 10,000 bytes it stands near 300,000, while the fingerprint's nearest
 * samples end near 296,200 and begin near 333,800, and the first and last 512 bytes are filler.
 */
const before = filler(30) + toLines(title('Old')) + filler(33)
const after = before.replace('"Old"', '"New"')
/**
 * Each way is caught by another check of the follower: the inode, the hash of the whole file, the
 * bytes at its ends, and the size. Setting the time to 1 makes sure that it differs from the one
 * seen, without which the change in the middle would pass for an unchanged file.
 */
const rewrites = {
  'renamed over by one of the same size': (path: string) => (
    writeFileSync(`${path}.new`, after),
    renameSync(`${path}.new`, path)
  ),
  'rewritten in its middle': (path: string) => (writeFileSync(path, after), utimesSync(path, 1, 1)),
  'rewritten and longer': (path: string) => writeFileSync(path, toLines(title('New')) + filler(70)),
  shortened: (path: string) => (truncateSync(path), appendFileSync(path, toLines(title('New')))),
}

test.each(Object.entries(rewrites))(
  'a file that is %s is read anew, by a running feed and after a restart',
  async (_name, rewrite) => {
    const { path, open, world } = transcript(before)
    const { feed, heard } = open()
    await feed.pollOnce()
    const { checkpoint } = world
    const { epoch } = await feed.history()
    rewrite(path)
    await feed.pollOnce()
    // What a page has can't be mended by updates, so it gets a reset and none of the new content.
    expect(heard).toMatchObject({ titles: ['Old', 'New'], resets: 1, updates: [] })
    expect((await feed.history()).epoch).not.toBe(epoch)

    // Puts back the checkpoint from before the change, as the running feed may have saved a newer
    // one since.
    world.checkpoint = checkpoint
    const next = open()
    await next.feed.pollOnce()
    expect(next.outcome()).toMatch(/^skipped: file (rewritten|shrank)$/)
    expect(next.heard.titles).toEqual(['New'])
  },
)

// The time differs but the size doesn't, so only the hash of the whole content can show that
// nothing was rewritten.
test('a file that was only touched goes on', async () => {
  const { path, open } = transcript(before)
  const { feed, heard } = open()
  await feed.history()
  utimesSync(path, 1, 1)
  await feed.pollOnce()
  expect(heard.resets).toBe(0)
})

// The first options hold for both feeds, the second only for the one that finds the checkpoint.
// With a limit of 10 bytes the appended answer is already too much to catch up on; a title fold
// can still be resumed, and without one nothing is.
test.each<[string, Partial<FeedOptions>, Partial<FeedOptions>]>([
  ['skipped: another file', {}, { transcriptPath: '/other.jsonl' }],
  ['skipped: unrecognized state', {}, { transcripts: { ...claude, observationVersion: 2 } }],
  ['resumed title prefix', {}, { limits: { historyLimitBytes: 10 } }],
  ['skipped: too far behind', { transcripts: { ...claude, title: undefined } }, { limits: { historyLimitBytes: 10 } }],
])('a checkpoint is %s', async (outcome, both, second) => {
  const { open, append } = transcript(toLines(title('Kept')), both)
  await open().feed.pollOnce()
  append(answer('More'))
  const next = open(second)
  await next.feed.pollOnce()
  expect(next.outcome()).toBe(outcome)
})

test('checkpoints are saved now and then while a turn runs, at once after it, and a failure is logged once', async () => {
  const { open, append, world } = transcript('')
  const { feed } = open({ phase: 'running' })
  // Parsing an empty text throws, which makes a failing callback in one expression. This feed has
  // its own checkpoints, so it doesn't add to the saves counted below.
  const failing = open({ checkpoints: { load: () => null, save: () => void JSON.parse('') } })
  for (const text of ['One', 'Two']) {
    append(answer(text))
    await Promise.all([feed.pollOnce(), failing.feed.pollOnce()])
  }
  expect(world.saves).toBe(1)
  feed.setPhase('idle')
  await feed.pollOnce()
  // The change of phase brings the save forward, before the interval is over.
  expect(world.saves).toBe(2)
  expect(failing.lines.filter(({ level }) => level === 'warn')).toHaveLength(1)
})

test('turns end where the person speaks, where a hook says so, and with the process', async () => {
  const { open, append } = transcript(toLines(prompt('One', 1), answer('A', 2), prompt('Two', 9), answer('B', 10)))
  const { feed, heard } = open()
  const { log } = await feed.history()
  // The turn ends at the time of its last answer, 2, and not at 9, when the next prompt came.
  expect(log[2]).toMatchObject({ update: { type: 'turn_complete', stopReason: 'end_turn' }, at: timeAt(2) })
  // No later prompt ends the second turn, so the idle feed closes it as failed, with no time to
  // give.
  expect(log.at(-1)).toMatchObject({ update: { type: 'turn_closed', scope: 'turn', outcome: 'failed' }, at: null })
  expect(heard.updates).toEqual([])

  feed.setPhase('running')
  // A prompt queued during a turn is shown as the person's, but doesn't end the turn: one
  // turn_complete follows, after the last answer.
  const sentMeanwhile = { type: 'attachment', attachment: { type: 'queued_command', prompt: 'More' } }
  append(prompt('Three', 11), answer('C', 12), sentMeanwhile, answer('D', 13))
  feed.setPhase('idle')
  await feed.pollOnce()
  await feed.endProcess()
  const turn = ['user_prompt', 'agent_message_chunk', 'user_prompt', 'agent_message_chunk', 'turn_complete']
  // A completed turn doesn't stand for the end of the process, so that is still added.
  expect(heard.updates.map(kindOf)).toEqual([...turn, 'turn_closed'])
  expect(heard.updates.at(-1)).toMatchObject({ scope: 'process' })
})

test('pages are sent back to the history when its file appears, and when one that was let go changes', async () => {
  const { open, append, world } = transcript()
  const { feed, heard } = open()
  expect(await feed.history()).toMatchObject({ log: [], transcriptStatus: 'not-found' })
  append(prompt('One'))
  await feed.pollOnce()
  expect(heard.resets).toBe(1)
  await feed.history()

  // One second past the 60,000 ms for which an unwatched history is kept. Letting it go sends no
  // reset; only the next change does.
  Object.assign(world, { watch: 'unwatched', now: 61_000 })
  await feed.pollOnce()
  expect(heard.resets).toBe(1)
  append(answer('A'))
  await feed.pollOnce()
  expect(heard).toMatchObject({ resets: 2, updates: [] })
  expect(kindsOf(await feed.history())).toEqual(['user_prompt', 'agent_message_chunk', 'turn_closed'])
})

test('damaged lines, a failing reader and a failing callback stop nothing; an unfinished line counts for the title', async () => {
  const observe = (record: unknown) =>
    recordOf(record)?.type === 'bad' ? (JSON.parse('') as null) : { modelId: 'opus' }
  // A line cut short, a record on which observe throws, a good prompt, and a title that lacks its
  // line end.
  const content = `{"cut\n${toLines({ type: 'bad' }, prompt('One'))}${JSON.stringify(title('Late'))}`
  const { open } = transcript(content, {
    transcripts: { ...claude, observe },
    onObservation: () => void JSON.parse(''),
  })
  const { feed, lines } = open()
  expect(await feed.readTitle()).toEqual({ title: 'Late', available: true })
  expect(kindsOf(await feed.history())).toEqual(['user_prompt'])
  expect(lines.map(({ message }) => message)).toContain('external transcript observation failed')
})

test.each([
  ['history', ['new']],
  ['current', ['old', 'new']],
] as const)('continuations from before the feed that count as %s', async (continuationsBeforeAttach, reported) => {
  const transcripts = { continuation: (record: unknown) => textOf(recordOf(record)?.next) }
  const { open, append } = transcript(toLines({ next: 'old' }), {
    transcripts: { ...claude, ...transcripts },
    continuationsBeforeAttach,
  })
  const { feed, heard } = open()
  await feed.pollOnce()
  append({ next: 'new' })
  await feed.pollOnce()
  // Polls once more with nothing new, to show that a continuation is reported only once.
  await feed.pollOnce()
  expect(heard.continuations).toEqual(reported)
})

/** A feed on the conversation of a program that keeps them in a database. */
function openCodeTranscript(options: Partial<FeedOptions> = {}) {
  const folder = temporaryFolder()
  const path = join(folder.path, 'opencode.db')
  const store = openCodeStore(path)
  // The store is closed first because its file lies in the folder.
  onTestFinished(() => {
    store[Symbol.dispose]()
    folder.remove()
  })
  store.addSession('s', '/work')
  const { feed, heard } = feedsOn(path, {
    adapterId: 'opencode',
    platformSessionId: 's',
    reader: readerHere(),
    transcripts: {},
    phase: 'running',
    ...options,
  }).open()
  return { store, feed, heard }
}

test('a message that grows in a database streams what is added, and pages begin anew when the past changes', async () => {
  const { store, feed, heard } = openCodeTranscript({ lookUpTitle: async () => 'Stored' })
  store.say('s', 'user', 'One')
  const message = store.begin('s', 'assistant')
  const partId = message.write({ type: 'text', text: 'He' })
  expect(kindsOf(await feed.history())).toEqual(['user_message_chunk', 'agent_message_chunk'])

  // Writing under the same id replaces the part. The page already has "He" from the history, so
  // only "llo" is sent.
  message.write({ type: 'text', text: 'Hello' }, partId)
  const call = { type: 'tool', tool: 'bash', callID: 'c' }
  const callId = message.write({ ...call, state: { status: 'pending' } })
  await feed.pollOnce()
  // The call was already shown as pending, so its changed form goes out as a tool_call_update,
  // followed by the one with the result.
  message.write({ ...call, state: { status: 'completed', input: { command: 'ls' }, output: 'a' } }, callId)
  message.complete()
  await feed.pollOnce()
  await feed.pollOnce()
  expect(heard).toMatchObject({ resets: 0, titles: ['Stored'] })
  expect(heard.updates).toMatchObject([
    { update: { sessionUpdate: 'agent_message_chunk', content: { text: 'llo' } } },
    { update: { sessionUpdate: 'tool_call', toolCallId: 'c' } },
    { update: { sessionUpdate: 'tool_call_update', title: 'ls' } },
    { update: { status: 'completed' } },
  ])

  // Removing what was shown can't be told as an addition, so pages must read the history again.
  store.db.exec('DELETE FROM message; DELETE FROM part')
  store.say('s', 'user', 'Another')
  await feed.pollOnce()
  expect(heard.resets).toBe(1)
})
