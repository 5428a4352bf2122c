/*
 * Checks how sessions become figures, by running the insights on a fixture with its own store. A
 * test first lays down raw material: a transcript, a session log, or single facts such as costs
 * and hooks. It then has that material read, mostly by a backfill or a refresh, and compares the
 * metric answers or the stored rows with numbers worked out by hand. Reading comes before asking,
 * since answers come from what was already counted; where the insights act of their own accord,
 * the test polls. The conversation and approval helpers are shared between tests, so changing a
 * time, token or cost in them shifts the expected numbers in several places.
 */
import { expect, test, vi } from 'vitest'
import type { MetricAnswer, MetricRequest } from '#common/insights/metrics.ts'
import type { SessionUpdate } from '#common/session/updates.ts'
import type { TaskSummary } from '#common/tasks/task-summary.ts'
import { BackendEventEmitter } from '#backend/foundation/events/backend-events.ts'
import { openTestInsights, type TestInsights } from './testing/test-insights.ts'
import { createTranscript, say, use } from './testing/test-transcripts.ts'

const minute = 60_000
const hour = 60 * minute
/** Some hours ago, on a whole minute. */
const start = Math.floor((Date.now() - 5 * hour) / minute) * minute
/**
 * Runs from an hour before the first event to about an hour past now, so what a test records at
 * the present moment falls inside it too.
 */
const range = { from: start - hour, to: start + 6 * hour }

/**
 * The request is spread last, so a test can replace the default range by one of its own.
 */
const ask = (fixture: TestInsights, id: string, request: Partial<MetricRequest> = {}): MetricAnswer =>
  fixture.insights.metric({ id, range, ...request })
/**
 * Turns the groups into an object by key, so the order of the groups is not checked. It fails on
 * an answer without groups, so use it only with groupBy.
 */
const groupsOf = ({ groups }: MetricAnswer) => Object.fromEntries(groups!.map(({ key, value }) => [key, value]))

/** Three turns: two commands and an edit; a stop by the user; one after a compaction. */
function writeConversation(fixture: TestInsights, sessionId = 'terminal') {
  fixture.addSession(sessionId, { strategy: 'terminal', taskId: 'task', repoId: 'repo', worktreePath: '/work/app' })
  // Times given to the transcript are seconds after the start, whereas facts and log entries take
  // milliseconds.
  const transcript = createTranscript(start)
  transcript.instructions(0, 'Use tabs.')
  transcript.prompt(1, 'Mend the test')
  // The four numbers are input, output, cache read and cache write tokens. The first turn sums
  // three answers: input 10 + 5 + 3 = 18 and cache read 0 + 5000 + 5400 = 10,400.
  transcript.answer(5, [10, 200, 0, 5000], [say('I will look.'), use('c1', 'Bash', { command: 'npm test | tail -5' })])
  // The last argument marks the result as failed, which gives the first turn its one tool failure
  // out of two calls.
  transcript.result(11, 'c1', 'failed', true)
  transcript.answer(15, [5, 300, 5000, 400], [use('c2', 'Edit', { file_path: '/work/app/src/a.ts' })])
  transcript.result(16, 'c2', 'done')
  transcript.answer(21, [3, 50, 5400, 100], [say('Mended.')])
  transcript.prompt(61, 'And now the next one')
  transcript.answer(65, [8, 40, 5500, 60], [say('Sure')])
  // The stop ends the second turn: it lasts from second 61 to 71 and is stored as cancelled.
  transcript.interrupt(71)
  // The compaction falls between two turns and does not shorten the idle time: the third turn
  // still has 121 - 71 = 50 seconds before it.
  transcript.compact(100, 5600)
  transcript.prompt(121, 'Go on')
  transcript.answer(131, [900, 10, 0, 1000], [say('Done.')])
  fixture.writeTranscript(sessionId, transcript.toString())

  // The amount is a running total for the session, not the price of one turn, so a turn's cost is
  // the difference between two totals.
  const status = (after: number, amount: number) =>
    fixture.insights.recordSessionFact(sessionId, {
      kind: 'status',
      at: start + after * 1000,
      value: { cost: { amount, currency: 'USD' }, context: { usedTokens: 5500, sizeTokens: 200_000 } },
    })
  // This comes a second after the first turn ended at 21 and before the next began at 61, and
  // still counts for the first.
  status(22, 0.5)
  // The total rose from 0.5 to 1.25, so the second turn cost 0.75.
  status(70, 1.25)
  // The program was started anew, and counts from nothing again.
  status(132, 0.25)
}

test('a transcript gives the turns, tokens and cost that one counts by hand', async () => {
  await using fixture = openTestInsights()
  writeConversation(fixture)
  await fixture.insights.runBackfill()

  const turns = fixture.stored.all(`
    SELECT turn_key AS key, duration_ms / 1000 AS seconds, stop_reason AS stop, input_tokens AS input,
      output_tokens AS output, cache_read_tokens AS cacheRead, cache_write_tokens AS cacheWrite, cost_amount AS cost,
      idle_before_ms / 1000 AS idle, tool_calls AS tools, tool_failures AS failures
    FROM turns ORDER BY turn_key`)
  // Idle time is null for the first turn, as nothing came before it. The second began at 61 after
  // an end at 21, which makes 40 seconds. The last cost is the whole 0.25, because a total that
  // fell from 1.25 is taken as a new count from zero and not as a negative cost.
  expect(turns.map((turn) => ({ ...turn }))).toEqual([
    { key: 1, seconds: 20, stop: null, input: 18, output: 550, cacheRead: 10_400, cacheWrite: 5500, cost: 0.5, idle: null, tools: 2, failures: 1 }, // prettier-ignore
    { key: 2, seconds: 10, stop: 'cancelled', input: 8, output: 40, cacheRead: 5500, cacheWrite: 60, cost: 0.75, idle: 40, tools: 0, failures: 0 }, // prettier-ignore
    { key: 3, seconds: 10, stop: null, input: 900, output: 10, cacheRead: 0, cacheWrite: 1000, cost: 0.25, idle: 50, tools: 0, failures: 0 }, // prettier-ignore
  ])

  expect(ask(fixture, 'turns')).toMatchObject({ value: 3, n: 3, unit: 'count', coverage: { partial: false, rows: 3 } })
  // Adds up the turns: 0.5 + 0.75 + 0.25.
  expect(ask(fixture, 'cost')).toMatchObject({ value: 1.5, unit: 'money', currencies: ['USD'] })
  expect(ask(fixture, 'agent_ms')).toMatchObject({ value: 40_000, n: 3 })
  expect(ask(fixture, 'tokens').value).toBe(18 + 550 + 10_400 + 5500 + (8 + 40 + 5500 + 60) + (900 + 10 + 1000))
  // Splitting by kind must lose nothing: the four values add up to 23,986, the same total as the
  // sum above. Input, for one, is 18 + 8 + 900 = 926.
  expect(groupsOf(ask(fixture, 'tokens', { groupBy: ['adapter', 'model', 'token_kind'] }))).toEqual({
    'claude-code|claude-sonnet-4-5-20250929|input': 926,
    'claude-code|claude-sonnet-4-5-20250929|output': 600,
    'claude-code|claude-sonnet-4-5-20250929|cache_read': 15_900,
    'claude-code|claude-sonnet-4-5-20250929|cache_write': 6560,
  })
  // A piped command counts once for each of its steps, so two calls give three entries. The edit
  // has no command and falls under the empty key.
  expect(groupsOf(ask(fixture, 'tool_calls', { groupBy: ['step'] }))).toEqual({ 'npm test': 1, tail: 1, '': 1 })
  // The path is told relative to the worktree of the session, /work/app.
  expect(groupsOf(ask(fixture, 'file_touches', { groupBy: ['path'] }))).toEqual({ 'src/a.ts': 1 })
  expect(ask(fixture, 'compactions', { groupBy: ['outcome'] }).groups).toMatchObject([{ key: 'auto', value: 1 }])
  // The value is the length of the instructions text, 'Use tabs.', which has nine characters.
  expect(ask(fixture, 'context_load_chars', { groupBy: ['category', 'phase'] }).groups).toMatchObject([
    { key: 'instructions|start', value: 9 },
  ])
  // One request for each answer in the transcript: three in the first turn and one in each of the
  // other two.
  expect(ask(fixture, 'model_requests').value).toBe(5)
  // A busy machine is slow, which the log tells too.
  const complaints = fixture.lines.filter(({ level, scope }) => ['error', 'warn'].includes(level) && scope !== 'perf')
  expect(complaints).toEqual([])
})

test('a cost that becomes known after its turn was counted is counted too', async () => {
  await using fixture = openTestInsights()
  writeConversation(fixture)
  await fixture.insights.refresh()
  const value = { cost: { amount: 1, currency: 'USD' } }
  // Reported nine seconds after the last turn ended at 131. The total goes from 0.25 to 1, so 0.75
  // is added to the 1.5 counted before.
  fixture.insights.recordSessionFact('terminal', { kind: 'status', at: start + 140_000, value })
  // Nothing asks for a refresh here. The new cost has to be counted on its own, so the test waits
  // for it.
  await expect.poll(() => ask(fixture, 'cost').value).toBe(2.25)
})

test('what a transcript has told stays when its program deletes it', async () => {
  await using fixture = openTestInsights()
  fixture.addSession('terminal', { strategy: 'terminal' })
  writeConversation(fixture)
  await fixture.insights.refresh()
  // A function, so that the same three metrics are asked anew before and after the transcript is
  // gone.
  const figures = () => ['turns', 'tool_calls', 'tokens'].map((id) => ask(fixture, id).value)
  const before = figures()
  fixture.deleteTranscript('terminal')
  // This refresh finds no transcript any more. It must leave the stored rows alone and not take
  // the missing file for an empty conversation.
  await fixture.insights.refresh()
  expect(figures()).toEqual(before)
})

test('of a transcript that has grown only the last turn is written anew', async () => {
  await using fixture = openTestInsights()
  fixture.addSession('terminal', { strategy: 'terminal' })
  const transcript = createTranscript(start)
  const grow = async (after: number, words: string) => {
    // The time is part of the call id, so calls added by later steps stay distinct from earlier
    // ones.
    transcript.answer(after, [1, 10, 0, 0], [use(`c${after}`, 'Bash', { command: words })])
    // The whole transcript is written again with the new answer at its end, so what was there
    // before stays the same.
    fixture.writeTranscript('terminal', transcript.toString())
    await fixture.insights.refresh()
    return fixture.stored.all(
      "SELECT id, output_tokens AS output, tool_calls AS calls FROM turns WHERE session_id = 'terminal' ORDER BY turn_key",
    )
  }
  transcript.prompt(0, 'One')
  await grow(1, 'git status')
  transcript.prompt(60, 'Two')
  // Keeps the row of the first turn with its id, which is compared once more after the transcript
  // has grown.
  const [first] = await grow(61, 'git log')
  // Its rows come between, so that one written anew gets another id.
  writeConversation(fixture, 'other')
  await fixture.insights.refresh()
  // The first turn must come back with the same id, which shows that its row was left in place.
  // The second now holds two answers of 10 output tokens and two calls.
  expect(await grow(62, 'git diff')).toEqual([first, { id: expect.any(Number), output: 20, calls: 2 }])
  // Three git commands in this session and two calls in the other one. A turn written anew must
  // replace its old calls, or they would count twice.
  expect(ask(fixture, 'tool_calls').value).toBe(3 + 2)
})

test('a turn has cost what its session has cost more since the last one, however long ago that was', async () => {
  await using fixture = openTestInsights()
  fixture.addSession('terminal', { strategy: 'terminal' })
  const transcript = createTranscript(start)
  // Ninety minutes in seconds, so the three turns span three hours and stay within the asked
  // range.
  const apart = 90 * 60
  // The amounts are running totals: 1, 3 and 7 give turns that cost 1, 2 and 4.
  for (const [turn, amount] of [1, 3, 7].entries()) {
    const at = turn * apart
    transcript.prompt(at, 'Go on')
    transcript.answer(at + 1, [1, 10, 0, 0], [say('Sure')])
    fixture.writeTranscript('terminal', transcript.toString())
    const value = { cost: { amount, currency: 'USD' } }
    fixture.insights.recordSessionFact('terminal', { kind: 'status', at: start + (at + 2) * 1000, value })
    // Refreshing inside the loop means that each turn is counted by a separate run, which has to
    // find the total from the turn before, ninety minutes back.
    await fixture.insights.refresh()
  }
  const costs = fixture.stored.all('SELECT cost_amount AS cost FROM turns ORDER BY turn_key')
  expect(costs.map(({ cost }) => cost)).toEqual([1, 2, 4])
})

test('a session that goes on as a chat keeps the tokens and models of its turns in a terminal', async () => {
  await using fixture = openTestInsights()
  writeConversation(fixture)
  await fixture.insights.runBackfill()
  // The figures as the transcript gave them, to compare with after the source has changed.
  const { value, groups } = ask(fixture, 'tokens', { groupBy: ['model'] })
  // Its log has those turns too, without their tokens.
  const prompted = [1, 61, 121].map((after) => start + after * 1000)
  fixture.terminals.ids.pop()
  // From here on the session is read from its log and no longer from its transcript.
  fixture.database.updateSessionMetadata('terminal', { strategy: 'acp' })
  // The prompts get the very times they have in the transcript, which is what the two sources have
  // in common. The log entries carry no usage, so a plain replacement of the turns would lose
  // their tokens.
  for (const at of prompted) fixture.log('terminal', [[at, chat(`${at}`, 'Go on')], [at + 5000, saying], [at + 6000, complete]]) // prettier-ignore
  await fixture.insights.refresh()
  // Makes sure that the log was really read. Otherwise the equal figures below would prove
  // nothing.
  expect(fixture.stored.get('SELECT source FROM collect_state')).toEqual({ source: 'log' })
  expect(ask(fixture, 'tokens', { groupBy: ['model'] })).toMatchObject({ value, groups })

  // What the agent says after a turn makes the log be read again for the task.
  fixture.log('terminal', [[start + 130_000, spending(2)]])
  // The session has carried this task id from the start, but the task itself exists only from here
  // on.
  fixture.database.createTask({ id: 'task', name: 'Task', prompt: '' })
  fixture.database.archiveTask('task')
  await fixture.insights.syncTasks()
  // The tokens of the task must match those first read from the transcript, so they have to
  // survive this second reading of the log as well.
  expect(ask(fixture, 'task_tokens', { aggregation: 'sum' }).value).toBe(value)
})

/**
 * These helpers are constants that an earlier test uses too. That works because test bodies run
 * after the whole module has been evaluated.
 */
const chat = (promptId: string, text: string): SessionUpdate => ({ type: 'user_prompt', promptId, text })
/**
 * Wraps a bare update in the envelope of the log. The cast lets tests pass updates without
 * spelling out their full type, so the compiler does not check their shape.
 */
const agent = (update: object) => ({ type: 'session_update', update }) as SessionUpdate
const saying = agent({ sessionUpdate: 'agent_message_chunk', content: { type: 'text', text: 'Yes.' } })
/**
 * The cost is the total of the session so far, as with the status facts of a terminal.
 */
const spending = (amount: number) =>
  agent({ sessionUpdate: 'usage_update', used: 1000, size: 200_000, cost: { amount, currency: 'USD' } })
const complete: SessionUpdate = { type: 'turn_complete', stopReason: 'end_turn' }

/** A turn in which the user allows a command after ten seconds. */
function turnWithApproval(at: number, promptId: string, cost: number): [number, SessionUpdate][] {
  // The call and the request for permission share this object. The common id ties the approval to
  // the command, so that its subject can be told as 'execute:git push'.
  const toolCall = { toolCallId: promptId, kind: 'execute' as const, rawInput: { command: 'git push' } }
  const options = [{ optionId: 'yes', kind: 'allow_once' as const, name: 'Yes' }]
  return [
    [at, chat(promptId, 'Push it')],
    [at + 1000, agent({ sessionUpdate: 'tool_call', title: 'Push', ...toolCall })],
    [at + 2000, { type: 'permission_request', requestId: `ask ${promptId}`, toolCall, options }],
    [at + 12_000, { type: 'permission_resolved', requestId: `ask ${promptId}`, optionId: 'yes' }],
    [at + 13_000, agent({ sessionUpdate: 'tool_call_update', toolCallId: promptId, status: 'completed' })],
    [at + 14_000, saying],
    [at + 15_000, spending(cost)],
    [at + 16_000, complete],
  ]
}

test('a chat is counted turn by turn, from its last turn on', async () => {
  await using fixture = openTestInsights()
  fixture.addSession('chat', { adapterId: 'custom:one' })
  // Totals after each turn, which make costs of 0.5, 0.25 and 0.75.
  const costs = [0.5, 0.75, 1.5]
  for (const [turn, cost] of costs.entries()) {
    const promptId = `p${turn}`
    const at = start + turn * minute
    // The prompt id links these facts to the turn in the log that bears the same id. The model,
    // mode and account come from here, as the log entries of the first two turns name none.
    const sent = { promptId, model: 'large', mode: 'plan', account: 'mine' }
    fixture.insights.recordSessionFact('chat', { kind: 'turn_start', at, value: sent })
    // The tokens hold for the one turn, 10 + 20 + 300 = 330, while the cost beside them is the
    // running total.
    const answered = { promptId, input: 10, output: 20, cacheRead: 300, scope: 'turn_total', currency: 'USD', cost }
    fixture.insights.recordSessionFact('chat', { kind: 'turn_end', at: at + 16_000, value: answered })
    // Only the last answer tells which model it came from.
    const usage = { sessionUpdate: 'usage_update', used: 1, size: 2, _meta: { '_claude/model': 'claude-opus-5-6' } }
    const updates = turnWithApproval(at, promptId, cost)
    // Inserts the usage before the last two entries, the spending at 15 seconds and the end at 16,
    // so the log stays in order of time.
    fixture.log('chat', turn === 2 ? updates.toSpliced(-2, 0, [at + 14_500, agent(usage)]) : updates)
    await fixture.insights.refresh()
  }

  expect(fixture.stored.all('SELECT cost_amount AS cost FROM turns').map(({ cost }) => cost)).toEqual([0.5, 0.25, 0.75])
  expect(ask(fixture, 'cost')).toMatchObject({ value: 1.5, currencies: ['USD'] })
  // Two turns of 330 tokens go to the model named in the last answer and one stays with the model
  // that was sent. The first turn was not read again in the last run, so its model remains.
  expect(ask(fixture, 'tokens', { groupBy: ['model', 'mode', 'account'] }).groups).toMatchObject([
    // It tells for the turn before too, which was read again.
    { key: 'claude-opus-5-6|plan|mine', value: 660 },
    { key: 'large|plan|mine', value: 330 },
  ])
  expect(ask(fixture, 'approvals', { groupBy: ['subject', 'decision'] }).groups).toMatchObject([
    { key: 'execute:git push|allow', value: 3 },
  ])
  // Each approval came ten seconds after it was asked for, at 2 and 12 seconds into the turn.
  expect(ask(fixture, 'wait_ms')).toMatchObject({ value: 30_000, n: 3 })
  expect(ask(fixture, 'blocked_ms').value).toBe(30_000)
  // Turns start a minute apart and last 16 seconds, which leaves two gaps of 44 seconds.
  expect(ask(fixture, 'idle_ms').value).toBe(88_000)
  const reads = fixture.lines.filter(({ fields }) => fields.op === 'read').map(({ fields }) => fields.tail)
  // The first run reads the whole log, the later ones just its tail from the last counted turn on.
  expect(reads).toEqual([false, true, true])
  // Each command was asked for once and run once.
  const counts = fixture.stored.get("SELECT calls FROM command_vocab_counts WHERE prefix = 'git' AND word = ''")
  // Three turns with one request and one run each make six. The second and third run read a turn
  // over again, and that must not add to the count.
  expect(counts).toEqual({ calls: 6 })
})

test('history that an agent tells when it loads a conversation has its turns', async () => {
  await using fixture = openTestInsights()
  fixture.addSession('chat')
  // A message told by the agent, without a prompt id. In loaded history this is the sole sign that
  // a turn begins.
  const asking = agent({ sessionUpdate: 'user_message_chunk', content: { type: 'text', text: 'And?' } })
  fixture.log('chat', [
    [start, asking],
    [start + 1, saying],
    [start + 2, asking],
    [start + 3, saying],
    [start + minute, chat('p1', 'And?')],
    // The agent repeats what it was sent.
    [start + minute + 1, asking],
    [start + minute + 2, saying],
    [start + minute + 3, complete],
  ])
  await fixture.insights.runBackfill()
  // Two turns from the history and one from the prompt. The repeated message after the prompt must
  // not open a fourth.
  expect(ask(fixture, 'turns').value).toBe(3)
})

test('a session without a transcript is counted by what its hooks reported', async () => {
  await using fixture = openTestInsights()
  fixture.addSession('hooked', { strategy: 'terminal' })
  const hook = (after: number, type: string) =>
    fixture.insights.recordSessionFact('hooked', { kind: 'hook', at: start + after * 1000, value: { type } })
  // The two hooks are all that is known here: the prompt opens a turn and the idle report closes
  // it thirty seconds later.
  hook(0, 'prompt_submitted')
  hook(30, 'idle')
  await fixture.insights.runBackfill()
  expect(ask(fixture, 'agent_ms')).toMatchObject({ value: 30_000, n: 1 })
  // The hooks tell nothing of money, so the answer has to say that cost is not covered for this
  // adapter.
  expect(ask(fixture, 'cost').coverage.adapters).toMatchObject([{ status: 'none' }])
})

test('turns that a conversation has lost still count', async () => {
  await using fixture = openTestInsights()
  fixture.addSession('chat')
  fixture.log('chat', [...turnWithApproval(start, 'p1', 0.5), ...turnWithApproval(start + minute, 'p2', 1)])
  await fixture.insights.runBackfill()

  // The second prompt is taken back and written anew.
  fixture.database.deleteSessionUpdates('chat')
  fixture.log('chat', [...turnWithApproval(start, 'p1', 0.5), ...turnWithApproval(start + 2 * minute, 'p3', 0.7)])
  await fixture.insights.sessionLogRewritten('chat', { rewound: true })

  expect(ask(fixture, 'turns').value).toBe(3)
  // The lost turn keeps its 1 - 0.5. The new one costs 0.7 - 0.5, reckoned from the turn that
  // stayed and not from the lost one. The comparison is approximate because such fractions are not
  // exact in floating point.
  expect(ask(fixture, 'cost').value).toBeCloseTo(0.5 + 0.5 + 0.2)
  expect(ask(fixture, 'rewound_turns', { range: { from: start, to: Date.now() + 1 } }).value).toBe(1)
  // One call per turn, that of the lost turn included.
  expect(ask(fixture, 'tool_calls').value).toBe(3)
})

test('what a session did is read before its log goes', async () => {
  await using fixture = openTestInsights()
  fixture.addSession('chat', { taskId: 'task' })
  // Turns start 20 seconds apart and last 16, so they don't overlap, and all 400 end within two
  // and a half hours of the start.
  const long = Array.from({ length: 400 }, (_, turn) => turnWithApproval(start + turn * 20_000, `p${turn}`, turn))
  fixture.log('chat', long.flat())
  // Deliberately not awaited yet: the log and the session go before the promise settles, so what
  // the count needs has to be taken from the database by the time this call returns.
  const counted = fixture.insights.beforeSessionsDeleted(['chat'])
  fixture.database.deleteSessionUpdates('chat')
  fixture.database.deleteSessionMetadata('chat')
  await counted
  // The groups also show that the task of the session was kept, though its metadata is gone.
  expect(ask(fixture, 'turns', { groupBy: ['task'] }).groups).toMatchObject([{ key: 'task', value: 400 }])
})

test('a backfill that stopped before it learned begins again with every session', async () => {
  await using fixture = openTestInsights()
  for (const id of ['one', 'two']) {
    fixture.addSession(id)
    fixture.log(id, turnWithApproval(start, 'p', 1))
  }
  const readsOf = async () => {
    // Drops the lines logged so far, so that only the reads of this one backfill are counted.
    fixture.lines.splice(0)
    await fixture.insights.runBackfill()
    return fixture.lines.filter(({ fields }) => fields.op === 'read').length
  }
  expect(await readsOf()).toBe(2)
  expect(fixture.insights.status()).toMatchObject({ backfill: { done: true, sessionsTotal: 2, sessionsDone: 2 } })
  // A finished backfill finds nothing new and reads no session again.
  expect(await readsOf()).toBe(0)
  // A back end that was killed may have left a turn uncounted.
  fixture.log('two', turnWithApproval(start + minute, 'q', 2))
  await fixture.restart()
  // The array runs its entries in order: the first backfill after the restart reads the one log
  // that grew, the second nothing.
  expect([await readsOf(), await readsOf()]).toEqual([1, 0])
  // Sets the mark in the store by hand, so that the next start finds the backfill unfinished and
  // reads both sessions although neither changed.
  fixture.stored.run("UPDATE meta SET value = '1' WHERE key = 'backfill_pending'")
  await fixture.restart()
  expect(await readsOf()).toBe(2)
})

/** Writes something of every kind that can be counted. */
async function fillEverything(fixture: TestInsights) {
  const { database, insights, stored } = fixture
  const repoId = database.addRepo({ path: '/work/app', name: 'app' }).id
  database.upsertTask({ id: 'parent', name: 'The whole', prompt: '' })
  database.upsertTask({ id: 'task', name: 'The part', prompt: '' })
  // Makes the task a subtask, which later shows as its role in the token groups.
  const link = { fromId: 'parent', toId: 'task', kind: 'subtask', reason: null, creatorId: null }
  database.taskRelationships.insert({ ...link, addedBy: 'user', sessionId: null })
  writeConversation(fixture)

  fixture.addSession('chat', { taskId: 'task', repoId })
  // The name of the tool goes into the metadata of the update, next to the title.
  const call = (toolCallId: string, name: string, rawInput: object) =>
    agent({ sessionUpdate: 'tool_call', toolCallId, title: name, rawInput, _meta: { claudeCode: { toolName: name } } })
  fixture.log('chat', [
    ...turnWithApproval(start, 'p1', 0.5),
    [start + minute, chat('p2', 'Write it down')],
    [start + minute + 1, call('c1', 'Skill', { skill: 'docs:write' })],
    [start + minute + 2, call('c2', 'mcp__tracker__create_issue', {})],
    [start + minute + 3, { type: 'user_prompt', promptId: 'p3', text: 'In short', steered: true }],
    [start + minute + 4, { type: 'status', state: 'running', notice: { kind: 'turn_retry' } }],
    [start + minute + 5, { type: 'status', state: 'running', notice: { kind: 'account_moved', trigger: 'user', fromAccountId: null, toAccountId: 'a' } }], // prettier-ignore
    [start + minute + 6, { type: 'error', message: 'It fell over' }],
  ])
  await insights.runBackfill()
  // The log shrinks to its first turn, which turns the second into a rewound one. The backfill has
  // to come first, or that turn would never have been counted.
  fixture.database.deleteSessionUpdates('chat')
  fixture.log('chat', turnWithApproval(start, 'p1', 0.5))
  await insights.sessionLogRewritten('chat', { rewound: true })

  const snapshot = { state: 'open', merged: false, draft: false, closedAt: null, createdAt: iso(start) }
  // Created at the start and merged an hour later, which gives the merge time checked in the test
  // below.
  insights.prEvents.linkChanged({
    provider: 'github',
    url: 'https://github.com/me/app/pull/7',
    identifier: 'me/app#7',
    taskIds: ['task'],
    repoIds: new Map([['task', repoId]]),
    before: snapshot,
    after: { ...snapshot, state: 'closed', merged: true, closedAt: iso(start + hour) },
    at: start + hour,
  })
  insights.recordActionFired({
    taskId: 'task',
    itemKind: 'pr',
    action: 'custom',
    surface: 'row',
    agentOrigin: 'inherited',
  })
  // Limits are put straight into the store, since neither the log nor the transcript written here
  // holds any. The one parameter fills both times.
  stored.run(
    `INSERT INTO limit_observations (agent, window_kind, used_pct, first_seen_at, last_seen_at)
     VALUES ('claude-code', '5h', 80, ?1, ?1)`,
    [start],
  )
  stored.run("INSERT INTO limit_events (kind, agent, at) VALUES ('reached', 'claude-code', ?)", [start])
  database.archiveTask('task')
  // Has to follow the archiving, so that the task is counted in its closed state.
  await insights.syncTasks()
}

const iso = (time: number) => new Date(time).toISOString()
const subagentUsage = { input: 5, output: 50, cacheRead: 0, cacheWrite: 100 }

test('a task is closed once its changed row was announced', async () => {
  const events = new BackendEventEmitter()
  await using fixture = openTestInsights({ events })
  fixture.database.createTask({ id: 'task', name: 'Task', prompt: '' })
  fixture.database.archiveTask('task')
  {
    // Declared before the clock is faked, so the real timers return at the end of the block even
    // when something in it throws. The poll after the block then runs on real time.
    using _clock = { [Symbol.dispose]: vi.useRealTimers }
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date', 'performance'] })
    events.emit('task-rows-changed', [{ id: 'task' } as TaskSummary])
    // Moves the faked clock on by a minute, so that the wait after the announcement passes at
    // once.
    await vi.advanceTimersByTimeAsync(minute)
  }
  await expect.poll(() => fixture.stored.all('SELECT task_id FROM tasks WHERE closed_at IS NOT NULL')).toHaveLength(1)
})

test('every metric answers by each of its dimensions and aggregations', async () => {
  await using fixture = openTestInsights({
    // Yields nothing for the chat. For the terminal session it gives a subagent run started by
    // call c1, one request of that run and a typed command.
    readSubagents: async (sessionId, source) =>
      source === 'log'
        ? []
        : [
            { type: 'subagent_run', sessionId, runKey: 'r', parentCallKey: 'c1', subagentType: 'explorer', modelId: 'claude-haiku-4-5', startedAt: start + 6000, endedAt: start + 9000, activeMs: 3000, usage: subagentUsage }, // prettier-ignore
            { type: 'request', sessionId, runKey: 'r', at: start + 7000, requestKey: 'r:1', usage: subagentUsage, callKeys: [] }, // prettier-ignore
            { type: 'event', sessionId, kind: 'command', at: start + 62_000, name: '/docs:write' },
          ],
  })
  await fillEverything(fixture)

  const metrics = fixture.insights.listMetrics()
  // A fixed count, to be raised along with the list. The line below it shows that no id occurs
  // twice.
  expect(metrics).toHaveLength(48)
  expect(new Set(metrics.map(({ id }) => id)).size).toBe(48)
  for (const { id, dims, splitOnly = [], aggregations = ['sum' as const], distinctOf = [] } of metrics) {
    for (const aggregation of aggregations) {
      const whole = ask(fixture, id, { aggregation, compare: 'previous' })
      // Every metric needs some rows here, or the comparisons below would pass on nothing. A new
      // metric therefore needs its material in fillEverything. The id is put in the compared
      // arrays so that a failure names the metric.
      expect([id, whole.n]).not.toEqual([id, 0])
      for (const dim of dims) {
        // Groups by one dimension at a time and adds up the rows of the parts, to be held against
        // the ungrouped answer.
        const answer = ask(fixture, id, { aggregation, groupBy: [dim] })
        const parts = answer.series ?? answer.groups!
        const rows = parts.reduce((sum, part) => sum + part.n, 0)
        // Only dimensions that take rows apart give more rows than there are, and other kinds than the usual one.
        expect([id, dim, rows >= whole.n]).toEqual([id, dim, true])
        // Rows may count in several parts here, and a series has no keys to filter by, so the
        // exact checks are left out.
        if (splitOnly.includes(dim) || dim === 'kind' || answer.series) continue
        expect([id, dim, rows]).toEqual([id, dim, whole.n])
        for (const { key, n } of answer.groups!) {
          // Filtering by the key of a group must find just as many rows as the group had, so that
          // grouping and filtering agree.
          expect([id, dim, key, ask(fixture, id, { aggregation, filters: { [dim]: key } }).n]).toEqual([
            id,
            dim,
            key,
            n,
          ])
        }
      }
    }
    if (!aggregations.includes('distinct')) continue
    for (const name of distinctOf) {
      expect(ask(fixture, id, { aggregation: 'distinct', distinctOf: name }).value).toBeGreaterThan(0)
    }
  }

  expect(groupsOf(ask(fixture, 'task_funnel', { groupBy: ['stage'] }))).toEqual({
    created: 1,
    prompted: 1,
    worked: 1,
    pull_request: 1,
    merged: 1,
  })
  expect(ask(fixture, 'pr_merge_ms').value).toBe(hour)
  // The same skill shows up twice: once called as a tool in the chat, in a turn that was rewound
  // later, and once typed as a command in the terminal. The name 'docs:write' is split into plugin
  // and skill.
  expect(groupsOf(ask(fixture, 'skill_uses', { groupBy: ['name', 'how', 'plugin'] }))).toEqual({
    'write|tool|docs': 1,
    'write|typed|docs': 1,
  })
  expect(ask(fixture, 'tokens', { groupBy: ['task', 'task_role'] }).groups).toMatchObject([
    { key: 'task|subtask', label: 'The part · subtask', parts: [{ dim: 'task', label: 'The part' }, {}] },
  ])
  // All four kinds of tokens of the one request: 5 + 50 + 0 + 100 = 155.
  expect(ask(fixture, 'subagent_tokens', { groupBy: ['model_family', 'subagent_type'] }).groups).toMatchObject([
    { key: 'haiku|explorer', value: 155 },
  ])
})

test('cleared figures do not come back', async () => {
  await using fixture = openTestInsights()
  writeConversation(fixture)
  await fixture.insights.runBackfill()
  expect(ask(fixture, 'turns').value).toBe(3)
  fixture.insights.clear()
  expect(ask(fixture, 'turns')).toMatchObject({ value: null, n: 0 })
  await fixture.restart()
  // The transcript is still there, so a backfill after the restart could read it again. The
  // cleared state must hold it back.
  await fixture.insights.runBackfill(() => true)
  expect(ask(fixture, 'turns')).toMatchObject({ value: null, n: 0 })
})

test('what is kept no longer goes within a day, also when Orvane runs on', async () => {
  // Things declared with using are disposed in reverse order, so the fixture closes first, while
  // the faked interval functions are still in place.
  using _clock = { [Symbol.dispose]: vi.useRealTimers }
  // Comes before the fixture is opened, so that an interval set on opening already runs on the
  // faked clock. Date stays real, and the ages below are reckoned from the true present.
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] })
  let retentionDays = 365
  // Passed as a function, so the shorter period set later takes effect without a restart.
  await using fixture = openTestInsights({ retentionDays: () => retentionDays })
  const [recent, old] = [10, 100].map((days) => Date.now() - days * 24 * hour)
  for (const at of [old!, recent!]) {
    fixture.stored.run("INSERT INTO limit_events (kind, agent, at) VALUES ('reached', 'claude-code', ?)", [at])
  }
  retentionDays = 30
  // One day on the faked clock is enough for a clean-up. With 30 days kept, the event of 10 days
  // ago stays and the one of 100 days ago goes.
  vi.advanceTimersByTime(24 * hour)
  await expect.poll(() => fixture.stored.all('SELECT at FROM limit_events')).toEqual([{ at: recent }])
})

test('insights that are off or broken say so, and bother nobody', async () => {
  await using fixture = openTestInsights()
  await fixture.restart({ enabled: false })
  expect(fixture.insights.status()).toMatchObject({ enabled: false })

  // This path is a device and not a folder, so no store can be made in it and opening fails.
  await fixture.restart({ dataFolder: '/dev/null' })
  expect(fixture.insights.status()).toMatchObject({ enabled: true, openError: expect.any(String) })
  expect(() => ask(fixture, 'turns')).toThrow("The insights can't be opened")
  // Asking for figures throws, but these calls come from the ordinary course of a session and must
  // pass quietly, so that a broken store does not hinder a turn or a deletion.
  fixture.insights.turnCompleted('chat')
  await fixture.insights.beforeSessionsDeleted(['chat'])
})
