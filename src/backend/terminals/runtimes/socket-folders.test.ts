/*
 * Runs the allocation, validation and removal of short socket paths against real temporary
 * folders. Bases and random names are passed in through the settings, so that path lengths and
 * name clashes are exact and nothing depends on the environment. Each refusal is checked by its
 * message, because the allocation gathers one error per base in an AggregateError.
 */
import { existsSync, mkdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { expect, test } from 'vitest'
import { temporaryFolder } from '#test/kit/folders.ts'
import { allocateSocketPath, removeSocket, validateSocketPath } from './socket-folders.ts'

test('a socket gets the first base whose path is short enough, in a folder of its own', async () => {
  using folder = temporaryFolder()
  const uid = process.getuid!()
  const rest = `/orvane-${uid}/00000000/s`
  // The padding makes the base so long that base plus `rest` has exactly the given number of
  // bytes. `00000000` only stands in for the eight hex digits of a random name.
  const baseOf = (bytes: number) => `${folder.path}/`.padEnd(bytes - rest.length, 'x')
  const [tooLong, fits] = [baseOf(104), baseOf(103)]
  for (const base of [tooLong, fits]) mkdirSync(base)

  // The first base fails in `realpath`, the second yields a path of 104 bytes, one over the limit,
  // and the third one of exactly 103.
  const path = await allocateSocketPath('install', { candidates: ['/no/such/base', tooLong, fits] })
  expect([path.startsWith(fits), path.length]).toEqual([true, 103])
  expect(readFileSync(join(dirname(path), 'owner'), 'utf8')).toBe('install')
  expect(statSync(dirname(path)).mode & 0o777).toBe(0o700)
  const failure: unknown = await allocateSocketPath('install', { candidates: [tooLong] }).catch((err: unknown) => err)
  expect(failure).toMatchObject({
    message: 'No short private directory is available for an orbiter socket',
    errors: [{ message: `${tooLong} is too long for a local socket` }],
  })
})

test('a name in use is drawn again, for a while', async () => {
  using folder = temporaryFolder()
  const names = ['aaaaaaaa', 'aaaaaaaa', 'bbbbbbbb']
  const settings = { candidates: [folder.path], randomName: () => names.shift() ?? 'aaaaaaaa' }
  await allocateSocketPath('install', settings)
  // The second call draws `aaaaaaaa`, which the first one has taken, gets EEXIST, and goes on to
  // `bbbbbbbb`.
  expect(await allocateSocketPath('install', settings)).toContain('bbbbbbbb')
  const detail = async (randomName: () => string) =>
    (await allocateSocketPath('install', { ...settings, randomName }).catch(
      (err: AggregateError) => err.errors,
    )) as unknown
  expect(await detail(() => 'aaaaaaaa')).toMatchObject([
    { message: 'Unable to create a fresh orbiter socket directory' },
  ])
  expect(await detail(() => '../x')).toMatchObject([{ message: 'Invalid orbiter socket directory name' }])
})

test('only a socket folder that was made here is ever removed', async () => {
  using folder = temporaryFolder()
  const settings = { candidates: [folder.path] }
  const path = await allocateSocketPath('install', settings)
  // In turn: a parent that isn't eight hex digits, a file name other than `s`, a folder directly
  // in the base instead of in `orvane-UID`, and dots, which aren't resolved, so that the parent's
  // name is `..`.
  for (const other of ['/etc/s', join(dirname(path), 'x'), join(folder.path, 'aaaaaaaa', 's'), `${path}/../../s`]) {
    await expect(validateSocketPath(other, settings)).rejects.toThrow('outside of its directories')
  }
  writeFileSync(path, 'no socket')
  await expect(removeSocket(path, settings)).rejects.toThrow('something else than a socket')
  rmSync(path)
  expect(await removeSocket(path, settings)).toBe(true)
  expect([existsSync(dirname(path)), await removeSocket(path, settings)]).toEqual([false, false])
})
