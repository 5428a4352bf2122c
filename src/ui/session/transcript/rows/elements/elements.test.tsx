/*
 * Renders the confirmation, reasoning and tool elements in a browser and checks what a reader
 * would find there. The confirmation is checked state by state from a table. The reasoning tests
 * render the same tree again with other props, so its state carries over from step to step.
 */
import { expect, test } from 'vitest'
import { render } from 'vitest-browser-react'
import {
  Confirmation,
  ConfirmationAbandoned,
  ConfirmationAccepted,
  ConfirmationRejected,
  ConfirmationRequest,
  type ApprovalState,
} from './confirmation.tsx'
import { Reasoning, ReasoningContent, ReasoningTrigger } from './reasoning.tsx'
import { ToolInput, ToolOutput } from './tool.tsx'

// An approval that was responded to but carries no decision shows none of the parts, though its
// card still stands.
test.each<{ state: ApprovalState; approved?: boolean; shown: string }>([
  { state: 'input-available', shown: '' },
  { state: 'approval-requested', shown: 'request' },
  { state: 'approval-responded', approved: true, shown: 'accepted' },
  { state: 'approval-responded', shown: '' },
  { state: 'output-available', approved: true, shown: 'accepted' },
  { state: 'output-denied', approved: false, shown: 'rejected' },
  { state: 'approval-abandoned', shown: 'abandoned' },
])('of an approval in state $state (approved: $approved) shows "$shown"', async ({ state, approved, shown }) => {
  // Leaves the field out instead of setting it to undefined, as for an approval that nobody has
  // decided.
  const approval = approved === undefined ? { id: '1' } : { id: '1', approved }
  const screen = await render(
    <Confirmation approval={approval} state={state}>
      <ConfirmationRequest>request</ConfirmationRequest>
      <ConfirmationAccepted>accepted</ConfirmationAccepted>
      <ConfirmationRejected>rejected</ConfirmationRejected>
      <ConfirmationAbandoned>abandoned</ConfirmationAbandoned>
    </Confirmation>,
  )
  expect(screen.container.textContent).toBe(shown)
  // No card is drawn for input-available, so the list is empty and the expected count below is 0
  // as well.
  const cards = [...screen.container.querySelectorAll('[data-slot="confirmation"]')]
  // Reads the computed style, so the test covers the stylesheet along with the class name.
  const dimmed = cards.filter((card) => getComputedStyle(card).opacity === '0.6')
  expect(dimmed).toHaveLength(state === 'approval-requested' ? 0 : cards.length)
})

test('reasoning opens each time that the agent begins to think, and stays open afterwards', async () => {
  // The duration is spread in only when there is one, since the prop's type doesn't name
  // undefined.
  const page = (isStreaming: boolean, duration?: number) => (
    <Reasoning isStreaming={isStreaming} {...(duration !== undefined && { duration })}>
      <ReasoningTrigger />
      <ReasoningContent>Hm</ReasoningContent>
    </Reasoning>
  )
  const screen = await render(page(true))
  const trigger = screen.getByRole('button')
  await expect.element(trigger).toHaveTextContent('Thinking...')
  // It stands open because it was mounted while thinking, so this click closes it. The end of the
  // thought then leaves it closed.
  await trigger.click()
  await expect.element(trigger).toHaveAttribute('aria-expanded', 'false')
  await screen.rerender(page(false, 4))
  await expect.element(trigger).toHaveTextContent('Thought for 4s')
  // The change back to thinking is what opens it again, despite the click before.
  await screen.rerender(page(true))
  // A duration of 0 counts as none, hence the plain label instead of one with 0 seconds.
  await screen.rerender(page(false, 0))
  await expect.element(trigger).toHaveAttribute('aria-expanded', 'true')
  await expect.element(trigger).toHaveTextContent('Reasoning')
})

test('a thought that was closed again is not drawn while it grows, and opens with its latest words', async () => {
  // Collects each text that really gets rendered, which the page itself couldn't tell while the
  // section is closed.
  const drawn: string[] = []
  const Words = ({ text }: { text: string }) => {
    drawn.push(text)
    return text
  }
  const page = (text: string, open: boolean) => (
    <Reasoning open={open}>
      <ReasoningContent>
        <Words text={text} />
      </ReasoningContent>
    </Reasoning>
  )
  const screen = await render(page('One', true))
  await screen.rerender(page('One, two', false))
  await screen.rerender(page('One, two, three', false))
  // The set ignores repeated draws of the same text: what counts is that neither of the longer
  // ones was drawn.
  expect(new Set(drawn)).toEqual(new Set(['One']))
  await screen.rerender(page('One, two, three', true))
  await expect.element(screen.getByText('One, two, three')).toBeVisible()
})

test('a tool shows its command apart from its other input, and an error in place of its output', async () => {
  // Four elements give three headings: the first input gives two and the error one, while the
  // empty input and the empty output draw nothing.
  const screen = await render(
    <>
      <ToolInput input={{ command: 'ls -l', timeout: 5 }} />
      <ToolInput input={{}} />
      <ToolOutput output="some lines" errorText="No such folder" />
      <ToolOutput output="" />
    </>,
  )
  const labels = [...screen.container.querySelectorAll('h4')].map(({ textContent }) => textContent)
  expect(labels).toEqual(['Command', 'Input', 'Error'])
  const blocks = [...screen.container.querySelectorAll('pre')].map(({ textContent }) => textContent)
  expect(blocks).toEqual(['ls -l', '{\n  "timeout": 5\n}', 'No such folder'])
})
