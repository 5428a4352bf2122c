import { rmSync, writeFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { createRecordingLogger } from '#backend/foundation/logging/testing/recording-logger.ts'
import { createSyncGitPort } from '#backend/repos/facade/sync-ports.ts'
import { unattendedCaller } from '#backend/repos/signing/signing-guard.ts'
import { captureComposeChanges } from '#backend/sync/compose/capture.ts'
import { openScratchBackend } from '#test/kit/backend.ts'
import { writeFiles } from '#test/kit/folders.ts'

/**
 * A back end whose person updates, undoes, discards, resolves, composes and cleans up in worktrees where others work, until
 * it is killed. It prints what it did.
 */

const [folder = '', repository = '', files = '', ...worktrees] = process.argv.slice(2)
const edited = Array.from({ length: Number(files) }, (_, file) => `person/${file}.txt`)
const { logger } = createRecordingLogger()
const root = openScratchBackend(folder, logger)
if (root.db.getRepos().length === 0) root.db.addRepo({ path: repository, name: 'busy', trusted: true })
await Promise.all(worktrees.map((path) => root.lib.checkouts.finishChanges(path)))
console.log('ready')

const everything = { type: 'workdir', stagedOnly: false, noUntracked: false } as const
const params = { onto: 'main', autoApply: false, ai: false, pushAfterUpdate: false, caller: unattendedCaller } as const

/** While it is there, nobody writes in the worktree, as when an agent thinks. */
const restOf = (path: string) => join(folder, `rest-${basename(path)}`)
for (const path of worktrees) rmSync(restOf(path), { force: true })

/** Prepared while the agent thinks, and applied in the moment in which it goes on; then undone in the same way. */
async function update(path: string, type: 'rebase' | 'merge') {
  const service = root.branchSyncs.open(path)
  writeFileSync(restOf(path), '')
  try {
    await sleep(1000)
    await service.run({ ...params, type })
  } finally {
    rmSync(restOf(path), { force: true })
  }
  await sleep(Math.random() * 60)
  await service.apply()
  console.log(`${type} applied`)
  await sleep(Math.random() * 20)
  await service.undoApply()
}

const actions: Record<string, (path: string, round: number) => Promise<unknown>> = {
  rebase: (path) => update(path, 'rebase'),
  merge: (path) => update(path, 'merge'),
  async discard(path, round) {
    writeFiles(path, Object.fromEntries(edited.map((name) => [name, `Draft ${round}\n`])))
    await root.git.discard(path, edited, { kind: 'all', permanent: true })
  },
  async resolve(path) {
    const run = createSyncGitPort(root.lib, path).exec
    const [, mode, oid] = /^(\d+) (\w+)/.exec(await run(['ls-files', '--stage', 'person/0.txt'])) ?? []
    const stages = [1, 2, 3].map((stage) => `${mode} ${oid} ${stage}\tperson/0.txt\n`)
    await run(['update-index', '--index-info'], { stdin: `0 ${'0'.repeat(40)}\tperson/0.txt\n${stages.join('')}` })
    await root.git.resolveConflicts(path, ['person/0.txt'], 'incoming', { permanent: true })
  },
  async compose(path) {
    const { hunks, snapshot } = await captureComposeChanges(createSyncGitPort(root.lib, path), everything)
    const commits = [...Map.groupBy(hunks, ({ fileName }) => fileName)].map(([id, own]) => ({
      id,
      message: `Compose ${id}`,
      explanation: '',
      hunkIndices: own.map(({ index }) => index),
    }))
    const plan = { branches: [{ id: 'default', name: '', title: '', description: '', commits }] }
    const payload = { source: everything, target: { type: 'head' }, plan, snapshot }
    await root.compositions.open(path).apply(JSON.stringify(payload))
  },
  async cleanUp(path, round) {
    const branch = `short-${process.pid}-${round}`
    const place = `${folder}/${branch}`
    await createSyncGitPort(root.lib, path).exec(['worktree', 'add', '--quiet', '-b', branch, place, 'main'])
    await createSyncGitPort(root.lib, path).exec(['worktree', 'remove', place])
  },
}

const names = Object.keys(actions)
await Promise.all(
  worktrees.map(async (path, at) => {
    for (let round = 0; ; round++) {
      const name = names[(round + at) % names.length]!
      const answer = await actions[name]!(path, round).then(
        () => 'done',
        (err: unknown) => `refused ${String(err).slice(0, 200).replaceAll('\n', ' ')}`,
      )
      console.log(`${name} ${answer}`)
      await sleep(Math.random() * 50)
    }
  }),
)
