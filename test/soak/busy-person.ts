import { appendFileSync, readdirSync, rmSync, writeFileSync } from 'node:fs'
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

/** Longer than an agent or an editor takes to see a mark. */
const settleMs = 300
/**
 * From the moment in which a change begins to be prepared until somebody else goes on there, in times of one git process: a
 * busy machine takes seconds for a change.
 */
const longestHeadStart = 60
const everything = { type: 'workdir', stagedOnly: false, noUntracked: false } as const
const params = { autoApply: false, ai: false, pushAfterUpdate: false, caller: unattendedCaller } as const

/** While `rest` is there, nobody begins anything new in the worktree; while `still` is, nobody writes at all. */
const marksOf = (path: string) => ['rest', 'still'].map((name) => join(folder, `${name}-${basename(path)}`))
const release = (path: string) => marksOf(path).forEach((mark) => rmSync(mark, { force: true }))
worktrees.forEach(release)

/** Prepared while nobody works there, since a branch that has moved is not updated. Others go on in the midst of the change. */
async function betweenCommits<Prepared>(
  path: string,
  prepare: () => Promise<Prepared>,
  change: (prepared: Prepared) => Promise<unknown>,
) {
  const [rest, still] = marksOf(path)
  const { exec: run } = createSyncGitPort(root.lib, path)
  const gitDir = (await run(['rev-parse', '--absolute-git-dir'])).trim()
  const isClean = async () => (await run(['status', '--porcelain'])) === ''
  const listChanges = () => readdirSync(gitDir).filter((name) => name.startsWith('orvane-change-'))
  try {
    writeFileSync(rest!, '')
    // On a busy machine, a commit takes seconds. Who rests still commits what is there.
    do {
      rmSync(still!, { force: true })
      while (!(await isClean())) await sleep(50)
      writeFileSync(still!, '')
      await sleep(settleMs)
    } while (!(await isClean()))
    const begun = performance.now()
    await isClean()
    const gitMs = performance.now() - begun
    const prepared = await prepare()
    const earlier = new Set(listChanges())
    let isOver = false
    const changing = change(prepared).finally(() => (isOver = true))
    changing.catch(() => {})
    while (!isOver && listChanges().every((name) => earlier.has(name))) await sleep(1)
    await Promise.race([changing.catch(() => {}), sleep(Math.random() * longestHeadStart * gitMs)])
    release(path)
    await changing
  } finally {
    release(path)
  }
}

async function update(path: string, type: 'rebase' | 'merge', { isUndone }: { isUndone: boolean }) {
  const service = root.branchSyncs.open(path)
  const prepare = async () => {
    // The target itself moves on without a pause.
    const onto = `news-${basename(path)}`
    await createSyncGitPort(root.lib, path).exec(['branch', '--force', onto, 'main'])
    await service.run({ ...params, onto, type })
    if (isUndone) await service.apply()
  }
  await betweenCommits(path, prepare, () => (isUndone ? service.undoApply() : service.apply()))
}

const actions: Record<string, (path: string, round: number) => Promise<unknown>> = {
  rebase: (path) => update(path, 'rebase', { isUndone: false }),
  undo: (path, round) => update(path, round % 2 ? 'rebase' : 'merge', { isUndone: true }),
  merge: (path) => update(path, 'merge', { isUndone: false }),
  async discard(path, round) {
    writeFiles(path, Object.fromEntries(edited.map((name) => [name, `Draft ${round}\n`])))
    await root.git.discard(path, edited, { kind: 'all', permanent: true })
  },
  async resolve(path) {
    const { exec: run } = createSyncGitPort(root.lib, path)
    const [, mode, oid] = /^(\d+) (\w+)/.exec(await run(['ls-files', '--stage', 'person/0.txt'])) ?? []
    const stages = [1, 2, 3].map((stage) => `${mode} ${oid} ${stage}\tperson/0.txt\n`)
    await run(['update-index', '--index-info'], { stdin: `0 ${'0'.repeat(40)}\tperson/0.txt\n${stages.join('')}` })
    await root.git.resolveConflicts(path, ['person/0.txt'], 'incoming', { permanent: true })
  },
  async compose(path, round) {
    const prepare = async () => {
      writeFiles(path, { [`composed/${process.pid}-${round}`]: '' })
      // Whoever commits it meanwhile takes no line away.
      appendFileSync(join(path, `composed/${process.pid}`), `${round}\n`)
      const { hunks, snapshot } = await captureComposeChanges(createSyncGitPort(root.lib, path), everything)
      const commits = [...Map.groupBy(hunks, ({ fileName }) => fileName)].map(([id, own]) => ({
        id,
        message: `Compose ${id}`,
        explanation: '',
        hunkIndices: own.map(({ index }) => index),
      }))
      const plan = { branches: [{ id: 'default', name: '', title: '', description: '', commits }] }
      return JSON.stringify({ source: everything, target: { type: 'head' }, plan, snapshot })
    }
    await betweenCommits(path, prepare, (payload) => root.compositions.open(path).apply(payload))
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
