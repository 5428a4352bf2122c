import { mkdir, stat } from 'node:fs/promises'
import { dirname } from 'node:path'
import { parseJson } from '#common/json/read.ts'
import { CodedError, invalidRequest } from '#common/server/coded-error.ts'
import { resolveSymbolicLinks } from '#backend/agents/adapters/shared/symbolic-links.ts'
import { unlessMissing } from '#backend/foundation/files/error-codes.ts'
import { replaceFile } from '#backend/foundation/files/replace-file.ts'

/** By how much a login's time may seem to have changed: some file systems keep times in steps of two seconds. */
const allowedSkewMs = 2000

export const readLoginMtime = async (path: string) => (await unlessMissing(stat(path)))?.mtimeMs ?? null

/** Writes a login that comes from another computer, unless the one here was renewed after `expectedMtime`. */
export async function writePushedLogin(path: string, json: string, expectedMtime?: number): Promise<void> {
  if (parseJson(json) === undefined) throw invalidRequest('The login is not valid JSON')
  const currentMtime = await readLoginMtime(path)
  if (expectedMtime !== undefined && currentMtime !== null && currentMtime > expectedMtime + allowedSkewMs) {
    throw new CodedError('remote-cache-newer', 'Remote Codex auth cache is newer than expected', {
      kind: 'conflict',
      data: { currentMtime, expectedMtime },
    })
  }
  await mkdir(dirname(path), { recursive: true, mode: 0o700 })
  await replaceFile(resolveSymbolicLinks(path), json, 0o600)
}
