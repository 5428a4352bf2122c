import { isRecord, recordsOf, textOf, textsOf, type JsonRecord } from '#common/json/read.ts'
import { withoutUndefined } from '#common/json/without-undefined.ts'
import { isListOf, isOptional, isText, isTextOrNull } from '#common/json/checks.ts'
import { readConnectionConfig, type ConnectionConfig } from '#common/remote/connection-config.ts'

/** What a new profile finds in its data folder at its first start. */
export interface ProfileSeed {
  version: 1
  /** The settings in the form in which they are stored. */
  settings: Readonly<Record<string, string>>
  repos: readonly SeededRepo[]
  deviceId?: string
  connections?: readonly ConnectionConfig[]
  /** The connection, one of these, on which the first window opens. */
  reopenConnectionId?: string
}

export interface SeededRepo {
  path: string
  customName: string | null
  description: string | null
  branchPrefix?: string
  aliases?: readonly string[]
  syncMethod?: 'rebase' | 'merge'
  syncPush?: boolean
  /** The repository's commands, in the form in which they are stored. */
  commands?: string
}

export const profileSeedFileName = 'profile-seed.json'

/** The setting with the id of this computer, the same for all of its profiles. */
export const deviceIdKey = 'app.deviceId'
export const savedConnectionsKey = 'remote.savedConnections'

/** Null for what is no seed of this version, as a whole. */
export function parseProfileSeed(value: unknown): ProfileSeed | null {
  if (!isRecord(value) || value.version !== 1) return null
  const { settings, repos } = value
  if (!isRecord(settings) || !Object.values(settings).every(isText) || !isListOf(repos, isSeededRepo)) return null
  const deviceId = textOf(value.deviceId)
  const connections = recordsOf(value.connections).flatMap((each) => readConnectionConfig(each) ?? [])
  const reopened = connections.find(({ id }) => id === value.reopenConnectionId)
  return {
    version: 1,
    settings: settings as Record<string, string>,
    repos: recordsOf(repos).map(({ path, customName, description, ...ways }) => ({
      path: path as string,
      customName: textOf(customName) ?? null,
      description: textOf(description) ?? null,
      ...readWays(ways),
    })),
    ...(deviceId && { deviceId }),
    ...(connections.length > 0 && { connections }),
    ...(reopened && { reopenConnectionId: reopened.id }),
  }
}

function readWays({ branchPrefix, aliases, syncMethod, syncPush, commands }: JsonRecord) {
  return withoutUndefined({
    branchPrefix: textOf(branchPrefix),
    aliases: Array.isArray(aliases) ? textsOf(aliases) : undefined,
    syncMethod: syncMethod === 'rebase' || syncMethod === 'merge' ? syncMethod : undefined,
    syncPush: syncPush === true ? true : undefined,
    commands: textOf(commands),
  } satisfies Partial<SeededRepo>)
}

const isSeededRepo = (value: unknown) =>
  isRecord(value) &&
  textOf(value.path) !== undefined &&
  [value.customName, value.description].every((each) => isOptional(each, isTextOrNull))
