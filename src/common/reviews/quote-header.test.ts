/*
 * Checks that a comment's header in a prompt is rewritten to its current place, while the quoted
 * text stays as it was.
 */
import { expect, test } from 'vitest'
import { quoteHeaderLine, withPlacesOf } from './quote-header.ts'

test('a prompt names the place that its comment has when it is sent', () => {
  const item = {
    id: 'c1',
    kind: 'comment',
    root: '/repo',
    path: 'cart.ts',
    side: 'additions',
    startLine: 3,
    endLine: 4,
    baseRevision: null,
    scope: 'working',
  } as const
  const prompt = `Look:\n\n${quoteHeaderLine(item, '/repo', true)}\n> let total = $1`
  // `$&` would be expanded in a plain replacement string, so this path shows that it is inserted
  // literally.
  const moved = { ...item, path: 'shop/$&.ts', startLine: 8, endLine: 8 }
  expect(withPlacesOf(prompt, [moved, { ...item, id: 'c2' }], '/repo')).toBe(
    'Look:\n\nComment on shop/$&.ts:8, first 40 lines quoted [comment:c1]\n> let total = $1',
  )
})
