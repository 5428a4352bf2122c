/*
 * Checks the way from marked text to resolved text without a repository. Literal conflict texts go
 * through `parseConflictMarkers`, and the markers found are then assembled, built into file
 * resolutions or held against a list of chunks. The last two tests turn to files renamed on both
 * sides, from the index entries to the answer that chooses a name.
 */
import { expect, test } from 'vitest'
import { validateChunkResolutions } from '../checks/check-answer.ts'
import { assembleResolvedContent, buildFileResolution } from './build-resolution.ts'
import type { ChunkResolution, FileConflict } from './conflict.ts'
import { parseConflictMarkers, type SideTexts } from './parse-markers.ts'
import { detectRenameRename, parseRenameChoice } from './rename-conflict.ts'

/**
 * With one line a side this makes five lines, and no base section.
 */
const block = (ours: string, theirs: string) => `<<<<<<< ours\n${ours}\n=======\n${theirs}\n>>>>>>> theirs`

// `toMatchObject` lets a case name only the fields it is about, but the number of blocks has to
// agree.
test.each<{ name: string; text: string; sides?: SideTexts; expected: object }>([
  {
    name: 'the lines around a block stop at its neighbours',
    text: `a\n${block('1', '2')}\nb\n${block('3', '4')}\n`,
    expected: [
      { startLine: 1, endLine: 5, ours: '1', theirs: '2', base: null, contextBefore: 'a', contextAfter: 'b' },
      { startLine: 7, contextBefore: 'b', contextAfter: '' },
    ],
  },
  {
    name: 'longer markers hold shorter ones, and the base stands apart',
    text: '<<<<<<<<< x\n=======\n||||||||| base\nold\n=========\nb\n>>>>>>>>> y',
    expected: [{ ours: '=======', base: 'old', theirs: 'b' }],
  },
  {
    name: 'an underlined heading is told from the line between the sides',
    text: block('Title\n=======', 'Name\n======='),
    sides: { ours: 'Title\r\n=======\r\n', theirs: 'Name\n=======\n' },
    expected: [{ ours: 'Title\n=======', theirs: 'Name\n=======' }],
  },
])('$name', ({ text, sides, expected }) => {
  expect(parseConflictMarkers(text, sides)).toMatchObject(expected)
})

test('a block that is not whole is refused', () => {
  // The opening marker has index 1, and the message counts from 1. The next text does have an end,
  // so it fails later, when the block is split into its sides.
  expect(() => parseConflictMarkers('a\n<<<<<<< x\n=======')).toThrow('The conflict at line 2 has no end.')
  expect(() => parseConflictMarkers('<<<<<<< x\n>>>>>>> y')).toThrow('has no line between its two sides')
})

const conflictOf = (rawContent: string): FileConflict => ({
  filePath: 'a',
  type: 'text',
  markers: parseConflictMarkers(rawContent),
  rawContent,
})

test('decisions take the place of their blocks, and one for nothing leaves no line', () => {
  const { markers, rawContent } = conflictOf(`a\n${block('1', '2')}\n${block('3', '4')}\n`)
  // Given in reverse, so the test fails if chunks are matched by position instead of
  // `markerIndex`.
  const chunks: ChunkResolution[] = [
    { markerIndex: 1, strategy: 'theirs' },
    { markerIndex: 0, strategy: 'merged', content: '' },
  ]
  // The pieces are 'a', '4' and the empty text after the final newline; the empty decision for the
  // first block adds none.
  expect(assembleResolvedContent(rawContent, markers, chunks)).toBe('a\n4\n')
  // Only the chunk for marker 0 is passed, so the second block has no decision.
  expect(() => assembleResolvedContent(rawContent, markers, [chunks[1]!])).toThrow('chunk for markerIndex 1.')
})

test('one side for a file keeps what git merged, and a deletion names the side that made it', () => {
  const text = buildFileResolution(conflictOf(`a\n${block('1', '2')}\n`), [], { fileStrategy: 'ours', confidence: 1 })
  // The block has no base section, so its single marker counts as one without a base.
  expect(text).toMatchObject({ strategy: 'take-ours', content: 'a\n1\n', rawSignals: { markersWithMissingBase: 1 } })
  // The text 'x' holds no markers, which is why taking a side yields no chunks below.
  const gone: FileConflict = { ...conflictOf('x'), type: 'delete-modify', deletedBy: 'theirs' }
  const decide = (fileStrategy: 'ours' | 'theirs') => buildFileResolution(gone, [], { fileStrategy, confidence: 1 })
  expect([decide('theirs').strategy, decide('ours')]).toMatchObject(['deleted', { strategy: 'take-ours', chunks: [] }])
})

test('a list of decisions must be whole, and hold no markers but lines that a side has', () => {
  const conflict = conflictOf(`${block('Title\n--', 'b')}\n${block('3', '4')}\n`)
  // Set after parsing: within the raw text this line would be taken for the one between the two
  // sides.
  conflict.markers[0]!.ours = 'Title\n======='
  const check = (...chunks: ChunkResolution[]) => {
    const result = validateChunkResolutions(chunks, conflict)
    return result.valid ? [] : result.issues.map(({ message }) => message)
  }
  const merged = (content: string): ChunkResolution => ({ markerIndex: 0, strategy: 'merged', content })
  const second: ChunkResolution = { markerIndex: 1, strategy: 'ours' }
  // The content has a line that looks like a separator, but `ours` has the very same line, so it
  // passes.
  expect(check(merged('Title\n======='), second)).toEqual([])
  // Both chunks name marker 0, which makes one duplicate and leaves marker 1 without a decision.
  expect(check(merged('x\n<<<<<<< a'), merged(''))).toEqual([
    'Duplicate markerIndex 0.',
    'Missing resolution for marker 1.',
    'Marker 0: resolved content contains conflict marker "<<<<<<< a".',
  ])
})

test('only two names for one file of one kind leave a name to choose', () => {
  // The computed key replaces one of the three nulls, so each entry is present in a single stage.
  const entry = (path: string, stage: 1 | 2 | 3, mode = '100644') => ({
    path,
    stages: { stage1: null, stage2: null, stage3: null, [`stage${stage}`]: mode },
  })
  const [base, ours, theirs] = [entry('a', 1), entry('b', 2), entry('c', 3)]
  expect(detectRenameRename([base, ours, theirs])).toMatchObject({ basePath: 'a', oursPath: 'b', theirsPath: 'c' })
  // Each list breaks the pattern in one way: a second path in stage 1, a second path in stage 2,
  // different modes for the two new names, and new names that share a mode other than the base's.
  const others = [
    [base, ours, theirs, entry('d', 1)],
    [base, ours, theirs, entry('d', 2)],
    [base, ours, entry('c', 3, '100755')],
    [base, entry('b', 2, '160000'), entry('c', 3, '160000')],
  ]
  expect(others.map(detectRenameRename)).toEqual([undefined, undefined, undefined, undefined])
})

test('the choice of a name is one of the two, whatever stands around it', () => {
  const parse = (text: string) => parseRenameChoice(text, ['b', 'c'])
  // The object is found between other words, and a description of blanks comes to nothing.
  expect(parse('Here: {"path": "b", "confidence": 1, "description": " "}.')).toEqual({ path: 'b', confidence: 1 })
  expect(parse('```json\n{"path": "c", "confidence": 0.5, "description": " x "}\n```')).toMatchObject({
    description: 'x',
  })
  // Each text is paired with a part of its message: an array is refused although it holds an
  // object, then a path that is neither name, then a confidence above 1.
  const refused = {
    '[{"path": "b"}]': 'Model response must be a JSON object.',
    '{"path": "a", "confidence": 1}': 'Field "path" must be exactly one of: "b", "c".',
    '{"path": "b", "confidence": 2}': 'Field "confidence"',
  }
  for (const [text, message] of Object.entries(refused)) expect(() => parse(text)).toThrow(message)
})
