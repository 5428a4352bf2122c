import { readFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { recordOf, textOf } from '#common/json/read.ts'

/**
 * A packed Orvane. It is installed as folders `versions/VERSION`, and a link `current` to the one that starts:
 *
 *   orvane             starts the current version; the same file lies in each of them
 *   current            -> versions/0.2.0
 *   versions/0.2.0/    release.json, bin/node, app/ (the build), node_modules/
 */
export interface Release {
  version: string
  /** Holds `versions` and `current`. */
  root: string
  /** Where the maker announces newer versions; '' when nobody does. */
  feed: string
  /** An Ed25519 key in PEM form, against which the feed is verified; '' for a release that takes no updates. */
  updateKey: string
}

export const releaseFileName = 'release.json'
export const versionsFolderName = 'versions'
export const currentLinkName = 'current'

/** The folder of the source file, or of the build's file that holds it. */
const codeFolder = dirname(fileURLToPath(import.meta.url))

/** The release that is running; null for a program that runs in a checkout of its sources. */
export function readRelease(folder: string = join(codeFolder, '..')): Release | null {
  let text: string
  try {
    text = readFileSync(join(folder, releaseFileName), 'utf8')
  } catch {
    return null
  }
  const fields = recordOf(JSON.parse(text))
  const version = textOf(fields?.version)
  if (!version) throw new Error(`${join(folder, releaseFileName)} names no version. Install Orvane again.`)
  return {
    version,
    root: join(folder, '../..'),
    feed: textOf(fields?.feed) ?? '',
    updateKey: textOf(fields?.updateKey) ?? '',
  }
}

/** Holds the sources that this program runs from, or was built from; null for a release. */
export const readCheckoutFolder = (): string | null => (readRelease() ? null : join(codeFolder, '../../..'))

/** Starts Orvane, whichever version is installed by then. Never names a build of a checkout, which gets deleted. */
export function launchCommand(release: Release | null = readRelease()): { path: string; args: string[] } {
  if (!release) return { path: process.execPath, args: [join(codeFolder, '../../..', 'scripts/run.js'), 'start'] }
  const current = join(release.root, currentLinkName)
  const node = process.platform === 'win32' ? 'node.exe' : 'node'
  return { path: join(current, 'bin', node), args: [join(current, 'app/main.js')] }
}
