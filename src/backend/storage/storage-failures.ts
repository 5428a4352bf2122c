import { CodedError } from '#common/server/coded-error.ts'
import { codeOf } from '#backend/foundation/files/error-codes.ts'
import { sqliteResultCode } from './sqlite.ts'

const sqlite = {
  permission: 3,
  busy: 5,
  readOnly: 8,
  ioError: 10,
  corrupt: 11,
  full: 13,
  cantOpen: 14,
  notADatabase: 26,
}

const isOneOf = (err: unknown, resultCodes: number[], systemCodes: string[] = []) =>
  resultCodes.includes(sqliteResultCode(err) ?? 0) || systemCodes.includes(codeOf(err) ?? '')

/**
 * Whether a failure comes from a lack of space. SQLite reports a spent quota, and a full disk under its shared-memory
 * file, as a plain I/O error.
 */
export const isOutOfSpace = (err: unknown): boolean =>
  isOneOf(err, [sqlite.full, sqlite.ioError], ['ENOSPC', 'EDQUOT', 'EFBIG'])

/**
 * Explains a failure to save that lasts until somebody makes room or lets go of the database. Undefined for any other
 * failure.
 */
export function explainUnsaved(cause: unknown): CodedError | undefined {
  const unsaved = (code: string, reason: string) =>
    new CodedError(code, `Orvane could not save this, because ${reason}`, { kind: 'unavailable', cause })
  if (isOutOfSpace(cause)) return unsaved('disk_full', 'the disk is full or failing. Free some space and try again.')
  if (!isOneOf(cause, [sqlite.busy])) return undefined
  return unsaved('database_busy', 'another program is using its database. Close that program, or try again later.')
}

/**
 * The data folder can't be used, so Orvane can't start. The message names the file and the remedy, and is all that a
 * person needs.
 */
export class DataFolderError extends Error {
  override name = 'DataFolderError'
}

/** Explains to the person why their database can't be opened. Any other failure is passed on as it is. */
export function explainOpenFailure(
  err: unknown,
  { dataDir, databasePath }: { dataDir: string; databasePath: string },
): unknown {
  const explain = (message: string) => new DataFolderError(message, { cause: err })
  if (isOneOf(err, [sqlite.corrupt, sqlite.notADatabase])) {
    return explain(
      `${databasePath} is damaged, and Orvane left it as it is. First move it and the files named like it out of the folder, as they would also damage a backup. Then put a backup in its place, or start with an empty one.`,
    )
  }
  if (isOutOfSpace(err))
    return explain(
      `Orvane can't write to ${databasePath}, because the disk is full or failing. Free some space and start again.`,
    )
  if (isOneOf(err, [sqlite.busy]))
    return explain(`Another program is using ${databasePath}. Close that program, and start again.`)
  if (
    isOneOf(
      err,
      [sqlite.permission, sqlite.readOnly, sqlite.cantOpen],
      ['EACCES', 'EPERM', 'EROFS', 'ENOTDIR', 'EEXIST'],
    )
  ) {
    return explain(
      `Orvane can't write to ${databasePath}. Make ${dataDir} a folder that you may write to, and start again.`,
    )
  }
  return err
}
