/*
 * Finds the newest registry version that an installed Auggie may move to, and plans the npm
 * command that installs it. Both the version lookup and the upgrade go through `chooseUpdate`, so
 * the version that is offered and the version that is installed follow the same rule. An upgrade
 * first locates the package folder from the real path of the program, and keeps it for `verify`.
 * That check reads the manifest again, so it can pass once the command has put the exact chosen
 * version in that same folder.
 */
import { realpathSync, statSync } from 'node:fs'
import { dirname, join, resolve } from 'node:path'
import { readOutsideTextSync } from '#backend/foundation/files/outside-files.ts'
import { parseJson, recordOf, textOf, type JsonRecord } from '#common/json/read.ts'
import { compareVersions } from '#common/text/version-order.ts'
import { holdsPath } from '#backend/foundation/files/holds-path.ts'
import type { InstallMembers } from '../members/install.ts'
import { npmPackageMembers } from '../shared/npm-package.ts'
import { auggiePackage, stableVersionOf } from './program.ts'

/**
 * The script's own folder counts as the first level, so a manifest is found up to five folders
 * above it.
 */
const mostLevelsUp = 6

/**
 * The newest version that the program may be updated to: never another major one, which could not continue the person's
 * conversations.
 */
export function chooseUpdate(document: unknown, installedVersion: string | null): string {
  const installed = stableVersionOf(installedVersion)
  // Majors 0 and 1 pass; an unreadable version or a major of 2 and up is refused before the
  // registry document is looked at.
  if (!installed || installed[0] > 1) {
    throw new Error(
      'Cannot update an unknown or unsupported Auggie version. Select a stable 0.x or 1.x installation and refresh.',
    )
  }
  const versions = recordOf(recordOf(document)?.versions)
  if (!versions) throw new Error('Auggie registry metadata is unavailable. Refresh and retry the update.')
  const isCandidate = (version: string) => {
    const [parts, entry] = [stableVersionOf(version), recordOf(versions[version])]
    // Joining the parts again admits plain versions only: `1.3.0-beta.1` does not parse, and
    // `1.03.0` would come back as `1.3.0`. The entry must also repeat its own key as `version`,
    // and any non-empty `deprecated` remark rules it out.
    return parts?.join('.') === version && parts[0] === installed[0] && entry?.version === version && !entry.deprecated
  }
  const newest = Object.keys(versions).filter(isCandidate).sort(compareVersions).at(-1)
  // An equal version is a valid answer, so an installation that is already the newest gets its own
  // version back. Only a registry whose best candidate is older than the installation, or that has
  // no candidate, leads to the error.
  if (newest && compareVersions(newest, installed.join('.')) >= 0) return newest
  throw new Error(
    'No current stable Auggie update exists in this major family. Keep this installation or install another version explicitly.',
  )
}

/**
 * A folder without a readable manifest gives undefined instead of an error, which lets
 * `findPackage` go on to the parent folder.
 */
function readManifest(folder: string): JsonRecord | undefined {
  try {
    return recordOf(parseJson(readOutsideTextSync(join(folder, 'package.json'))))
  } catch {
    return undefined
  }
}

/** The installed package that holds a script, which is given by its real path. */
export function findPackage(script: string): { folder: string; manifest: JsonRecord } | undefined {
  for (let level = 0, folder = dirname(script); level < mostLevelsUp; level++, folder = dirname(folder)) {
    const manifest = readManifest(folder)
    // The name must match, because a nested folder may hold a `package.json` of its own that does
    // not belong to the package root.
    if (manifest?.name === auggiePackage) return { folder, manifest }
  }
  return undefined
}

/** The real path of the package's program; undefined unless that is a file inside the package. */
export function executableOf(folder: string, { bin }: JsonRecord): string | undefined {
  try {
    // `bin` may be a single path or a record with an `auggie` entry. With neither, `.` resolves to
    // the package folder itself, which then fails the `isFile` test and gives undefined.
    const path = realpathSync(resolve(folder, textOf(bin) ?? textOf(recordOf(bin)?.auggie) ?? '.'))
    // Both sides are real paths, so a link inside the package that leads out of it does not count
    // as being inside.
    return holdsPath(realpathSync(folder), path) && statSync(path).isFile() ? path : undefined
  } catch {
    return undefined
  }
}

export function checkInstalledPackage(folder: string, version: string): string {
  const manifest = readManifest(folder)
  if (manifest?.name !== auggiePackage || manifest.version !== version) {
    throw new Error('Auggie package identity changed. Refresh and retry the update.')
  }
  const path = executableOf(folder, manifest)
  if (!path) throw new Error(unverifiable)
  return path
}

const unverifiable = 'Cannot verify the Auggie package executable. Refresh and retry.'

export const installMembers = {
  installers: npmPackageMembers(auggiePackage).installers,
  // `auggie upgrade` takes the newest version of any family, so `prepareUpgrade` names a command of its own.
  updateArgs: ['upgrade', '--skip-confirmation'],
  async fetchLatestVersion(lookup) {
    // This stands outside the `try`: a failed registry read reaches the caller, while a document
    // without a suitable update becomes null.
    const document = await lookup.readPackageDocument(auggiePackage)
    try {
      return chooseUpdate(document, lookup.installedVersion)
    } catch {
      return null
    }
  },
  async prepareUpgrade(installed) {
    const version = chooseUpdate(await installed.readPackageDocument(auggiePackage), installed.installedVersion)
    // The installed path may be a link in a folder of commands, and walking up from there would
    // miss the package, so it is resolved first.
    const found = findPackage(realpathSync(installed.path))
    if (!found) throw new Error(unverifiable)
    // The folder is the one found before the command runs. If npm installs into another prefix,
    // this folder still has its old version and the check throws.
    const verify = async () => void checkInstalledPackage(found.folder, version)
    return { command: `npm install --global ${auggiePackage}@${version}`, verify }
  },
} satisfies InstallMembers
