import { stat } from 'node:fs/promises'
import { unlessMissing } from '#backend/foundation/files/error-codes.ts'

/** The mode for a file that is replaced: never more open than the present one's, which may hold keys. */
export async function noOpenerThanItIs(path: string, mode: number): Promise<number> {
  const present = await unlessMissing(stat(path))
  return present ? mode & (present.mode | 0o700) : mode
}
