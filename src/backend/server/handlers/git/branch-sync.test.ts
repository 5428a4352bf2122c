import { existsSync, readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { writeFiles } from '#test/kit/folders.ts'
import { openGitPage } from './testing/git-page.ts'

/** The branch `topic` is checked out, published, and one commit behind `main`, which moved on the remote too. */
async function openTopic(topic = { 'topic.txt': 'topic\n' }, main = { 'main.txt': 'main\n' }) {
  const page = await openGitPage({ base: '1\n2\n3\n', '.gitignore': '*.local\n' })
  const { repository, path } = page
  await repository.git('switch', '--quiet', '--create', 'topic')
  await repository.commit(topic, 'Topic')
  const remote = await repository.addRemote()
  await repository.git('switch', '--quiet', 'main')
  await repository.commit(main, 'Main')
  await repository.git('push', '--quiet')
  await repository.git('switch', '--quiet', 'topic')
  const { sync } = page.connect('owner', 'test-page')
  const tips = async () =>
    (await repository.git('for-each-ref', '--format=%(refname) %(objectname)', 'refs/heads')).split('\n')
  const scratch = join(path, '.git/sync-tools-worktrees')
  const leftovers = () => (existsSync(scratch) ? readdirSync(scratch) : [])
  return { ...page, remote, sync, tips, leftovers, head: () => repository.git('rev-parse', 'HEAD') }
}

test.each(['rebase', 'merge'] as const)('a %s is prepared, looked at, applied, pushed and undone', async (type) => {
  const { repository, path, sync, remote, tips, leftovers, head, record } = await openTopic()
  writeFiles(path, { base: '1\n2\nedited\n', 'notes.txt': 'mine' })
  const [before, refs, status] = [await head(), await tips(), await repository.git('status', '--porcelain')]
  const [statuses, progress] = [record('sync-status-changed'), record('sync-progress')]

  expect(await sync.detect(path)).toMatchObject({ target: 'origin/main', ahead: 1, behind: 1, conflicts: false })
  const run = await sync.run(path, { type, target: 'origin/main', push: true })
  expect(run).toMatchObject({
    status: 'prepared',
    applied: false,
    operation: type,
    target: 'origin/main',
    previousSha: before,
  })
  expect([await tips(), await repository.git('status', '--porcelain'), leftovers()]).toEqual([refs, status, []])
  expect(await sync.status(path)).toMatchObject({ state: 'backup', resultSha: run.resultSha, targetStale: false })
  expect(progress).toEqual([{ repoPath: path, branch: 'topic', type: 'operation-complete' }])

  await expect(sync.apply(path, 'topic', before, true)).rejects.toThrow('The prepared sync result changed.')
  await sync.apply(path, 'topic', run.resultSha, true)
  expect(await head()).toBe(run.resultSha)
  expect(await repository.git('status', '--porcelain')).toBe(status)
  expect(readFileSync(join(path, 'main.txt'), 'utf8')).toBe('main\n')
  expect(await sync.status(path)).toMatchObject({ state: 'resolved', applied: true, pushOutcome: 'pushed' })
  expect(await repository.git('-C', remote, 'rev-parse', 'topic')).toBe(run.resultSha)
  await expect(sync.apply(path, 'topic')).rejects.toThrow('was already applied; run sync_rollback')

  await repository.git('reflog', 'expire', '--expire=now', '--all')
  await repository.git('gc', '--quiet', '--prune=now')
  await sync.undoApply(path, 'topic', run.resultSha)
  expect([await tips(), await repository.git('status', '--porcelain')]).toEqual([refs, status])
  expect(await sync.status(path)).toMatchObject({ state: 'backup', applied: false, pushOutcome: 'not-requested' })
  expect(statuses.length).toBeGreaterThan(2)

  await sync.abort(path, 'topic')
  expect(await sync.status(path)).toMatchObject({ state: 'idle', hasBackup: false, hasResolved: false })
  expect(await repository.git('for-each-ref', 'refs/orvane', 'refs/undo')).toBe('')
})
