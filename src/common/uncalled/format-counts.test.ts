/*
 * Runs both formatters over one set of counts in their short and worded forms.
 */
import { expect, test } from 'vitest'
import { formatAheadBehind, formatFileChangeCounts } from './format-counts.ts'

test('counts of files and commits, short and in words', () => {
  const files = { added: 2, changed: 0, deleted: 1 }
  const state = { ahead: 2, behind: 0 }
  // With `missing` the numbers go but the arrow stays; the empty separator avoids a space where
  // the behind side is blank.
  expect([
    formatFileChangeCounts(files),
    formatFileChangeCounts(files, { compact: true }),
    formatFileChangeCounts(files, { expand: true, separator: ', ' }),
    formatAheadBehind({ state }),
    formatAheadBehind({ state, missing: true }, { separator: '' }),
    formatAheadBehind({ state }, { expand: true, upstream: 'origin/main' }),
  ]).toEqual(['+2 ~0 -1', '+2 -1', '2 files added, 1 file deleted', '0↓ 2↑', '↑', '2 commits ahead of origin/main'])
})
