/*
 * Runs the staging functions together, without mocks, on plain values: repositories `shop` and
 * `docs`, and a pasted pull request into `shop`. The cases chain staging, settling, removing and
 * restoring, since what matters is that paste records and chips still agree after several steps.
 * Each step returns a new state, so a test can branch off from an earlier one.
 */
import { expect, test } from 'vitest'
import type { ProviderPullRequest } from '#common/providers/rows.ts'
import type { RepoConfig } from '#common/tasks/repo-config.ts'
import type { LaunchRepoState } from '#ui/work/launch/pasted-repo.ts'
import type { Paste } from '#ui/work/composer/paste-record.ts'
import type { NewTaskSeed, StagedResources } from '#ui/work/composer/staged-resources.ts'
import { sameDraftValue, toNewTaskDraft } from './new-task-draft.ts'
import { removalKey, removeStaged } from './removal.ts'
import { settlePaste, stagePaste } from './stage-paste.ts'
import { changeStagedRepo, stageClone, stageFolder, stageRepo } from './stage-repo.ts'
import { startStagedResources } from './start-staged.ts'

/**
 * An untouched place, with the strategy that the tests take as the starting point.
 */
const place = (repoId: string): RepoConfig => ({ repoId, repoPath: `/code/${repoId}`, strategy: 'new-branch' })
const link = {
  url: 'https://github.com/acme/shop/pull/12',
  kind: 'pr',
  providerId: 'github',
  identifier: '12',
} as const
const repo = { providerId: 'github', url: 'https://github.com/acme/shop', repoName: 'shop', repoOwner: 'acme' } as const
const paste: Paste = { kind: 'pr', link, repo }
/**
 * The cast allows a partial row with just the two branches.
 */
const pullRequest = { headBranch: 'mend-cart', baseBranch: 'main' } as ProviderPullRequest
/**
 * Has the same owner and name as `repo`, so that the pasted link is matched to the local `shop`
 * rather than to a clone.
 */
const remote = { name: 'origin', url: `${repo.url}.git`, host: 'github.com', owner: 'acme', repoName: 'shop' }
const state: LaunchRepoState = {
  repos: [{ id: 'shop', path: '/code/shop', remotes: [remote] }],
  reposLoading: false,
  hasCodeHostingProvider: true,
}
/**
 * Everything is read already, so `stagePaste` settles the link at once. Tests override single
 * members to make it wait.
 */
const known = { state, pullRequest, strategy: undefined }
/**
 * The text is blank on purpose: it must not turn into a prompt.
 */
const words = { text: ' ', attachments: [], seededLinkUrls: new Set<string>() }
const strategies = ({ repos }: StagedResources) => repos.map(({ config }) => [config.repoId, config.strategy])

test('what stands in a composer is there again when it is opened anew, each link with its own place', () => {
  const empty = startStagedResources({})
  expect(toNewTaskDraft(empty, words)).toEqual({})

  // `docs` is picked first and the link adds `shop` behind it, so the draft's record names its
  // chip by position, `1`.
  const staged = stagePaste(stageRepo(empty, place('docs')), paste, known)
  const draft = toNewTaskDraft(staged, { ...words, text: ' Mend it ' })
  expect(draft).toMatchObject({ prompt: ' Mend it ', links: [link], pasteRecords: [{ owns: { chipId: '1' } }] })
  // The trip through JSON drops undefined members, as real storage would.
  const stored = JSON.parse(JSON.stringify(draft)) as NewTaskSeed
  const again = startStagedResources({ ...stored, draftRestored: true, edits: { repoBaseline: [], repoPicked: true } })
  expect(again.autoSeedLocked).toBe(true)
  // Saving the restored state once more must give the same draft, or merely opening a composer
  // would look like a change.
  expect(sameDraftValue(toNewTaskDraft(again, { ...words, text: ' Mend it ' }), draft)).toBe(true)
  // The restored record must still point at `shop`: taking the link away removes that chip and
  // leaves `docs`.
  expect(strategies(removeStaged(again, [removalKey('link', link.url)], new Set()))).toEqual([['docs', 'new-branch']])
})

test('a pasted pull request gets its branch, takes the place of a guess, and goes with its link', () => {
  // `appliedAutoSeed` is what marks `docs` as a guess; without it the repository would stay beside
  // the pasted one.
  const guessed: StagedResources = {
    ...startStagedResources({ repos: [place('docs')] }),
    appliedAutoSeed: { repoIds: ['docs'] },
  }
  // With the pull request unread, `shop` already replaces the guess but has the provisional
  // `new-branch`.
  const waiting = stagePaste(guessed, paste, { ...known, pullRequest: undefined })
  expect(strategies(waiting)).toEqual([['shop', 'new-branch']])
  const [record] = waiting.pasteRecords
  const strategy = { strategy: 'pr-branch', branch: 'mend-cart', worktree: true, branchName: '' } as const
  const settled = settlePaste(waiting, record!.id, { kind: 'repo', repoId: 'shop', repoPath: '/code/shop', strategy })
  expect(settled.repos).toMatchObject([{ config: { strategy: 'pr-branch', branch: 'mend-cart' } }])
  // `toBe` checks that pasting the same link again returns the very same object.
  expect(stagePaste(settled, paste, known)).toBe(settled)

  // The link is passed as a seeded one, so its removal must also lock seeding and list the URL as
  // disowned.
  const removed = removeStaged(settled, [removalKey('link', link.url)], new Set([link.url]))
  expect(removed).toMatchObject({ repos: [], links: [], pastedLinks: [], pasteRecords: [], autoSeedLocked: true })
  expect([...removed.disownedSeedUrls]).toEqual([link.url])

  // A repository that was there before gets its own branch back.
  const picked = stageRepo(startStagedResources({}), place('shop'))
  // The chip was there before, so the link changes its branch and keeps the earlier config in
  // `before`.
  const followed = stagePaste(picked, paste, known)
  expect(strategies(followed)).toEqual([['shop', 'pr-branch']])
  // Compares whole chips, so the id has to survive as well as the config.
  expect(removeStaged(followed, [removalKey('link', link.url)], new Set()).repos).toEqual(picked.repos)

  // A choice of the person's own stays when the link goes.
  const [chip] = settled.repos
  // A change by the person drops the record that owned the chip. Removing the link then finds no
  // owner, and `branch` stays.
  const chosen = changeStagedRepo(settled, chip!.id, { ...strategy, strategy: 'branch', branch: 'main' }, 'person')
  expect(strategies(removeStaged(chosen, [removalKey('link', link.url)], new Set()))).toEqual([['shop', 'branch']])
})

test('a repository that the composer guessed gives way to the place that the person picks, and further ones join that', () => {
  const guessed: StagedResources = {
    ...startStagedResources({ repos: [place('docs')] }),
    appliedAutoSeed: { repoIds: ['docs'] },
  }
  // This pick sets `repoPicked`, so the next call no longer treats `docs` as a guess and adds it
  // as a second place.
  const picked = stageRepo(guessed, place('shop'))
  expect(strategies(picked)).toEqual([['shop', 'new-branch']])
  expect(strategies(stageRepo(picked, place('docs')))).toEqual([
    ['shop', 'new-branch'],
    ['docs', 'new-branch'],
  ])
  // Folders and clones push the guess out too, though they have no repository id to compare with
  // it.
  expect(stageFolder(guessed, { resourceId: 'f', path: '/notes', name: 'notes' }).repos).toEqual([])
  const config = { strategy: 'new-branch', branch: null, worktree: true, branchName: '' } as const
  const clone = { cloneUrl: repo.url, name: 'shop', config }
  expect(stageClone(guessed, clone)).toMatchObject({ repos: [], pendingClones: [clone] })
})

test.each(['issue', 'pr'] as const)(
  'a repository stays when one of its two links goes, the first of kind %s',
  (kind) => {
    const issue = (identifier: string): Paste => {
      const url = `https://github.com/acme/shop/issues/${identifier}`
      return { kind: 'issue', link: { ...link, url, kind: 'issue', identifier }, repo }
    }
    const first = kind === 'pr' ? paste : issue('3')
    const strategy = { strategy: 'new-branch', branch: null, worktree: true, branchName: '' } as const
    const target = { kind: 'repo', repoId: 'shop', repoPath: '/code/shop', strategy } as const
    // Walks the record ids of the starting state but passes the result on, so that each settling
    // builds on the one before. Records that are ready come through unchanged.
    const settleAll = (staged: StagedResources) =>
      staged.pasteRecords.reduce((before, { id }) => settlePaste(before, id, target), staged)

    // An issue settles here although no pull request is given.
    const one = stagePaste(startStagedResources({}), first, {
      ...known,
      ...(kind === 'issue' && { pullRequest: undefined }),
    })
    // While repositories are still loading, the second link can't settle by itself; `settleAll`
    // has to do it.
    const unread = { ...known, state: { ...state, repos: [], reposLoading: true }, pullRequest: undefined }
    const both = settleAll(stagePaste(one, issue('4'), unread))
    const left = removeStaged(both, [removalKey('link', first.link.url)], new Set())
    // The first link owned the chip and took it along. The second one isn't lost: its record is
    // back to `reading` and waits for a place.
    expect(left.pasteRecords).toMatchObject([{ state: 'reading', paste: issue('4'), owns: { kind: 'resolving' } }])
    // Settling it again brings `shop` back, now for the link that is left.
    expect(strategies(settleAll(left))).toEqual([['shop', 'new-branch']])
  },
)

test.each([
  { name: 'the same untouched place adds nothing', added: place('shop'), expected: ['new-branch'] },
  {
    name: 'another branch is another place',
    added: { ...place('shop'), strategy: 'branch', branch: 'dev' } as RepoConfig,
    expected: ['new-branch', 'branch'],
  },
])('$name', ({ added, expected }) => {
  // Both calls are the person's own picks, so no guess is involved and only the merging of places
  // decides the result.
  const staged = stageRepo(stageRepo(startStagedResources({}), place('shop')), added)
  expect(staged.repos.map(({ config }) => config.strategy)).toEqual(expected)
  expect(staged).toMatchObject({ repoPicked: true, autoSeedLocked: true })
})

test('what changes by itself keeps the pull request that a place follows, and leaves a chosen worktree alone', () => {
  const followed: RepoConfig = {
    ...place('shop'),
    strategy: 'new-branch',
    upstreamRemote: 'fork',
    prUrl: link.url,
    prProviderId: 'github',
  }
  // A place bound to an existing worktree, which an automatic change must not touch.
  const pinned: RepoConfig = { ...place('docs'), strategy: 'existing-worktree', worktreeId: 'w' }
  const staged = startStagedResources({ repos: [followed, pinned] })
  const value = {
    strategy: 'new-branch',
    branch: 'main',
    worktree: true,
    branchName: '',
    upstreamRemote: 'fork',
  } as const
  // Both changes start from the same `staged`, so neither result depends on the other.
  const [first, second] = staged.repos.map(
    ({ id }, index) => changeStagedRepo(staged, id, value, 'automatic').repos[index]!.config,
  )
  // The value's `main` ends up as `baseBranch`, while the link to the pull request and its remote
  // stay.
  expect(first).toEqual({ ...followed, baseBranch: 'main' })
  // Checks identity: the config comes back as the same object, not as an equal copy.
  expect(second).toBe(pinned)
})
