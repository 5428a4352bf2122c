/*
 * Runs the import dialog in a browser against a stubbed client and checks what happens when
 * answers arrive late, repositories repeat or the person cancels. openImport builds the window and
 * returns the mocks that the tests inspect. Previews are looked up by draft id, so the name given
 * to urlOf decides which stubbed answer a link gets.
 */
import { useState } from 'react'
import { expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { CodedError } from '#common/server/coded-error.ts'
import { formatTaskShareUrl, type TaskShareReference } from '#common/sharing/share-link.ts'
import type { ImportTaskShareRequest, TaskSharePreview } from '#common/sharing/task-share.ts'
import { openTestWindow } from '#ui/shell/testing/test-window.tsx'
import ImportTaskShareDialog from './import-shared-task.flow.tsx'

/**
 * Only the draft id differs between references; the other values just have to survive being
 * formatted as a link and parsed again.
 */
const reference = (draftId: string): TaskShareReference => ({
  draftId,
  changesetId: 'c',
  patchId: 'p',
  sha256: 'a'.repeat(64),
  organizationId: null,
  access: 'public',
})
const remote = (name: string) => `https://git.example/acme/${name}.git`
/**
 * Each pair gives the key in the snapshot and the repository in the remote address, so two keys
 * can name the same remote.
 */
const preview = (name: string, repositories: [key: string, name: string][] = []): TaskSharePreview => ({
  reference: reference(name),
  capturedAt: '2026-01-01',
  name,
  prompt: '',
  notes: [],
  links: [],
  repositories: repositories.map(([key, repo]) => ({ key, name: key, remoteUrl: remote(repo), branch: null })),
  files: [],
  conversations: [],
})
const urlOf = (name: string) => formatTaskShareUrl(reference(name))

/**
 * Really unmounts the dialog on close. The cancel test depends on that, because the hook's cleanup
 * on unmount is what makes the running import outdated.
 */
function ClosableImport({ initialUrl }: { initialUrl: string | undefined }) {
  const [isOpen, setOpen] = useState(true)
  return isOpen && <ImportTaskShareDialog initialUrl={initialUrl} onClose={() => setOpen(false)} />
}

function openImport(previews: Record<string, () => Promise<TaskSharePreview>>, initialUrl?: string) {
  // Every import is rejected, so the dialog stays open and no test leads on to a task page. The
  // call is still recorded with its arguments, which is what the tests look at.
  const importTaskShare = vi
    .fn<(request: ImportTaskShareRequest) => Promise<never>>()
    .mockRejectedValue(new Error('No'))
  const cloneRepo = vi.fn<() => Promise<string>>().mockResolvedValue('/repos/shop')
  const repo = { id: 'blog', path: '/repos/blog', name: 'blog' }
  // Written in another style and with a capital letter, unlike the addresses from remote(), so a
  // match proves that addresses are normalised before they are compared.
  const known = { name: 'origin', url: 'git@git.example:Acme/blog.git' }
  return {
    importTaskShare,
    cloneRepo,
    opened: openTestWindow({
      pages: { dashboard: () => <ClosableImport initialUrl={initialUrl} /> },
      client: {
        events: { onTaskShareImportProgress: () => () => {} },
        app: {
          getRepos: async () => [repo] as never,
          // Whatever is added comes back with the id 'shop', which is how a cloned repository is
          // recognised in the mappings.
          addRepo: async () => ({ ...repo, id: 'shop' }) as never,
          previewTaskShare: ({ draftId }) => previews[draftId]!(),
          importTaskShare,
        },
        git: {
          listCatalogRemotes: async () => [{ repoId: 'blog', repoPath: repo.path, remotes: [known], failed: false }],
          inspectCloneTarget: async () => ({ target: '/repos/shop', status: 'clone' }),
          cloneRepo,
        },
      },
    }),
  }
}

const link = page.getByRole('textbox', { name: 'Paste a share link' })
const importButton = page.getByRole('button', { name: 'Import task' })

test('what is shown always belongs to the link that stands there', async () => {
  // Left open by hand, so the test decides that the answer arrives only after the link has
  // changed.
  const slow = Promise.withResolvers<TaskSharePreview>()
  const { opened } = openImport({
    first: async () => preview('first'),
    slow: () => slow.promise,
    gone: async () => {
      throw new CodedError('not-found', 'Gone', {})
    },
  })
  await opened
  const show = async (text: string) => {
    await link.fill(text)
    await page.getByRole('button', { name: 'Preview snapshot' }).click()
  }
  await show(urlOf('first'))
  await expect.element(page.getByRole('heading', { name: 'first' })).toBeVisible()

  // The failed preview must also remove the first one, or the import button would still act on a
  // snapshot that the link no longer names.
  await show(urlOf('gone'))
  await expect.element(page.getByText("This link doesn't exist any more")).toBeVisible()
  await expect.element(importButton).toHaveAttribute('aria-disabled', 'true')

  // The text changes while the slow preview is under way, and only then does its answer arrive.
  // The new text is an incomplete link, so its own error has to show and the late heading must
  // not.
  await show(urlOf('slow'))
  await link.fill('orvane://task/import')
  slow.resolve(preview('slow'))
  await page.getByRole('button', { name: 'Preview snapshot' }).click()
  await expect.element(page.getByText('Enter a complete orvane://task/import share link.')).toBeVisible()
  expect(page.getByRole('heading', { name: 'slow' }).query()).toBeNull()
})

test('a repository is found by its remote, and cloned once for all that name it', async () => {
  // 'one' and 'two' share a remote, 'three' matches the known repository and is preselected, and
  // 'four' matches nothing and stays unmapped.
  const repositories: [string, string][] = [
    ['one', 'shop'],
    ['two', 'shop'],
    ['three', 'blog'],
    ['four', 'other'],
  ]
  const { opened, cloneRepo, importTaskShare } = openImport(
    { shared: async () => preview('shared', repositories) },
    urlOf('shared'),
  )
  await opened
  // The other two keep their initial choice, so the result also covers the suggestions.
  for (const name of ['one', 'two']) {
    await page.getByRole('combobox', { name }).click()
    await page.getByRole('option', { name: 'Clone and add the repository' }).click()
  }
  await importButton.click()
  await expect.element(page.getByText('Unable to complete the request. Please try again.')).toBeVisible()
  expect(cloneRepo).toHaveBeenCalledOnce()
  // The single clone serves both keys, and 'four' is left out of the list instead of being sent
  // with an empty id.
  expect(importTaskShare.mock.lastCall?.[0].repoMappings).toEqual([
    { key: 'one', repoId: 'shop' },
    { key: 'two', repoId: 'shop' },
    { key: 'three', repoId: 'blog' },
  ])
})

test('whoever cancels while a repository is cloned gets no task', async () => {
  const { opened, cloneRepo, importTaskShare } = openImport(
    { shared: async () => preview('shared', [['one', 'shop']]) },
    urlOf('shared'),
  )
  const clone = Promise.withResolvers<string>()
  // Holds the clone open, so that cancelling surely falls into the middle of it.
  cloneRepo.mockReturnValue(clone.promise)
  await opened
  await page.getByRole('combobox', { name: 'one' }).click()
  await page.getByRole('option', { name: 'Clone and add the repository' }).click()
  await importButton.click()
  await expect.element(page.getByText('Cloning one')).toBeVisible()
  await page.getByRole('button', { name: 'Cancel' }).click()
  clone.resolve('/repos/shop')
  // A timer runs after the promise callbacks already queued. Without this wait, the check could
  // pass merely because the import had not got that far.
  await new Promise((resolve) => setTimeout(resolve))
  expect(importTaskShare).not.toHaveBeenCalled()
})
