/*
 * Checks which action a key gives and how the walk over rows moves, with objects made by hand. The
 * key cases start from one shared context and override single flags of it. The row cases build
 * short lists and compare the answer with the rows that were put in.
 */
import { expect, test } from 'vitest'
import { rowAcross, rowBeside, type CodeRow } from './code-rows.ts'
import { keyAction, type KeyContext } from './key-action.ts'

const inCode: KeyContext = {
  isEditable: false,
  canComment: true,
  hasPick: true,
  hasSelection: false,
  inCode: true,
  canNavigate: true,
  isSplit: true,
  hasDraft: false,
}
const press = (key: string, shiftKey = false) => ({ key, shiftKey, metaKey: false, ctrlKey: false, altKey: false })

test.each([
  { name: 'c comments on what is picked', key: press('c'), expected: 'comment' },
  { name: 'c alone does nothing', key: press('c'), context: { hasPick: false }, expected: undefined },
  {
    name: 'c goes back to an open comment',
    key: press('c'),
    context: { hasPick: false, hasDraft: true },
    expected: 'comment',
  },
  { name: 'a field keeps its keys', key: press('c'), context: { isEditable: true }, expected: undefined },
  {
    name: 'Escape leaves an open comment alone',
    key: press('Escape'),
    context: { hasDraft: true },
    expected: undefined,
  },
  { name: 'Shift grows the pick', key: press('ArrowDown', true), expected: 'extend' },
  { name: 'a unified diff has one column', key: press('ArrowRight'), context: { isSplit: false }, expected: undefined },
])('$name', ({ key, context, expected }) => {
  // Only the kind is compared, not the direction or column. A key that does nothing gives
  // undefined through the optional chaining.
  expect(keyAction(key, { ...inCode, ...context })?.kind).toBe(expected)
})

const row = (
  itemId: string,
  column: CodeRow['column'],
  rowIndex: number,
  kind: CodeRow['kind'] = 'context',
): CodeRow => ({
  itemId,
  column,
  rowIndex,
  kind,
  side: column === 'left' ? 'deletions' : 'additions',
  line: rowIndex,
  top: rowIndex,
})

test('going down stays in its column, and passes over files that are closed', () => {
  const rows = [
    row('a', 'left', 1),
    row('a', 'right', 1),
    row('a', 'left', 2),
    row('b', 'left', 1),
    row('c', 'left', 1),
  ]
  const isSkipped = (id: string) => id === 'b'
  // The right row at index 1 comes first but is passed over, because the walk began in the left
  // column.
  expect(rowBeside(rows, rows[0]!, 'down', isSkipped)).toEqual({ row: rows[2], skipped: [] })
  expect(rowBeside(rows, rows[2]!, 'down', isSkipped)).toEqual({ row: rows[4], skipped: ['b'] })
  expect(rowBeside(rows, rows[4]!, 'down', isSkipped)).toBeUndefined()
})

test('the other side of a removed line without a partner is the nearest line of the same change', () => {
  const removed = [2, 3, 4].map((at) => row('a', 'left', at, 'removed'))
  const added = row('a', 'right', 2, 'added')
  const rows = [row('a', 'left', 1), row('a', 'right', 1), ...removed, added, row('a', 'left', 5), row('a', 'right', 5)]
  // No right row has index 4. The context rows 1 and 5 bound the change, and the added line at 2
  // is the only right row between them.
  expect(rowAcross(rows, removed[2]!, 'right')).toBe(added)
  expect(rowAcross(rows, rows[0]!, 'right')).toBe(rows[1])
})
