/*
 * Checks in a browser page that the hook picks the hosted repository by the remote in the target's
 * name.
 */
import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { openTestWindow } from '#ui/shell/testing/test-window.tsx'
import { useTargetRemote } from './hosted-repository.ts'

const remotes = Object.entries({ origin: 'ada', upstream: 'acme' }).map(([name, owner]) => {
  // Both repositories are called `shop` and differ only in their owner. For the target
  // `upstream/main` the address must therefore contain `acme`, although `origin` comes first in
  // the list.
  const url = `https://github.com/${owner}/shop.git`
  return { name, url, host: 'github.com', owner, repoName: 'shop' }
})

test('what is new on a target is shown in its own repository, and not in the fork that was cloned', async () => {
  const Target = () => <p>{useTargetRemote('/shop')?.hosted?.webUrl}</p>
  await openTestWindow({
    pages: { dashboard: Target },
    client: {
      sync: { detect: async () => ({ target: 'upstream/main', behind: 1 }), landed: async () => null } as never,
      git: { listRemotes: async () => remotes, mergeBase: async () => null } as never,
    },
  })
  await expect.element(page.getByText('https://github.com/acme/shop')).toBeVisible()
})
