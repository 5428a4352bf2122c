/*
 * Checks `findLines` against a real repository in which one line occurs twice, so that matching
 * the line's text alone could pick the wrong place. The steps build on each other: each commit,
 * write or rename sets up the state that the next search needs.
 */
import { renameSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { writeFiles } from '#test/kit/folders.ts'
import { createRepository } from '#test/kit/repositories.ts'
import { createTestLibrary } from '../library/testing/test-library.ts'
import { findLines } from './find-lines.ts'

test('the second of two equal lines is found again between commits, on the disk, and under another name', async () => {
  const body = ['export function a(x) {', '  return null', '}']
  const twice = [...body, ...body.with(0, 'export function b(x) {'), 'const end = 1'].join('\n')
  const repo = await createRepository({ 'cart.ts': twice })
  const t = createTestLibrary()
  onTestFinished(() => [t, repo].forEach((each) => each[Symbol.dispose]()))
  const line = { path: 'cart.ts', startLine: 5, endLine: 5 }
  const find = (more: object) => findLines(t.library, t.library.forRepo(repo.path), { ...line, ...more })
  const first = await repo.git('rev-parse', 'HEAD')
  await repo.commit({ 'cart.ts': `one\ntwo\nthree\n${twice}` })
  const second = await repo.git('rev-parse', 'HEAD')
  expect(await find({ revision: first, at: second })).toEqual({
    path: 'cart.ts',
    startLine: 8,
    endLine: 8,
    isLeft: true,
  })

  // On the disk `cart.ts` loses those three lines again, hence 8 back to 5, while `new.ts` has one
  // line more on top, hence 5 to 6.
  writeFiles(repo.path, { 'cart.ts': `${twice}\nlast`, 'new.ts': `new\n${twice}` })
  expect(await find({ revision: second, startLine: 8, endLine: 8 })).toMatchObject({ startLine: 5, isLeft: true })
  expect(await find({ at: first })).toMatchObject({ startLine: 5 })

  renameSync(join(repo.path, 'new.ts'), join(repo.path, 'newer.ts'))
  expect(await find({ path: 'new.ts', text: twice })).toMatchObject({ path: 'newer.ts', startLine: 6 })
  await repo.git('mv', 'cart.ts', 'basket.ts')
  await repo.git('commit', '--quiet', '--all', '-m', 'Rename')
  expect(await find({ text: twice })).toMatchObject({ path: 'basket.ts', startLine: 5 })
  expect(await find({ path: 'never.ts', text: 'something else' })).toBeNull()
})
