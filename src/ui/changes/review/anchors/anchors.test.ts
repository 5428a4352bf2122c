/*
 * Checks how a review comment finds its lines again after the text has changed, from the search
 * for quoted lines up to the annotation of whole view items. Small builders make files and a
 * three-line diff whose line numbers the expectations rely on. The later tests cover which
 * revision a comment belongs to, and how selected text or picked diff lines become a range and an
 * excerpt.
 */
import { expect, test } from 'vitest'
import type { ReviewItem } from '#common/reviews/review-item.ts'
import type { ItemDocuments } from '#ui/changes/code/code-documents.ts'
import { diffItemModel } from '#ui/changes/code/rows/diff-rows.ts'
import { wholeDocument } from '#ui/changes/code/rows/document-model.ts'
import type { CommentPlacement } from '../comment-placement.ts'
import { createItemAnnotator } from './annotate-items.ts'
import { excerptBetween, oneSidedRange, rangeOfSelection } from './comment-range.ts'
import { findMovedLines } from '#common/reviews/find-quoted-lines.ts'
import { isInRevision, placeComment, whyNotShown, type AnchoredComment } from './place-comment.ts'
import { revisionOfScope } from './shown-revision.ts'

const readFrom = (lines: readonly string[]) => (line: number) => lines[line - 1]
/**
 * `texts` is keyed by line number from 1. The other lines get numbered fillers that all differ, so
 * a quote can't match one by accident: filled(3, { 2: 'x' }) has fillers 1 and 3 around x.
 */
const filled = (count: number, texts: Record<number, string>) =>
  Array.from({ length: count }, (_, at) => texts[at + 1] ?? `const filler${at + 1} = 0`)

test.each([
  { name: 'the nearest of two places wins', at: [40, 3], startLine: 10, moved: 3 },
  { name: 'of two equally near places the upper one wins', at: [8, 12], startLine: 10, moved: 8 },
  { name: 'lines that are gone are nowhere', at: [], startLine: 10, moved: undefined },
])('$name', ({ at, startLine, moved }) => {
  const lines = filled(60, Object.fromEntries(at.map((line) => [line, 'return total(cart)'])))
  const comment = { quoted: ['return total(cart)'], startLine, endLine: startLine }
  expect(findMovedLines(comment, readFrom(lines), lines.length)?.startLine).toBe(moved)
})

// The bracket stands just once in this text and is still not found, so the refusal depends on what
// is quoted and not on how many matches there are.
test('a lone bracket stands in too many places to be recognised', () => {
  const comment = { quoted: ['    })'], startLine: 1, endLine: 1 }
  expect(findMovedLines(comment, readFrom(['a', '    })']), 2)).toBeUndefined()
})

const comment = (part: Partial<AnchoredComment> = {}): AnchoredComment => ({
  side: 'additions',
  startLine: 5,
  endLine: 5,
  quoted: ['const wanted = true'],
  scope: 'working',
  ...part,
})
const wholeFile = (lines: readonly string[]): ItemDocuments => ({
  kind: 'file',
  file: wholeDocument(lines.map((line) => `${line}\n`)),
})

/** Lines 10 to 12 of both sides, of which the middle one was changed. */
const hunk = {
  deletionStart: 10,
  deletionCount: 3,
  additionStart: 10,
  additionCount: 3,
  additionLines: 1,
  deletionLines: 1,
  hunkContent: [
    { type: 'context', lines: 1 },
    { type: 'change', deletions: 1, additions: 1 },
    { type: 'context', lines: 1 },
  ],
}
const partialDiff = diffItemModel({
  isPartial: true,
  type: 'change',
  deletionLines: ['before\n', 'const old = 1\n', 'after\n'],
  additionLines: ['before\n', 'const wanted = true\n', 'after\n'],
  hunks: [hunk],
} as never)

// The cases separate text that isn't read yet from text that has changed. While lines may be
// missing, a comment is `unloaded` and keeps its number, even if an equal line is in sight. Once
// everything is read it is `moved` to its match or `outdated` at the nearest line there is: 50
// becomes 20 in a file of 20 lines, and 200 becomes 12 in the diff. With `followed`, two equal
// lines at 9 and 14 leave it at 5, but a single one at 9 takes it.
test.each<{
  name: string
  comment: AnchoredComment
  documents: ItemDocuments
  partial?: boolean
  followed?: boolean
  expected: Partial<CommentPlacement>
}>([
  {
    name: 'a comment whose line still says the same stays',
    comment: comment(),
    documents: wholeFile(filled(20, { 5: 'const wanted = true' })),
    expected: { state: 'exact', endLine: 5 },
  },
  {
    name: 'a comment beyond what is read of a file waits for it',
    comment: comment({ startLine: 900, endLine: 900 }),
    documents: wholeFile(filled(500, {})),
    partial: true,
    expected: { state: 'unloaded', startLine: 900 },
  },
  {
    name: 'a comment on removed lines stands near them in a whole file',
    comment: comment({ side: 'deletions', startLine: 50, endLine: 52 }),
    documents: wholeFile(filled(20, {})),
    expected: { state: 'outdated', side: 'additions', startLine: 20 },
  },
  {
    name: 'a comment goes to no equal line while a diff has only other lines of the file',
    comment: comment(),
    documents: partialDiff,
    expected: { state: 'unloaded', startLine: 5 },
  },
  {
    name: 'a diff whose file is read shows a comment where its line went',
    comment: comment(),
    documents: { ...partialDiff, hasUnheldContext: false },
    expected: { state: 'moved', startLine: 11 },
  },
  {
    name: 'lines that a diff does not hold are not called outdated before they are read',
    comment: comment({ startLine: 200, endLine: 200, quoted: ['const elsewhere = 1'] }),
    documents: partialDiff,
    expected: { state: 'unloaded', startLine: 200 },
  },
  {
    name: 'a comment whose line is gone stands at the nearest one that is shown',
    comment: comment({ startLine: 200, endLine: 200, quoted: ['const elsewhere = 1'] }),
    documents: { ...partialDiff, partial: false },
    expected: { state: 'outdated', startLine: 12 },
  },
  {
    name: 'a comment that the back end keeps at its line goes to no other one that says the same',
    comment: comment(),
    documents: wholeFile(filled(20, { 5: 'changed', 9: 'const wanted = true', 14: 'const wanted = true' })),
    followed: true,
    expected: { state: 'outdated', startLine: 5 },
  },
  {
    name: 'its only place is found before the back end has looked',
    comment: comment(),
    documents: wholeFile(filled(20, { 9: 'const wanted = true' })),
    followed: true,
    expected: { state: 'moved', startLine: 9 },
  },
])('$name', ({ comment: given, documents, partial = false, followed = false, expected }) => {
  const placement = placeComment(given, documents, { showsWhole: documents.kind === 'file', partial, followed })
  // Compares just the fields that a case names, so a case can leave out those it isn't about.
  expect(placement).toMatchObject(expected)
})

const diffItem = { id: 'a', type: 'diff', fileDiff: {} } as never
/**
 * Each call makes a new annotator, because one remembers the items it has annotated and would
 * carry versions over from an earlier test.
 */
const annotate = (input: Partial<Parameters<ReturnType<typeof createItemAnnotator>>[0]>) =>
  createItemAnnotator()({
    items: [diffItem],
    fileOf: () => ({ path: 'a.ts', scope: 'working', pinned: false, baseRevision: null, partial: false }),
    documentsOf: () => partialDiff,
    wholeDiff: () => undefined,
    comments: [],
    draft: undefined,
    followed: new Set(),
    unfolded: new Set(),
    ...input,
  })

test('the whole text is read before a comment moves to an equal line', () => {
  const annotated = annotate({
    comments: [{ ...comment({ scope: { commit: 'a1' } }), id: 'c', path: 'a.ts', createdAt: 0 } as ReviewItem],
  })
  expect(annotated.places.get('c')?.placement).toMatchObject({ state: 'unloaded', startLine: 5 })
  // An unloaded comment puts its diff on this list, which tells the caller whose whole text to
  // fetch.
  expect(annotated.unread).toEqual([diffItem])
})

test('a comment that is written on the working copy keeps its line while a commit is shown that has an equal one', () => {
  const draft = { ...comment(), path: 'a.ts', excerpt: null, baseRevision: null }
  const lineIn = (scope: ReviewItem['scope']) => {
    const { draftPlace, movedDraft } = annotate({
      draft,
      fileOf: () => ({ path: 'a.ts', scope, pinned: false, baseRevision: null, partial: false }),
      documentsOf: () => wholeFile(filled(20, { 9: 'const wanted = true' })),
    })
    // The first number is where the draft is drawn, the second where it may be moved for good.
    // Both views draw it at 9, but the move is reported only if the draft's scope equals the
    // file's, so the commit yields undefined.
    return [draftPlace?.placement.startLine, movedDraft?.startLine]
  }
  expect([lineIn('working'), lineIn({ commit: 'a1' })]).toEqual([
    [9, 9],
    [9, undefined],
  ])
})

// `pinned` marks a view of one fixed revision. Unpinned, the working copy takes in comments on
// commits too; pinned to a1, the view refuses a comment on the working copy.
test('a comment on a commit stays with the working copy, and one on the working copy is of no single commit', () => {
  const onCommit = comment({ scope: { commit: 'a1' } })
  const working = { scope: 'working', pinned: false } as const
  const commit = { scope: { commit: 'a1' }, pinned: true }
  expect([isInRevision(onCommit, working), isInRevision(onCommit, commit)]).toEqual([true, true])
  expect([isInRevision(comment(), working), isInRevision(comment(), commit)]).toEqual([true, false])
  const later = ['b2', 'a1'].map((hash) => ({ hash, parents: [] }))
  // No pick stands for the whole list of commits and shows both comments. Picking b2 alone shows
  // neither: one is on a1, the other on no commit.
  const picks = [null, { oldest: 'b2', newest: 'b2' }]
  for (const item of [onCommit, comment()]) {
    const isShown = picks.map((pick) => isInRevision(item, revisionOfScope({ kind: 'commits', pick }, later)))
    expect(isShown).toEqual([true, false])
  }
  // Placed without any documents, so the reasons below come from the revision and not from the
  // text.
  const place = placeComment(comment(), undefined, { showsWhole: false, partial: false, followed: false })
  expect(whyNotShown(comment(), commit, place, undefined)).toBe('other-revision')
  expect(whyNotShown(comment(), { scope: null, pinned: true }, place, undefined)).toBe('revision-unknown')
})

test('text that ends at the start of a line is a comment on the lines above it', () => {
  const doc = { itemId: 'a', side: 'new' } as const
  const select = (line: number, column: number) => ({
    doc,
    anchor: { line, column },
    active: { line: 5, column: 3 },
  })
  expect(rangeOfSelection(select(8, 0), undefined)).toEqual({ side: 'additions', startLine: 5, endLine: 7 })
  // An endless position means the end of the file: a count of 20 lines caps it at 20, and without
  // a count there is no range to give.
  expect(rangeOfSelection(select(Infinity, Infinity), 20)?.endLine).toBe(20)
  expect(rangeOfSelection(select(Infinity, Infinity), undefined)).toBeUndefined()
})

test('a pick from a removed line down to an added one is a comment on the added lines, and quotes both', () => {
  // Replaces the hunk's content with three removed and three added lines, both numbered 10 to 12,
  // so that the layout decides which added lines a pick covers.
  const hunks = [{ ...hunk, hunkContent: [{ type: 'change', deletions: 3, additions: 3 }] }] as never
  const picked = { start: 11, side: 'deletions', end: 12, endSide: 'additions' } as const
  // Beside each other, the second removed line stands in the row of the second added one.
  expect(oneSidedRange(picked, hunks, true)).toEqual({ side: 'additions', startLine: 11, endLine: 12 })
  expect(oneSidedRange(picked, hunks, false)).toEqual({ side: 'additions', startLine: 10, endLine: 12 })
  const ends = [
    { side: 'deletions', line: 11 },
    { side: 'additions', line: 12 },
  ] as const
  const excerpt = excerptBetween({ hunks: [hunk] } as never, partialDiff, ends, true)
  expect(excerpt).toEqual(['-const old = 1', '+const wanted = true', ' after'])
  const far = [ends[0], { side: 'additions', line: 30 }] as const
  expect(excerptBetween({ hunks: [hunk] } as never, partialDiff, far, true)).toBeNull()
})
