/*
 * Builds a new profile in a data folder of its own and records it in the shared profiles state
 * only at the end. The seed comes from the copied profile's database or starts empty. It then
 * gains what a foreign beginning supplies, and the folder settings that can be chosen only once
 * the folder name is fixed. That last part runs inside the state update, so the name check, the
 * folder name and the seed all rest on the state that receives the record. A failure after the
 * source was read takes the record and the folders back before the error reaches the caller.
 */
import { existsSync, writeFileSync } from 'node:fs'
import { cp, mkdir, rm } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { textOf } from '#common/json/read.ts'
import { deviceIdKey, profileSeedFileName, type ProfileSeed } from '#common/settings/profile-seed.ts'
import type { NewProfile, ProfileRecord } from '#contract/desktop-channels/profiles.ts'
import { secretsKeyFileName } from '#platform/secrets.ts'
import { installIdOf } from '#backend/terminals/runtimes/runtime-settings.ts'
import {
  buildProfileSeed,
  databaseOf,
  readProfileContents,
  readProfileDatabase,
  readProfileSetting,
} from './profile-data.ts'
import { ProfileNameTakenError, ProfileNotFoundError } from './profile-errors.ts'
import { profileDataFolder, windowListFolder } from './profile-folders.ts'
import { chooseFolderName, createProfileId, isNameTaken } from './profile-names.ts'
import { chooseProfileRoots } from './profile-roots.ts'
import type { ServiceOptions } from './profile-service.ts'
import { claimProfileTaskFolder, listProfileFolders, listTakenFolderNames } from './task-folder.ts'

/** How a profile that exists on another machine begins here. */
export interface ForeignBeginning {
  /**
   * Goes into the record, so that the profile uses this server instead of the one under its own
   * id.
   */
  serverId: string
  /**
   * Called once the data folder exists, so it may put files there. The keys it returns replace
   * those of the seed.
   */
  connect(dataFolder: string): Promise<Pick<ProfileSeed, 'connections' | 'reopenConnectionId'>>
}

/** Nobody sees the profile before its folder holds all that it begins with. */
export async function createProfile(
  { name, color, from }: NewProfile,
  { profiles, home, version, defaultName, logger, now }: ServiceOptions,
  foreign?: ForeignBeginning,
): Promise<ProfileRecord> {
  const { root } = profiles
  const [id, createdAt, takenNames] = [createProfileId(), now(), listTakenFolderNames(home)]
  const dataFolder = profileDataFolder(root, id)
  const copiedFrom = from.kind === 'copy' ? from.profileId : null
  const sourceFolder = profileDataFolder(root, copiedFrom)
  if (!existsSync(sourceFolder)) throw new ProfileNotFoundError(copiedFrom)
  // Read for an empty profile too: its roots are chosen from these settings, which are then the
  // default profile's.
  const source = readProfileContents(databaseOf(sourceFolder))
  let created: ProfileRecord | undefined

  try {
    const deviceId = findDeviceId(profileDataFolder(root, null))
    const seed: ProfileSeed =
      from.kind === 'copy'
        ? buildProfileSeed(databaseOf(sourceFolder), { now: createdAt, appVersion: version, deviceId })
        : { version: 1, settings: {}, repos: [], deviceId }
    await mkdir(windowListFolder(dataFolder), { recursive: true, mode: 0o700 })
    if (from.kind === 'copy') await copyThemes(sourceFolder, dataFolder)
    // The variables of its agents are sealed with it where there is no keyring.
    const keyFile = join(sourceFolder, secretsKeyFileName)
    if (from.kind === 'copy' && existsSync(keyFile)) await cp(keyFile, join(dataFolder, secretsKeyFileName))
    // Awaited here because the update below takes a synchronous callback. Without a foreign
    // beginning this is undefined, which adds nothing when spread.
    const connected = await foreign?.connect(dataFolder)

    const { profiles: written } = await profiles.update((state) => {
      if (isNameTaken(state, name, undefined, defaultName())) throw new ProfileNameTakenError()
      // The source may have been deleted while its files were being copied.
      if (copiedFrom !== null && !state.profiles.some((each) => each.id === copiedFrom)) {
        throw new ProfileNotFoundError(copiedFrom)
      }
      const folderName = chooseFolderName(name, [...state.profiles.map((each) => each.folderName), ...takenNames])
      // Set before the task folder is claimed, so that the cleanup below knows which folders to
      // look for.
      created = {
        id,
        name,
        color,
        tint: false,
        folderName,
        copiedFrom,
        createdAt,
        lastUsedAt: createdAt,
        ...(foreign && { serverId: foreign.serverId }),
      }
      const taskFolder = claimProfileTaskFolder(home, created, logger)
      const roots = chooseProfileRoots(source.settings, { folderName, taskFolder })
      // The order matters: the new roots come last, so a copy does not keep working in the folders
      // of its source.
      const complete = { ...seed, ...connected, settings: { ...seed.settings, ...roots } }
      writeFileSync(join(dataFolder, profileSeedFileName), JSON.stringify(complete), { mode: 0o600 })
      return { ...state, profiles: [...state.profiles, created] }
    })
    if (!created || !written.some((each) => each.id === id)) throw new Error('The new profile was not recorded')
    return created
  } catch (err) {
    // The record goes before the folders, so that the state does not list a profile whose data is
    // gone. A failed undo is only logged, which keeps the first error as the one that is thrown.
    await profiles
      .update((state) => ({ ...state, profiles: state.profiles.filter((each) => each.id !== id) }))
      .catch((undoErr: unknown) => logger.warn('a failed new profile could not be taken back', { id, err: undoErr }))
    const folders = created ? listProfileFolders(home, created) : []
    for (const folder of [dataFolder, ...folders]) await rm(folder, { recursive: true, force: true })
    throw err
  }
}

/** The id of this computer, which all of its profiles share. */
function findDeviceId(defaultFolder: string): string {
  const stored = readProfileDatabase(databaseOf(defaultFolder), (db) => readProfileSetting(db, deviceIdKey))
  return textOf(stored) ?? installIdOf(defaultFolder)
}

async function copyThemes(from: string, to: string): Promise<void> {
  const themes = join(from, 'themes')
  // Hidden files are what the person threw away.
  const filter = (path: string) => !basename(path).startsWith('.')
  // The filter sees folders as well as files, and a hidden folder is skipped with all that it
  // holds.
  if (existsSync(themes)) await cp(themes, join(to, 'themes'), { recursive: true, filter })
}
