import type { JsonRecord } from '#common/json/read.ts'
import { codeOf } from '#backend/foundation/files/error-codes.ts'
import { editJsonFile, readJsonFile, type JsonFileEdit } from './json-settings-file.ts'

export interface TrustOutcome {
  outcome: 'already-trusted' | 'written' | 'write-failed'
  path: string
  code?: string
}

/**
 * Marks a folder as trusted. `write` answers false when the program has its answer already. A failure has no
 * consequence but that the program asks.
 */
export async function markTrust(path: string, write: () => Promise<boolean>): Promise<TrustOutcome> {
  try {
    return { outcome: (await write()) ? 'written' : 'already-trusted', path }
  } catch (err) {
    return { outcome: 'write-failed', path, code: codeOf(err) }
  }
}

/**
 * Marks a folder as trusted in a JSON file. `missingMark` answers the change that the file still needs; a damaged file
 * is left as it is.
 */
export function markTrustInJsonFile(path: string, missingMark: (file: JsonRecord) => JsonFileEdit | undefined) {
  const options = { mode: 0o600, jsonc: true }
  return markTrust(path, async () => {
    if (!missingMark(await readJsonFile(path, options))) return false
    await editJsonFile(path, options, (file) => [missingMark(file) ?? []].flat())
    return true
  })
}
