/*
 * Times staging a long list of files through the back end against `git update-index` on the same
 * repository and list. `git fast-import` builds the history, the work tree is then written with
 * the new texts, and the index is reset before a timed run, so that both ways start from the same
 * point. The best time of three rounds counts for either.
 */
import { execFileSync } from 'node:child_process'
import { join } from 'node:path'
import { createRecordingLogger } from '#backend/foundation/logging/testing/recording-logger.ts'
import { sleep } from '#backend/foundation/processes/sleep.ts'
import { openScratchBackend } from '../kit/backend.ts'
import { temporaryFolder, writeFiles } from '../kit/folders.ts'
import { createRepository } from '../kit/repositories.ts'
import type { Bench } from './bench.ts'

const files = 30_000
const rounds = 3
/**
 * File 1234 becomes `area-34/part-234/file-1234.ts`. For 30,000 files that makes 1,000 folders
 * with 30 files in them.
 */
const nameOf = (file: number) => `area-${file % 50}/part-${file % 1000}/file-${file}.ts`
const textOf = (word: string, file: number) => `export const ${word}${file} = ${file}\n`

/** Half of the chosen files are edited, and half are new. Git has all their texts, so that only staging takes time. */
const bench: Bench = async () => {
  using folder = temporaryFolder()
  using repository = await createRepository()
  const { path } = repository
  const git = (args: string[], input: string) => execFileSync('git', args, { cwd: path, input })
  // `fast-import` wants the length in bytes. `text.length` counts UTF-16 units, which comes to the
  // same as long as the texts stay ASCII.
  const data = (text: string) => `data ${text.length}\n${text}\n`
  const commit = (branch: string, word: string, count: number) =>
    `commit refs/heads/${branch}\ncommitter Ada Lovelace <ada@example.com> 1600000000 +0000\n${data(word)}` +
    Array.from({ length: count }, (_, file) => `M 100644 inline ${nameOf(file)}\n${data(textOf(word, file))}`).join('')
  // `main` gets files 0 to 14,999 with their old text. The branch `texts` gets the full list with
  // the new text, which is how git comes to have the blobs without `main` knowing them.
  git(['fast-import', '--quiet', '--force'], commit('main', 'old', files / 2) + commit('texts', 'now', files))
  await repository.git('reset', '--quiet', '--hard')
  const chosen = Array.from({ length: files }, (_, file) => nameOf(file))
  writeFiles(path, Object.fromEntries(chosen.map((name, file) => [name, textOf('now', file)])))

  const { logger } = createRecordingLogger()
  const root = openScratchBackend(join(folder.path, 'home'), logger)
  root.db.addRepo({ path, name: 'large', trusted: true })
  const ways = {
    ours: () => root.git.stage(path, chosen),
    yardstick: () => git(['update-index', '--add', '--stdin'], chosen.join('\n')),
  }
  const best = { ours: Infinity, yardstick: Infinity }
  for (let round = 0; round < rounds; round++) {
    for (const name of ['ours', 'yardstick'] as const) {
      // Orvane refreshes the index a second after a change, and holds git's lock for a moment.
      while ((await repository.git('reset', '--quiet').catch(() => 'locked')) === 'locked') await sleep(100)
      const startedAt = performance.now()
      await ways[name]()
      best[name] = Math.min(best[name], performance.now() - startedAt)
      const staged = await repository.git('diff', '--cached', '--name-only')
      // A way that staged too little would look fast, so a wrong count stops the benchmark.
      if (staged.split('\n').length !== files) throw new Error('Not all chosen files were staged')
    }
  }
  await root.shutdown()
  const what = '30,000 chosen files staged, against git update-index with the same list'
  return [{ what, ...best, unit: 'ms', wanted: { atMost: 2 } }]
}

export default bench
