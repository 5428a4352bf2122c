/*
 * Replaces a tracked file while a descriptor to the old one stays open, then writes through that
 * descriptor and calls `bringLateWords` after each write. The swap must come after the open, so
 * that the writes land in the kept file. One map carries each merge over to the next look.
 */
import { execFileSync } from 'node:child_process'
import {
  closeSync,
  copyFileSync,
  ftruncateSync,
  mkdirSync,
  openSync,
  readFileSync,
  writeFileSync,
  writeSync,
} from 'node:fs'
import { expect, onTestFinished, test } from 'vitest'
import { createRepository } from '#test/kit/repositories.ts'
import { bringLateWords, type DoneChange } from './late-words.ts'
import type { RunGit } from './ref-moves.ts'
import { factsOf, statsOf, swapFiles } from './swap-files.ts'
import { createSwapThread } from './swap-thread.ts'

/**
 * The nine equal lines keep a changed first line apart from text added at the end, so both merge
 * without a conflict.
 */
const lines = (first: string) => `${first}\n${'same\n'.repeat(9)}`

test.each([
  { name: 'half a line at a time', writes: ['a', 'b\n', 'c\n'], whole: `${lines('2')}ab\nc\n` },
  { name: 'all of it anew', writes: [null, `${lines('1')}end\n`], whole: `${lines('2')}end\n` },
])(
  'a program that goes on writing $name into a replaced file loses nothing, and has it once',
  async ({ writes, whole }) => {
    using repository = await createRepository({ log: lines('1') })
    const { path: root } = repository
    const folder = `${root}/.git/change`
    for (const name of ['next', 'kept']) mkdirSync(`${folder}/${name}`, { recursive: true })
    // The merge reads its base, the text with `1`, from this index.
    copyFileSync(`${root}/.git/index`, `${folder}/before`)
    writeFileSync(`${folder}/next/log`, lines('2'))
    const facts = (file: string) => factsOf(statsOf(file)!)
    const steps = [{ path: 'log', seen: facts(`${root}/log`), next: facts(`${folder}/next/log`) }]
    const swap = { root, folder, steps, time: Date.now() }
    const file = openSync(`${root}/log`, 'r+')
    onTestFinished(() => closeSync(file))
    expect(swapFiles(swap)).toHaveProperty('stats')

    const git =
      (env?: NodeJS.ProcessEnv): RunGit =>
      async (args) =>
        execFileSync('git', args, { cwd: root, env: { ...process.env, ...env }, encoding: 'latin1' })
    const place = { root, gitDir: `${root}/.git`, hooks: '', hashLength: 20 }
    const done: DoneChange = { place, swap, moves: [], followsIndex: true, git }
    // Without the earlier result, `a` and then `ab` would be merged as separate additions.
    const merged = new Map()
    let end = lines('1').length
    for (const text of writes) {
      // Emptying sets `end` to 0, so the next text starts there, not at byte 47.
      if (text === null) ftruncateSync(file, (end = 0))
      else end += writeSync(file, text, end)
      await bringLateWords(createSwapThread(), done, merged)
    }
    expect(readFileSync(`${root}/log`, 'utf8')).toBe(whole)
  },
)
