/*
 * Runs scripted turns through a real back-end session and builds the transcript in three ways:
 * frame by frame while the session runs, from the session's log afterwards, and from the updates
 * in the database. All three must show the same rows. The turns cover permissions, a question,
 * failures, a cancelled turn and a program that dies, so the comparison includes the ways in which
 * a turn can end badly. The list at the end fixes what those rows say, because three equal results
 * could still be equally wrong.
 */
import { expect, test } from 'vitest'
import type { SessionStreamFrame } from '#common/session/stream.ts'
import type { AcpAgentSession } from '#backend/agents/sessions/chat/agent-session.ts'
import { openBackEnd, sessionId, settled } from '#backend/agents/sessions/chat/testing/test-session.ts'
import { promptOf } from '#test/kit/scripted-agent.ts'
import type { Step } from '#test/kit/agent/script.ts'
import { applySessionStreamFrame } from './apply-frame.ts'
import { foldHistoryPage } from './history/fold-history.ts'
import { shownRows } from './shown-rows.ts'
import type { SessionStreamState } from './stream-state.ts'
import { outline } from './testing/test-updates.ts'

/** Each is one turn of a real agent program. */
const turns: Step[][] = [
  [
    { do: 'think', text: 'What could that be?' },
    { do: 'say', text: 'I look into it.', chunk: 3 },
    { do: 'tool', call: { title: 'Read a.txt', kind: 'read' } },
    { do: 'tool', call: { title: 'Forgotten', kind: 'other' }, outcome: 'none' },
    { do: 'edit', path: 'a.txt', text: 'one\n', permission: {} },
    { do: 'say', text: 'Your answer was {answer}.' },
  ],
  [
    { do: 'edit', path: 'b.txt', permission: { unannounced: true, startsEarly: true } },
    { do: 'plan', entries: ['Look', 'Mend'] },
    { do: 'tool', call: { title: 'Run tests', kind: 'execute' }, outcome: 'failed' },
    { do: 'update', update: { sessionUpdate: 'notice', severity: 'info', title: 'Take care' } },
    { do: 'update', update: { sessionUpdate: 'unheard_of', anything: true } },
    { do: 'update', update: { sessionUpdate: 'usage_update', used: 1, size: 2 } },
    { do: 'say', text: 'Done' },
  ],
  [
    { do: 'say', text: 'Let me ask.' },
    {
      do: 'question',
      message: 'Which one?',
      schema: { type: 'object', properties: { which: { type: 'string', title: 'Which one?' } }, required: ['which'] },
    },
    { do: 'say', text: 'So {answer}.' },
    { do: 'fail', message: 'The model is overloaded' },
  ],
]

/** The user allows and answers whatever the agent asks. */
function answer(session: AcpAgentSession, { update }: SessionStreamFrame) {
  if (update.type === 'permission_request') session.resolvePermission(update.requestId, 'allow')
  if (update.type === 'elicitation_request') {
    // The answer is keyed by the question's title, 'Which one?', and not by the schema's property
    // name `which`. It comes back in the row 'agent: So the second.'
    session.resolveElicitation(update.requestId, { kind: 'answer', answers: { 'Which one?': 'the second' } })
  }
}

test('what a page has followed live is what another one reads later', async () => {
  const { create, adapter, database } = openBackEnd()
  let live: SessionStreamState | undefined
  let turnsBegun = 0
  const session = create({
    callbacks: {
      onUpdate(_, update, { epoch, seq, at }) {
        // The live state begins as an empty page with the epoch of the first update and `lastSeq:
        // 0`, so the session's first entry follows on directly.
        live ??= foldHistoryPage(undefined, { epoch, lastSeq: 0, updates: [] }, sessionId).state
        const frame = { sessionId, epoch, seq, update, at }
        const applied = applySessionStreamFrame(live, frame)
        // A soft expectation records the failure without throwing into the session's callback, so
        // the run goes on to the comparisons below.
        expect.soft(applied.kind).toBe('applied')
        if (applied.kind === 'applied') live = applied.state
        if (update.type === 'user_prompt') turnsBegun++
        // The answer waits until this callback has returned. Otherwise the session would be called
        // again while it is still handing out the request.
        setImmediate(answer, session, frame)
      },
    },
  })
  await session.initialize(adapter)
  for (const [index, steps] of turns.entries()) {
    session.sendPrompt(promptOf(...steps))
    // Not by its state: a whole turn can pass between two looks.
    await expect.poll(() => turnsBegun).toBe(index + 1)
    // The third turn ends with a failure, so 'errored' counts as settled here too.
    await settled(session, 'unread', 'errored', 'idle')
    session.markRead()
  }
  // The script hangs after an unfinished tool call, so the turn can't end by itself and has to be
  // cancelled. Its row reads 'Cut off failed interrupted', whereas the unfinished call
  // 'Forgotten', in a turn that ended normally, reads 'completed'.
  session.sendPrompt(promptOf({ do: 'tool', call: { title: 'Cut off' }, outcome: 'none' }, { do: 'hang' }))
  await settled(session, 'running')
  await session.cancel()
  await settled(session, 'idle', 'unread')
  session.sendPrompt(promptOf({ do: 'say', text: 'I feel' }, { do: 'die', code: 1 }))
  await settled(session, 'errored', 'terminated', 'disconnected')

  const { epoch, lastSeq, log } = session.updates.snapshot()
  const history = foldHistoryPage(undefined, { epoch, lastSeq, updates: log }, sessionId).state
  expect(shownRows(live!)).toEqual(shownRows(history))
  expect(live).toMatchObject({ lastSeq, queuedPrompts: [], plans: history.plans })
  // The sequence numbers are given anew by position, beginning at 1, so this check relies on the
  // database returning the updates in order.
  const stored = database.getSessionUpdates(sessionId).map(({ update, at }, index) => ({ seq: index + 1, update, at }))
  const reopened = foldHistoryPage(undefined, { epoch, lastSeq, updates: stored }, sessionId).state
  expect(shownRows(reopened)).toEqual(shownRows(history))

  // The unknown update, the usage update and the overload failure have no line here. The
  // permission for 'b.txt' stands before its edit because it was asked for before the call was
  // announced, while for 'a.txt' the call comes first.
  expect(outline(shownRows(live!)).filter((line) => !line.startsWith('user:'))).toEqual([
    'thought: What could that be?',
    'agent: I look into it.',
    'Read a.txt completed',
    'Forgotten completed',
    'Edit a.txt completed',
    'permission allow',
    'agent: Your answer was allow.',
    'permission allow',
    'Edit b.txt completed',
    'plan: Look, Mend',
    'Run tests failed',
    'system: Take care',
    'agent: Done',
    'agent: Let me ask.',
    'question answered',
    'agent: So the second.',
    'Cut off failed interrupted',
    'agent: I feel',
  ])
})
