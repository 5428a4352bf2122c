/*
 * Renders sample transcripts and approvals in a real browser and saves a screenshot of each in
 * light and dark mode. The first half of the code is sample data: an edit, a command, a question
 * and a plan, which `pages` combines into named transcripts. One parametrised test draws each page
 * in each mode, and a second one steps through two pending approvals. The assertions are few, and
 * the images are not compared with earlier ones here, so a change in looks has to be seen by eye.
 */
import { beforeEach, expect, test } from 'vitest'
import { render } from 'vitest-browser-react'
import { page } from 'vitest/browser'
import type { PendingApproval } from '#common/approvals/approval.ts'
import type { ApprovalFacts } from '#common/approvals/facts.ts'
import { pageAtRest } from '#ui/components/testing/page-at-rest.ts'
import '#ui/shell/theme/base.css'
import type { ElicitationRequestEntry, TranscriptEntry } from '../stream/entries.ts'
import { SessionApprovals } from './approvals/session-approvals.tsx'
import { callOf, folder, requestOf, sessionId, TestPage, TestTranscript } from './testing/test-transcript.tsx'

// Every kind of row in both modes, to look at: .cache/screenshots/requests-….png

const oldText = `import { readCart } from './cart.ts'

/** What the person pays. */
export function totalOf(cart: Cart): number {
  let total = 0
  for (const item of cart.items) {
    total += item.price
  }
  return total
}

export const isEmpty = (cart: Cart) => cart.items.length === 0
`
/**
 * Differs from `oldText` in the doc comment and in the body of `totalOf`, with equal lines around
 * and between, so the diff has both changed and unchanged parts to draw.
 */
const newText = `import { readCart } from './cart.ts'

/** What the person pays, in cents. */
export function totalOf(cart: Cart): number {
  return cart.items.reduce((total, item) => total + item.price * item.count, 0)
}

export const isEmpty = (cart: Cart) => cart.items.length === 0
`
/**
 * `as const` keeps literals such as 'edit' and 'diff' from widening to string, but makes `content`
 * read-only. That is why the pages below copy it with `[...edit.content]` before they pass it on.
 */
const edit = {
  toolCallId: 'edit',
  title: `Edit ${folder}/src/total.ts`,
  kind: 'edit',
  content: [{ type: 'diff', path: `${folder}/src/total.ts`, oldText, newText }],
} as const

/**
 * Used for several requests, each of which overrides `toolCallId`; the id must differ within a
 * page, because it ties a request to its call.
 */
const command = {
  toolCallId: 'push',
  title: 'git push --force-with-lease origin fix/cart-total',
  kind: 'execute',
  rawInput: {
    command: 'git push --force-with-lease origin fix/cart-total',
    description: 'Publish the rebased branch',
  },
} as const

/**
 * Has symbols, indentation and aligned columns, which the terminal output has to keep.
 */
const failedOutput = `> shop@1.4.0 test
> vitest run

 ❯ src/total.test.ts (3 tests | 1 failed) 12ms
   × the total counts each item 4ms
     → expected 30 to be 45

 Test Files  1 failed (1)
      Tests  1 failed | 2 passed (3)`

/**
 * Builds an open question with one single choice, whose last option has no description. `more` is
 * spread last, so a field given there replaces the default whole: passing `questions` drops the
 * one about prices rather than adding to it.
 */
const question = (more: Partial<ElicitationRequestEntry>): ElicitationRequestEntry => ({
  type: 'elicitation_request',
  id: 'question',
  sessionId,
  requestId: 'question',
  message: '',
  resolved: false,
  questions: [
    {
      question: 'How shall prices be stored?',
      multiSelect: false,
      options: [
        {
          label: 'Whole cents',
          value: 'cents',
          description: 'No rounding errors, and every reader has to divide by 100.',
        },
        { label: 'Decimal text', value: 'decimal', description: 'Exact for every currency, and slower to add up.' },
        { label: 'Floating point', value: 'float' },
      ],
    },
  ],
  ...more,
})

/**
 * Mixes a heading, a numbered list, inline code and bold text, so that the page shows how a plan's
 * Markdown is drawn.
 */
const plan = `## Count each item

1. Read \`count\` in \`totalOf\`
2. Add a test for two items of the same kind
3. Change the **invoice** as well, which has its own sum

No price in the database changes.`

/**
 * The key names both the test and its screenshot. `opens` lists the buttons to click before the
 * picture is taken, by the name that the page shows: the edit is titled with the full folder but
 * is opened as "Edit src/total.ts". The long output is computed without chance or time, so each
 * run draws the same 3000 lines, from "f4240 Change 3000" down to "Change 1". In the subagent
 * page, `parentToolCallId` places calls under the agent's row, while the later ones stand beside
 * it.
 */
const pages: Record<string, { entries: readonly TranscriptEntry[]; opens?: readonly string[] }> = {
  'permission-diff': {
    entries: [
      callOf({ ...edit, content: [...edit.content], status: 'pending' }),
      requestOf({ ...edit, content: [...edit.content] }),
    ],
  },
  'permission-command': {
    entries: [
      requestOf(command),
      requestOf({
        toolCallId: 'fetch',
        title: 'Fetch the docs',
        kind: 'fetch',
        rawInput: { url: 'https://example.com/docs', prompt: 'How are totals rounded?' },
      }),
      requestOf({ ...command, toolCallId: 'a' }, { resolved: true, selectedOptionId: 'yes' }),
      requestOf({ ...command, toolCallId: 'b' }, { resolved: true, selectedOptionId: 'no' }),
      requestOf({ ...command, toolCallId: 'c' }, { resolved: true, abandoned: true }),
    ],
  },
  question: { entries: [question({})] },
  questions: {
    entries: [
      question({
        message: 'Two things before I begin.',
        questions: [
          {
            question: 'Which shops are meant?',
            multiSelect: true,
            options: ['Europe', 'Japan', 'Brazil'].map((label) => ({ label, value: label })),
          },
          { question: 'What is the new name?', multiSelect: false, options: [], optional: true },
        ],
      }),
      question({
        id: 'b',
        requestId: 'b',
        resolved: true,
        outcome: 'answered',
        answers: { 'How shall prices be stored?': 'Whole cents' },
      }),
      question({ id: 'c', requestId: 'c', resolved: true, outcome: 'abandoned' }),
    ],
  },
  plan: {
    entries: [
      callOf({ toolCallId: 'plan', kind: 'switch_mode', title: 'Ready to code?', rawInput: { plan } }),
      requestOf(
        { toolCallId: 'plan', kind: 'switch_mode', title: 'Ready to code?', rawInput: { plan } },
        {
          options: [
            { optionId: 'auto', name: 'Yes, and accept edits', kind: 'allow_always' },
            { optionId: 'yes', name: 'Yes, and ask before edits', kind: 'allow_once' },
            { optionId: 'no', name: 'No, keep planning', kind: 'reject_once' },
          ],
        },
      ),
    ],
  },
  tools: {
    opens: ['Edit src/total.ts', 'npm test'],
    entries: [
      {
        type: 'assistant',
        id: 'a',
        sessionId,
        content: [{ type: 'text', text: 'I’ll look at how the total is made.' }],
      },
      callOf({ toolCallId: 'r1', title: `Read ${folder}/src/total.ts`, kind: 'read' }),
      callOf({ toolCallId: 'r2', title: `Read ${folder}/src/cart.ts`, kind: 'read' }),
      callOf({ toolCallId: 's1', title: 'grep -rn "totalOf"', kind: 'search' }),
      {
        type: 'assistant',
        id: 'b',
        sessionId,
        content: [{ type: 'text', text: 'It adds each item once, whatever its count.' }],
      },
      callOf({ ...edit, content: [...edit.content] }),
      { type: 'assistant', id: 'c', sessionId, content: [{ type: 'text', text: 'Now the tests.' }] },
      callOf({
        toolCallId: 'test',
        title: 'npm test',
        kind: 'execute',
        status: 'failed',
        exitCode: 1,
        rawInput: { command: 'npm test', description: 'Run the tests' },
        terminalOutput: failedOutput,
      }),
      { type: 'assistant', id: 'd', sessionId, content: [{ type: 'text', text: 'One is left.' }] },
      callOf({
        toolCallId: 'run',
        title: 'npm run build',
        kind: 'execute',
        status: 'in_progress',
        rawInput: { command: 'npm run build' },
      }),
    ],
  },
  'long-output': {
    opens: ['git log'],
    entries: [
      callOf({
        toolCallId: 'log',
        title: 'git log --oneline',
        kind: 'execute',
        rawInput: { command: 'git log --oneline' },
        terminalOutput: Array.from(
          { length: 3000 },
          (_, index) => `${(index * 7919 + 1_000_000).toString(16)} Change ${3000 - index}`,
        ).join('\n'),
      }),
    ],
  },
  subagent: {
    opens: ['Find every sum'],
    entries: [
      callOf({
        toolCallId: 'agent',
        title: 'Find every sum',
        isSubagent: true,
        status: 'in_progress',
        rawInput: { prompt: 'Find **every** place that adds up prices.', subagent_type: 'Explore' },
      }),
      callOf({ toolCallId: 'inner', parentToolCallId: 'agent', title: 'grep -rn "price +"', kind: 'search' }),
      callOf({ ...command, toolCallId: 'inner-2', parentToolCallId: 'agent', status: 'pending' }),
      requestOf({ ...command, toolCallId: 'inner-2' }),
      { type: 'assistant', id: 'x', sessionId, content: [{ type: 'text', text: 'Two more.' }] },
      callOf({ toolCallId: 'c1', title: `Read ${folder}/a.ts`, kind: 'read' }),
      callOf({ ...command, toolCallId: 'c2', status: 'pending' }),
      requestOf({ ...command, toolCallId: 'c2' }),
    ],
  },
}

const modes = ['light', 'dark'] as const
// Set before each test, so the pictures have one size and their lines break at the same places.
beforeEach(() => page.viewport(800, 900))

// Pairs each page with each mode, so the eight pages make sixteen tests, and a new entry in
// `pages` is covered without further work.
test.each(Object.keys(pages).flatMap((name) => modes.map((mode) => ({ name, mode }))))(
  '$name draws in $mode',
  async ({ name, mode }) => {
    // Assigning `className` replaces the mode that the test before has left on the root element.
    document.documentElement.className = mode
    // The name comes from the keys of `pages`, so the entry exists.
    const { entries, opens = [] } = pages[name]!
    const screen = await render(<TestTranscript entries={entries} />)
    // Clicked one after the other, since opening a section can move the rows below it. A name that
    // matches no button fails the test here.
    for (const title of opens) await screen.getByRole('button', { name: title }).click()
    // Waits for the page to settle, since a picture taken earlier could catch a section half open.
    await pageAtRest()
    expect(screen.container.textContent).not.toBe('')
    // The path starts from this test's folder; five steps up lead out of `src` to the root of the
    // project.
    await page.screenshot({ path: `../../../../../.cache/screenshots/requests-${name}-${mode}.png` })
  },
)

/**
 * Takes `kind` from the facts, so that the two can't disagree. The id serves as `createdAt` as
 * well, which puts '1' before '2' when compared as text.
 */
const approvalOf = (id: string, facts: ApprovalFacts): PendingApproval => ({
  id,
  status: 'pending',
  kind: facts.kind,
  facts,
  summary: '',
  requesterSessionId: sessionId,
  requesterSessionName: 'Count items',
  requesterTaskId: null,
  requesterTaskName: 'Wrong totals',
  createdAt: id,
})

test.each(modes)('approvals draw in %s', async (mode) => {
  document.documentElement.className = mode
  // Two approvals of different kinds, which is the least that gives the "Next request" button
  // somewhere to go.
  const approvals = [
    approvalOf('1', {
      kind: 'sync-apply',
      placeName: 'shop on fix/cart-total',
      syncType: 'rebase',
      onto: 'main',
      pushAfterUpdate: true,
      risk: { reason: 'dropped-commits', droppedCommits: 2 },
    }),
    approvalOf('2', { kind: 'terminal-command', command: 'npm run dev', placeName: 'shop', reason: 'asks' }),
  ]
  // The page gets its approvals through the agent's `listPendingApprovals`, so they arrive after
  // the first drawing and the test has to wait for them.
  const screen = await render(
    <TestPage agent={{ listPendingApprovals: async () => approvals }}>
      <main style={{ padding: 24, maxWidth: '46rem' }}>
        <SessionApprovals sessionId={sessionId} focusNext={undefined} />
      </main>
    </TestPage>,
  )
  // Waiting for this text makes sure that the list has loaded before the first picture, and that
  // the first approval is the one shown.
  await expect.element(screen.getByText('Rebase shop on fix/cart-total onto main')).toBeVisible()
  await page.screenshot({ path: `../../../../../.cache/screenshots/requests-approval-${mode}.png` })
  await screen.getByRole('button', { name: 'Next request' }).click()
  await expect.element(screen.getByText('Run npm run dev in shop')).toBeVisible()
  // The second approval is the last, so there is nothing further to step to.
  await expect.element(screen.getByRole('button', { name: 'Next request' })).toBeDisabled()
  // The button has just changed its state, so the page must settle again before the second
  // picture.
  await pageAtRest()
  await page.screenshot({ path: `../../../../../.cache/screenshots/requests-approval-2-${mode}.png` })
})
