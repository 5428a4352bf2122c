/*
 * Opens the list of repositories and folders in a test window with a faked back end. One test
 * covers a repository whose folder no longer exists, the other a list that can't be read.
 */
import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { SettingsLayout } from '#ui/settings/frame/settings-layout.tsx'
import { openTestWindow } from '#ui/shell/testing/test-window.tsx'
import sections from '../settings-repositories.sections.ts'
import { LocationSection } from './location-list.tsx'

/**
 * `app` is spread last, so a test can replace the empty defaults as well as add calls.
 */
const openList = (app: object) =>
  openTestWindow({
    address: '/settings/repositories',
    pages: { settings: SettingsLayout, 'settings-repositories': () => <LocationSection open={() => {}} /> },
    sections: { './settings-repositories.sections.ts': { default: sections } },
    client: { app: { listFsResources: async () => [], listTasks: async () => [], ...app } },
  })

test('a repository whose folder is gone says so, and how to go on with it', async () => {
  // Cutting six characters drops "/code/", which leaves "shop" and "moved" as names.
  const repos = ['/code/shop', '/code/moved'].map((path) => ({ id: path, path, name: path.slice(6), customName: null }))
  await openList({
    getRepos: async () => repos,
    statPaths: async (paths: string[]) => paths.map((path) => ({ path, exists: path === '/code/shop' })),
  })
  // The name is matched as a substring, and the remove button is labelled with the repository's
  // name too. The opener comes first in the row.
  await expect
    .element(page.getByRole('button', { name: 'moved' }).first())
    .toHaveTextContent('add it from its new place')
  // Exactly one, so the repository that still exists must not carry the note.
  expect(page.getByText('Folder not found').elements()).toHaveLength(1)
})

test('repositories that can’t be read are told with the reason, and not as loading', async () => {
  await openList({
    getRepos: async () => {
      throw new Error('The list is damaged')
    },
  })
  await expect.element(page.getByText('The list is damaged')).toBeVisible()
  // `query` doesn't wait, so this has to follow the awaited check that the error is on screen.
  expect(page.getByText('Loading...').query()).toBeNull()
})
