/*
 * Builds made-up chats and terminal transcripts and checks what the metrics make of them: turns,
 * costs, tokens and minutes of work. The first tests deal with history that shows up twice or
 * continues elsewhere, through forks, takeovers and rewinds, where each turn and each amount must
 * count once. The last one deals with time, across sleep, midnight, a clock change and an open
 * question. All tests share the variable `time` as the clock of the back end, which `open` sets
 * and `passTime` and `sleep` move on. Sessions and their logs are written first, then `refresh`
 * collects them, and only then are metrics asked.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { MetricRequest } from '#common/insights/metrics.ts'
import type { SessionUpdate } from '#common/session/updates.ts'
import { openTestInsights, type TestInsights } from './testing/test-insights.ts'
import { createTranscript, say, use } from './testing/test-transcripts.ts'

/** Days of somebody in Berlin, whose back end runs on a machine in another time zone. Their clocks change on 29 March. */
const timeZone = 'Europe/Berlin'
/**
 * The offset is written out, so the result doesn't depend on the time zone of the machine that
 * runs the tests. Use this one before the change on 29 March and `summer` after it.
 */
const winter = (text: string) => Date.parse(`2026-${text}+01:00`)
const summer = (text: string) => Date.parse(`2026-${text}+02:00`)
const minute = 60_000
/**
 * Five days of the reader, 27 to 31 March. They last 119 hours and not 120, since the 29th is an
 * hour short.
 */
const range = { from: winter('03-27T00:00'), to: summer('04-01T00:00') }

let time = 0
// Only intervals are faked. Timeouts and promises stay real, so awaited work goes on by itself,
// and the current time comes from `time`.
beforeEach(() => vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] }))
afterEach(() => vi.useRealTimers())

/** Lets the back end run on until this time, so that it notes that the machine was awake. */
function passTime(until: number) {
  // The clock moves before the timers fire, so whatever runs each minute sees the new time. The
  // steps stay at a minute or less, so no gap looks like sleep. A time already past does nothing.
  while (time < until) {
    time = Math.min(time + minute, until)
    vi.advanceTimersByTime(minute)
  }
}

/** Moves the clock on as if the machine slept: nothing else happens. */
function sleep(until: number) {
  // The whole gap passes in one step, and the single tick after it finds the clock far ahead of
  // the last one.
  time = until
  vi.advanceTimersByTime(minute)
}

function open(begin: number): TestInsights {
  // Set before opening, since the back end may ask for the time at once, and since `time` still
  // holds what the test before left there.
  time = begin
  return openTestInsights({ now: () => time })
}

const ask = (fixture: TestInsights, id: string, request: Partial<MetricRequest> = {}) =>
  fixture.insights.metric({ id, range, timeZone, ...request })
/**
 * Turns milliseconds of work into minutes, keyed by the day in Berlin. The series exists because
 * the request groups by a time dimension.
 */
const minutesByDay = (fixture: TestInsights) =>
  Object.fromEntries(
    ask(fixture, 'agent_ms', { groupBy: ['day'] }).series!.map(({ bucket, value }) => [bucket, value! / minute]),
  )
const iso = (at: number) => new Date(at).toISOString()
/**
 * `more` is spread last, so it can replace the times as well as add a strategy, task or origin.
 */
const addSession = (fixture: TestInsights, id: string, createdAt: number, more = {}) =>
  fixture.addSession(id, { createdAt: iso(createdAt), lastActiveAt: iso(createdAt), ...more })
/**
 * The order of the ids is the order of the numbers that tests compare with.
 */
const totals = (fixture: TestInsights) =>
  ['turns', 'cost', 'tokens', 'tool_calls', 'model_requests'].map((id) => ask(fixture, id).value)

const agent = (update: object) => ({ type: 'session_update', update }) as SessionUpdate
const prompt = (promptId: string, text = 'Go on'): SessionUpdate => ({ type: 'user_prompt', promptId, text })
const saying = agent({ sessionUpdate: 'agent_message_chunk', content: { type: 'text', text: 'Yes.' } })
/**
 * A pending call opens a tool call, and any other status updates the one with the same id.
 */
const call = (toolCallId: string, status: string) =>
  agent({ sessionUpdate: status === 'pending' ? 'tool_call' : 'tool_call_update', toolCallId, status, kind: 'execute' })
const complete: SessionUpdate = { type: 'turn_complete', stopReason: 'end_turn' }
const asking = (requestId: string): SessionUpdate => ({
  type: 'permission_request',
  requestId,
  toolCall: { toolCallId: requestId, kind: 'execute', rawInput: { command: 'git push' } },
  options: [{ optionId: 'yes', kind: 'allow_once', name: 'Yes' }],
})

/** Three turns of two requests each, with a command in the first of them. */
function writeThreeTurns(at: number) {
  // Offsets are in seconds, so the turns begin at 0, 600 and 1200. Each has answers at 10 and 30
  // seconds with 10 + 20 tokens apiece, which makes 6 requests, 180 tokens, 3 tool calls and 30
  // seconds of work per turn.
  const transcript = createTranscript(at)
  for (const turn of [0, 1, 2]) {
    transcript.prompt(turn * 600, `Step ${turn}`)
    transcript.answer(turn * 600 + 10, [10, 20, 0, 0], [use(`call ${turn}`, 'Bash', { command: 'npm test' })])
    transcript.result(turn * 600 + 20, `call ${turn}`, 'fine')
    transcript.answer(turn * 600 + 30, [10, 20, 0, 0], [say('Done.')])
  }
  return transcript
}

// Both orders are needed: when the fork is read first, its copied turns are stored before the
// session they belong to is known.
test.each(['the original', 'the fork'])(
  'a fork counts only what was done in it, also when %s is read first',
  async (first) => {
    const begin = winter('03-27T10:00')
    // The clock stands two hours after the beginning, so everything written below lies in the
    // past.
    await using fixture = open(begin + 120 * minute)
    // The amount is what the conversation has cost so far, not the cost of one turn.
    const status = (id: string, after: number, amount: number) =>
    fixture.insights.recordSessionFact(id, { kind: 'status', at: begin + after * 1000, value: { cost: { amount, currency: 'USD' } } }) // prettier-ignore

    const add = {
      'the original': () => {
        addSession(fixture, 'original', begin - minute, { strategy: 'terminal', taskId: 'a' })
        fixture.writeTranscript('original', writeThreeTurns(begin).toString())
        // Told one second after the last answer of each turn: 1, 2 and 3 in all.
        for (const turn of [0, 1, 2]) status('original', turn * 600 + 31, turn + 1)
      },
      'the fork': () => {
        addSession(fixture, 'fork', begin + 40 * minute, { strategy: 'terminal', taskId: 'b' })
        // Its program copies what was said before, with the times at which it was said.
        const copy = writeThreeTurns(begin)
        // Second 3000 is minute 50, ten minutes after the fork was made. The copied turns all
        // began by minute 20.
        copy.prompt(3000, 'Another way')
        copy.answer(3010, [10, 20, 0, 0], [say('Sure.')])
        fixture.writeTranscript('fork', copy.toString())
        // It also tells what that had cost.
        status('fork', 3011, 3.5)
      },
    }
    add[first as keyof typeof add]()
    // Collects the first session alone, so that the other one has to correct or respect rows
    // already stored.
    await fixture.insights.refresh()
    for (const rest of Object.values(add)) if (rest !== add[first as keyof typeof add]) rest()
    // The second round runs after a restart, so it shows that reading the same files again adds
    // nothing to what was stored.
    for (const _again of [1, 2]) {
      await fixture.insights.refresh()
      // Three turns and one more, 3 for the original plus 3.5 - 3 for the fork, seven answers of
      // 30 tokens, three commands and seven requests.
      expect(totals(fixture)).toEqual([4, 3.5, 7 * 30, 3, 7])
      const { groups } = ask(fixture, 'turns', { groupBy: ['task'] })
      expect(groups!.map(({ key, value }) => [key, value])).toEqual([['a', 3], ['b', 1]]) // prettier-ignore
      expect(minutesByDay(fixture)).toEqual({ '2026-03-27': (3 * 30 + 10) / 60 })
      await fixture.restart()
    }
  },
)

// The orders put forks before and after the sessions they came from, including a fork of a fork
// and one that left after the first turn.
test.each([
  'original, fork, fork of it, early fork',
  'fork, original, fork of it, early fork',
  'early fork, fork of it, fork, original',
])('each of several forks costs what was done in it, whichever is listed first: %s', async (order) => {
  const begin = winter('03-27T10:00')
  await using fixture = open(begin + 300 * minute)
  /**
   * Times in minutes: when the session was made, when its turns began, and when its program told what the conversation
   * has cost.
   */
  const sessions: Record<string, { createdAt: number; turns: number[]; told: Record<number, number> }> = {
    original: { createdAt: -1, turns: [0, 10, 20], told: { 1: 0.1, 11: 0.3, 21: 0.9 } },
    fork: { createdAt: 40, turns: [0, 10, 20, 50], told: { 50.1: 0.9, 51: 1.4 } },
    'fork of it': { createdAt: 60, turns: [0, 10, 20, 50, 70], told: { 71: 2.4 } },
    'early fork': { createdAt: 80, turns: [0, 90], told: { 91: 2.1 } },
  }
  for (const id of order.split(', ')) {
    const { createdAt, turns, told } = sessions[id]!
    addSession(fixture, id, begin + createdAt * minute, { strategy: 'terminal', taskId: id })
    const transcript = createTranscript(begin)
    // The turns include the copied ones, at their old times. Minutes become the seconds that the
    // transcript takes.
    for (const turn of turns) {
      transcript.prompt(turn * 60, `Step ${turn}`)
      transcript.answer(turn * 60 + 10, [10, 20, 0, 0], [say('Done.')])
    }
    fixture.writeTranscript(id, transcript.toString())
    // Keys of an object are strings, and whole numbers among them come first, so the fork records
    // minute 51 before minute 50.1. Each fact carries its own time.
    for (const [at, amount] of Object.entries(told)) {
      const value = { cost: { amount, currency: 'USD' } }
      fixture.insights.recordSessionFact(id, { kind: 'status', at: begin + Number(at) * minute, value })
    }
  }
  // A single refresh reads all four, so the order in which they were added is what varies.
  await fixture.insights.refresh()
  // Rounding takes away the noise of subtracting fractions, such as 1.4 - 0.9.
  const byTask = (id: string) =>
    Object.fromEntries(
      ask(fixture, id, { groupBy: ['task'] }).groups!.map(({ key, value }) => [key, +value!.toFixed(6)]),
    )
  // A copied turn counts for the original alone, which leaves each fork the one turn it added.
  expect(byTask('turns')).toEqual({ original: 3, fork: 1, 'fork of it': 1, 'early fork': 1 })
  // Each fork pays for the difference to what it inherited: 1.4 - 0.9 for the fork, 2.4 - 1.4 for
  // the fork of it, and 2.1 - 0.1 for the early fork, which copied only the first turn.
  expect(byTask('cost')).toEqual({ original: 0.9, fork: 0.5, 'fork of it': 1, 'early fork': 2 })
})

// Both sessions are made an hour after their turns, as a fork would be, and hold the same words.
// Their turns lie five seconds apart, though, so they aren't copies, and all six count.
test('what was said to several agents at once counts for each, also when all are taken over later', async () => {
  const begin = winter('03-27T10:00')
  await using fixture = open(begin + 120 * minute)
  for (const [index, id] of ['one', 'other'].entries()) {
    addSession(fixture, id, begin + (60 + index) * minute, { strategy: 'terminal' })
    fixture.writeTranscript(id, writeThreeTurns(begin + index * 5000).toString())
  }
  await fixture.insights.refresh()
  expect(totals(fixture)[0]).toBe(6)
})

test('a chat that goes on in a terminal keeps what its turns have cost, and counts them once', async () => {
  const begin = winter('03-27T10:00')
  await using fixture = open(begin + 120 * minute)
  addSession(fixture, 'chat', begin - minute)
  for (const turn of [0, 1, 2]) {
    // The chat notes each prompt 400 ms before the time the transcript will give it, so the two
    // records of a turn must be matched without equal times.
    const at = begin + turn * 600_000 - 400
    const promptId = `p${turn}`
    fixture.log('chat', [
      [at, prompt(promptId, `Step ${turn}`)],
      [at + 10_000, call(`call ${turn}`, 'pending')],
      [at + 20_000, call(`call ${turn}`, 'completed')],
      [at + 30_000, saying],
      [at + 31_000, complete],
    ])
    fixture.insights.recordSessionFact('chat', { kind: 'turn_start', at, value: { promptId, model: 'opus' } })
    // The cost is again the running total, so 1, 2 and 3 make 3 in all. The tokens belong to the
    // turn: 3 times 20 + 40 is 180.
    const value = { promptId, input: 20, output: 40, cost: turn + 1, currency: 'USD' }
    fixture.insights.recordSessionFact('chat', { kind: 'turn_end', at: at + 31_000, value })
  }
  await fixture.insights.refresh()
  const [turns, cost, tokens, calls] = totals(fixture)
  expect([turns, cost, tokens, calls]).toEqual([3, 3, 180, 3])

  // From here on the same session belongs to a terminal, and its transcript repeats the three
  // turns of the chat before adding a fourth.
  fixture.database.updateSessionMetadata('chat', { strategy: 'terminal' })
  fixture.terminals.ids.push('chat')
  const transcript = writeThreeTurns(begin)
  transcript.prompt(3000, 'Go on')
  transcript.answer(3010, [10, 20, 0, 0], [say('Sure.')])
  fixture.writeTranscript('chat', transcript.toString())
  // The terminal's program counts from nothing, so its 0.5 is less than the 3 before and is added
  // in full.
  const value = { cost: { amount: 0.5, currency: 'USD' } }
  fixture.insights.recordSessionFact('chat', { kind: 'status', at: begin + 3_011_000, value })
  for (const _again of [1, 2]) {
    await fixture.insights.refresh()
    // The three old turns keep their cost of 3 and aren't doubled by the transcript. The fourth
    // adds 0.5, 30 tokens and one request.
    expect(totals(fixture)).toEqual([4, 3.5, 7 * 30, 3, 7])
    await fixture.restart()
  }
})

test('what is said after a rewind is paid for in full, whatever the conversation had cost before', async () => {
  const begin = winter('03-27T10:00')
  await using fixture = open(begin)
  addSession(fixture, 'chat', begin - minute)
  // Logs a turn whose amount is the total of the conversation so far, told both in the log and as
  // a fact. It then moves the clock on, so the next turn begins a minute later.
  const spend = (promptId: string, amount: number) => {
    const at = time
    fixture.log('chat', [
      [at, prompt(promptId)],
      [at + 1000, agent({ sessionUpdate: 'usage_update', used: 1, size: 2, cost: { amount, currency: 'USD' } })],
      [at + 2000, complete],
    ])
    const value = { promptId, input: 10, cost: amount, currency: 'USD' }
    fixture.insights.recordSessionFact('chat', { kind: 'turn_end', at: at + 2000, value })
    time += minute
  }
  spend('p1', 0.5)
  spend('p2', 1)
  await fixture.insights.refresh()
  // Keeps the time of the first prompt, so that the rewritten log shows the same first turn and
  // not a new one.
  const [first] = fixture.database.getSessionUpdates('chat').map(({ at }) => Date.parse(at!))
  fixture.database.deleteSessionUpdates('chat')
  fixture.log('chat', [[first!, prompt('p1')], [first! + 2000, complete]]) // prettier-ignore
  await fixture.insights.sessionLogRewritten('chat', { rewound: true })
  // The second turn is gone from the log, but what it cost was still spent: 0.5 + 0.5.
  expect(ask(fixture, 'cost').value).toBe(1)
  time += minute
  // The new conversation counts from nothing, and has soon cost more than the one before.
  spend('p3', 0.75)
  await fixture.insights.refresh()
  spend('p4', 2)
  await fixture.insights.refresh()
  // The new turns add 0.75 and 2 - 0.75, so the sum is 0.5 + 0.5 + 0.75 + 1.25. Measuring the last
  // one against the old total of 1 would give less. The rewound turn stays among the four.
  expect(ask(fixture, 'cost')).toMatchObject({ value: 3, n: 4 })
})

test('a turn that fails and tells of no cost makes none of those before it count again', async () => {
  const begin = winter('03-27T10:00')
  await using fixture = open(begin)
  addSession(fixture, 'chat', begin - minute)
  // A total that falls to 0 looks like a new conversation. Taken as one, the last turn would cost
  // 5.25 in full and the sum would be 10.25, where 5 + 0.25 is right.
  for (const [turn, amount] of [5, 0, 5.25].entries()) {
    const promptId = `p${turn}`
    fixture.log('chat', [[time, prompt(promptId)], [time + 2000, complete]]) // prettier-ignore
    const value = { promptId, input: 10, cost: amount, currency: 'USD' }
    fixture.insights.recordSessionFact('chat', { kind: 'turn_end', at: time + 2000, value })
    time += minute
  }
  await fixture.insights.refresh()
  expect(ask(fixture, 'cost').value).toBe(5.25)
})

// Totals of 20.5 and 20.75 include what was spent elsewhere. If the agent told of 20 beforehand,
// the turns cost 0.5 and 0.25. Otherwise the first total only serves as the starting point, and
// 0.25 is left.
test.each([
  { case: 'was forked, and its agent tells what it had cost', told: 20, cost: 0.75, turns: 2 },
  // Nobody can tell what the first turn has cost.
  { case: 'was forked', cost: 0.25, turns: 2 },
  { case: 'was taken over', isTakenOver: true, cost: 0.25, turns: 3 },
])('a chat costs what was done in it when it $case elsewhere', async ({ told, isTakenOver, cost, turns }) => {
  const begin = winter('03-27T10:00')
  await using fixture = open(begin)
  addSession(fixture, 'chat', begin, { origin: 'import' })
  const usage = (amount: number) =>
    agent({ sessionUpdate: 'usage_update', used: 1, size: 2, cost: { amount, currency: 'USD' } })
  const yesterday = begin - 24 * 60 * minute
  if (isTakenOver)
    fixture.log('chat', [
      [yesterday, prompt('outside')],
      [yesterday + minute, saying],
      [yesterday + minute, { type: 'turn_closed', scope: 'process', outcome: 'completed' }],
    ])
  // Told a second after the chat was made, before its first turn begins at one minute.
  if (told) fixture.log('chat', [[begin + 1000, usage(told)]])
  for (const [turn, amount] of [20.5, 20.75].entries()) {
    const at = begin + (turn + 1) * minute
    const promptId = `p${turn}`
    fixture.log('chat', [
      [at, prompt(promptId)],
      [at + 1000, saying],
      [at + 2000, usage(amount)],
      [at + 3000, complete],
    ])
    const value = { promptId, input: 10, cost: amount, currency: 'USD' }
    fixture.insights.recordSessionFact('chat', { kind: 'turn_end', at: at + 3000, value })
    // Collecting after each turn makes the second one rely on the total remembered from the first.
    await fixture.insights.refresh()
  }
  // The turn from outside lies on 26 March, a day before the usual range begins, so the range is
  // widened to count it.
  const all = { range: { from: yesterday, to: range.to } }
  expect([ask(fixture, 'cost', all).value, ask(fixture, 'turns', all).value]).toEqual([cost, turns])
})

// One chat goes through four days. Log entries may be dated ahead of the clock, and `passTime`
// catches up before anything is collected.
test('work is what was done while the machine was awake and nobody was waited for, on the days of the reader', async () => {
  await using fixture = open(winter('03-28T20:00'))
  addSession(fixture, 'chat', winter('03-28T20:00'))

  // A command runs when the lid is closed at 22:06, and goes on when it is opened in the morning: 6 + 4 minutes.
  fixture.log('chat', [
    [winter('03-28T22:00'), prompt('sleep')],
    [winter('03-28T22:01'), call('build', 'pending')],
  ])
  passTime(winter('03-28T22:06'))
  // The clocks show ten hours more, but only nine pass, since the change to summer time falls into
  // this night.
  sleep(summer('03-29T08:06'))
  passTime(summer('03-29T08:10'))
  fixture.log('chat', [
    [summer('03-29T08:10'), call('build', 'completed')],
    [summer('03-29T08:10'), complete],
  ])
  await fixture.insights.refresh()
  expect(minutesByDay(fixture)).toEqual({ '2026-03-28': 6, '2026-03-29': 4 })
  // The length of the turn leaves out the sleep as well: 10 minutes, though 9 hours and 10 minutes
  // lie between its prompt and its end.
  expect(ask(fixture, 'turn_duration_ms').value).toBe(10 * minute)

  // Over midnight, 25 + 15 minutes, with a long command.
  fixture.log('chat', [
    [summer('03-29T23:35'), prompt('midnight')],
    [summer('03-29T23:36'), call('test', 'pending')],
  ])
  passTime(summer('03-30T00:15'))
  fixture.log('chat', [
    [summer('03-30T00:14'), call('test', 'completed')],
    [summer('03-30T00:15'), complete],
  ])
  await fixture.insights.refresh()
  // The turn is split at midnight in Berlin: 25 minutes join the 4 of that morning, and 15 go to
  // the next day.
  expect(minutesByDay(fixture)).toEqual({ '2026-03-28': 6, '2026-03-29': 29, '2026-03-30': 15 })

  // 10 minutes in the evening, a question over the night, and 5 minutes in the morning.
  fixture.log('chat', [
    [summer('03-30T22:00'), prompt('ask')],
    [summer('03-30T22:05'), saying],
    [summer('03-30T22:10'), asking('push')],
  ])
  // The machine stays awake all night, so only the open question can explain why the night doesn't
  // count.
  passTime(summer('03-31T09:00'))
  fixture.insights.turnChanged('chat')
  // It still asks.
  await expect.poll(() => ask(fixture, 'approvals').value).toBe(1)
  // The turn is still open, yet its work until the question shows already: 15 + 10 minutes.
  expect(minutesByDay(fixture)).toEqual({ '2026-03-28': 6, '2026-03-29': 29, '2026-03-30': 25 })
  fixture.log('chat', [
    [summer('03-31T09:00'), { type: 'permission_resolved', requestId: 'push', optionId: 'yes' }],
    [summer('03-31T09:05'), complete],
  ])
  passTime(summer('03-31T09:06'))
  await fixture.insights.refresh()
  // Work goes on with the answer at 09:00 and ends at 09:05.
  expect(minutesByDay(fixture)).toEqual({ '2026-03-28': 6, '2026-03-29': 29, '2026-03-30': 25, '2026-03-31': 5 })
  // A turn counts on the day it began, so 31 March has minutes of work but no turn.
  expect(ask(fixture, 'turns', { groupBy: ['day'] }).series!.map(({ bucket, value }) => [bucket, value])).toEqual([
    ['2026-03-28', 1],
    ['2026-03-29', 1],
    ['2026-03-30', 1],
  ])

  // An earlier version has stored the length of each turn alone. It is read anew.
  const worked = minutesByDay(fixture)
  // Cutting the first three characters makes the stored fingerprints differ, so the backfill can't
  // take the session as already read.
  fixture.stored.exec(
    'UPDATE turns SET intervals = NULL; UPDATE collect_state SET fingerprint = substr(fingerprint, 4)',
  )
  await fixture.restart()
  // Makes sure that the missing intervals show in the answer. Otherwise the comparison after the
  // backfill would prove nothing.
  expect(minutesByDay(fixture)).not.toEqual(worked)
  await fixture.insights.runBackfill()
  expect(minutesByDay(fixture)).toEqual(worked)
})
