import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { finiteNumberOf, isRecord, parseJson, recordOf, textOf, type JsonRecord } from '#common/json/read.ts'
import { serverKey } from '#common/remote/connection-config.ts'
import { parseHostTarget, type HostTarget } from '#common/remote/host-target.ts'
import { isProfileId } from '#common/settings/profile-id.ts'
import { taskGroupColors } from '#common/tasks/organising.ts'
import { validateEntityName } from '#common/text/entity-name.ts'
import type { DefaultProfile, ProfileRecord } from '#contract/desktop-channels/profiles.ts'
import { isMissing } from '#backend/foundation/files/error-codes.ts'

/** What all profiles of this computer share. It is changed through `updateJsonFileLocked` alone. */
export interface ProfilesState {
  defaultProfile: DefaultProfile
  /** All profiles but the default one, in the person's order. */
  profiles: readonly ProfileRecord[]
  /** Profiles that an update ended, and that start again after it. */
  relaunchAfterUpdate: readonly string[]
  serverCleanups: readonly ServerCleanupRecord[]
  hostProfiles: readonly HostProfileRecord[]
}

/** A profile's server that is still to be removed from another machine. */
export interface ServerCleanupRecord {
  id: string
  machine: string
  target: HostTarget
  /** Below the home folder of that machine; it ends with the id of the server's profile. */
  remoteDirName: string
}

/** A machine with servers of profiles, as it was when it was last seen. */
export interface HostProfileRecord {
  key: string
  target: HostTarget
  machine: string
  seenAt: number
  profiles: readonly ServerProfile[]
}

export interface ServerProfile {
  id: string
  /** Null when the server has told nothing of itself. */
  record: ServerProfileRecord | null
}

export interface ServerProfileRecord {
  name: string
  color: string | null
  updatedAt: number
  lastConnectedAt: number
  /** What the server is signed in with; null when that is nothing. */
  account?: { id: string; email: string } | null
}

export const stateFileName = 'profiles.json'

const emptyState: ProfilesState = {
  defaultProfile: { name: null, color: null, tint: false },
  profiles: [],
  relaunchAfterUpdate: [],
  serverCleanups: [],
  hostProfiles: [],
}

/**
 * Reads the state without the lock, since the file is only ever replaced whole. One that is missing or can't be read
 * counts as empty.
 */
export function readProfilesState(root: string): ProfilesState {
  try {
    return parseProfilesState(parseJson(readFileSync(join(root, stateFileName), 'utf8')))
  } catch {
    return emptyState
  }
}

/** Whether the file has something that counts as missing because it can't be read. */
export function isStateDamaged(root: string): boolean {
  try {
    return hasUnreadableRecords(parseJson(readFileSync(join(root, stateFileName), 'utf8')))
  } catch (err) {
    return !isMissing(err)
  }
}

/** Leaves out what is not valid, piece by piece. */
export function parseProfilesState(value: unknown): ProfilesState {
  const stored = recordOf(value)
  if (!stored) return emptyState
  const { defaultProfile, relaunchAfterUpdate } = stored
  return {
    defaultProfile: isRecord(defaultProfile)
      ? { name: textOf(defaultProfile.name) ?? null, ...readLook(defaultProfile) }
      : emptyState.defaultProfile,
    profiles: readList(stored.profiles, readProfile, ['id', 'folderName']),
    relaunchAfterUpdate: Array.isArray(relaunchAfterUpdate) ? relaunchAfterUpdate.filter(isProfileId) : [],
    serverCleanups: readList(stored.serverCleanups, readServerCleanup, ['id']),
    hostProfiles: readList(stored.hostProfiles, readHostProfile, ['key']),
  }
}

/** Whether writing the parsed state would lose records that the stored value has. */
export function hasUnreadableRecords(value: unknown): boolean {
  const [stored, read] = [recordOf(value), parseProfilesState(value)]
  if (!stored) return true
  return (['profiles', 'serverCleanups', 'hostProfiles'] as const).some((name) => {
    const list = stored[name]
    return list !== undefined && (!Array.isArray(list) || list.length > read[name].length)
  })
}

/** Names of folders never differ in case alone. */
export const isFolderName = (value: unknown): value is string =>
  typeof value === 'string' && !/^[.\s-]/.test(value) && validateEntityName(value, []).ok

export const isProfileColor = (value: unknown): value is string => taskGroupColors.some((color) => color === value)

const readTime = (value: unknown) => Math.max(0, finiteNumberOf(value) ?? 0)

const readLook = ({ color, tint }: JsonRecord) => ({
  color: isProfileColor(color) ? color : null,
  tint: tint === true,
})

function readProfile(stored: JsonRecord): ProfileRecord | undefined {
  const { id, folderName, copiedFrom, serverId, updatedAt } = stored
  const name = textOf(stored.name)
  if (!isProfileId(id) || !isFolderName(folderName) || name === undefined) return undefined
  return {
    id,
    name,
    ...readLook(stored),
    folderName,
    copiedFrom: isProfileId(copiedFrom) ? copiedFrom : null,
    createdAt: readTime(stored.createdAt),
    lastUsedAt: readTime(stored.lastUsedAt),
    ...(isProfileId(serverId) && { serverId }),
    ...(finiteNumberOf(updatedAt) !== undefined && { updatedAt: readTime(updatedAt) }),
  }
}

function readServerCleanup(stored: JsonRecord): ServerCleanupRecord | undefined {
  const [id, machine, remoteDirName] = [textOf(stored.id), textOf(stored.machine), textOf(stored.remoteDirName)]
  const target = parseHostTarget(stored.target)
  return id && machine && remoteDirName && target ? { id, machine, target, remoteDirName } : undefined
}

function readHostProfile(stored: JsonRecord): HostProfileRecord | undefined {
  const [machine, target] = [textOf(stored.machine), parseHostTarget(stored.target)]
  const key = target && serverKey(target)
  if (!machine || !target || !key || key !== stored.key) return undefined
  const profiles = readList(stored.profiles, parseServerProfile, ['id'])
  return { key, target, machine, seenAt: readTime(stored.seenAt), profiles }
}

/** A profile as a machine lists it; undefined for what can be none. */
export function parseServerProfile({ id, record }: JsonRecord): ServerProfile | undefined {
  if (!isProfileId(id)) return undefined
  if (!isRecord(record)) return record === null ? { id, record } : undefined
  const name = textOf(record.name)
  if (name === undefined) return undefined
  const { id: accountId, email } = recordOf(record.account) ?? {}
  const account = textOf(accountId) && textOf(email) ? { id: String(accountId), email: String(email) } : null
  return {
    id,
    record: {
      name,
      color: isProfileColor(record.color) ? record.color : null,
      updatedAt: readTime(record.updatedAt),
      lastConnectedAt: readTime(record.lastConnectedAt),
      ...(record.account !== undefined && { account }),
    },
  }
}

/** The valid records of a list. Of those that share what has to be unique, the first one counts. */
function readList<Item>(
  value: unknown,
  read: (stored: JsonRecord) => Item | undefined,
  unique: readonly (keyof Item)[],
): Item[] {
  const taken = unique.map(() => new Set<unknown>())
  return (Array.isArray(value) ? value : []).flatMap((stored: unknown) => {
    const item = isRecord(stored) ? read(stored) : undefined
    if (!item || unique.some((member, at) => taken[at]!.has(item[member]))) return []
    unique.forEach((member, at) => taken[at]!.add(item[member]))
    return [item]
  })
}
