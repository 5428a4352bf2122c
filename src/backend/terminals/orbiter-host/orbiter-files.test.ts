/*
 * Checks the checks around an Orbiter's files and limits: where its folders and endpoint lie,
 * which stored log paths are followed, which command it may run, what is read back of its stderr
 * and how long it may stay detached. The tests use real temporary folders and real symbolic links,
 * because most of the refusals depend on what the file system holds. A refusal is recognised by
 * its message, so the wording of these errors is part of what is tested. Folders declared with
 * `using` are disposed of when their test ends, also when it fails.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, statSync, symlinkSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { expect, test } from 'vitest'
import { temporaryFolder } from '#test/kit/folders.ts'
import { digestOfManifest } from '../runtimes/manifest.ts'
import { stageRuntime } from '../runtimes/stage-runtime.ts'
import { createTestRuntime } from '../runtimes/testing/test-runtime.ts'
import { prepareOrbiterPaths, validateOrbiterRuntime } from './orbiter-paths.ts'
import {
  createSessionDirectories,
  findLogDirectory,
  findSessionDirectory,
  parseLogDirectory,
} from './session-directory.ts'
import { readStderrTail } from './stopped-artifacts.ts'
import { requireDetachPolicy } from './survival-policy.ts'

const id = '00000000-0000-4000-8000-000000000000'
/**
 * Runs each step directly, since these tests don't look at timing.
 */
const timeStep = <T>(_: string, work: () => Promise<T>) => work()

// The two rows are the neighbours at the limit: 103 bytes still fit in the session folder, while
// with 104 the socket goes elsewhere.
test.each([
  [103, true],
  [104, false],
])('a socket path of %i bytes lies in the session folder: %s', async (bytes, isInside) => {
  using folder = temporaryFolder()
  // `/sessions/`, the 36 characters of an id and `/s` make 48 bytes, so the root is padded to 55
  // bytes for a path of 103, and to 56 for 104. This holds only while the temporary folder's own
  // path is shorter than that, as `padEnd` never cuts.
  const root = `${folder.path}/`.padEnd(bytes - `/sessions/${id}/s`.length, 'x')
  mkdirSync(root)
  const sockets = { candidates: [folder.path] }
  const allocate = createSessionDirectories({ installId: 'install', sockets, timeStep })
  const { directory, endpoint, inDirectory } = await allocate(root)
  // The length is compared too, so that a wrong padding fails here instead of testing another
  // length unnoticed.
  expect([inDirectory.length, endpoint === inDirectory]).toEqual([bytes, isInside])
  expect(readFileSync(join(directory, 'owner'), 'utf8')).toBe('install')
  expect(statSync(directory).mode & 0o777).toBe(0o700)
  const pointer = join(directory, 'socket')
  // Gives `false` when there is no `socket` file, else its text. The file exists only when the
  // socket lies elsewhere, and then holds the endpoint, so that it can be found from the session
  // folder.
  expect(existsSync(pointer) && readFileSync(pointer, 'utf8')).toBe(isInside ? false : endpoint)
  const paths = { privateDirectory: directory, logDirectory: join(directory, 'log'), endpoint }
  await prepareOrbiterPaths(paths, sockets)
  expect(statSync(paths.logDirectory).mode & 0o777).toBe(0o700)
})

test('on Windows an Orbiter listens at a pipe that no folder names', async () => {
  using root = temporaryFolder()
  // The platform is passed in, so the naming of pipes is tested on other systems as well.
  const allocate = createSessionDirectories({ installId: 'install', sockets: {}, timeStep, platform: 'win32' })
  const { directory, endpoint } = await allocate(root.path)
  expect(endpoint).toMatch(/^\\\\\.\\pipe\\orvane-orbiter-[0-9a-f-]{36}$/)
  // There is no `socket` file beside `owner`, although the endpoint lies outside of the folder.
  expect(readdirSync(directory)).toEqual(['owner'])
})

test('paths that lead anywhere else are refused before anything is made', async () => {
  using folder = temporaryFolder()
  const [privateDirectory, elsewhere] = [join(folder.path, 'session'), join(folder.path, 'elsewhere')]
  const paths = { privateDirectory, logDirectory: join(privateDirectory, 'log'), endpoint: join(privateDirectory, 's') }
  // Resolves to the message of the failure, or to undefined when the paths are accepted, which
  // then matches none of the expected texts.
  const refusal = (more: object) =>
    prepareOrbiterPaths({ ...paths, ...more }, { candidates: [folder.path] }).catch((err: Error) => err.message)
  expect(await refusal({ endpoint: 's' })).toBe('Orbiter paths must be absolute')
  expect(await refusal({ logDirectory: elsewhere })).toBe('Orbiter log directory must be inside its private directory')
  expect(await refusal({ endpoint: join(elsewhere, 's') })).toBe('Orbiter socket lies outside of its directories')
  // The three refusals above come before the first `mkdir`, so not even the valid private
  // directory of `paths` was made.
  expect(readdirSync(folder.path)).toEqual([])
  mkdirSync(elsewhere)
  // As text these paths are still valid. Only a look at the folder itself shows that the private
  // directory is a link to another place.
  symlinkSync(elsewhere, privateDirectory)
  expect(await refusal({})).toBe('Orbiter private paths must be real directories')
})

test('stored log folders are followed only where an Orbiter has one', async () => {
  using root = temporaryFolder()
  const session = join(root.path, 'sessions', id)
  const log = join(session, 'log')
  // In order: a relative path, one without `log`, a trailing slash, a detour through `..` and a
  // wrong last name. They are built as text because `join` would tidy the detour away.
  for (const other of [
    'sessions/x/log',
    `/x/sessions/${id}`,
    `${log}/`,
    `${session}/../${id}/log`,
    `${session}/logs`,
  ]) {
    expect(() => parseLogDirectory(other)).toThrow('Orbiter log directory is outside its exact session path')
  }
  // Nothing exists below the root yet. A missing `sessions` folder is a failure, while a missing
  // session inside an existing one, as below, is answered with undefined.
  await expect(findLogDirectory(log)).rejects.toThrow('ENOENT')
  mkdirSync(dirname(session))
  expect(await findSessionDirectory(log)).toBeUndefined()
  mkdirSync(session)
  // A session without a log folder is a normal state, so the session is found and the log is
  // undefined.
  expect([await findSessionDirectory(log), await findLogDirectory(log)]).toEqual([session, undefined])
  symlinkSync(root.path, log)
  await expect(findLogDirectory(log)).rejects.toThrow('Orbiter log path must contain only real directories')
  // Here the link is a parent of the session, not its last part, and it even leads to the right
  // folder. It is refused all the same.
  const alias = join(root.path, 'alias')
  symlinkSync(root.path, alias)
  await expect(findSessionDirectory(join(alias, 'sessions', id, 'log'))).rejects.toThrow(
    'session path must contain only',
  )
})

test('an Orbiter runs from its published runtime alone', async () => {
  using runtime = createTestRuntime()
  const { runtimeRoot, index, manifest } = runtime
  const { runtimePath } = await stageRuntime({ ...runtime, packed: index.packed })
  const runtimeDigests = [digestOfManifest(manifest)]
  const valid = { runtimeRoot, runtimeDigests, orbiterCommand: join(runtimePath, index.orbiter) }
  // The unchanged values must pass first. Otherwise the refusals below could have another cause
  // than the one value that each of them replaces.
  await validateOrbiterRuntime(valid)
  const refusal = (more: object) => validateOrbiterRuntime({ ...valid, ...more }).catch((err: Error) => err.message)
  expect(await refusal({ runtimeDigests: ['x'] })).toBe('Orbiter runtime refs must be SHA-256 digests')
  expect(await refusal({ runtimeRoot: 'x' })).toBe('Orbiter runtime and command must be absolute')
  // `/bin` is absolute but a folder or a link, not a regular file.
  expect(await refusal({ orbiterCommand: '/bin' })).toBe('Orbiter runtime and command must be real paths')
  // The same program as a real file in the source folder. Only its place, outside of the digest's
  // folder, is wrong.
  const inSource = join(runtime.sourceRoot, index.orbiter)
  expect(await refusal({ orbiterCommand: inSource })).toBe('Orbiter command must come from the immutable runtime')
})

test('the last lines of an Orbiter are found, whatever it wrote', async () => {
  using log = temporaryFolder()
  const file = join(log.path, 'stderr')
  // A file that was never written counts as empty, not as an error.
  expect(await readStderrTail(log.path)).toEqual({ stderrTail: '' })
  // The first line is 80,000 bytes long, as `é` takes two bytes in UTF-8. A tail that is cut at a
  // number of bytes can therefore start inside this line, or inside a character.
  writeFileSync(file, `${'é'.repeat(40_000)}\n${Array.from({ length: 30 }, (_, n) => `line ${n}\n`).join('')}`)
  const { stderrTail } = await readStderrTail(log.path)
  expect([stderrTail.split('\n').length, stderrTail.startsWith('line 10\n')]).toEqual([20, true])
  // Even without a limit on lines the long first line is missing, so the amount that is read has a
  // bound of its own, and a line that was cut is dropped whole.
  expect((await readStderrTail(log.path, Infinity)).stderrTail).toMatch(/^line 0\n/)
  using other = temporaryFolder()
  mkdirSync(join(other.path, 'stderr'))
  expect(await readStderrTail(other.path)).toEqual({ stderrTail: '', stderrReadError: 'NOT_A_FILE' })
})

test('an Orbiter may be left alone for at most thirty days, and one that must not outlive us not without a limit', () => {
  requireDetachPolicy({ ephemeral: false })
  // 30 × 24 × 60 × 60 × 1000 ms, which is exactly thirty days and still allowed.
  requireDetachPolicy({ ephemeral: true, maxDetachedMs: 2_592_000_000 })
  expect(() => requireDetachPolicy({ ephemeral: true })).toThrow('Ephemeral orbiter sessions require a detach timeout')
  // Just below the range, not a whole number, and one millisecond above the range.
  for (const maxDetachedMs of [0, 1.5, 2_592_000_001]) {
    expect(() => requireDetachPolicy({ ephemeral: false, maxDetachedMs })).toThrow(
      'Orbiter detach timeout must be between one millisecond and thirty days',
    )
  }
})
