/*
 * Finds the Augment session, either in the environment or in the data folder's session.json. A
 * stored session is returned as raw text with an identity, so that a caller can read twice and
 * tell whether it was replaced in between.
 */
import { realpath } from 'node:fs/promises'
import { join } from 'node:path'
import { parseJson, recordOf, textOf } from '#common/json/read.ts'
import { codeOf } from '#backend/foundation/files/error-codes.ts'
import { openOutsideFile } from '#backend/foundation/files/outside-files.ts'
import type { Environment } from '#backend/agents/adapters/agent-adapter.ts'
import { versionOfFile } from '../history/chunks.ts'
import { dataFolderOf } from '../program.ts'

export interface AugmentSession {
  tenantURL: string
  accessToken: string
}

export type StoredSession = { status: 'absent' | 'unreadable' } | { status: 'present'; raw: string; identity: string }

export function parseSession(text: string | undefined): AugmentSession | undefined {
  const session = recordOf(parseJson(text ?? ''))
  const [tenantURL, accessToken] = [textOf(session?.tenantURL), textOf(session?.accessToken)]
  return tenantURL && accessToken ? { tenantURL, accessToken } : undefined
}

export async function readStoredSession(dataFolder: string): Promise<StoredSession> {
  const path = join(dataFolder, 'session.json')
  try {
    await using file = await openOutsideFile(path)
    // The version is taken before and after the read: a file that changed meanwhile may be half
    // old and half new, and counts as unreadable.
    const version = await versionOfFile(file)
    const raw = await file.readFile('utf8')
    // The token isn't checked here, so a present session can still fail in parseSession.
    const tenantURL = textOf(recordOf(parseJson(raw))?.tenantURL)
    if (!tenantURL || version !== (await versionOfFile(file))) return { status: 'unreadable' }
    return { status: 'present', raw, identity: JSON.stringify([dataFolder, await realpath(path), version, tenantURL]) }
  } catch (err) {
    // Other errors, such as a denied permission, don't prove that there is no session.
    return { status: codeOf(err) === 'ENOENT' || codeOf(err) === 'ENOTDIR' ? 'absent' : 'unreadable' }
  }
}

/** The session that the program would use: the environment's, else the stored one. */
export async function readSession(env: Environment): Promise<AugmentSession | undefined> {
  // A value that can't be parsed gives no session; the stored one isn't tried instead.
  if (env.AUGMENT_SESSION_AUTH) return parseSession(env.AUGMENT_SESSION_AUTH)
  const stored = await readStoredSession(dataFolderOf(env))
  return stored.status === 'present' ? parseSession(stored.raw) : undefined
}
