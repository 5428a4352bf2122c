/*
 * Checks that `useSyncDetect` doesn't carry the answer about an earlier commit over to a new one.
 * A small component prints the head and whether it has landed, while a fake client answers from a
 * variable that the test changes midway.
 */
import { QueryClientProvider } from '@tanstack/react-query'
import { expect, test } from 'vitest'
import { render } from 'vitest-browser-react'
import type { BranchLanded } from '#common/git/branch-sync.ts'
import { createPageQueryClient } from '#ui/foundation/cache/query-client.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { BackendClientProvider } from '#ui/foundation/client/backend-client.ts'
import { fakeClient } from '#ui/foundation/client/testing/fake-client.ts'
import { useSyncDetect } from './sync-reads.ts'

function Branch() {
  const { data } = useSyncDetect('/a')
  return <p>{data ? `${data.head} ${data.landed ? 'merged' : 'not known to be merged'}` : 'loading'}</p>
}

test('a merged branch is not called merged with a new commit before that was looked at', async () => {
  let head = 'first'
  // `ahead` must be above 0 and a target set, or the hook wouldn't ask whether the branch has
  // landed.
  const rest = { target: 'main', conflicts: false, files: [], ahead: 1, behind: 0, diff: null }
  const client = fakeClient({
    sync: {
      detect: async () => ({ ...rest, head }),
      // For the second commit the promise never settles, which holds the page in the moment
      // between the new head and its answer.
      landed: () =>
        head === 'first' ? Promise.resolve({ confidence: 'high' }) : new Promise<BranchLanded | null>(() => {}),
    },
  })
  const queryClient = createPageQueryClient()
  const screen = await render(
    <QueryClientProvider client={queryClient}>
      <BackendClientProvider value={client}>
        <Branch />
      </BackendClientProvider>
    </QueryClientProvider>,
  )
  await expect.element(screen.getByText('first merged')).toBeVisible()
  head = 'second'
  for (const queryKey of [queryKeys.syncDetectRoot('/a'), queryKeys.syncLandedRoot('/a')]) {
    // Not awaited, since a repeated `landed` read now stays open.
    void queryClient.invalidateQueries({ queryKey })
  }
  await expect.element(screen.getByText('second not known to be merged')).toBeVisible()
})
