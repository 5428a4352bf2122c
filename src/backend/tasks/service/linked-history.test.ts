/*
 * Tests which tasks are found for an address once moves and synchronised copies are followed. The
 * cases share one setup: an in-memory database with five tasks, each linked to a single address.
 */
import { expect, onTestFinished, test } from 'vitest'
import { openAppDatabase } from '#backend/storage/app-database.ts'
import { getLinkedTaskHistory } from './linked-history.ts'

const jira = (key: string) => `https://shop.atlassian.net/browse/${key}`
const linear = 'https://linear.app/shop/issue/ENG-1'
const github = (number: number) => `https://github.com/ada/shop/issues/${number}`
/**
 * `url` is the later address and `redirectedFrom` the earlier key, so `moved('A-1', 'B-1')` reads
 * as A-1 having become B-1.
 */
const moved = (from: string, to: string) => ({ providerId: 'jira', url: jira(to), redirectedFrom: from })
/**
 * The Linear address stays the same whatever the number, so `claim(1)` and `claim(2)` contradict
 * each other about its copy.
 */
const claim = (number: number) => ({
  url: linear,
  syncedWith: [{ service: 'github', id: `${number}`, owner: 'ada', repo: 'shop', number }],
})

test.each([
  {
    name: 'an issue that moved twice has the tasks of all its addresses',
    url: jira('A-1'),
    redirects: [moved('A-1', 'B-1'), moved('B-1', 'C-1')],
    tasks: ['a', 'b', 'c'],
  },
  {
    name: 'moves in a circle lead nowhere',
    url: jira('A-1'),
    redirects: [moved('A-1', 'B-1'), moved('B-1', 'A-1')],
    tasks: ['a'],
  },
  {
    name: 'a Linear issue has the tasks of its synced copy',
    url: linear,
    claims: [claim(1)],
    tasks: ['copy', 'linear'],
  },
  { name: 'readers who disagree give it no copy', url: linear, claims: [claim(1), claim(2)], tasks: ['linear'] },
  {
    name: 'a copy on a host without a connection does not count',
    url: linear,
    claims: [claim(1)],
    hosts: [],
    tasks: ['linear'],
  },
  { name: 'an address without tasks is answered too', url: github(9), tasks: [] },
])('$name', async ({ url, claims, redirects, hosts = ['github.com'], tasks }) => {
  const db = openAppDatabase(':memory:')
  onTestFinished(() => db.close())
  for (const [id, address] of Object.entries({
    a: jira('A-1'),
    b: jira('B-1'),
    c: jira('C-1'),
    linear,
    copy: github(1),
  })) {
    db.createTask({ id, name: id, prompt: '' })
    db.attachTaskLink(id, { url: address, kind: 'issue' })
  }
  // The copy is known here only from the link of a task, so it counts when its host is in this
  // list. With no hosts, the 'copy' task drops out.
  const history = await getLinkedTaskHistory(
    { db, listProviderHosts: async () => new Set(hosts) },
    'issue',
    [url],
    claims,
    redirects,
  )
  // Sorting removes the order of the history, so `tasks` must be written alphabetically. An
  // address without tasks must still have its entry, or this line throws.
  expect(history[url]!.map(({ id }) => id).sort()).toEqual(tasks)
})
