/*
 * Checks the plain functions behind the dialog's list of locations, without a window or a back
 * end. The first half covers how places are found, ordered and grouped for a query. The second
 * covers how a picked place is matched with those that the task has or that are staged, and what
 * then counts as new. The records hold just some fields and are cast to their full types, so code
 * that starts to read another field needs it added here.
 */
import { expect, test } from 'vitest'
import type { FsResourceRecord, RepoRecord } from '#common/repositories/catalog.ts'
import type { RepoConfig } from '#common/tasks/repo-config.ts'
import type { TaskResourceRecord } from '#common/tasks/task-resources.ts'
import {
  folderItem,
  locationRows,
  locationSections,
  repoItem,
  suggestLocations,
  type LocationRow,
} from './location-items.ts'
import { noPicks } from './location-picks.ts'
import { countNewPlaces, locationSlot } from './location-slot.ts'

/**
 * `day` sets how lately the repository was used. It is padded to two digits so that the dates sort
 * rightly as text, too.
 */
const item = (name: string, day = 1) => {
  const lastActivityAt = `2026-01-${String(day).padStart(2, '0')}`
  return repoItem({ id: name, path: `/home/me/code/${name}`, lastActivityAt } as RepoRecord, name)
}
/**
 * Used on days 1, 2 and 3, so `web` is the latest and `app` the oldest. That is why the query `/`,
 * which matches all three, expects web, api, app.
 */
const items = ['app', 'api', 'web'].map((name, index) => item(name, index + 1))
const home = '/home/me'
/**
 * Makes each row one string, so that a single comparison checks the kinds, the contents and the
 * order.
 */
const textOf = (row: LocationRow) =>
  row.kind === 'item' ? row.item.name : row.kind === 'header' ? `[${row.label}]` : `${row.kind} ${row.path}`

test.each<{ name: string; query: string; suggested?: string[]; rows: string[] }>([
  { name: 'few places need no headers', query: ' ', rows: ['app', 'api', 'web'] },
  {
    name: 'what was used last comes first',
    query: '',
    suggested: ['repo:web'],
    rows: ['[suggested]', 'web', '[everythingElse]', 'app', 'api'],
  },
  { name: 'words find names and paths', query: 'code ap', rows: ['api', 'app'] },
  {
    name: 'a path finds what lies under it, opens, and is browsed from its folder',
    query: '~/Code/ap',
    rows: ['api', 'app', 'openPath /home/me/Code/ap', 'browseFrom /home/me/Code'],
  },
  { name: 'a folder is browsed itself', query: '/srv//', rows: ['openPath /srv', 'browseFrom /srv'] },
  { name: 'a root has no folder above it', query: '/', rows: ['web', 'api', 'app', 'openPath /', 'browseFrom /'] },
])('$name', ({ query, suggested = [], rows }) => {
  // `home` is what `~` stands for. `~/Code/ap` finds `/home/me/code/app` whatever the case, while
  // the rows that open or browse keep the `Code` that was typed.
  const found = locationRows(items, query, { suggested: new Set(suggested), home })
  expect(found.map(textOf)).toEqual(rows)
})

test('what is picked stands at the top of each list', () => {
  const ranking = { suggested: new Set(['repo:web']), home }
  const names = (query: string) =>
    locationSections(items, query, ranking, ['repo:app']).sections.map(({ key, items: found }) => [
      key,
      ...found.map(({ name }) => name),
    ])
  // `app` is picked but not suggested. It still leads the first section, and is not repeated in
  // the rest.
  expect(names('')).toEqual([
    ['suggested', 'app', 'web'],
    ['rest', 'api'],
  ])
  // A query gives one section. `app` comes before `api` here although it was used earlier, because
  // it is picked.
  expect(names('a')).toEqual([['matches', 'app', 'api']])
  // Nine repositories used on days 1 to 9: the five latest are suggested, the newest first.
  const many = Array.from({ length: 9 }, (_, index) => item(`r${index}`, index + 1))
  expect([...suggestLocations(many)]).toEqual(['repo:r8', 'repo:r7', 'repo:r6', 'repo:r5', 'repo:r4'])
})

/**
 * Stands for a worktree of `app` that is there and is not the main one. `facts` is spread last, so
 * a case can override each of these.
 */
const worktree = (id: string, facts: object) =>
  ({
    kind: 'worktree',
    id,
    worktreeId: id,
    repo: { id: 'app', name: 'app' },
    goneAt: null,
    isMain: false,
    ...facts,
  }) as TaskResourceRecord
/**
 * Has the same id as the worktrees above; without that no place key would match.
 */
const repo = { repoId: 'app', repoPath: '/home/me/code/app' }

// `slot` names only the fields that matter to a case. The gone worktree gets no `repo` hint
// because only `web` is staged, not `app`.
test.each<{ name: string; config: RepoConfig; resources?: TaskResourceRecord[]; slot: object }>([
  {
    name: 'a branch that the task has in a worktree',
    config: { ...repo, strategy: 'branch-in-place', branch: 'fix' },
    resources: [worktree('w', { branch: 'fix' })],
    slot: { kind: 'slot', branch: 'fix', binding: { id: 'w' } },
  },
  {
    name: 'a worktree that is gone holds no place',
    config: { ...repo, strategy: 'branch', branch: 'fix' },
    resources: [worktree('w', { branch: 'fix', goneAt: '2026' })],
    slot: { kind: 'none' },
  },
  {
    name: "the repository's own folder has the branch it is on",
    config: { ...repo, strategy: 'main' },
    resources: [worktree('w', { branch: 'trunk', isMain: true })],
    slot: { kind: 'slot', branch: 'trunk', binding: { id: 'w' } },
  },
  {
    name: 'a staged branch',
    config: { repoId: 'web', repoPath: '/web', strategy: 'branch', branch: 'next' },
    slot: { kind: 'slot', branch: 'next' },
  },
  {
    name: 'another branch of a staged repository',
    config: { repoId: 'web', repoPath: '/web', strategy: 'new-branch' },
    slot: { kind: 'none', hint: 'repo' },
  },
])('$name', ({ config, resources = [], slot }) => {
  const staged = { stagedSlots: new Set(['ref:web:next']), stagedRepoIds: new Set(['web']) }
  // The item is `app` even where the config is for `web`: once an item is no folder, the
  // repository is read from the config.
  expect(locationSlot({ item: items[0]!, config, resources, ...staged })).toMatchObject(slot)
})

test('a worktree that the task has is not one more place', () => {
  // Two places in one repository. The task has `w` already, so only `other` counts and the sum is
  // 1.
  const configs = ['w', 'other'].map((worktreeId): RepoConfig => ({
    ...repo,
    strategy: 'existing-worktree',
    worktreeId,
  }))
  const picks = { ...noPicks, picked: [{ item: items[0]!, configs }] }
  expect(countNewPlaces({ mode: 'task', taskId: 't' }, [worktree('w', { branch: 'fix' })], picks)).toBe(1)
})

test('a folder that the task has put away can be added to it again', () => {
  const item = folderItem({ id: 'f', path: '/plans', name: 'plans' } as FsResourceRecord)
  // No config is given, since a folder is matched by its `resourceId` alone. Only a live binding
  // holds the place.
  const kindFor = (bindingState: string) => {
    const resources = [{ kind: 'folder', id: 'b', resourceId: 'f', bindingState } as TaskResourceRecord]
    return locationSlot({ item, resources, stagedSlots: new Set(), stagedRepoIds: new Set() }).kind
  }
  expect(['live', 'archived', 'removing'].map(kindFor)).toEqual(['folder', 'none', 'none'])
})
