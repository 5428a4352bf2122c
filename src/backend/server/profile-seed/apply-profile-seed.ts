import { existsSync, readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { parseJson } from '#common/json/read.ts'
import {
  deviceIdKey,
  parseProfileSeed,
  profileSeedFileName,
  savedConnectionsKey,
  type ProfileSeed,
  type SeededRepo,
} from '#common/settings/profile-seed.ts'
import { isSeededSetting } from '#contract/settings/copied-settings.ts'
import { isMissing } from '#backend/foundation/files/error-codes.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'

interface SeedOptions {
  dataDir: string
  log: Pick<ScopedLogger, 'info' | 'warn'>
}

const openWindowsKey = 'window.openWindows'
const lastWindowKey = 'window.lastState'

/**
 * Gives a new profile the settings that were chosen for it, before anybody reads them. Existing settings stay, so doing
 * it twice changes nothing. Null without such a choice.
 */
export function applyProfileSeedSettings({
  dataDir,
  db,
  log,
}: SeedOptions & { db: Pick<AppDatabase, 'getSetting' | 'setSetting' | 'transaction'> }): ProfileSeed | null {
  const path = join(dataDir, profileSeedFileName)
  const text = readSeed(path)
  if (text === undefined) return null
  const seed = parseProfileSeed(parseJson(text))
  if (!seed) {
    log.warn('profile seed malformed, discarding', { path })
    rmSync(path, { force: true })
    return null
  }

  const isSet = (key: string) => db.getSetting(key) !== undefined
  const setOnce = (key: string, value: string) => {
    if (!isSet(key)) db.setSetting(key, value)
  }
  db.transaction(() => {
    const { settings, deviceId, connections, reopenConnectionId } = seed
    for (const [key, value] of Object.entries(settings)) if (isSeededSetting(key)) setOnce(key, value)
    if (deviceId) setOnce(deviceIdKey, JSON.stringify(deviceId))
    if (!connections || isSet(savedConnectionsKey)) return
    db.setSetting(savedConnectionsKey, JSON.stringify(connections))
    if (!reopenConnectionId || isSet(openWindowsKey) || isSet(lastWindowKey)) return
    db.setSetting(openWindowsKey, JSON.stringify({ version: 1, windows: [] }))
    db.setSetting(lastWindowKey, JSON.stringify({ remote: { configId: reopenConnectionId } }))
  })
  return seed
}

function readSeed(path: string): string | undefined {
  try {
    return readFileSync(path, 'utf8')
  } catch (err) {
    // What is there and can't be read is as good as malformed.
    return isMissing(err) ? undefined : ''
  }
}

/**
 * Adds the repositories that were chosen for a new profile. The choice is kept for the next start until every
 * repository that is on this machine was added.
 */
export async function registerProfileSeedRepos({
  dataDir,
  seed,
  registerRepo,
  log,
}: SeedOptions & { seed: ProfileSeed; registerRepo: (repo: SeededRepo) => Promise<unknown> }): Promise<void> {
  let failures = 0
  for (const repo of seed.repos) {
    const { path } = repo
    if (!existsSync(path)) {
      log.info('profile seed repo skipped: folder is not on this machine', { path })
      continue
    }
    try {
      await registerRepo(repo)
    } catch (err) {
      failures++
      log.warn('profile seed repo could not be registered', { path, err })
    }
  }
  if (failures === 0) rmSync(join(dataDir, profileSeedFileName), { force: true })
}
