/*
 * Runs useRenamedWriting over the kept edits of one repository, with a fake git client, and checks
 * both ways to a new path: the renames that the page has seen, and the search for the text that an
 * edit began from.
 */
import { QueryClientProvider } from '@tanstack/react-query'
import { expect, test } from 'vitest'
import { renderHook } from 'vitest-browser-react'
import { keptEditsOf } from '#ui/changes/edits/kept-edits.ts'
import { createPageQueryClient } from '#ui/foundation/cache/query-client.ts'
import { BackendClientProvider } from '#ui/foundation/client/backend-client.ts'
import { fakeClient } from '#ui/foundation/client/testing/fake-client.ts'
import { useRenamedWriting } from './use-renamed-writing.ts'

test('all that was typed into a file goes along when an agent renames the file, whether this page saw that or not', async () => {
  const kept = keptEditsOf('/shop')
  // Two edits share the old path and one already has the new path, so a rename that replaced edits
  // would lose text here.
  const typed = [
    { path: 'cart.ts', text: 'first', baseHash: '' },
    { path: 'cart.ts', text: 'second', baseHash: '' },
    { path: 'basket.ts', text: 'third', baseHash: '' },
  ]
  for (const edit of typed) kept.keep(edit)
  // It isn't in the map of renames, so only its base can lead to the new path.
  kept.keep({ path: 'before.ts', text: 'fourth', base: 'Before', baseHash: '' })
  const renamed = new Map([['cart.ts', { path: 'basket.ts', section: 'working' } as const]])
  const client = fakeClient({
    git: {
      findLines: async (_repoPath, { path, text }) =>
        path === 'before.ts' && text === 'Before' ? { path: 'after.ts', startLine: 1, endLine: 1, isLeft: true } : null,
    },
  })
  const queryClient = createPageQueryClient()
  await renderHook(() => useRenamedWriting({ path: '/shop', resourceId: 'shop' }, renamed), {
    wrapper: ({ children }) => (
      <QueryClientProvider client={queryClient}>
        <BackendClientProvider value={client}>{children}</BackendClientProvider>
      </QueryClientProvider>
    ),
  })
  // The answer of findLines arrives later, hence the polling. The order counts too: renamed edits
  // keep their places.
  await expect
    .poll(() => kept.list().map(({ path, text }) => [path, text]))
    .toEqual([...typed.map(({ text }) => ['basket.ts', text]), ['after.ts', 'fourth']])
})
