/*
 * Checks which rows and line numbers a diff model offers, once when both texts are known in full
 * and once when just a hunk is.
 */
import { parseDiffFromFile } from '@pierre/diffs'
import { expect, test } from 'vitest'
import { buildFileDiff } from '../patch/file-diffs.ts'
import { diffItemModel } from './diff-rows.ts'

/**
 * `changed` counts from 1, and 0 matches no line, so `lines(20, 0)` is the text before the change.
 */
const lines = (count: number, changed: number) =>
  Array.from({ length: count }, (_, at) => `${at + 1 === changed ? 'new' : 'line'} ${at + 1}\n`).join('')

test('a whole diff has its rows outside of the hunks too, and a partial one only those of git', () => {
  const whole = diffItemModel(
    parseDiffFromFile({ name: 'a', contents: lines(20, 0) }, { name: 'a', contents: lines(20, 10) }, { context: 3 }),
  )
  expect(whole.rows.filter((row) => 'gap' in row).map((row) => 'newLine' in row && row.newLine)).toEqual([
    1, 2, 3, 4, 5, 6, 14, 15, 16, 17, 18, 19, 20,
  ])
  expect(whole.new).toMatchObject({ lineCount: 20, finalEol: true })
  const hunks = [{ header: '@@ -9,3 +9,2 @@', body: ' line 9\n-line 10\n line 11' }]
  const partial = diffItemModel(
    buildFileDiff({ path: 'a', status: 'modified', additions: 0, deletions: 1, hunks }, 'working')!,
  )
  expect(partial.rows).toEqual([
    { kind: 'context', oldLine: 9, newLine: 9 },
    { kind: 'deletion', oldLine: 10 },
    { kind: 'context', oldLine: 11, newLine: 10 },
  ])
  expect(partial).toMatchObject({ hasUnheldContext: true, partial: true })
  expect([partial.new.lineText(10), partial.new.lineText(11), partial.new.lineCount]).toEqual([
    'line 11',
    undefined,
    undefined,
  ])
})
