/*
 * Checks the parser on a note written here, and the lookup of unread notes on the real changelog
 * folder. The latter ties the tests to the repository: the version in package.json needs a note,
 * and the last cases expect one for 0.1.0 but none after it up to 0.1.5.
 */
import { readFileSync } from 'node:fs'
import { expect, test } from 'vitest'
import { findNewestNote } from './notes.ts'
import { parseChangelogPillars, readNoteHead } from './parse-changelog.ts'

test('highlights lead to the themes of their note, three at most', () => {
  // 'old' matches no theme and is dropped, the next three links are kept, and the last one falls
  // to the limit of three. The repeated heading gets the suffix -2.
  const note = [
    '# v1.0.0 — 2027-01-02',
    '## Highlights',
    ...['old', 'pillar-boards', 'pillar-boards-2', 'pillar-keys', 'pillar-boards'].map((id) => `- [${id}](#${id})`),
    '## Features',
    '### Boards',
    '### Boards',
    '### Keys',
    '## Fixes',
    '### Not a theme',
  ].join('\n')
  const { body, highlights, pillars, pillarLineIds } = parseChangelogPillars(note)
  expect(pillars.map(({ id }) => id)).toEqual(['pillar-boards', 'pillar-boards-2', 'pillar-keys'])
  expect(highlights.map(({ pillarId }) => pillarId)).toEqual(['pillar-boards', 'pillar-boards-2', 'pillar-keys'])
  // The keys count from 1 and refer to the body without its highlights, not to the note.
  expect([...pillarLineIds.keys()].map((line) => body.split('\n')[line - 1])).toEqual([
    '### Boards',
    '### Boards',
    '### Keys',
  ])
  // Carriage returns survive when there is no highlights block.
  expect(parseChangelogPillars('## Fixes\r\n- One').body).toBe('## Fixes\r\n- One')
})

test('this version has a note', () => {
  const root = new URL('../../../../', import.meta.url)
  const { version } = JSON.parse(readFileSync(new URL('package.json', root), 'utf8')) as { version: string }
  expect(readNoteHead(readFileSync(new URL(`changelog/v${version}.md`, root), 'utf8'))?.version).toBe(version)
})

test.each([
  ['0.0.9', '0.1.5', '0.1.0'],
  // A version without a note shows no old one as news.
  ['0.1.0', '0.1.5', undefined],
])('who comes from %s to %s reads the note of %s', (since, upTo, version) => {
  expect(findNewestNote({ since, upTo })).toBe(version)
})
