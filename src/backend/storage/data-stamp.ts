import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { hasTexts } from '#common/json/checks.ts'
import { parseJson } from '#common/json/read.ts'
import { compareVersions } from '#common/text/version-order.ts'
import { isMissing } from '#backend/foundation/files/error-codes.ts'
import { replacePrivateFileSync } from '#backend/foundation/files/replace-file.ts'
import { DataFolderError } from './storage-failures.ts'

/** What a data folder says of the program that used it last. */
export interface DataStamp {
  recordedVersion: string
  /** The oldest version of Orvane that can work with the data. */
  minimumVersion: string
  exePath: string
}

/**
 * The oldest version that reads today's data. A change of stored data that older versions would misread or damage
 * raises this to the version that brings it.
 */
const oldestReader = '0.1.0'

const stampFileName = 'last-used-by.json'

export class NewerDataError extends DataFolderError {
  override name = 'NewerDataError'
  readonly stamp: DataStamp

  constructor(dataDir: string, stamp: DataStamp) {
    const { recordedVersion, minimumVersion } = stamp
    super(
      `Orvane ${recordedVersion} has used ${dataDir}, and this version can't read its data. Start version ${minimumVersion} or newer.`,
    )
    this.stamp = stamp
  }
}

/**
 * Notes in the data folder that this version uses it. Throws `NewerDataError` for data that this version must not open.
 * Needs the lock of the folder's database.
 */
export function claimData(dataDir: string, { version, exePath }: { version: string; exePath: string }): void {
  const path = join(dataDir, stampFileName)
  const before = readStamp(path)
  if (before && compareVersions(version, before.minimumVersion) < 0) throw new NewerDataError(dataDir, before)
  const isStricter = before && compareVersions(before.minimumVersion, oldestReader) > 0
  const minimumVersion = isStricter ? before.minimumVersion : oldestReader
  const stamp: DataStamp = { recordedVersion: version, minimumVersion, exePath }
  const text = JSON.stringify(stamp)
  if (text !== JSON.stringify(before)) replacePrivateFileSync(path, text)
}

/**
 * Reads the stamp; nothing for one that can't be read, since a damaged stamp must not keep a person from their data.
 */
function readStamp(path: string): DataStamp | undefined {
  let stored: unknown
  try {
    stored = parseJson(readFileSync(path, 'utf8'))
  } catch (err) {
    if (isMissing(err)) return undefined
    throw err
  }
  if (!hasTexts(stored, ['recordedVersion', 'minimumVersion', 'exePath'])) return undefined
  const { recordedVersion, minimumVersion, exePath } = stored as unknown as DataStamp
  return { recordedVersion, minimumVersion, exePath }
}
