/*
 * Drives the plan pane in a real browser through the whole session view, with a stubbed agent that
 * records or refuses what it is sent. The tests follow a person's comments and edits from the
 * selected passage to the prompt, through a failed request, a waiting agent, and a removal that is
 * undone. The last one needs no view and checks the stored notes directly.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import type { AgentListEntry } from '#common/agents/agent-list.ts'
import { planReviewMeta } from '#common/session/plan-review-mark.ts'
import type { SessionUpdate } from '#common/session/updates.ts'
import type { BackendClient } from '#ui/foundation/client/backend-client.ts'
import { isPageNeeded } from '#ui/foundation/unsaved-work.ts'
import '#ui/shell/theme/base.css'
import { SessionViewHost } from '#ui/session/view/session-view-host.tsx'
import { noSurroundings, renderView, sessionOf } from '#ui/session/view/testing/test-view.tsx'
import { readPlanNotes, writePlanNotes } from './plan-notes.ts'

/**
 * The first paragraph has emphasis and a line break in its source, neither of which may show up in
 * the quoted passage.
 */
const plan = `# Count the cart

The *total* ignores how often a thing
is in the cart.

1. Multiply the price by the count.
2. Add a test for two things of a kind.

\`\`\`ts
const total = price * count
\`\`\`
`
const log: SessionUpdate[] = [
  { type: 'user_prompt', text: 'Plan it', promptId: 'p' },
  {
    type: 'session_update',
    update: { sessionUpdate: 'tool_call', toolCallId: 'plan', title: 'Plan', kind: 'switch_mode', rawInput: { plan } },
  },
  { type: 'turn_complete', stopReason: 'end_turn' },
]

type Agent = BackendClient['agent']

/**
 * Renders a session whose log holds a plan and opens its pane. By default the turn is over and
 * prompts succeed; `asked` replaces the log for an agent that still waits, and `answerRequest` is
 * passed on only when given.
 */
async function openPlan(
  sendPrompt: Agent['sendPrompt'] = async () => {},
  { answerRequest, asked = log }: { answerRequest?: Agent['answerRequest']; asked?: SessionUpdate[] } = {},
) {
  const session = sessionOf()
  // The entry must carry the session's own adapter id, since that is how its `planReview` is
  // matched to the session.
  const listAdapters = async () => [{ id: session.adapterId, planReview: {} } as AgentListEntry]
  const view = await renderView({
    session,
    log: asked,
    agent: { listAdapters, sendPrompt, ...(answerRequest && { answerRequest }) },
    draw: (shown) => <SessionViewHost {...noSurroundings} session={shown} active />,
  })
  await page.getByRole('button', { name: 'Open plan' }).click()
  return view
}
const pane = page.getByRole('complementary', { name: 'Plan' })

// Notes are kept in the browser beyond a page, so a test must not start with those of the one
// before.
beforeEach(async () => {
  localStorage.clear()
  await page.viewport(1280, 800)
})

test('a mark in the plan leads back to its comment, and a refused request keeps everything', async () => {
  // Only the first call fails; the second returns normally, so the same button can be tried again.
  const sendPrompt = vi.fn<BackendClient['agent']['sendPrompt']>().mockRejectedValueOnce(new Error('The disk is full'))
  await openPlan(sendPrompt)
  const send = pane.getByRole('button', { name: 'Request changes' })
  // There is neither a comment nor an edit yet, so there is nothing to request.
  await expect.element(send).toBeDisabled()
  // A triple click selects the whole paragraph, which opens the editor for that passage.
  await userEvent.tripleClick(pane.getByText('ignores how often'))
  await pane.getByLabelText('Your comment').fill('Which one?')
  // The text exists only in the open editor at this point, so the page must count as needed.
  expect(isPageNeeded()).toBe(true)
  // Whoever leaves a comment keeps what they have written.
  await pane.getByRole('button', { name: 'Edit plan' }).click()
  await pane.getByRole('button', { name: 'Show plan' }).click()

  // Drops the old selection, so that the click below is a plain one on the marked passage and
  // reopens its comment.
  getSelection()!.removeAllRanges()
  await pane.getByRole('paragraph').click({ position: { x: 60, y: 6 } })
  await expect.element(pane.getByLabelText('Your comment')).toHaveValue('Which one?')
  await pane.getByLabelText('Your comment').fill('Which total?')
  // Escape closes the editor but keeps the changed text, as the list shows further down.
  await userEvent.keyboard('{Escape}')

  await send.click()
  await expect.element(page.getByText('The disk is full')).toBeVisible()
  await expect.element(pane.getByRole('list', { name: 'Comments' })).toHaveTextContent('Which total?')
  await send.click()
  await expect.element(pane).not.toBeInTheDocument()
  // It may have arrived all the same.
  expect(sendPrompt.mock.calls[1]![3]).toBe(sendPrompt.mock.calls[0]![3])
  // The quote has lost its asterisks and its line break, and the parts are separated by blank
  // lines.
  expect(sendPrompt.mock.calls[1]![1]).toBe(
    [
      "I've reviewed the plan and am requesting these changes.",
      '1. On this passage:',
      '> The total ignores how often a thing is in the cart.',
      'Which total?',
      'Update the plan accordingly and go on with it.',
    ].join('\n\n'),
  )
  // The sent comment is gone, so the reopened pane has nothing to request again.
  await page.getByRole('button', { name: 'Open plan' }).click()
  await expect.element(send).toBeDisabled()
})

const toolCall = { toolCallId: 'plan', title: 'Plan', kind: 'switch_mode', rawInput: { plan } } as const
const call = { sessionUpdate: 'tool_call', ...toolCall } as const
const options = [
  { optionId: 'yes', kind: 'allow_once', name: 'Begin' },
  { optionId: 'no', kind: 'reject_once', name: 'Keep planning' },
] as const

// Neither log ends its turn, so the agent still waits on request `review`. The first case is
// refused by picking the rejecting option, the second by a decision on the plan.
test.each<{ name: string; asked: SessionUpdate[]; refusal: unknown }>([
  {
    name: 'for a permission',
    asked: [
      { type: 'session_update', update: call },
      { type: 'permission_request', requestId: 'review', toolCall, options: [...options] },
    ],
    refusal: { kind: 'permission', optionId: 'no' },
  },
  {
    name: 'at the plan itself',
    asked: [{ type: 'session_update', update: { ...call, _meta: planReviewMeta({ requestId: 'review' }) } }],
    refusal: { kind: 'plan', decision: { kind: 'reject' } },
  },
])('an agent that waits $name is told not to begin before it hears the changes', async ({ asked, refusal }) => {
  // Both stubs write to one array, which also proves the order: the refusal goes out before the
  // prompt.
  const told: unknown[] = []
  const answerRequest: Agent['answerRequest'] = async (_session, requestId, answer) => {
    told.push([requestId, answer])
    return 'answered'
  }
  // The last line of the prompt is enough, because it tells the agent how to go on.
  const sendPrompt: Agent['sendPrompt'] = async (_session, prompt) => void told.push(prompt.split('\n').at(-1))
  await openPlan(sendPrompt, { answerRequest, asked })
  await pane.getByRole('button', { name: 'Edit plan' }).click()
  // An edit alone, without a comment, is enough to request changes.
  await pane.getByLabelText('Plan as Markdown').fill('Count twice')
  await expect.element(page.getByText('The agent doesn’t know your changes')).toBeVisible()
  await pane.getByRole('button', { name: 'Request changes' }).click()
  await expect.element(pane).not.toBeInTheDocument()
  expect(told).toEqual([
    ['review', refusal],
    'Update the plan accordingly and present it again before you change anything.',
  ])
})

test('a comment that is removed stays away, and what is being written in another one stays', async () => {
  await openPlan()
  await userEvent.tripleClick(pane.getByText('Multiply the price'))
  await pane.getByLabelText('Your comment').fill('How?')
  await userEvent.keyboard('{Escape}')
  await userEvent.tripleClick(pane.getByText('Add a test'))
  await pane.getByLabelText('Your comment').fill('Why two?')
  const comments = pane.getByRole('list', { name: 'Comments' })
  // Only the first comment is in the list, so there is just one button; the second is still being
  // written.
  await comments.getByRole('button').click()
  // The draft reaches the list although nobody pressed its save button.
  await expect.element(comments).toHaveTextContent('Why two?')
  expect(comments.element().textContent).not.toContain('How?')
  // Undo must add the removed comment to the present ones, not restore an older list without the
  // second.
  await page.getByRole('button', { name: 'Undo' }).click()
  await expect.element(comments).toHaveTextContent('How?')
  await expect.element(comments).toHaveTextContent('Why two?')
})

test('notes on a plan stay until they are sent, on however many others somebody writes', () => {
  const notes = { presented: plan, edited: null, comments: [{ id: 'c', quote: 'total', body: 'Which one?' }] }
  const sessions = Array.from({ length: 100 }, (_, place) => `session-${place}`)
  for (const id of sessions) writePlanNotes(id, notes)
  // Collects the sessions whose notes are missing, so that a failure names them.
  expect(sessions.filter((id) => !readPlanNotes(id))).toEqual([])
})
