/*
 * Follows one pull request through resolving and attaching, against a test database, to show that
 * differently spelt addresses count as the same item.
 */
import { expect, test } from 'vitest'
import { BackendEventEmitter } from '#backend/foundation/events/backend-events.ts'
import { openTestDatabase } from '#backend/storage/tables/testing/test-database.ts'
import { attachLaunchLinks, resolveLaunchLinks } from './launch-links.ts'

test('a launch links an item once, however its address is spelt and also when the task holds it already', () => {
  using stored = openTestDatabase()
  stored.addTasks('t')
  const { database: db } = stored
  const pull = 'https://github.com/o/r/pull/1'
  const place = { repoId: 'r', repoPath: '/r', strategy: 'main', prUrl: pull } as const
  const links = resolveLaunchLinks({ adapterId: 'a', repos: [place], links: [{ url: `${pull}/files` }] })
  // The place's pull request comes before the other links, so its spelling stays and the `/files`
  // one is dropped.
  expect(links.map(({ url }) => url)).toEqual([pull])

  db.attachTaskLink('t', { url: `${pull}/commits`, kind: 'pr', provider: 'github' })
  attachLaunchLinks({ db, events: new BackendEventEmitter(), track: () => {} }, 't', links, {})
  expect(db.listTaskLinks('t').map(({ link }) => link.url)).toEqual([`${pull}/commits`])
})
