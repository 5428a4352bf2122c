import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { createRecordingLogger } from '#backend/foundation/logging/testing/recording-logger.ts'
import { openAppDatabase } from '#backend/storage/app-database.ts'
import { moveToTrashFolder } from '#platform/desktop/trash.ts'
import { temporaryFolder } from '#test/kit/folders.ts'
import { createProfileService, type ServiceOptions } from '../profile-service.ts'
import { createProfiles, type ProfileCoordinator } from '../profiles.ts'
import type { ProfilesState } from '../state/profiles-state.ts'

/** The default profile of a computer with a home folder of its own. `running` are the profiles whose person wants to stay. */
export function createTestProfiles(state: Partial<ProfilesState> = {}) {
  const folder = temporaryFolder()
  const [home, dataDir] = [join(folder.path, 'home'), join(folder.path, 'home/data')]
  const trashHome = join(folder.path, 'trash')
  mkdirSync(join(dataDir, 'profiles'), { recursive: true })
  writeFileSync(join(dataDir, 'profiles/profiles.json'), JSON.stringify(state))
  const db = openAppDatabase(join(dataDir, 'app.db'))
  const { logger, lines } = createRecordingLogger()
  const asked: unknown[] = []
  const staying = new Set<string>()
  const coordinator: ProfileCoordinator = {
    // `push` answers the new length, so this records the request and resolves to true.
    open: async (...request) => asked.push(['open', ...request]) > 0,
    async quit(ids, mode) {
      asked.push(['quit', ids, mode])
      // With ids a and b and only b in `staying`, the answer is [b].
      return ids.filter((id) => staying.has(id))
    },
  }
  const profiles = { ...createProfiles({ dataDir, logger }), coordinator }
  let now = 1_000
  const options: ServiceOptions = {
    profiles,
    showMain: () => asked.push(['show']),
    sendToCoordinator: async (command) => void asked.push(command),
    finishFirst: (work) => work,
    signOutQm: async (profileId) => void asked.push(['sign out', profileId]),
    trash: (paths) => moveToTrashFolder(paths, { home: trashHome, env: {} }),
    servers: {
      findConnection: () => undefined,
      passwordOf: () => undefined,
      stop: async () => {},
      runCleanup: async () => ({}),
    },
    defaultName: () => 'Default',
    home,
    version: '2.0.0',
    // Each reading is one higher, 1000, 1001 and so on, so no two are equal.
    now: () => now++,
    logger,
  }
  return {
    home,
    dataDir,
    trashed: join(trashHome, '.local/share/Trash/files'),
    db,
    profiles,
    options,
    service: createProfileService(options),
    asked,
    staying,
    lines,
    // The database is closed before its folder goes, since Windows can refuse to remove an open
    // file.
    [Symbol.dispose]() {
      profiles.dispose()
      db.close()
      folder.remove()
    },
  }
}

export const testProfile = (id: string, name = id) => ({
  id,
  name,
  color: null,
  tint: false,
  folderName: name.toLowerCase(),
  copiedFrom: null,
  createdAt: 1,
  lastUsedAt: 2,
})
