/*
 * Reads the settings and repositories of a profile and builds from them the seed that a copy
 * starts with. The source is the profile's SQLite database or, where there is none yet, its own
 * seed file, so copies of unopened profiles work too. Setting values stay JSON text on the way
 * through: they are parsed only to be inspected and turned into text again where they are
 * replaced.
 */
import { existsSync, readFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { customAgentsKey } from '#common/agents/custom-agents.ts'
import { isRecord, parseJson, recordOf, recordsOf, textOf, textsOf, type JsonRecord } from '#common/json/read.ts'
import { withoutUndefined } from '#common/json/without-undefined.ts'
import { guidedOnboardingKey, parseGuidedOnboarding } from '#common/onboarding/guided-onboarding.ts'
import {
  parseProfileSeed,
  profileSeedFileName,
  type ProfileSeed,
  type SeededRepo,
} from '#common/settings/profile-seed.ts'
import { seenGuidesKey, todoGuideId, welcomedAtKey } from '#common/settings/welcome-state.ts'
import { isCopiedSetting } from '#contract/settings/copied-settings.ts'
import { openSqliteConnection, type SqliteConnection } from '#backend/storage/sqlite.ts'

export const databaseOf = (dataFolder: string): string => join(dataFolder, 'app.db')

/** Reads the database of a profile, whose own back end may be at work on it, or be older or newer than this one. */
export function readProfileDatabase<Result>(path: string, read: (db: SqliteConnection) => Result): Result {
  // Read-only, because the profile's own back end may be writing to the same file.
  const db = openSqliteConnection(path, { readOnly: true })
  try {
    return read(db)
  } finally {
    // Runs when `read` throws, too. `read` must therefore return finished values: a promise or a
    // lazy iterator would outlive the connection.
    db.close()
  }
}

/**
 * Undefined when there is no row for the key.
 */
export function readProfileSetting(db: SqliteConnection, key: string): unknown {
  const row = db.prepare<{ value: string }>('SELECT value FROM settings WHERE key = ?').get(key)
  return row && parseJson(row.value)
}

type ProfileContents = Pick<ProfileSeed, 'settings' | 'repos'>

/** A profile that was never opened has nothing but its seed. */
export function readProfileContents(path: string): ProfileContents {
  // The database file decides, not the folder. If the seed file is missing as well, `readFileSync`
  // throws; a seed that can't be parsed gives an empty profile instead.
  if (!existsSync(path)) {
    const seed = parseProfileSeed(parseJson(readFileSync(join(dirname(path), profileSeedFileName), 'utf8')))
    return seed ?? { settings: {}, repos: [] }
  }
  return readProfileDatabase(path, (db) => {
    const rows = db.prepare<{ key: string; value: string }>('SELECT key, value FROM settings').all()
    const settings = Object.fromEntries(rows.map(({ key, value }) => [key, value]))
    // The id settles the order of repositories that were added at the same time.
    const repos = db.prepare<JsonRecord>('SELECT * FROM repos ORDER BY added_at, id').all()
    return { settings, repos: repos.map((repo) => seededRepo(repo, settings[`repos.commands.${textOf(repo.id)}`])) }
  })
}

/** The database may be that of an older or newer version, which has other columns. */
function seededRepo(repo: JsonRecord, commands: string | undefined): SeededRepo {
  // A column that the database lacks is undefined here and ends as null or is left out. The same
  // goes for a sync method other than 'rebase' and 'merge'.
  const { path, custom_name: customName, description, branch_prefix: branchPrefix, aliases, sync_method: method } = repo
  return {
    path: textOf(path) ?? '',
    customName: textOf(customName) ?? null,
    description: textOf(description) ?? null,
    ...withoutUndefined({
      branchPrefix: textOf(branchPrefix),
      aliases: textsOf(parseJson(textOf(aliases) ?? '[]')),
      syncMethod: method === 'rebase' || method === 'merge' ? method : undefined,
      syncPush: repo.sync_push ? true : undefined,
      commands,
    }),
  }
}

/** Values that were stored before there were seals don't leave their profile. */
function withoutPlainSecrets(text: string): string {
  // An agent without environment values has nothing to seal and stays. `{"env":{"KEY":"s"}}` is
  // dropped as a whole, while the same agent with `"envSealed":true` is kept.
  const isSealed = (agent: JsonRecord) =>
    agent.envSealed === true || Object.keys(recordOf(agent.env) ?? {}).length === 0
  return JSON.stringify(recordsOf(parseJson(text)).filter(isSealed))
}

/** What a copy of a profile begins with: settings that hold no secret, its repositories, and no introduction. */
export function buildProfileSeed(
  path: string,
  { now, appVersion, deviceId }: { now: number; appVersion: string; deviceId?: string },
): ProfileSeed {
  const { settings: stored, repos } = readProfileContents(path)
  const agents = stored[customAgentsKey]
  const valueOf = (key: string) => parseJson(stored[key] ?? '')

  // An introduction that was started keeps its record; any other is replaced by a skipped one, so
  // the copy doesn't begin with it.
  const guided = parseGuidedOnboarding(valueOf(guidedOnboardingKey))
  const skipped = { enteredAt: now, appVersion, existingUser: true, start: { outcome: 'skipped', at: now } }
  const seenGuides = recordOf(valueOf(seenGuidesKey)) ?? {}
  const seen = { status: 'seen', at: now, appVersion, revision: 1, count: 1 }
  // The order of the spreads matters: the filtered agents and the onboarding entries come after
  // the copied settings and so replace whatever those brought along under the same keys.
  return {
    version: 1,
    settings: {
      ...Object.fromEntries(Object.entries(stored).filter(([key]) => isCopiedSetting(key))),
      ...(agents && { [customAgentsKey]: withoutPlainSecrets(agents) }),
      [guidedOnboardingKey]: JSON.stringify(guided?.start ? guided : skipped),
      [welcomedAtKey]: JSON.stringify(valueOf(welcomedAtKey) ?? now),
      [seenGuidesKey]: JSON.stringify({
        ...seenGuides,
        [todoGuideId]: isPastGuide(seenGuides[todoGuideId]) ? seenGuides[todoGuideId] : seen,
      }),
    },
    repos,
    ...(deviceId && { deviceId }),
  }
}

/**
 * A missing revision becomes NaN, which fails the comparison, so such an entry is replaced by a
 * fresh 'seen' one.
 */
const isPastGuide = (entry: unknown) =>
  isRecord(entry) && (entry.status === 'seen' || entry.status === 'dismissed') && Number(entry.revision) >= 1
