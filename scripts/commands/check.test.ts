import { expect, test } from 'vitest'
import { selectDiagnostics } from './check.ts'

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
