/*
 * Checks how a session's updates, folded one after another, become transcript rows, plans and the
 * state of the prompt queue. The helpers build updates, `fold` applies them in order to an empty
 * state or to the one given as its second argument, and `outline` turns each row into a short
 * string. Expected times and sequence numbers follow from an update's position in its list, so
 * putting one in front shifts them. Tables compare whole lists, so an extra, missing or misplaced
 * row fails a case as surely as a wrong text.
 */
import { describe, expect, onTestFinished, test, vi } from 'vitest'
import { describeEntry, startOfLog } from '#backend/storage/session-log/entry-index.ts'
import type { SessionUpdate } from '#common/session/updates.ts'
import { shownRows } from '../shown-rows.ts'
import {
  call,
  echo,
  end,
  fold,
  inside,
  news,
  numbered,
  other,
  outline,
  prompt,
  say,
  think,
} from '../testing/test-updates.ts'
import { reduceSessionStream } from './reduce.ts'

/**
 * The only option has a kind that begins with `allow`, so resolving the request with `yes` counts
 * as approval when the tool call has proposed a plan.
 */
const permission = (requestId: string, toolCallId = 'a'): SessionUpdate => ({
  type: 'permission_request',
  requestId,
  toolCall: { toolCallId },
  options: [{ optionId: 'yes', name: 'Yes', kind: 'allow_once' }],
})
/**
 * Keeps a call open, so that a later update or the end of the turn has something to settle.
 */
const running = { status: 'in_progress' }

// Each case starts from nothing and lists all rows in their final order. Message ids decide what
// is joined: `Look` and `ing` of message `m` become `Looking` above the call that began between
// them. A subagent's text is cut by its own calls instead, so `One` and `Two` of message `s` stand
// on either side of `t/u`. Between two messages the whitespace at the seam is replaced by one
// blank line: `One.\n ` and `\n\nTwo` give `One.\n\nTwo`.
test.each<{ name: string; updates: SessionUpdate[]; rows: string[] }>([
  {
    name: 'text of one message is joined as it comes',
    updates: [say('Hel', 'm'), say('lo', 'm')],
    rows: ['agent: Hello'],
  },
  {
    name: 'another message of the same reply begins after one blank line',
    updates: [say('One.\n ', 'm'), say('\n\nTwo', 'n'), say('.', 'n')],
    rows: ['agent: One.\n\nTwo.'],
  },
  {
    name: 'line breaks at the start of a message stay away however they are cut',
    updates: [say('One.', 'm'), say('\n', 'n'), say('\nTwo', 'n'), say('\nlines', 'n')],
    rows: ['agent: One.\n\nTwo\nlines'],
  },
  { name: 'blank text makes no row', updates: [say('\n\n'), think(' '), say(' ', 'x', inside('t')), end()], rows: [] },
  {
    name: 'a tool call stands behind the reply in which it began, and the next words behind it',
    updates: [say('Looking'), call('a'), news('a', { status: 'completed' }), say('Found it'), call('b'), end()],
    rows: ['agent: Looking', 'a completed', 'agent: Found it', 'b completed'],
  },
  {
    name: 'the rest of a message joins its beginning, whatever began meanwhile',
    updates: [say('Look', 'm'), call('a', running), say('ing', 'm'), end()],
    rows: ['agent: Looking', 'a completed'],
  },
  {
    name: 'thoughts run past what subagents do meanwhile',
    updates: [call('t', running), think('Let me '), say('Hi', 's', inside('t')), think('see'), say('Yes')],
    rows: ['t in_progress', 'thought: Let me see', 't/agent: Hi', 'agent: Yes'],
  },
  {
    name: 'a subagent says and does things in their order while the agent speaks',
    updates: [
      call('t', running),
      say('Wait'),
      say('One', 's', inside('t')),
      call('u', { ...running, _meta: inside('t') }),
      say('Two', 's', inside('t')),
      say('!'),
    ],
    rows: ['t in_progress', 't/agent: One', 't/u in_progress', 't/agent: Two', 'agent: Wait!'],
  },
  {
    name: 'the agent’s echo of a prompt adds nothing',
    updates: [prompt('Hi'), echo('<orvane-context>'), echo('Hi'), say('Hello')],
    rows: ['user: Hi', 'agent: Hello'],
  },
  {
    name: 'a conversation that is told anew has its messages, without what Orvane put in front',
    updates: [
      echo('<orvane-context>x</orvane-context>\n\n(End of the context that Orvane added.)\n\n'),
      echo('Mend '),
      echo('it'),
      say('Done'),
      echo('Thanks'),
    ],
    rows: ['user: Mend it', 'agent: Done', 'user: Thanks'],
  },
  {
    name: 'a prompt that got no answer stands apart from the next one',
    updates: [echo('Mend ', 'a'), echo('it', 'a'), echo('Try again', 'b'), say('Done')],
    rows: ['user: Mend it', 'user: Try again', 'agent: Done'],
  },
  {
    name: 'a prompt that is handed over in mid-turn stands where it came',
    updates: [prompt('Go'), say('Working'), prompt('Faster', { steered: true }), say('Yes')],
    rows: ['user: Go', 'agent: Working', 'user: Faster', 'agent: Yes'],
  },
  {
    name: 'a list of things to do is one row for each turn',
    updates: [1, 2].flatMap((turn) => [
      prompt(`${turn}`),
      other('plan', { entries: [{ content: 'a' }] }),
      call('a', { status: 'completed' }),
      other('plan', { entries: [{ content: 'a' }, { content: `b${turn}` }] }),
    ]),
    rows: ['user: 1', 'plan: a, b1', 'a completed', 'user: 2', 'plan: a, b2'],
  },
  {
    name: 'a compaction is told by one row',
    updates: [
      other('compaction_update', { compactionId: 'c', status: 'in_progress' }),
      other('compaction_summary_chunk', { compactionId: 'c', content: { type: 'text', text: 'All ' } }),
      other('compaction_summary_chunk', { compactionId: 'c', content: { type: 'text', text: 'done' } }),
      other('compaction_update', { compactionId: 'c', status: 'completed' }),
    ],
    rows: ['compaction completed: All done'],
  },
  {
    name: 'requests are settled where they stand',
    updates: [
      permission('1'),
      permission('2'),
      permission('3'),
      { type: 'permission_resolved', requestId: '1', optionId: 'yes' },
      { type: 'permission_resolved', requestId: '2', outcome: 'abandoned' },
      { type: 'elicitation_request', requestId: '4', message: 'Which?', questions: [{ question: 'Which?' }] },
      { type: 'elicitation_resolved', requestId: '4', outcome: 'declined' },
    ],
    rows: ['permission yes', 'permission abandoned', 'permission open', 'question declined'],
  },
  {
    name: 'notices and what the back end has to say stand between the messages',
    updates: [
      other('notice', { severity: 'info', title: 'Be aware' }),
      { type: 'status', state: 'running', notice: { kind: 'inbox_wake', unread: 1 } },
      { type: 'status', state: 'running', message: 'Said on the error output' },
      { type: 'status', state: 'idle' },
      { type: 'shared_context_update', items: [{ id: 'n', title: 'Note', type: 'note' }], removedIds: [] },
    ],
    rows: [
      'system: Be aware',
      'system: 1 new inbox item woke the session.',
      'system: Said on the error output',
      'context: Note',
    ],
  },
])('$name', ({ updates, rows }) => {
  // Several cases stop in the middle of a reply, without `end()`, and still expect the words so
  // far as a row. They are therefore read through `shownRows`, whereas the tests of tool calls
  // look at `messages`.
  expect(outline(shownRows(fold(updates)))).toEqual(rows)
})

/**
 * The task id in the tool's response marks work that runs on by itself, so neither a finished nor
 * a cancelled turn settles this call.
 */
const background = { status: 'in_progress', _meta: { claudeCode: { toolResponse: { backgroundTaskId: 'b' } } } }
/**
 * Outlives a turn that finishes but not one that is cancelled, unlike the next one, whose
 * `standard` mark lets it outlive both.
 */
const subagent = { status: 'in_progress', _meta: { orvane: { subagent: true } } }
const standard = { status: 'in_progress', _meta: { orvane: { subagent: true, standard: true } } }
/**
 * The call itself is completed, but the conversation that it started is not, so the row still
 * counts as open. A finished turn leaves it completed and a cancelled one makes it fail.
 */
const thread = {
  status: 'completed',
  _meta: { codex: { subagent: { threadId: 't', path: '/thread', activity: 'started' } } },
}

// The same five calls meet three kinds of ending. Only a cancelled turn marks what it stops as
// interrupted; the end of the process fails every call without that mark, including those that a
// cancelled turn would have spared.
test.each<{ name: string; last: SessionUpdate; rows: string[] }>([
  {
    name: 'a finished turn leaves work in the background running',
    last: end(),
    rows: [
      'call completed',
      'background in_progress',
      'subagent in_progress',
      'standard in_progress',
      'thread completed',
    ],
  },
  {
    name: 'an interrupted turn takes its subagents with it',
    last: end('cancelled'),
    rows: [
      'call failed interrupted',
      'background in_progress',
      'subagent failed interrupted',
      'standard in_progress',
      'thread failed interrupted',
    ],
  },
  {
    name: 'nothing outlives the process',
    last: { type: 'turn_closed', scope: 'process', outcome: 'failed' },
    rows: ['call failed', 'background failed', 'subagent failed', 'standard failed', 'thread failed'],
  },
])('$name', ({ last, rows }) => {
  // None of these calls has been settled when the last update arrives, so the cases differ in
  // nothing but the ending.
  const open = [
    call('call', running),
    call('background', background),
    call('subagent', subagent),
    call('standard', standard),
    call('thread', thread),
  ]
  expect(outline(fold([...open, last]).messages)).toEqual(rows)
})

describe('a tool call', () => {
  // Looks at the first row alone and ignores those behind it. The throw narrows the type for the
  // callers and stops a test whose first row is something else.
  const only = (...updates: SessionUpdate[]) => {
    const [row] = fold(updates).messages
    if (row?.type !== 'tool_call') throw new Error('no tool call')
    return row
  }
  // A delta is added to the output so far, so three updates with `a`, `b` and `c` must leave
  // `abc`.
  const output = (data: string) => ({ _meta: { terminal_output_delta: { data } } })

  test('grows with its output, and keeps what later updates leave out', () => {
    // The third update has a blank title, which must not replace `a`, and says nothing of the
    // command, which must stay. The fourth comes after the call has completed, yet its output is
    // still added.
    const row = only(
      call('a', { kind: 'execute', rawInput: { command: 'ls' }, ...output('a') }),
      news('a', output('b')),
      news('a', { title: ' ', status: 'completed', _meta: { terminal_exit: { exit_code: 0 } } }),
      news('a', output('c')),
    )
    // The end is the time of the third update, which brought the final status. The output that
    // came a second later must not move it.
    expect(row).toMatchObject({
      title: 'a',
      terminalOutput: 'abc',
      exitCode: 0,
      rawInput: { command: 'ls' },
      completedAt: '2026-03-01T10:00:03.000Z',
    })
    // A call that is already completed when it first appears has no later update to take its end
    // from, so it ends at the time of its own entry.
    expect(only(call('a', { status: 'completed' })).completedAt).toBe('2026-03-01T10:00:01.000Z')
  })

  // A size has to be a whole number above zero. The text `'7'` is refused although it could be
  // converted, so 7 is the one value here that gets through.
  test.each([0, -1, 1.5, '7', 7])('an output size of %o', (bytes) => {
    const row = only(call('a', { _meta: { output_too_large: { bytes } } }))
    expect(row.outputTooLargeBytes).toBe(bytes === 7 ? 7 : undefined)
  })

  // The end of a turn can only assume how an open call ended. When the tool reports afterwards,
  // its report replaces that assumption in full: the status, the time and the marks that came with
  // it.
  test('takes its real end over the one that the turn gave it', () => {
    const cutOff = only(call('a', running), end('cancelled'))
    expect(cutOff).toMatchObject({ status: 'failed', interrupted: true, settledSynthetically: true })
    const row = only(call('a', running), end('cancelled'), news('a', { status: 'completed' }))
    expect(row.status).toBe('completed')
    // This is the time of the late report, not the second before it, at which the turn was
    // cancelled.
    expect(row.completedAt).toBe('2026-03-01T10:00:03.000Z')
    // Both marks have to be gone from the row, not merely set to false.
    expect(row).not.toHaveProperty('interrupted')
    expect(row).not.toHaveProperty('settledSynthetically')
  })

  // Call `a` is still running when its parent fails and fails with it, while `b` keeps the status
  // with which it had ended.
  test('that ends takes the children of a standard subagent along, not those that had ended', () => {
    const child = { _meta: inside('s') }
    const { messages } = fold([
      call('s', standard),
      call('a', { ...running, ...child }),
      call('b', { status: 'completed', ...child }),
      news('s', { status: 'failed' }),
    ])
    expect(outline(messages)).toEqual(['s failed', 's/a failed', 's/b completed'])
  })

  test('stands for a conversation of its own until that ends, and no second call does', () => {
    // Every link names the same conversation, so the activity is all that tells its start, a later
    // message to it and its end apart.
    const link = (activity: string) => ({
      _meta: { codex: { subagent: { threadId: 't', path: '/root/reviewer', activity } } },
    })
    // The status `completed` on `a` says only that the call returned, so the row stays in progress
    // until an activity `completed` arrives. Call `b` merely interacts with the same conversation
    // and keeps its own title, whereas `a` is named after the last part of the path.
    const updates = [call('a', link('started')), news('a', { status: 'completed' }), call('b', link('interacted'))]
    expect(outline(fold(updates).messages)).toEqual(['reviewer in_progress', 'b in_progress'])
    const ended = [...updates, news('a', { ...link('completed'), status: 'completed' })]
    expect(outline(fold(ended).messages)[0]).toBe('reviewer completed')
  })

  test('names the tool of Orvane that it runs, and the artifact that it publishes', () => {
    expect(only(call('a', { title: 'mcp__orvane__task_list' })).workspaceTool).toBe('task_list')
    // The tool's name is repeated in both updates, while the input comes with the first and the
    // response with the second. The row has to hold both parts in the end.
    const artifact = (members: object) => ({ _meta: { claudeCode: { toolName: 'Artifact', ...members } } })
    const row = only(
      call('a', { rawInput: { file_path: '/a/page.html' }, ...artifact({}) }),
      news('a', artifact({ toolResponse: { url: 'https://x.test/1', path: '/a/page.html' } })),
    )
    // The response carries no title, so the name of the published file serves as one.
    expect(row.artifact).toMatchObject({
      input: { action: 'publish', filePath: '/a/page.html' },
      result: { kind: 'published', url: 'https://x.test/1', title: 'page.html' },
    })
  })
})

describe('the plan', () => {
  // A running call of the kind `switch_mode` is how an agent puts forward a plan here, as text, as
  // the path of a file or as both.
  const propose = (id: string, members: object) => call(id, { kind: 'switch_mode', ...running, ...members })
  // An edit names the text to be replaced and its replacement, and not the whole document, so the
  // plan's new text has to be worked out from the one already known. No `call` comes before it in
  // these cases.
  const edit = (id: string, oldText: string, newText: string, status: string) =>
    news(id, { status, rawInput: { file_path: '/plan.md', old_string: oldText, new_string: newText } })

  // The expected list has one text for each revision. In the last case the first edit leaves `One
  // $1` as it was and opens a second revision, `Two $& $1`, which the next edit turns into `Three
  // $& $1`. The dollar signs matter: used as a replacement pattern, `Two $&` would put the matched
  // `One` back in. An edit whose old text isn't found, or one that failed, changes nothing.
  test.each<{ name: string; updates: SessionUpdate[]; plans: string[] }>([
    {
      name: 'streams as text',
      updates: [say('On', 'm', { orvane: { planId: 'p' } }), say('e', 'm', { orvane: { planId: 'p' } })],
      plans: ['One'],
    },
    {
      name: 'is a document of its own, which the agent goes on writing in its file',
      updates: [
        other('plan_update', { plan: { type: 'markdown', planId: 'p', content: 'One', path: '/plan.md' } }),
        call('x', { status: 'completed', rawInput: { file_path: '/other.md', content: 'x' } }),
        edit('e', 'One', 'Two', 'completed'),
      ],
      plans: ['One', 'Two'],
    },
    {
      name: 'is what the call has proposed, not what the person answered',
      updates: [
        propose('p', { rawInput: { plan: 'One' } }),
        news('p', { status: 'completed', content: [{ type: 'content', content: { type: 'text', text: 'Approved' } }] }),
      ],
      plans: ['One'],
    },
    {
      name: 'follows an edit of its file that was under way when it was proposed',
      updates: [
        propose('p', { rawInput: { planFilePath: '/plan.md' } }),
        edit('e', 'One', 'Two', 'in_progress'),
        propose('q', { rawInput: { plan: 'One' } }),
        edit('e', 'One', 'Two', 'completed'),
      ],
      plans: ['Two'],
    },
    {
      name: 'gets a new revision by the first edit after it, which further ones go on with',
      updates: [
        propose('p', { rawInput: { plan: 'One $1', planFilePath: '/plan.md' } }),
        edit('e', 'One', 'Two $&', 'completed'),
        edit('f', 'Two', 'Three', 'completed'),
        edit('g', 'missing', 'x', 'completed'),
        edit('h', 'Three', 'x', 'failed'),
      ],
      plans: ['One $1', 'Three $& $1'],
    },
  ])('$name', ({ updates, plans }) => {
    expect(fold(updates).plans.map(({ markdown }) => markdown)).toEqual(plans)
    // A page of history brings along only what the back end has marked.
    let context = startOfLog
    // The context has to pass through every update in order, including those that are then left
    // out, because the mark of a later entry may depend on earlier ones.
    const marked = updates.filter((update) => {
      const { refs, context: next } = describeEntry(context, update)
      context = next
      return refs.includes('plan')
    })
    // The marked updates alone must yield the same plans as the full list. An update that a plan
    // needs but that isn't marked as `plan` makes this fail.
    expect(fold(marked).plans.map(({ markdown }) => markdown)).toEqual(plans)
  })

  test('waits for its review, and is known as approved', () => {
    // One way of asking for a review is in the metadata of the proposing call itself: a request id
    // at first, and an outcome once the person has decided.
    const review = (members: object) => ({ _meta: { orvane: { planReview: { requestId: 'r', ...members } } } })
    const waiting = fold([propose('p', { rawInput: { plan: 'One' }, ...review({}) })])
    expect(waiting.pendingPlanReview).toEqual({ sourceId: 'p', requestId: 'r' })
    // Goes on from the waiting state, so the acceptance must find the review that was left pending
    // there.
    const done = fold([news('p', { status: 'completed', ...review({ outcome: 'accepted' }) })], waiting)
    expect(done).toMatchObject({ pendingPlanReview: null, approvedPlanSourceId: 'p' })

    // The other way is an ordinary permission request for the call that proposed the plan. It must
    // lead to the same pending review and the same approval, with the request's own id.
    const asked = [propose('p', { rawInput: { plan: 'One' } }), permission('q', 'p')]
    expect(fold(asked).pendingPlanReview).toEqual({ sourceId: 'p', requestId: 'q' })
    const allowed = fold([...asked, { type: 'permission_resolved', requestId: 'q', optionId: 'yes' }])
    expect(allowed).toMatchObject({ pendingPlanReview: null, approvedPlanSourceId: 'p' })
  })
})

test('prompts go through the queue to the end of their turn', () => {
  const queued = fold([
    { type: 'prompt_queued', promptId: 'a', text: 'A' },
    { type: 'prompt_queued', promptId: 'b', text: 'B' },
    { type: 'prompt_queued', promptId: 'c', text: 'C' },
    { type: 'prompts_held', promptIds: ['b'], detail: { message: 'Too large' } },
    { type: 'prompt_dropped', promptId: 'c', reason: 'removed' },
  ])
  // The held prompt `b` stands before `a`, although `a` was queued first. The dropped one leaves
  // the queue and is kept with its reason.
  expect(queued.queuedPrompts).toMatchObject([{ promptId: 'b', held: { message: 'Too large' } }, { promptId: 'a' }])
  expect([...queued.droppedPromptIds]).toEqual([['c', 'removed']])
  // Sending a prompt takes it out of the queue by its id and ties it to the open turn, while the
  // held one stays behind.
  const sent = fold([prompt('A', { promptId: 'a' })], queued)
  expect([...sent.openTurnPromptIds]).toEqual(['a'])
  expect(sent.queuedPrompts.map(({ promptId }) => promptId)).toEqual(['b'])
  // The end of the turn moves the id from the open prompts to the answered ones, so it is never in
  // both.
  const ended = fold([end()], sent)
  expect([[...ended.openTurnPromptIds], [...ended.answeredPromptIds]]).toEqual([[], ['a']])
})

test('older states stay as they were, and what brings nothing new changes nothing', () => {
  const before = fold([prompt('Hi'), call('a', running)])
  const rows = outline(before.messages)
  // Two different continuations grow from `before`, and each adds a call `b`. Counted from zero it
  // is row 2 here and row 3 in `elsewhere`, where a reply stands in front of it.
  const after = fold([news('a', { status: 'completed' }), call('b')], before)
  const elsewhere = fold([say('No'), end(), call('b', { title: 'other' }), news('b', { status: 'failed' })], before)
  expect(outline(before.messages)).toEqual(rows)
  // Looked up after both continuations were built, `b` must still be the running call of this one,
  // not the failed call of the other.
  expect(outline(fold([news('b', { title: 'mine' })], after).messages)).toContain('mine in_progress')
  expect(outline(elsewhere.messages).at(-1)).toBe('other failed')

  const [record] = numbered([other('usage_update', { used: 1 })])
  // The very same object has to come back, not an equal copy, so that a comparison by identity
  // sees that nothing changed.
  expect(reduceSessionStream(before, { type: 'update', sessionId: 'session', ...record! })).toBe(before)
})

test('an update that makes no sense costs only itself', () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {})
  // Registered before the assertions, so that the console is restored even when one of them fails.
  onTestFinished(() => warn.mockRestore())
  // Each of these names a known kind but lacks the fields that go with it, which the types would
  // forbid; hence the cast by way of `unknown`.
  const broken = [{ sessionUpdate: 'agent_message_chunk' }, { sessionUpdate: 'plan' }, { sessionUpdate: 'tool_call' }]
  const updates = broken.map((update) => ({ type: 'session_update', update }) as unknown as SessionUpdate)
  const state = fold([say('Hi'), ...updates, { type: 'unheard_of' } as unknown as SessionUpdate, say('!')])
  // Updates that could not be used are counted as well: two good ones, three broken ones and one
  // of an unknown type make six.
  expect(state.lastSeq).toBe(6)
  expect(outline(shownRows(state))).toEqual(['agent: Hi', 'Tool in_progress', 'agent: !'])
})
