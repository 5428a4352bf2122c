/*
 * Checks both steps of a seed against an in-memory database and a temporary data folder: the
 * settings are applied first, then the repositories are registered, and the seed file goes or
 * stays by how that went. Stored settings are compared whole, so that a key too many fails a test
 * just as a missing one does.
 */
import { existsSync, readdirSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { createRecordingLogger } from '#backend/foundation/logging/testing/recording-logger.ts'
import { openAppDatabase } from '#backend/storage/app-database.ts'
import { temporaryFolder } from '#test/kit/folders.ts'
import { applyProfileSeedSettings, registerProfileSeedRepos } from './apply-profile-seed.ts'

const box = { id: 'c1', name: 'Box', type: 'ssh', sshHost: 'box' }

/**
 * Writes the seed file and opens a database that already holds the `stored` settings. `settings`
 * reads the database anew at each call, so that states before and after a step can be compared.
 * Tests take the result with `using`, which removes the folder even when an expectation fails.
 */
function openProfile(seed: unknown, stored: Record<string, string> = {}) {
  const folder = temporaryFolder({ 'profile-seed.json': JSON.stringify(seed) })
  const db = openAppDatabase(':memory:')
  for (const [key, value] of Object.entries(stored)) db.setSetting(key, value)
  const { logger: log, lines } = createRecordingLogger()
  const options = { dataDir: folder.path, db, log }
  const settings = () => Object.fromEntries(db.getSettings().map(({ key, value }) => [key, value]))
  return { folder, lines, options, settings, [Symbol.dispose]: () => folder.remove() }
}

test('a seed sets what the profile lacks, and nothing that no seed may carry', () => {
  // Mixes what a seed may carry with what it may not: `agents.modelEndpoint` is no seeded setting,
  // and the connection `c2` has nothing but an id, so neither may turn up below. The profile
  // already has the locale 'en', which must win over 'es'.
  const seed = {
    version: 1,
    settings: { locale: 'es', themeMode: 'dark', 'agents.modelEndpoint': 'http://localhost', defaultTasksRoot: '"/t"' },
    repos: [],
    deviceId: 'd1',
    connections: [box, { id: 'c2' }],
    reopenConnectionId: 'c1',
  }
  using profile = openProfile(seed, { locale: 'en' })
  const { options, settings } = profile
  expect(applyProfileSeedSettings(options)).toMatchObject({ repos: [], connections: [box] })
  const first = settings()
  expect(first).toEqual({
    locale: 'en',
    themeMode: 'dark',
    defaultTasksRoot: '"/t"',
    'app.deviceId': '"d1"',
    'remote.savedConnections': JSON.stringify([box]),
    'window.openWindows': '{"version":1,"windows":[]}',
    'window.lastState': '{"remote":{"configId":"c1"}}',
  })
  // Applying leaves a well-formed seed file in place, so this call reads the same seed again and
  // finds every key that it could write already set.
  applyProfileSeedSettings(options)
  expect(settings()).toEqual(first)
})

// An empty list counts as saved too, because only the presence of the key is checked. The window
// keys are then never reached.
test('saved connections keep those of the seed out, and its first window too', () => {
  const seed = { version: 1, settings: {}, repos: [], connections: [box], reopenConnectionId: 'c1' }
  using profile = openProfile(seed, { 'remote.savedConnections': '[]' })
  applyProfileSeedSettings(profile.options)
  expect(profile.settings()).toEqual({ 'remote.savedConnections': '[]' })
})

// In turn: another version, a setting that isn't a string, and an empty repository path. The last
// one also has a valid locale, which must not be stored either.
test.each([
  { version: 2, settings: {}, repos: [] },
  { version: 1, settings: { locale: true }, repos: [] },
  { version: 1, settings: { locale: 'es' }, repos: [{ path: '' }] },
])('the malformed seed %j is discarded whole', (seed) => {
  using profile = openProfile(seed)
  expect(applyProfileSeedSettings(profile.options)).toBeNull()
  expect([profile.settings(), readdirSync(profile.folder.path)]).toEqual([{}, []])
  expect(profile.lines).toMatchObject([{ message: 'profile seed malformed, discarding' }])
})

test.each([
  ['goes once all its repositories are registered', false],
  ['stays for the next start when one could not be', true],
])('a seed %s', async (_name, fails) => {
  using present = temporaryFolder()
  const paths = [join(present.path, 'elsewhere'), present.path]
  using profile = openProfile({ version: 1, settings: {}, repos: paths.map((path) => ({ path })) })
  const { options, folder } = profile
  const registered: unknown[] = []
  await registerProfileSeedRepos({
    ...options,
    seed: applyProfileSeedSettings(options)!,
    async registerRepo(repo) {
      registered.push(repo)
      if (fails) throw new Error('no')
    },
  })
  // The folder `elsewhere` doesn't exist, so it is never offered for registration. Being skipped
  // is no failure, which is why the file can still go in the first case.
  expect(registered).toEqual([{ path: present.path, customName: null, description: null }])
  expect(existsSync(join(folder.path, 'profile-seed.json'))).toBe(fails)
  expect(profile.lines.map(({ message }) => message)).toEqual([
    'profile seed repo skipped: folder is not on this machine',
    ...(fails ? ['profile seed repo could not be registered'] : []),
  ])
})
