/*
 * Drives the form for adding a repository in a test window, with a fake client in place of the
 * backend. The helper addRepository walks through the form up to its last button, and each test
 * then steers what the clone or the adding answers. Promises that a test resolves by hand hold the
 * work in the middle, where the notices, the onAdded calls and the guard against closing the page
 * can be checked.
 */
import { expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import type { CloneTargetStatus, RepoRecord, RepoSourceInspection } from '#common/repositories/catalog.ts'
import type { BackendClient } from '#ui/foundation/client/backend-client.ts'
import { isPageNeeded } from '#ui/foundation/unsaved-work.ts'
import { SettingsLayout } from '#ui/settings/frame/settings-layout.tsx'
import { openTestWindow } from '#ui/shell/testing/test-window.tsx'
import { AddRepositoryView } from './add-repository-view.tsx'

const facts = { name: 'shop', branchNames: ['main'], branchCount: 1, provider: null, defaultBranch: 'main' }
const url = 'https://example.com/shop.git'
/**
 * Matches the whole name, so a button whose longer name contains the words isn't taken for it.
 */
const button = (name: string) => page.getByRole('button', { name, exact: true })

/**
 * Returns right after the last click, without waiting for the adding to end; the tests await what
 * follows.
 */
async function addRepository(
  inspection: object,
  answers: { addRepo: BackendClient['app']['addRepo']; cloneRepo?: () => Promise<string> },
  name = '',
  description = '',
) {
  const onAdded = vi.fn<(repoId: string | null) => void>()
  const { addRepo, cloneRepo } = answers
  const { router } = await openTestWindow({
    address: '/settings/repositories',
    pages: {
      settings: SettingsLayout,
      'settings-repositories': () => <AddRepositoryView onBack={() => {}} onAdded={onAdded} />,
    },
    sections: { './settings-repositories.sections.ts': { default: { sections: [] } } },
    client: {
      app: {
        addRepo,
        // The inspection is spread last, so a test could replace the facts too; those here give
        // just the kind and its paths.
        inspectRepoSource: async () =>
          ({ facts: { ...facts, description: null, descriptionOrigin: null }, ...inspection }) as RepoSourceInspection,
      },
      git: {
        getDefaultRepositoriesRoot: async () => '/code',
        inspectCloneTarget: async () => ({ status: 'clone', target: '/code/shop' }) as CloneTargetStatus,
        ...(cloneRepo && { cloneRepo }),
      },
      agent: { listAdapters: async () => [] },
    },
  })
  // The text has no bearing on the result, as the fake inspection ignores what it is asked about.
  await page.getByRole('textbox', { name: 'Folder or address' }).fill('shop')
  await button('Continue').click()
  // With the default empty name, this clears the box.
  await page.getByRole('textbox', { name: 'Name' }).fill(name)
  if (description) await page.getByRole('textbox', { name: 'Description' }).fill(description)
  await button('Add repository').click()
  return { onAdded, router }
}

test('a clone is told of for as long as it takes, and the page is not closed unasked meanwhile', async () => {
  // Stays pending until the test resolves it, which keeps the clone running during the checks.
  const cloning = Promise.withResolvers<string>()
  const { onAdded } = await addRepository(
    { kind: 'clone', url, cloneParent: '/code' },
    { cloneRepo: () => cloning.promise, addRepo: async () => ({ id: 'r1', name: 'shop' }) as RepoRecord },
  )
  await expect.element(page.getByText('Cloning shop…')).toBeVisible()
  // The form has already reported back, once and with null, while the clone still runs.
  expect(onAdded.mock.calls).toEqual([[null]])
  expect(isPageNeeded()).toBe(true)
  cloning.resolve('/code/shop')
  await expect.element(page.getByText('shop is there')).toBeVisible()
  await expect.element(page.getByText('Cloning shop…')).not.toBeInTheDocument()
  expect(isPageNeeded()).toBe(false)
})

test('a clone that has failed is tried again with the words that the person has given it', async () => {
  const addRepo = vi.fn<BackendClient['app']['addRepo']>(async () => ({ id: 'r1', name: 'shop' }) as RepoRecord)
  // The first call fails and later ones succeed, so the retry gets the path.
  const cloneRepo = vi.fn<() => Promise<string>>(async () => '/code/shop').mockRejectedValueOnce(new Error('offline'))
  await addRepository({ kind: 'clone', url, cloneParent: '/code' }, { cloneRepo, addRepo }, 'Our shop', 'Sells carts')
  await expect.element(page.getByRole('blockquote')).toHaveTextContent('Sells carts')
  await button('Try again').click()
  await expect.element(page.getByText('shop is there')).toBeVisible()
  // One call in all: the failed clone added nothing, and the retry passed on the path together
  // with the typed words.
  expect(addRepo.mock.calls).toEqual([
    [expect.objectContaining({ path: '/code/shop', customName: 'Our shop', description: 'Sells carts' })],
  ])
})

test('whoever has left the form is not led to the repository that it adds', async () => {
  const adding = Promise.withResolvers<RepoRecord>()
  const addRepo = vi.fn<() => Promise<RepoRecord>>(() => adding.promise)
  const { onAdded, router } = await addRepository({ kind: 'local', rootPath: '/code/shop' }, { addRepo })
  // Leaving before the request is out would test a form that never added anything.
  await expect.poll(() => addRepo.mock.calls.length).toBe(1)
  await router.navigate({ to: '/dashboard' })
  adding.resolve({ id: 'r1' } as RepoRecord)
  // By then, all that follows the answer has been done.
  await new Promise((resolve) => setTimeout(resolve))
  expect(onAdded).not.toHaveBeenCalled()
})
