import { expect, test } from 'vitest'
import { renderHook } from 'vitest-browser-react'
import { keptEditsOf } from '#ui/changes/edits/kept-edits.ts'
import { useRenamedWriting } from './use-renamed-writing.ts'

test('all that was typed into a file goes along when an agent renames the file', async () => {
  const kept = keptEditsOf('/shop')
  const typed = [
    { path: 'cart.ts', text: 'first', baseHash: '' },
    { path: 'cart.ts', text: 'second', baseHash: '' },
    { path: 'basket.ts', text: 'third', baseHash: '' },
  ]
  for (const edit of typed) kept.keep(edit)
  const renamed = new Map([['cart.ts', { path: 'basket.ts', section: 'working' } as const]])
  await renderHook(() => useRenamedWriting({ path: '/shop', resourceId: 'shop' }, renamed))
  expect(kept.list().map(({ path, text }) => [path, text])).toEqual(typed.map(({ text }) => ['basket.ts', text]))
})
