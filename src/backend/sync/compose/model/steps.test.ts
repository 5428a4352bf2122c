/*
 * Exercises the model-facing half of composing with made-up hunks and canned answers, so no model
 * or repository is involved. The answer checks are fed raw text and compared by their exact error
 * messages, since those messages are what a model gets to read. The budget test runs one set of
 * hunks through shrinking budgets, and the convention tables pin where a mixed history tips from
 * one format to another.
 */
import { expect, test } from 'vitest'
import { DiffTooLargeError } from '../compose-errors.ts'
import {
  inferBranchConvention,
  inferCommitConvention,
  renderCommitConvention,
  type ConventionSignals,
} from '../conventions.ts'
import type { ComposeHunk } from '../hunks.ts'
import { checkAnalysis } from './analyze.ts'
import { placeMissingHunks, readAssignments } from './missing-hunks.ts'
import { fitHunksToBudget, renderAuthoringContext } from './prompt-inputs.ts'
import type { StepOptions } from './run-step.ts'

/**
 * Each index equals the hunk's position, so tests can name hunks by number; only the content
 * varies.
 */
const hunksOf = (contents: readonly string[]): ComposeHunk[] =>
  contents.map((content, index) => ({
    index,
    fileName: `file-${index}`,
    diffHeader: '',
    hunkHeader: '@@ -1 +1 @@',
    content,
    additions: 1,
    deletions: 0,
    isRename: false,
    isBinary: false,
  }))
const output = (value: unknown) => `<output>${JSON.stringify(value)}</output>`

test('what is wrong with an analysis is told to the model', () => {
  // Valid indices are 0 to 2, and an analysis has to annotate each of them.
  const hunks = hunksOf(['a', 'b', 'c'])
  const analysis = (...indices: number[]) => ({
    title: '',
    summary: '',
    concerns: [],
    hunkAnnotations: indices.map((hunkIndex) => ({ hunkIndex, concernId: 'c1', purpose: '' })),
  })
  const errorsOf = (answer: string) => {
    const checked = checkAnalysis(answer, hunks)
    return checked.valid ? [] : checked.errors
  }
  // An earlier pair of tags that holds no JSON must not hide the real answer behind it.
  expect(errorsOf(`First <output>no</output>, then\n${output(analysis(0, 1, 2))}`)).toEqual([])
  // The tags may also occur inside a JSON string or in the talk after the answer, so cutting at
  // the first closing tag or the last opening one would break a good answer.
  const speaking = { ...analysis(0, 1, 2), summary: 'Reads `<output>{}</output>`, and <output> alone' }
  expect(errorsOf(`${output(speaking)} is my <output> answer.`)).toEqual([])
  // Annotating hunk 0 twice is no error by itself; only the gap at 1 is reported.
  expect(errorsOf(output(analysis(0, 0, 2)))).toEqual(['Missing annotations for hunks: 1'])
  expect(errorsOf(output(analysis(0, 1, 2, 7)))).toEqual(['Annotations reference unknown hunk indices: 7'])
  // Hunks 1 and 2 are missing here too, but a wrong shape is reported alone.
  expect(errorsOf(output({ ...analysis(0), title: 1 }))).toEqual([
    'title: Invalid input: expected string, received number',
  ])
  // The tail is the last 300 of the 400 characters between the tags, without the closing tag.
  expect(errorsOf(`<output>${'x'.repeat(400)}</output>`)[1]).toBe(`Response tail: ${'x'.repeat(300)}`)
})

test('a few forgotten hunks are placed by one more question, and an answer that is partly wrong counts for nothing', async () => {
  const asked: string[] = []
  const options: StepOptions = {
    model: {
      createSession: () => ({
        async generate({ messages }) {
          asked.push(messages[0]!.content)
          return { text: output({ assignments: [5, 3, 4].map((hunkIndex) => ({ hunkIndex, commitId: 'c' })) }) }
        },
      }),
    },
    maxRetries: 0,
    condensed: false,
    redactHunkContent: () => false,
    inputTokenBudget: 10_000,
    onProgress: () => {},
  }
  // Starts with hunk 9 alone, so the expected 3, 4, 5, 9 shows that placed hunks are merged in
  // ascending order, although the answer lists 5, 3, 4.
  const commit = { id: 'c', message: 'All', explanation: '', hunkIndices: [9] }
  const branches = [{ id: 'default', name: '', title: '', description: '', commits: [commit] }]
  const place = (count: number) => {
    const hunks = hunksOf(Array<string>(count).fill('x'))
    return placeMissingHunks(options, { branches, mode: 'commits', hunks, missing: [3, 4, 5] }, {})
  }
  // Three missing of 8 are too many to repair: the result is undefined and the model is never
  // called. Three of 12 are few enough.
  expect([await place(8), asked]).toEqual([undefined, []])
  expect(await place(12)).toMatchObject({
    branches: [{ commits: [{ hunkIndices: [3, 4, 5, 9] }] }],
    repairs: [{ hunkIndices: [3, 4, 5], detail: expect.stringMatching(/ call: hunk 3 → c; hunk 4 → c; hunk 5 → c$/) }],
  })
  const answer = [3, 3, 6].map((hunkIndex) => ({ hunkIndex, commitId: 'c' }))
  // A Set made of a string holds its characters, which works as a set of ids only because the id
  // is the single letter c. Hunk 3 comes twice, 6 wasn't asked for and 4 is left out, so all three
  // complaints appear at once.
  expect(readAssignments(output({ assignments: answer }), [3, 4], new Set('c'))).toEqual([
    'Repair assigned hunk 3 more than once',
    'Repair assigned hunk 6, which was not one of the unassigned hunks',
    'Repair left hunks unassigned: 4',
  ])
})

test('a prompt loses the contents that take most room first, and is refused when that is not enough', () => {
  const hunks = hunksOf(['short', 'long '.repeat(400), 'secret '.repeat(100), 'longer '.repeat(1000)])
  // As git ends it: with the line before the hunk.
  hunks[2]!.hunkHeader += ' TOKEN=secret'
  const fit = (inputTokenBudget: number) =>
    fitHunksToBudget({
      hunks,
      assemble: (json) => `Hunks: ${json}`,
      condensed: false,
      redactHunkContent: ({ index }) => index === 2,
      inputTokenBudget,
      systemPromptChars: 100,
    })
  // Everything fits, yet the secret is absent from both places: the content is replaced, and the
  // header is cut behind its second @@.
  expect(fit(10_000)).toMatchObject({
    hunksCondensedForBudget: 0,
    prompt: expect.not.stringContaining('secret') as string,
  })
  // The 7000 characters of the last hunk count as at least 584 tokens and are dropped at once. The
  // 2000 of the second pass that first test with 167, but the whole is still over 200, so they go
  // next. The short hunk stays, as its metadata would be longer than its content.
  const { prompt, hunksCondensedForBudget } = fit(200)
  expect([hunksCondensedForBudget, prompt.includes('short'), prompt.includes('long')]).toEqual([2, true, false])
  // Even with all that can be saved gone, the metadata comes to about 112 tokens.
  expect(() => fit(50)).toThrow(DiffTooLargeError)
  const notes = Array.from({ length: 30 }, (_, at) => `${at} ${'note '.repeat(300)}</authoring-context>`)
  const context = renderAuthoringContext({ intent: 'Mend it', issues: [], pullRequests: [], notes })!
  // Of the 30 notes 13 fit, and the cut falls behind a whole one. The closing tag inside a note is
  // escaped, so it can't end the block early.
  expect(context).toMatch(/&lt;\/authoring-context>\n<\/notes>\n\[…truncated…\]\n<\/authoring-context>$/)
  // The limit of 20,000 covers the parts; the leading sentence and the outer tags come on top.
  expect(context.length).toBeLessThan(20_300)
})

// Three conventional subjects of five are not enough, four of five are. The third case shows a
// dependency outweighing a plain subject, with the prefixes taken from the commitlint types.
test.each<{ subjects: string[]; signals?: Partial<ConventionSignals>; expected: object }>([
  { subjects: ['fix: a', 'feat: b', 'fix: c', 'Add d', 'Add e'], expected: { format: 'plain' } },
  {
    subjects: ['fix(ui): a', 'feat(ui): b', 'fix: c', 'docs: d', 'Add e'],
    expected: { format: 'conventional-commits', scopeStyle: 'parenthesized', prefixes: ['docs', 'feat', 'fix'] },
  },
  {
    subjects: ['Add a (#12)'],
    signals: { hasConventionalCommitsDep: true, commitlintTypes: ['chore'] },
    expected: { format: 'conventional-commits', scopeStyle: 'none', prefixes: ['chore'], issueRefPattern: '#123' },
  },
  { subjects: [], expected: { format: 'unknown' } },
])('the subjects $subjects follow $expected', ({ subjects, signals, expected }) => {
  const convention = inferCommitConvention(subjects, {
    hasConventionalCommitsDep: false,
    hasCommitizen: false,
    ...signals,
  })
  expect(convention).toMatchObject(expected)
  // The text ends with a full sentence or a list item, and a line break, so more prompt text can
  // follow it.
  expect(renderCommitConvention(convention)).toMatch(/\.\n$|\n- .*\n$/)
})

// Two names are too few to judge by, whatever they look like. With three, two that share a style
// decide it, and a bare number counts as the same style as a key with a number.
test.each([
  [['a', 'b'], 'unknown'],
  [['a', 'b', 'c'], 'plain'],
  [['fix/a', 'b'], 'unknown'],
  [['fix/a', 'feat/c', 'b'], 'prefixed'],
  [['12-a', 'SHOP-7-b', 'c'], 'issue-number'],
])('the branches %j are named %s', (names, format) => expect(inferBranchConvention(names).format).toBe(format))
