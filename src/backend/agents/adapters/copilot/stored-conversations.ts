/*
 * Finds the conversations that Copilot keeps on disk, one folder for each session. A full listing
 * reads the facts in the workspace file of each folder and keeps those of the wanted working
 * directory. The shallow listing first ranks folders by file times and reads facts just for the
 * ones within its limits. Both, and the search by id, end in `readSession`, which shares one
 * metadata cache.
 */
import { join, resolve } from 'node:path'
import { createFileMetadataCache } from '#backend/foundation/files/file-caches.ts'
import type { ConversationStore } from '../members/history.ts'
import {
  collectFrom,
  folderForms,
  isSafeId,
  latestOfEach,
  mostRecent,
  namesIn,
  statusOf,
  storedTitleOf,
} from '../shared/stored-files.ts'
import { copilotId as adapterId, eventsPath, sessionStateDir } from './home.ts'
import { readYamlScalar } from './yaml-scalar.ts'

const largestWorkspaceBytes = 1024 * 1024
const mostRemembered = 20_000

interface SessionFolder extends ConversationStore {
  sessionId: string
}

/**
 * The facts of each conversation. All conversations lie in one folder, so a listing looks at every one's facts, and
 * must not read unchanged ones again.
 */
const readWorkspace = createFileMetadataCache(async (file, size) => {
  // A file over the limit counts as empty text. It then has no `cwd`, gives null, and its
  // conversation isn't listed.
  const text = size <= largestWorkspaceBytes ? await file.readFile('utf8') : ''
  const cwd = readYamlScalar(text, 'cwd')
  const title = storedTitleOf(readYamlScalar(text, 'name')) ?? storedTitleOf(readYamlScalar(text, 'summary'))
  // A missing or malformed date parses to NaN, which would spoil the `Math.max` in `readSession`,
  // so it becomes 0.
  return cwd ? { cwd, title, updatedAt: Date.parse(readYamlScalar(text, 'updated_at') ?? '') || 0 } : null
}, mostRemembered)

export const forgetWorkspaces = () => readWorkspace.prune(new Set())

const workspacePath = ({ sessionId, env }: SessionFolder) => join(sessionStateDir(env), sessionId, 'workspace.yaml')

async function listSessionFolders(stores: readonly ConversationStore[]): Promise<SessionFolder[]> {
  const lists = stores.map(async (store) =>
    (await namesIn(sessionStateDir(store.env))).filter(isSafeId).map((sessionId) => ({ ...store, sessionId })),
  )
  return (await Promise.all(lists)).flat()
}

async function readSession(folder: SessionFolder, isWanted: (cwd: string) => boolean = () => true) {
  const workspace = await readWorkspace(workspacePath(folder))
  // The folder is checked before the events file is looked at, which spares that lookup for
  // conversations of other folders.
  if (!workspace || !isWanted(workspace.value.cwd)) return undefined
  const { sessionId, accountId, env } = folder
  const { cwd, title, updatedAt } = workspace.value
  const filePath = eventsPath(sessionId, env)
  // The latest of three times wins. A conversation without an events file counts 0 for it and is
  // still found.
  const lastActiveAt = Math.max(updatedAt, workspace.mtime, (await statusOf(filePath))?.mtimeMs ?? 0)
  return { adapterId, sessionId, title, lastActiveAt, cwd, filePath, accountId }
}

export async function listExternalSessions(cwd: string, stores: readonly ConversationStore[]) {
  const forms = folderForms(cwd)
  const isWanted = (stored: string) => forms.includes(resolve(stored))
  return latestOfEach(await collectFrom(await listSessionFolders(stores), (folder) => readSession(folder, isWanted)))
}

export async function listExternalSessionsShallow(
  stores: readonly ConversationStore[],
  limits: { sinceMs: number; cap: number },
) {
  const dated = await collectFrom(await listSessionFolders(stores), async (folder) => {
    const [workspace, events] = await Promise.all(
      [workspacePath(folder), eventsPath(folder.sessionId, folder.env)].map(statusOf),
    )
    // A folder without a workspace file is dropped here, as `readSession` could tell nothing of
    // it.
    return workspace && { ...folder, lastActiveAt: Math.max(workspace.mtimeMs, events?.mtimeMs ?? 0) }
  })
  return collectFrom(mostRecent(dated, limits), readSession)
}

export async function findExternalSession(sessionId: string, stores: readonly ConversationStore[]) {
  // The id becomes part of a path, so it is checked before it is joined to the folder.
  if (!isSafeId(sessionId)) return undefined
  return latestOfEach(await collectFrom(stores, (store) => readSession({ ...store, sessionId })))[0]
}
