/*
 * Measures how long it takes to turn 2,000 uncommitted hunks into a branch of 50 commits. The
 * hunks are captured once and shared out, and each commit's share is kept both as indexes for the
 * backend's plan and as a finished patch for git. Each round applies the plan first and then runs
 * the patches through git's own low-level commands. The fastest of three rounds counts for each
 * side.
 */
import { execFileSync } from 'node:child_process'
import { join } from 'node:path'
import { createRecordingLogger } from '#backend/foundation/logging/testing/recording-logger.ts'
import { createSyncGitPort } from '#backend/repos/facade/sync-ports.ts'
import { captureComposeChanges } from '#backend/sync/compose/capture.ts'
import { createPatchSequence } from '#backend/sync/compose/hunks.ts'
import type { ComposePayload } from '#backend/sync/compose/payload.ts'
import { openScratchBackend } from '../kit/backend.ts'
import { temporaryFolder, writeFiles } from '../kit/folders.ts'
import { createRepository } from '../kit/repositories.ts'
import type { Bench } from './bench.ts'

const files = 20_000
const changedFiles = 500
const hunksPerFile = 4
const commitCount = 50
const rounds = 3

const bench: Bench = async () => {
  using folder = temporaryFolder()
  const name = (file: number) => `part-${file % 500}/file-${file}`
  const content = (file: number, word: string) =>
    Array.from({ length: 60 }, (_, line) => `${line % 15 === 5 ? word : 'line'} ${line} of ${file}\n`).join('')
  using repository = await createRepository(
    Object.fromEntries(Array.from({ length: files }, (_, file) => [name(file), content(file, 'line')])),
  )
  const { path } = repository
  // Every seventh file changes, up to file 3493. As 7 and 500 share no divisor, the 500 changed
  // files lie in 500 different folders.
  writeFiles(
    path,
    Object.fromEntries(Array.from({ length: changedFiles }, (_, at) => [name(at * 7), content(at * 7, 'changed')])),
  )
  const root = openScratchBackend(folder.path, createRecordingLogger().logger)
  root.db.addRepo({ path, name: 'large', trusted: true })

  const source = { type: 'workdir', stagedOnly: false, noUntracked: false } as const
  const { hunks, snapshot } = await captureComposeChanges(createSyncGitPort(root.lib, path), source)
  // The row's text speaks of 2,000 hunks, so a capture that finds another number than 500 times 4
  // must not be measured.
  if (hunks.length !== changedFiles * hunksPerFile) throw new Error(`There are ${hunks.length} hunks`)
  // Each file's hunks go to different commits.
  const commits = Array.from({ length: commitCount }, (_, at) => ({
    id: `commit-${at}`,
    message: `Commit ${at}`,
    explanation: '',
    hunkIndices: hunks.flatMap(({ index }) => (index % commitCount === at ? [index] : [])),
  }))
  // Commit 3 takes the hunks 3, 53, 103 and so on to 1953, which makes 40 for each commit. The
  // patches are assembled before the clock starts, so the yardstick pays for git's work alone.
  const sequence = createPatchSequence(hunks)
  const patches = commits.map(({ hunkIndices }) =>
    Buffer.from(sequence.assemblePatch(hunkIndices.map((index) => hunks[index]!)), 'latin1'),
  )

  const best = { ours: Infinity, yardstick: Infinity }
  const time = async (side: keyof typeof best, work: () => unknown) => {
    const startedAt = performance.now()
    await work()
    best[side] = Math.min(best[side], performance.now() - startedAt)
  }
  // An index file of its own keeps the yardstick from touching the repository's index, which
  // belongs to the state that the plan was captured from.
  const env = { ...process.env, GIT_INDEX_FILE: join(folder.path, 'scratch-index') }
  // The trimmed output matters: `write-tree` and `commit-tree` print an id with a line break, and
  // that id becomes an argument of the next command.
  const git = (args: string[], input?: Buffer) =>
    execFileSync('git', args, { cwd: path, env, input, encoding: 'utf8' }).trim()
  // In turns, so that a busy machine slows both.
  for (let round = 0; round < rounds; round++) {
    // Each round needs a new name, since the round before has already used its own for a branch.
    const branch = `ours-${round}`
    const payload: ComposePayload = {
      source,
      target: { type: 'branch', preserveOriginal: true, name: branch },
      plan: { branches: [{ id: 'default', name: branch, title: '', description: '', commits }] },
      snapshot,
    }
    await time('ours', () => root.compositions.open(path).apply(JSON.stringify(payload)))
    await time('yardstick', () => {
      // Each patch goes onto the tree of the commit before it, and `commit-tree` moves no branch.
      // So every round can start from the same base again.
      let parent = snapshot.baseSha
      for (const patch of patches) {
        git(['read-tree', parent])
        git(['apply', '--cached', '-'], patch)
        parent = git(['commit-tree', git(['write-tree']), '-p', parent, '-m', 'Commit'])
      }
    })
  }
  await root.shutdown({ endSessions: true })
  return [
    {
      what: 'a plan of 2,000 hunks applied in 50 commits, against read-tree, apply, write-tree and commit-tree',
      ...best,
      unit: 'ms',
      wanted: { atMost: 2 },
    },
  ]
}

export default bench
