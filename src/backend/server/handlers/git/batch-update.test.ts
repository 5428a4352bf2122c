/*
 * Runs batch updates against a real repository with a remote, from the plan through the run to the
 * push or rollback of single items. `openBatch` makes branches that lack a commit of `main`, and
 * wires the service to an engine whose updates end in a hook, so that a test can act before an
 * item is pushed. `runToEnd` polls the stored run until it is completed, and the tests compare the
 * outcome with the refs of both repositories. The last test goes through the handlers of a page
 * instead.
 */
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { branchItemId, type BatchUpdateOptions } from '#common/git/batch-update.ts'
import { createBatchUpdateService } from '#backend/repos/batch/batch-update-service.ts'
import { createBatchUpdatePorts } from '#backend/repos/batch/git-ports.ts'
import type { BranchSyncEngine } from '#backend/repos/batch/ports.ts'
import { acquireSyncLock } from '#backend/repos/network/sync-lock.ts'
import { writeFiles } from '#test/kit/folders.ts'
import { createBatchSyncEngine } from '../../git/branch-syncs.ts'
import { openGitPage } from './testing/git-page.ts'

/** Opens branches that are one commit behind `main`. */
async function openBatch(published: string[], unpublished: string[] = []) {
  const page = await openGitPage()
  const { repository, root, repoId, path } = page
  // These branches must exist before the remote is added, and the unpublished ones must follow it;
  // nothing else sets the two groups apart.
  for (const name of published) await repository.addBranch(name, { [name]: name })
  const remote = await repository.addRemote()
  for (const name of unpublished) await repository.addBranch(name, { [name]: name })
  // The commit that all branches lack. It adds a file called `clashing`, so a branch of that name,
  // which adds the same file with other text, conflicts.
  await repository.commit({ clashing: 'of main' })
  await repository.git('push', '--quiet')

  const hooks = { afterUpdate: async (_branch: string): Promise<unknown> => undefined }
  function sync(at: string): BranchSyncEngine {
    const engine = createBatchSyncEngine(root.branchSyncs)(at)
    return {
      ...engine,
      // The hook is looked up at each call, so a test may replace it after the batch was opened.
      // If it throws, the update counts as failed.
      async update(request) {
        const outcome = await engine.update(request)
        await hooks.afterUpdate(request.branch)
        return outcome
      },
    }
  }
  const batch = createBatchUpdateService(createBatchUpdatePorts({ ...root, sync }))

  async function runToEnd(ids: string[], options?: BatchUpdateOptions) {
    const { id } = await batch.runBatchUpdate(repoId, ids, options)
    const readRun = () => batch.getBatchUpdateRun(id)!
    const countEnded = () => readRun().items.filter(({ status }) => !['pending', 'running'].includes(status)).length
    // Each item runs dozens of git processes, so each is waited for by itself.
    for (let ended = 1; ended <= ids.length; ended++) {
      await vi.waitFor(() => expect(countEnded()).toBeGreaterThanOrEqual(ended))
    }
    await vi.waitFor(() => expect(readRun().state).toBe('completed'))
    return readRun()
  }
  async function addWorktree(branch: string) {
    // An item may be a worktree as well as a branch, hence the id next to the path.
    const at = await repository.addWorktree(branch)
    const listed = await root.git.worktreeDiscover(path, repoId, { fresh: true })
    return { at, id: listed.find((worktree) => worktree.branch === branch)!.id }
  }
  // Asks the remote repository itself, since the local `origin/…` refs may lag behind it.
  const remoteTip = (branch: string) => repository.git('-C', remote, 'rev-parse', branch)
  return { ...page, remote, batch, hooks, runToEnd, addWorktree, remoteTip }
}

test('the plan says what would become of each item', async () => {
  const { batch, repoId, repository, root, path, addWorktree } = await openBatch(
    ['pushed', 'dirty', 'clashing', 'busy', 'rebased'],
    ['fresh', 'taken', 'on-base'],
  )
  const dirty = await addWorktree('dirty')
  writeFiles(dirty.at, { unsaved: '' })
  // The name now exists on the remote, but the branch has no upstream. Publishing it is therefore
  // blocked, while the update is not.
  await repository.git('push', 'origin', 'taken')
  // Starts at the tip of main, so it has nothing to update and can only be published.
  await repository.git('branch', 'current')
  // The upstream of this branch is its own base. A push there would go into main, so the plan must
  // treat it as a branch without an upstream.
  await repository.git('branch', '-u', 'origin/main', 'on-base')
  await acquireSyncLock(join(path, '.git'), 'busy')
  const rebased = await repository.addWorktree('rebased')
  // The command `false` fails after the first replayed commit, which leaves the worktree in the
  // middle of a rebase with a detached HEAD. The branch must still count as checked out.
  await expect(repository.git('-C', rebased, 'rebase', '--exec', 'false', 'main')).rejects.toThrow('false')
  // What is stored of a worktree follows a switch by plain git only later.
  await repository.git('switch', '--quiet', 'pushed')
  await vi.waitFor(async () => {
    await root.discovery.sweep(repoId)
    expect(root.db.listWorktrees(repoId).find(({ isMain }) => isMain)?.branch).toBe('pushed')
  })
  // The stored branch of the main worktree is still `pushed`, though git is back on main. Were the
  // stored one believed, `pushed` would come out as `checked-out` below.
  await repository.git('switch', '--quiet', 'main')
  const branches = ['pushed', 'fresh', 'taken', 'current', 'dirty', 'rebased', 'clashing', 'busy', 'missing', 'pushed']
  const ids = [...branches.map(branchItemId), dirty.id, 'unknown']

  const plan = await batch.planBatchUpdate(repoId, ids, { push: true, publish: true })
  // Twelve ids give eleven items: `pushed` is named twice and planned once, at its first place.
  // The others keep the order in which they were asked for.
  expect(plan.map(({ verdict, reason, push }) => `${reason ?? verdict} ${push}`)).toEqual([
    'will-update will-push',
    'will-update will-publish',
    'will-update publish-blocked',
    'will-publish will-publish',
    ...['checked-out', 'checked-out', 'conflict', 'locked', 'gone', 'dirty', 'gone'].map((reason) => `${reason} off`),
  ])
  expect(plan[0]).toMatchObject({ behind: 1, ahead: 1, pushTarget: { remote: 'origin', branch: 'pushed' } })
  const [onBase] = await batch.planBatchUpdate(repoId, [branchItemId('on-base')], { push: true })
  expect(onBase).toMatchObject({ upstream: false, push: 'no-upstream' })
})

test('a stack is updated in one run, also where a branch changes what the one below it has added', async () => {
  const { batch, repoId, repository, runToEnd } = await openBatch(['lower'])
  await repository.git('switch', '--quiet', 'lower')
  // Each branch starts at the one below it and rewrites the same file, so a commit that is
  // replayed twice or in the wrong order would conflict.
  await repository.addBranch('middle', { lower: 'middle' })
  await repository.git('switch', '--quiet', 'middle')
  await repository.addBranch('upper', { lower: 'upper' })
  await repository.git('switch', '--quiet', 'main')
  const ids = ['lower', 'middle', 'upper'].map(branchItemId)
  // The plan keeps the order of the ids, here from top to bottom. `middle` has all of `lower`, yet
  // it is one behind: it counts the commit that `lower` is going to bring.
  const plan = await batch.planBatchUpdate(repoId, ids.toReversed())
  expect(plan.map(({ base, verdict, behind }) => `${base} ${verdict} ${behind}`)).toEqual([
    'middle will-update 1',
    'lower will-update 1',
    'origin/main will-update 1',
  ])
  expect((await runToEnd(ids)).items.map(({ status }) => status)).toEqual(['updated', 'updated', 'updated'])
  expect(await repository.git('log', '--format=%s', 'main..upper')).toBe(
    ['upper', 'middle', 'lower'].map((name) => `Work on ${name}`).join('\n'),
  )
})

test('a stack of pull requests is updated in one run, where each goes into the remote branch below it', async () => {
  const { batch, repoId, repository, root, path, runToEnd, remoteTip } = await openBatch(['lower'])
  await repository.git('switch', '--quiet', 'lower')
  await repository.addBranch('upper', { lower: 'upper' })
  await repository.git('switch', '--quiet', 'main')
  await repository.git('push', '--quiet', '--set-upstream', 'origin', 'upper')
  // The target is the branch on the remote, not the local `lower`, so that `upper` depends on what
  // was pushed.
  await root.git.recordDetectedMergeTarget(path, 'upper', 'origin/lower')
  const ids = ['lower', 'upper'].map(branchItemId)
  const plan = await batch.planBatchUpdate(repoId, ids, { push: true })
  expect(plan.map(({ base, verdict }) => `${base} ${verdict}`)).toEqual([
    'origin/main will-update',
    'origin/lower will-update',
  ])
  expect((await runToEnd(ids, { push: true })).items.map(({ push }) => push)).toEqual(['pushed', 'pushed'])
  // The parent of `upper` is the pushed tip of `lower`. This holds only if `lower` was updated and
  // pushed before `upper` was updated.
  expect(await repository.git('rev-parse', 'upper~')).toBe(await remoteTip('lower'))
})

test('a run pushes and publishes only what was previewed, and never over new commits', async () => {
  const names = ['pushed', 'raced', 'redirected', 'broken', 'fresh', 'taken']
  const { repository, remote, hooks, runToEnd, remoteTip, record } = await openBatch(names.slice(0, 4), names.slice(4))
  await repository.git('push', 'origin', 'taken')
  hooks.afterUpdate = async (branch) => {
    if (branch === 'broken') throw new Error('It broke')
    // Moves the branch on the remote between the update and the push. The commit of `taken` can be
    // used because it was pushed above, so the remote has it.
    if (branch === 'raced') await repository.git('-C', remote, 'update-ref', 'refs/heads/raced', 'taken')
  }
  const progress = record('sync-batch-progress')
  // What a preview would have promised for each item. `redirected` names a branch that is not its
  // real destination, so its push must be refused.
  const pushTargets = Object.fromEntries(
    names.map((name) => [branchItemId(name), { remote: 'origin', branch: name === 'redirected' ? 'other' : name }]),
  )

  const { items } = await runToEnd(names.map(branchItemId), { push: true, publish: true, pushTargets })
  expect(items).toMatchObject([
    { status: 'updated', push: 'pushed', afterSha: await remoteTip('pushed') },
    { status: 'updated', push: 'remote-changed' },
    { push: 'push-rejected', message: 'The push destination changed since the preview; nothing was pushed.' },
    { status: 'failed', message: 'It broke' },
    { status: 'updated', push: 'published', afterSha: await remoteTip('fresh') },
    { push: 'push-rejected', message: 'origin/taken already exists; nothing was published.' },
  ])
  expect(await repository.git('rev-parse', '--abbrev-ref', 'fresh@{u}')).toBe('origin/fresh')
  // The first item is reported in each of its states, not just at the end.
  expect(progress.slice(0, 3).map((run) => run.items[0]!.status)).toEqual(['pending', 'running', 'updated'])
})

test('single items are pushed or rolled back after the run', async () => {
  const { batch, repoId, repository, runToEnd, addWorktree, remoteTip } = await openBatch(['a', 'b', 'c'])
  const moved = await addWorktree('c')
  const [a, b] = [branchItemId('a'), branchItemId('b')]
  const running = runToEnd([a, b, moved.id])
  // The first run has been asked for but not awaited, so it is still going on when the second is
  // refused.
  await expect(batch.runBatchUpdate(repoId, [a])).rejects.toMatchObject({ code: 'batch-update-in-progress' })
  const { id, items } = await running

  const pushing = batch.pushItem(id, a)
  // The first push is still under way, which keeps the item busy. Once it is done, there is
  // nothing left to push.
  await expect(batch.pushItem(id, a)).rejects.toThrow('a is already being updated.')
  await pushing
  expect(await remoteTip('a')).toBe(items[0]!.afterSha)
  await expect(batch.pushItem(id, a)).rejects.toThrow('a has no push to send.')
  await batch.rollbackItem(id, b)
  expect(await repository.git('rev-parse', 'b')).toBe(items[1]!.beforeSha)
  await expect(batch.pushItem(id, b)).rejects.toThrow('b was rolled back.')
  // The new commit was not part of the update, so pushing the item would send more than its
  // result.
  await repository.git('-C', moved.at, 'commit', '--allow-empty', '-m', 'Later')
  await expect(batch.pushItem(id, moved.id)).rejects.toThrow('c moved since the update; nothing was pushed.')
})

test('an item is not rolled back in place of a later update of its branch', async () => {
  const { batch, repository, runToEnd } = await openBatch(['a'])
  const item = branchItemId('a')
  const { id } = await runToEnd([item])
  // Gives the branch something new to take, so that the second run moves it past the result of the
  // first.
  await repository.commit({ later: 'of main' })
  await repository.git('push', '--quiet')
  await runToEnd([item])
  const tip = await repository.git('rev-parse', 'a')
  await expect(batch.rollbackItem(id, item)).rejects.toThrow('The applied sync result changed.')
  expect(await repository.git('rev-parse', 'a')).toBe(tip)
})

test('pages start, find and dismiss runs, and only the last twenty are kept', async () => {
  const { connect, repoId, root } = await openGitPage()
  const { sync } = connect('owner')
  const ids: string[] = []
  for (let count = 0; count < 23; count++) {
    // An unknown item needs no update, so the run ends soon. Each run must end before the next, as
    // a repository takes one at a time.
    ids.push((await sync.runBatchUpdate(repoId, ['unknown'])).id)
    await vi.waitFor(async () => expect((await sync.getLatestBatchUpdateRun(repoId))?.state).toBe('completed'))
  }
  expect(ids.filter((id) => !root.batchUpdates.getBatchUpdateRun(id))).toEqual(ids.slice(0, 2))
  await expect(sync.rollbackBatchItem(ids[22]!, 'unknown')).rejects.toThrow('unknown has nothing to roll back.')
  await expect(sync.dismissBatchUpdateRun(ids[0]!)).rejects.toThrow('This batch update is no longer available.')
  await sync.dismissBatchUpdateRun(ids[22]!)
  // Earlier runs are still kept, but dismissing the latest does not bring one of them forward.
  expect(await sync.getLatestBatchUpdateRun(repoId)).toBeNull()
})
