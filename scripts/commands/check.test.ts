/*
 * Tests two helpers of the check command on short made-up texts: the choice of compiler messages
 * by path, and the search for interface functions whose calls don't match their tags.
 */
import { expect, test } from 'vitest'
import { selectDiagnostics } from './check.ts'
import { findMemberFaults } from './members.ts'

const output = `src/common/a.ts(1,2): error TS2322: Wrong.
  Details of it.
src/common-old/b.ts(3,4): error TS2304: Missing.
  Details of that.
error TS5024: A setting is wrong.`

test.each([
  { name: 'a folder keeps its own with their details', paths: ['src/common/'], kept: [0, 1, 4] },
  { name: 'a file keeps its own', paths: ['./src/common-old/b.ts'], kept: [2, 3, 4] },
  { name: 'the project’s folder keeps all', paths: ['.'], kept: [0, 1, 2, 3, 4] },
])('$name', ({ paths, kept }) => {
  expect(selectDiagnostics(output, paths).split('\n')).toEqual(kept.map((line) => output.split('\n')[line]))
})

test('a function of an interface is called by somebody, or says that it isn’t', () => {
  const service = `export interface Shop {
  open(): void
  /** Answers what is left. @uncalled */
  count: () => number
  /** @uncalled */
  close?(): void
  sell(): void
  readonly name: string
}`
  const faults = findMemberFaults([
    ['src/shop.ts', service],
    ['src/day.ts', 'export const run = (shop: Shop) => { shop.open(); const { close } = shop; close() }'],
    ['src/uncalled/old.ts', 'export interface Old { wait(): void }'],
  ])
  // `close` is tagged but called through destructuring, and `sell` is neither. No fault comes from
  // `count`, tagged and uncalled, from `name`, no function, or from the file below `src/uncalled`.
  expect(faults.map((fault) => fault.split(':').slice(0, 2).join(':'))).toEqual([
    'src/shop.ts:6 close is called by now',
    'src/shop.ts:7 sell is called by nobody',
  ])
})
