/*
 * Checks how the shared state file is parsed and how it is changed under its lock, on real
 * temporary folders. A table feeds `parseProfilesState` with values that are invalid in part, and
 * the other tests drive `updateJsonFileLocked` and then look at what lies in the folder. They
 * share the record `work`, and several use `add`, which appends it. A lost or abandoned lock is
 * staged by renaming its folder in mid-update, by killing its holder, or by making one without an
 * owner.
 */
import { mkdirSync, readdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { expect, test } from 'vitest'
import { temporaryFolder } from '#test/kit/folders.ts'
import { startProgram } from '#test/kit/processes.ts'
import { updateJsonFileLocked } from './locked-file.ts'
import { parseProfilesState, readProfilesState, type ProfilesState } from './profiles-state.ts'

const profile = (id: string, folderName: string) => ({
  id,
  name: id,
  color: null,
  tint: false,
  folderName,
  copiedFrom: null,
  createdAt: 1,
  lastUsedAt: 2,
})
const work = profile('workworkwo', 'work')
/**
 * `readHostProfile` computes the key from the parsed target, for which this port yields 22 and not
 * 22.5. A record stored under `ssh:box||22` therefore stays, and one under `ssh:box||23` goes.
 */
const ssh = { type: 'ssh', sshHost: 'Box', sshPort: 22.5 }

// Of the five profiles in the third case one is left: the second repeats the id, the third repeats
// the folder `work`, the fourth has a folder name that starts with a dot, and 1 is no record.
test.each([
  ['no object', 5, { profiles: [], defaultProfile: { name: null, color: null, tint: false } }],
  [
    'a default profile with nothing valid',
    { defaultProfile: { name: '', color: 'ultraviolet', tint: 'yes' } },
    { defaultProfile: { name: null, color: null, tint: false } },
  ],
  [
    'profiles that share an id or a folder, or lie elsewhere',
    {
      profiles: [work, { ...work, folderName: 'b' }, profile('otherother', 'work'), profile('sneakysnea', '../up'), 1],
    },
    { profiles: [work] },
  ],
  [
    'a host whose key is not that of its target',
    { hostProfiles: [{ key: 'ssh:box||23', target: ssh, machine: 'Box', seenAt: 1, profiles: [] }] },
    { hostProfiles: [] },
  ],
  [
    'a host with an impossible port',
    { hostProfiles: [{ key: 'ssh:box||22', target: ssh, machine: 'Box', seenAt: 1, profiles: [] }] },
    { hostProfiles: [{ key: 'ssh:box||22', target: { type: 'ssh', sshHost: 'Box' } }] },
  ],
])('%s is read as far as it is valid', (_name, stored, expected) => {
  // Extra fields are ignored here, but lists must have the same length, so `[work]` also rules out
  // a second profile.
  expect(parseProfilesState(stored)).toMatchObject(expected)
})

const add = (state: ProfilesState): ProfilesState => ({ ...state, profiles: [...state.profiles, work] })
const options = { onSetAside() {} }

test('an update replaces the file whole, and a failed one leaves nothing behind', async () => {
  using folder = temporaryFolder()
  const root = join(folder.path, 'profiles')
  const written = await updateJsonFileLocked(root, add, options)
  expect(readFileSync(join(root, 'profiles.json'), 'utf8')).toBe(`${JSON.stringify(written, null, 2)}\n`)

  const refuse = () => {
    throw new Error('no')
  }
  // The throw comes while the lock is held. The `finally` of the update still finds its own token
  // there and removes the lock folder, along with the temporary file inside it.
  await expect(updateJsonFileLocked(root, refuse, options)).rejects.toThrow('no')
  expect([readdirSync(root), readProfilesState(root)]).toEqual([['profiles.json'], written])
})

test.each([
  ['that is no JSON', '{ "profiles": ['],
  ['with a profile that cannot be read', JSON.stringify({ profiles: [{ ...work, id: 'later form' }] })],
])('content %s is kept beside the file that replaces it', async (_name, content) => {
  using folder = temporaryFolder({ 'profiles.json': content })
  const copies: string[] = []
  await updateJsonFileLocked(folder.path, add, { onSetAside: (copy) => copies.push(copy) })
  // The first update has left content that can be read, so this one must set nothing aside and
  // `copies` keeps its single entry.
  await updateJsonFileLocked(folder.path, (state) => state, { onSetAside: (copy) => copies.push(copy) })
  expect(copies.map((copy) => readFileSync(copy, 'utf8'))).toEqual([content])
  expect(readProfilesState(folder.path).profiles).toEqual([work])
})

test('whoever lost the lock to another writer starts over, and overwrites nothing', async () => {
  using folder = temporaryFolder()
  const lock = join(folder.path, 'profiles.json.lock')
  const seen: number[] = []
  const state = await updateJsonFileLocked(
    folder.path,
    (current) => {
      // What another process does when this one was asleep for long.
      if (seen.push(current.profiles.length) === 1) {
        // The temporary file moves away with the lock folder. `commit` opens it with `r+`, which
        // creates nothing, so it fails as missing and the update takes a new lock and runs the
        // callback again.
        renameSync(lock, join(folder.path, 'taken'))
        writeFileSync(join(folder.path, 'profiles.json'), JSON.stringify({ profiles: [work] }))
      }
      return { ...current, relaunchAfterUpdate: [work.id] }
    },
    options,
  )
  // The first run saw no profile and the second saw the one written meanwhile, so the result holds
  // both changes.
  expect(seen).toEqual([0, 1])
  expect(state).toMatchObject({ profiles: [work], relaunchAfterUpdate: [work.id] })
})

test('eight processes lose no update that was confirmed, though one dies with the lock', async () => {
  using folder = temporaryFolder()
  const script = fileURLToPath(new URL('testing/update-often.ts', import.meta.url))
  const start = (writer: string, ...rest: string[]) =>
    startProgram({ command: process.execPath, args: [script, folder.path, writer, '50', ...rest] })
  const writers = await Promise.all(['a', 'b', 'c', 'd', 'e', 'f', 'g'].map((writer) => start(writer)))
  await using doomed = await start('h', '25')
  await doomed.waitForOutput(/holding/)
  // `holding` is printed inside the callback, so the process dies with the lock folder in place
  // and its 26th update unwritten.
  await doomed.kill()
  expect(await Promise.all(writers.map(({ exited }) => exited))).toEqual(writers.map(() => ({ code: 0, signal: null })))

  // An id is the writer's letter and nine digits, such as `a000000049`; the pattern passes over
  // `holding`. Seven writers confirm 50 each and the killed one 25, which makes 375.
  const confirmed = () => [...writers, doomed].flatMap(({ output }) => output.match(/^[a-h]\d{9}$/gm) ?? [])
  // The last lines of a program may be read after its exit.
  await expect.poll(confirmed).toHaveLength(7 * 50 + 25)
  const { profiles } = readProfilesState(folder.path)
  // Both sides are sorted because the order in which the writers get the lock is open.
  expect(profiles.map(({ id }) => id).toSorted()).toEqual(confirmed().toSorted())
  expect(readdirSync(folder.path)).toEqual(['profiles.json'])
})

test('a lock that a crash left without an owner is taken over when it is old', async () => {
  using folder = temporaryFolder()
  // With no owner file there is no process to look up, so only the age of the folder can free the
  // lock. The update retries until that exceeds the 50 ms given below.
  mkdirSync(join(folder.path, 'profiles.json.lock'))
  writeFileSync(join(folder.path, 'profiles.json'), '{}')
  expect((await updateJsonFileLocked(folder.path, add, { ...options, staleLockMs: 50 })).profiles).toEqual([work])
})
