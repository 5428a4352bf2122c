/*
 * Kills a process that handles one worktree at random moments, and finds out in the next round
 * whether anything was lost. Each round first sweeps and makes the worktree again in this process,
 * compares the ignored files of all rounds before, adds two more, and starts the same remover
 * module as a child to be killed. Repository, folder and the list of written files last over all
 * rounds.
 */
import { deepStrictEqual } from 'node:assert'
import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { fileURLToPath } from 'node:url'
import { temporaryFolder, writeFiles } from '#test/kit/folders.ts'
import { startProgram } from '#test/kit/processes.ts'
import { createRepository } from '#test/kit/repositories.ts'
import type { Soak } from './soak.ts'
import { openRemover } from './worktree-remover.ts'

const program = fileURLToPath(new URL('./worktree-remover.ts', import.meta.url))
const longestLifeMs = 1500

export default {
  what: 'a back end that is killed while it moves a worktree aside, tidies it up, or puts back what lay only there',
  rounds: 300,
  async run(rounds, held) {
    const tracked = Object.fromEntries(Array.from({ length: 200 }, (_, file) => [`src/${file}.ts`, `${file}\n`]))
    using repository = await createRepository({ ...tracked, '.gitignore': '*.env\nlocal/\nnode_modules/\n' })
    await repository.git('branch', 'topic')
    using folder = temporaryFolder()
    const written: Record<string, string> = {}
    for (let round = 0; round < rounds; round++) {
      using remover = await openRemover(repository.path, folder.path)
      await remover.sweep()
      await remover.makeAgain()
      const read = (name: string) => {
        const path = join(remover.path, name)
        return existsSync(path) ? readFileSync(path, 'utf8') : undefined
      }
      deepStrictEqual(Object.fromEntries(Object.keys(written).map((name) => [name, read(name)])), written)
      // Empty only if the tracked files are back unchanged, as the files written below all fall
      // under .gitignore.
      deepStrictEqual(await repository.git('-C', remover.path, 'status', '--porcelain'), '')
      // The first round follows no kill, so nothing has held yet.
      if (round > 0) held()
      // Round 8 writes src/8.env and local/1/notes-8.
      const more = { [`src/${round}.env`]: `KEY=${round}`, [`local/${round % 7}/notes-${round}`]: `Note ${round}` }
      Object.assign(written, more)
      // The library file isn't noted in written, so it may get lost.
      writeFiles(remover.path, { ...more, 'node_modules/library/index.js': '' })
      await using child = await startProgram({
        command: process.execPath,
        args: [program, repository.path, folder.path],
        env: { HOME: folder.path },
      })
      await child.waitForOutput(/ready/, 120_000)
      await sleep(Math.random() * longestLifeMs)
      await child.kill()
    }
  },
} satisfies Soak
