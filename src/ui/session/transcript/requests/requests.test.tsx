/*
 * Draws transcript entries, question forms and approvals in a real browser, works them by mouse
 * and keyboard, and checks which answers reach a fake agent. The agent from `listenForAnswers`
 * records an answer at once but leaves its promise open, so a test can look at the state in
 * between. What the back end would do next is played by the test itself: it rerenders with changed
 * entries, settles a question in `sessionStreams` or emits an event. Waiting for a button to lose
 * `aria-disabled` comes before a press that has to count.
 */
import { useQueryClient } from '@tanstack/react-query'
import { beforeEach, expect, test, vi } from 'vitest'
import { render } from 'vitest-browser-react'
import { page, userEvent } from 'vitest/browser'
import type { PendingApproval } from '#common/approvals/approval.ts'
import type { RequestAnswer } from '#contract/requests/signatures.ts'
import { createEventHub } from '#ui/foundation/client/event-hub.ts'
import { requestInPane } from '#ui/foundation/routes/pane-requests.ts'
import { sessionDrafts } from '#ui/session/composer/drafts/session-drafts.ts'
import '#ui/shell/theme/base.css'
import { TranscriptScopeContext, type TranscriptScope } from '../rows/transcript-scope.ts'
import type { ElicitationRequestEntry, TranscriptEntry } from '../stream/entries.ts'
import { sessionStreams } from '../stream/session-streams.ts'
import { useApprovalAnnouncements } from './approvals/use-approval-announcements.ts'
import { SessionApprovals } from './approvals/session-approvals.tsx'
import { callOf, requestOf, sessionId, TestPage, TestTranscript } from './testing/test-transcript.tsx'
import { QuestionRow } from './questions/question-row.tsx'
import { CollapsibleSection } from './tools/collapsible-section.tsx'

const command = { toolCallId: 'push', title: 'git push', kind: 'execute', rawInput: { command: 'git push' } } as const
const asked = requestOf(command)

/** Answers as the back end does, when the test says so. */
function listenForAnswers() {
  const answers: RequestAnswer[] = []
  // All calls share this promise, so an answer stays on its way until `deliver` is called. Tests
  // that never call it see the buttons as they are while an answer is being sent.
  const { promise, resolve } = Promise.withResolvers<'answered'>()
  const answerRequest = (_session: string, _request: string, answer: RequestAnswer) => {
    answers.push(answer)
    return promise
  }
  return { answers, agent: { answerRequest }, deliver: () => resolve('answered') }
}

/**
 * The default agent is made anew for each call. A test that wants to read the answers has to pass
 * its own.
 */
const show = async (entries: readonly TranscriptEntry[], agent = listenForAnswers().agent) =>
  render(<TestTranscript entries={entries} agent={agent} />)

/**
 * The name has to match in full, including a state or a count that belongs to it, as in "Take a
 * screenshot Completed".
 */
const button = (name: string) => page.getByRole('button', { name, exact: true })

// The tests share a session id and the form's request id, so words that one test left in storage
// could fill in the form of the next.
beforeEach(() => {
  sessionStorage.clear()
  localStorage.clear()
})

test('a fresh request takes no press, and then one answer', async () => {
  const { answers, agent } = listenForAnswers()
  await show([asked], agent)
  // The element's own `click()` fires at once, where a locator may first wait for the button to
  // become usable. The press therefore falls into the time in which the request takes none.
  const allow = button('Allow').element() as HTMLElement
  allow.click()
  expect(answers).toEqual([])
  await expect.element(allow).not.toHaveAttribute('aria-disabled')
  // The second press of the double click has to be ignored: the check at the end expects one
  // answer.
  await button('Allow').dblClick()
  await expect.element(allow).toHaveAttribute('aria-busy', 'true')
  // The answer is still on its way, so the other choice is closed too, and the click on it below
  // adds nothing.
  await expect.element(button('Deny')).toHaveAttribute('aria-disabled', 'true')
  ;(button('Deny').element() as HTMLElement).click()
  expect(answers).toEqual([{ kind: 'permission', optionId: 'yes' }])
})

test('numbers answer a request that has the focus, and the transcript takes the keyboard after it', async () => {
  const { answers, agent } = listenForAnswers()
  const screen = await show([callOf({ ...command, status: 'pending' }), asked], agent)
  // The test has given the request no focus yet, so this number must not answer it.
  await userEvent.keyboard('2')
  await expect.element(button('Allow')).not.toHaveAttribute('aria-disabled')
  expect(answers).toEqual([])
  const deny = button('Deny').element() as HTMLElement
  deny.focus()
  // As on a French keyboard.
  deny.dispatchEvent(new KeyboardEvent('keydown', { key: '2', code: 'Digit2', shiftKey: true, bubbles: true }))
  // Deny has the focus, yet the answer is the second choice, which allows for the whole session.
  // The number decides, and the focus only says which request it is for.
  await expect.poll(() => answers).toEqual([{ kind: 'permission', optionId: 'yes', cacheForSession: true }])

  // Plays the back end's next state: the request is resolved and its tool call is no longer
  // pending.
  const resolved = { ...asked, resolved: true, selectedOptionId: 'yes' }
  await screen.rerender(<TestTranscript entries={[callOf(command), resolved]} agent={agent} />)
  await expect.element(button('Deny')).not.toBeInTheDocument()
  await expect.element(page.getByRole('button', { name: 'git push' })).toBeVisible()
  expect(document.activeElement?.contains(page.getByRole('button', { name: 'git push' }).element())).toBe(true)
  // The body contains the button as well, and it is where the focus falls when the focused element
  // is removed. Without this line the check above would pass even if the focus were lost.
  expect(document.activeElement).not.toBe(document.body)
})

test('what a subagent asks for is in sight while the subagent is closed', async () => {
  const subagent = callOf({ toolCallId: 'agent', title: 'Look around', isSubagent: true, status: 'in_progress' })
  // The command belongs to the subagent through `parentToolCallId`, and the request finds the
  // command by its tool call.
  await show([subagent, callOf({ ...command, status: 'pending', parentToolCallId: 'agent' }), asked])
  await expect.element(page.getByText('Allow this command?')).toBeVisible()
  // Makes sure that the request is in sight without the subagent having been opened for it.
  await expect.element(page.getByText('Prompt')).not.toBeInTheDocument()
})

test('a tool shows the pictures that it has answered with', async () => {
  const picture = { type: 'image', mimeType: 'image/gif', data: 'R0lGODlhAQABAAAAACw=' } as const
  // Two separate pictures are needed to see that each gets its own number, such as 2/2.
  const content = [1, 2].map(() => ({ type: 'content', content: { ...picture } }) as const)
  await show([callOf({ toolCallId: 'shot', title: 'Take a screenshot', content })])
  await button('Take a screenshot Completed').click()
  await button('Take a screenshot (2/2)').click()
  await expect.element(page.getByRole('dialog', { name: 'Take a screenshot (2/2)' })).toBeVisible()
})

test('a plan that the agent holds for review is answered below it', async () => {
  const { answers, agent } = listenForAnswers()
  const plan = callOf({
    toolCallId: 'plan',
    kind: 'switch_mode',
    rawInput: { plan: 'Count items' },
    status: 'in_progress',
  })
  // `sourceId` is the plan's tool call id, which ties the review to that row. `requestId` tells
  // one review from the next.
  const stream = { pendingPlanReview: { sourceId: 'plan', requestId: 'review' } }
  const { rerender } = await render(<TestTranscript entries={[plan]} agent={agent} stream={stream} />)
  await button('Keep planning').click()
  expect(answers).toEqual([{ kind: 'plan', decision: { kind: 'reject' } }])
  await expect.element(button('Keep planning')).toHaveAttribute('aria-disabled', 'true')
  // The plan is the same and the first answer is still on its way, but a new request id has to
  // make the buttons usable again.
  const again = { pendingPlanReview: { sourceId: 'plan', requestId: 'second review' } }
  await rerender(<TestTranscript entries={[plan]} agent={agent} stream={again} />)
  await expect.element(button('Keep planning')).not.toHaveAttribute('aria-disabled')
})

test('a plan that was turned down says why, unless the person did it', async () => {
  const call = { toolCallId: 'plan', kind: 'switch_mode', rawInput: { plan: 'Count items' } } as const
  const content = [{ type: 'content', content: { type: 'text', text: 'STOP what you are doing.' } }] as const
  // The spread makes a changeable array from the read-only constant.
  const plan = callOf({ ...call, status: 'failed', content: [...content] })
  const { rerender } = await show([plan])
  await expect.element(page.getByText('Count items')).toBeVisible()
  await expect.element(page.getByText('STOP what you are doing.')).toBeVisible()
  // The request names the same tool call and carries the person's refusal, so the row says
  // "Denied" in place of the text that came with the failed call.
  const denied = requestOf(call, { resolved: true, selectedOptionId: 'no' })
  await rerender(<TestTranscript entries={[plan, denied]} />)
  await expect.element(page.getByText('Denied')).toBeVisible()
  // `elements()` looks once, without retrying, so it has to come after the wait for "Denied".
  expect(page.getByText('STOP what you are doing.').elements()).toEqual([])
})

test('a section that the search opens stays open, and can be closed', async () => {
  const section = (forceOpen: boolean) => (
    <CollapsibleSection label="Prompt" defaultOpen={false} forceOpen={forceOpen}>
      Look around
    </CollapsibleSection>
  )
  const screen = await render(section(false))
  await expect.element(page.getByText('Look around')).not.toBeInTheDocument()
  await screen.rerender(section(true))
  // Taking `forceOpen` back must not close the section: it opens the section but doesn't hold it
  // open.
  await screen.rerender(section(false))
  await expect.element(page.getByText('Look around')).toBeVisible()
  await button('Prompt').click()
  // The text has to be hidden, but may stay in the document. Before the first opening it isn't
  // there at all.
  await expect.element(page.getByText('Look around')).not.toBeVisible()
})

/**
 * Has one question of each sort: choose one, choose several, and write text, as the last has no
 * options. Tests that need a single question take the first with `slice(0, 1)`.
 */
const form: ElicitationRequestEntry = {
  type: 'elicitation_request',
  id: 'question',
  sessionId,
  requestId: 'question',
  message: 'Before I start',
  resolved: false,
  questions: [
    { question: 'Colour?', multiSelect: false, options: ['Red', 'Green'].map((label) => ({ label, value: label })) },
    { question: 'Sizes?', multiSelect: true, options: ['S', 'M', 'L'].map((label) => ({ label, value: label })) },
    { question: 'Name?', multiSelect: false, options: [] },
  ],
}

test('a form is filled in and sent with the keyboard alone, and survives its window', async () => {
  const { answers, agent } = listenForAnswers()
  const screen = await show([form], agent)
  ;(page.getByRole('radio', { name: 'Red' }).element() as HTMLElement).focus()
  // 2 moves the choice from Red to Green, and Enter goes on to the next question instead of
  // sending the form.
  await userEvent.keyboard('2{Enter}')
  await expect.element(page.getByRole('group', { name: 'Sizes?' })).toBeVisible()
  // In a question with several choices each number adds its own option: 1 and 3 give S and L, as
  // the answer below shows.
  await userEvent.keyboard('13')
  await screen.rerender(<div />)
  // Together with the removal above this stands for a closed window. The choices have to come back
  // from something that outlives both.
  sessionStorage.clear()
  await screen.rerender(<TestTranscript entries={[form]} agent={agent} />)
  await expect.element(page.getByRole('radio', { name: 'Green' })).toBeChecked()

  await button('Question 3 of 3').click()
  await expect.element(page.getByRole('textbox', { name: 'Name?' })).toHaveFocus()
  // In a text box a digit is text and not a choice, so the 1 has to arrive as part of the name.
  await userEvent.keyboard('Robin 1{Enter}')
  expect(answers).toEqual([
    {
      kind: 'question',
      decision: { kind: 'answer', answers: { 'Colour?': 'Green', 'Sizes?': ['S', 'L'], 'Name?': 'Robin 1' } },
    },
  ])
  await expect.element(page.getByRole('region', { name: 'Conversation' })).toHaveFocus()

  // The numbers go on with what the agent asks next.
  const next = { ...form, id: 'next', requestId: 'next', questions: form.questions.slice(0, 1) }
  // The answered form stays in the transcript beside the new one, so the keys must go to the one
  // that is still open.
  await screen.rerender(<TestTranscript entries={[{ ...form, resolved: true }, next]} agent={agent} />)
  await expect.element(page.getByRole('group', { name: 'Colour?' })).toBeVisible()
  await userEvent.keyboard('2{Enter}')
  // Looks at the last answer alone, because the first form's answer is still in the list.
  expect(answers.at(-1)).toEqual({ kind: 'question', decision: { kind: 'answer', answers: { 'Colour?': 'Green' } } })
})

test('own words count in place of an option', async () => {
  const { answers, agent } = listenForAnswers()
  await show([{ ...form, questions: form.questions.slice(0, 1) }], agent)
  await page.getByRole('radio', { name: 'Red' }).click()
  await page.getByRole('textbox', { name: 'Other' }).fill('Blue')
  // This question takes one answer, so the written words replace Red rather than join it.
  await expect.element(page.getByRole('radio', { name: 'Red' })).not.toBeChecked()
  await button('Submit').click()
  expect(answers).toEqual([{ kind: 'question', decision: { kind: 'answer', answers: { 'Colour?': 'Blue' } } }])
})

test.each([
  { name: 'words in place of a number', answer: 'about 3', limits: { number: 'integer' }, hint: 'A whole number' },
  { name: 'a number beyond its limit', answer: '13', limits: { number: 'integer', maximum: 12 }, hint: 'At most 12' },
  { name: 'words that are too long', answer: 'three', limits: { maxLength: 4 }, hint: 'At most 4 characters' },
] as const)('$name: not sent, as the agent would get no answer at all', async ({ answer, limits, hint }) => {
  const { answers, agent } = listenForAnswers()
  // Even though the question is optional, an answer that breaks its limit holds the form back. It
  // is neither sent nor silently left out.
  const question = { question: 'How many?', multiSelect: false, optional: true, ...limits } as const
  await show([{ ...form, questions: [{ ...question, options: [] }] }], agent)
  await page.getByRole('textbox', { name: 'How many?' }).fill(answer)
  await userEvent.keyboard('{Enter}')
  // Waiting for the hint shows that Enter has been handled. Without it, the empty list below could
  // merely mean that nothing had happened yet.
  await expect.element(page.getByText(hint)).toBeVisible()
  expect(answers).toEqual([])
  // 3 keeps to the limits of all the cases: it is whole, at most 12, and shorter than 4
  // characters.
  await page.getByRole('textbox', { name: 'How many?' }).fill('3')
  await userEvent.keyboard('{Enter}')
  expect(answers).toEqual([{ kind: 'question', decision: { kind: 'answer', answers: { 'How many?': '3' } } }])
})

// If something else settles the question, the unsent words move to the session's draft below a
// quote of the question, even when another window answered Red. If the person declines, they are
// dropped.
test.each([
  { by: 'another window', outcome: 'answered', answers: { 'Colour?': 'Red' }, kept: '> Colour?\n\nBlue like the sea' },
  { by: 'the end of the turn', outcome: 'cancelled', kept: '> Colour?\n\nBlue like the sea' },
  { by: 'the person, who declines', outcome: 'declined', kept: '' },
] as const)('of a question that is settled by $by, the words go on as "$kept"', async ({ by: _by, kept, ...given }) => {
  // Each case gets a session of its own, because the last check compares the whole draft, and
  // words from an earlier case would change it.
  const question = { ...form, sessionId: crypto.randomUUID(), questions: form.questions.slice(0, 1) }
  const { agent, deliver } = listenForAnswers()
  const resolved = { type: 'elicitation_resolved', requestId: question.requestId, ...given } as const
  function Page({ isOpen }: { isOpen: boolean }) {
    const queryClient = useQueryClient()
    const settle = () => sessionStreams.questionResolved(queryClient, question.sessionId, resolved)
    // The row is gone at this point, so the words have to be moved by the stream and not by the
    // component. The button only gives the test a way to settle the question with the page's query
    // client.
    if (!isOpen) return <button onClick={settle}>Settle</button>
    return (
      <TranscriptScopeContext value={{} as TranscriptScope}>
        <QuestionRow entry={question} />
      </TranscriptScopeContext>
    )
  }
  // Hides the outer `show`. A rerender swaps what `Page` draws, while `TestPage` stays mounted
  // around it.
  const show = (isOpen: boolean) => (
    <TestPage agent={agent}>
      <Page isOpen={isOpen} />
    </TestPage>
  )
  const screen = await render(show(true))
  await page.getByRole('textbox', { name: 'Other' }).fill('Blue like the sea')
  if (given.outcome === 'declined') await button('Cancel').click()
  // The person has left the session, whose row is not drawn again.
  await screen.rerender(show(false))
  await button('Settle').click()
  // In the declined case the answer's own result arrives after the question was settled. In the
  // other cases no answer was sent, and this changes nothing.
  deliver()
  // Neither storage may keep the form's words once the question is settled, whether they were
  // moved or dropped.
  await vi.waitFor(() => expect([sessionStorage.length, localStorage.length]).toEqual([0, 0]))
  expect(sessionDrafts.draftOf(question.sessionId).read().text).toBe(kept)
})

test('a question is talked about instead of answered, with the words that were written already', async () => {
  const { answers, agent } = listenForAnswers()
  const onDiscuss = vi.fn<(question: string, words: string) => void>()
  await render(<TestTranscript entries={[form]} agent={agent} onDiscuss={onDiscuss} />)
  await page.getByRole('textbox', { name: 'Other' }).fill('Blue like the sea')
  await button('Chat about this').click()
  // The agent hears nothing else while it waits for its answer.
  expect(answers).toEqual([{ kind: 'question', decision: { kind: 'decline' } }])
  // All three questions are passed on, one to a line, although words were written for the first
  // one only.
  expect(onDiscuss.mock.calls).toEqual([['Colour?\nSizes?\nName?', 'Blue like the sea']])
})

test('a question that nobody waits for is answered in the next prompt', async () => {
  const draft = sessionDrafts.draftOf(sessionId)
  // Text that is already in the prompt has to stay: the answer is added after it, with a blank
  // line between.
  draft.setText('Also')
  await show([{ ...form, questions: form.questions.slice(0, 1), resolved: true, outcome: 'abandoned' }])
  await button('Answer in chat').click()
  // Opening the form moves the focus to its first option, and cancelling gives it back to the
  // button, so the keyboard never loses its place.
  await expect.element(page.getByRole('radio', { name: 'Red' })).toHaveFocus()
  await button('Cancel').click()
  await expect.element(button('Answer in chat')).toHaveFocus()
  await button('Answer in chat').click()
  await userEvent.keyboard('1{Enter}')
  await vi.waitFor(() => expect(draft.read().text).toBe('Also\n\n> Colour?\n\nRed'))
  await expect.element(button('Answer in chat')).toBeVisible()
})

/**
 * A hook needs a component to run in. This one draws nothing and is placed inside `TestPage`
 * beside the approvals.
 */
const Announcements = () => {
  useApprovalAnnouncements()
  return null
}

const approval: PendingApproval = {
  id: 'a',
  status: 'pending',
  kind: 'terminal-command',
  facts: { kind: 'terminal-command', command: 'npm run dev', placeName: 'shop', reason: 'asks' },
  summary: '',
  requesterSessionId: sessionId,
  requesterSessionName: 'Count items',
  requesterTaskId: null,
  requesterTaskName: null,
  createdAt: '2026-01-01',
}

test('the approval that a notification tells of is shown before the others', async () => {
  const other = { ...approval, id: 'b', facts: { ...approval.facts, command: 'npm run build' } } as PendingApproval
  // The wish is left before anything is drawn, so the approvals have to find it when they mount.
  // It names the second in the list, hence "2 of 2".
  requestInPane<'approval'>(`approval:${sessionId}`, { approvalId: 'b', focus: 'stay' })
  await render(
    <TestPage agent={{ listPendingApprovals: async () => [approval, other] }}>
      <SessionApprovals sessionId={sessionId} focusNext={undefined} />
    </TestPage>,
  )
  await expect.element(page.getByText('2 of 2')).toBeVisible()
  await expect.element(page.getByRole('heading')).toHaveTextContent('npm run build')
})

test('numbers answer an approval that has the focus, then the next one, and after the last one the focus goes on', async () => {
  const resolved: string[] = []
  const agent = {
    // The list leaves out what has been resolved, as a back end would, so reading it again after
    // an answer brings up the next approval.
    listPendingApprovals: async () => [approval, { ...approval, id: 'b' }].filter(({ id }) => !resolved.includes(id)),
    async resolveApproval(id: string) {
      resolved.push(id)
      return { status: 'running' as const }
    },
  }
  const focusNext = vi.fn<() => void>()
  await render(
    <TestPage agent={agent}>
      <SessionApprovals sessionId={sessionId} focusNext={focusNext} />
    </TestPage>,
  )
  // An approval takes no answer right after it appears. Each one has to be waited for before a
  // number is pressed.
  const isReadable = () => expect.element(button('Approve')).not.toHaveAttribute('aria-disabled')
  await isReadable()
  // Whoever clicks its words reads or copies them, and may write a number next.
  await page.getByRole('heading').click()
  await userEvent.keyboard('1')
  expect(resolved).toEqual([])
  ;(button('Approve').element() as HTMLElement).focus()
  await userEvent.keyboard('1')
  await expect.element(page.getByText('1 of 2')).not.toBeInTheDocument()
  await isReadable()
  expect(focusNext).not.toHaveBeenCalled()
  // The test doesn't set the focus again: this works only if the focus has moved to the second
  // approval by itself.
  await userEvent.keyboard('1')
  await expect.element(button('Approve')).not.toBeInTheDocument()
  expect(resolved).toEqual(['a', 'b'])
  expect(focusNext).toHaveBeenCalledOnce()
})

test('an approval that could not be carried out in the end is told', async () => {
  const { events, emit } = createEventHub()
  const agent = {
    // The list goes on returning the approval, so its disappearance after the press can't come
    // from the list.
    listPendingApprovals: async () => [approval],
    resolveApproval: async () => ({ status: 'running' as const }),
  }
  await render(
    <TestPage agent={agent} events={events}>
      <SessionApprovals sessionId={sessionId} focusNext={undefined} />
      <Announcements />
    </TestPage>,
  )
  await expect.element(button('Approve')).not.toHaveAttribute('aria-disabled')
  await button('Approve').click()
  // The card has to be gone before the event is sent, so that the alert is known to come from the
  // event.
  await expect.element(button('Approve')).not.toBeInTheDocument()
  const reason = 'The folder is gone'
  emit('approvals-changed', {
    changes: [{ approvalId: 'a', requesterSessionId: sessionId, status: 'changed', reason }],
  })
  await expect.element(page.getByRole('alert')).toHaveTextContent(reason)
  // The reason alone doesn't say which approval failed, so the announcement has to name the
  // command too.
  await expect.poll(() => document.querySelector('[data-slot=announcer]')?.textContent).toContain('npm run dev')
})
