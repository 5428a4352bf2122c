/*
 * Finds and lists the chats that Cursor keeps on disk. Chat sessions lie together in one folder,
 * whereas terminal chats are grouped in folders named by a hash of their workspace, and the
 * `strategy` carries this difference through the whole path. Listings first collect folders, then
 * add the time of last activity, and only then read metadata or the database. A chat that cannot
 * be placed in a folder is left out.
 */
import { basename, dirname, join, resolve } from 'node:path'
import { finiteNumberOf, textOf } from '#common/json/read.ts'
import type { SessionStrategy } from '#common/session/state.ts'
import type { Environment } from '../agent-adapter.ts'
import type { ConversationStore } from '../members/history.ts'
import {
  collectFrom,
  findFile,
  folderForms,
  isSafeId,
  latestOfEach,
  mostRecent,
  namesIn,
  readRecordFile,
  statusOf,
  storedTitleOf,
} from '../shared/stored-files.ts'
import { readChatFacts } from './chat-store.ts'
import { cursorHome, cursorId as adapterId, names, workspaceKey } from './layout.ts'

/**
 * A candidate only: whether the folder holds a store is not known until `withActivity` looks. The
 * last part of `path` is the chat's id.
 */
interface ChatFolder {
  path: string
  strategy: SessionStrategy
  accountId: string | null
}

const acpFolder = (env: Environment) => join(cursorHome(env), names.acpSessions)

/**
 * The hash cannot be turned back into a path, so a known folder is hashed in each of its forms,
 * and without one every workspace is taken.
 */
async function workspaceFolders(env: Environment, cwd?: string): Promise<string[]> {
  const root = join(cursorHome(env), names.chats)
  return (cwd ? folderForms(cwd).map(workspaceKey) : await namesIn(root)).map((name) => join(root, name))
}

/**
 * Looks from the narrowest place to the widest: chat sessions, the given workspace, then all
 * workspaces. The last step finds a chat whose folder has since moved.
 */
export async function findCursorStore(chatId: string, cwd: string | undefined, env: Environment) {
  // The id becomes part of a path, so an unsafe one is turned away before any lookup.
  if (!isSafeId(chatId)) return null
  const findIn = async (folders: string[], strategy: SessionStrategy) => {
    const found = await findFile(folders.map((folder) => join(folder, chatId, names.store)))
    return found ? { path: found.path, strategy } : null
  }
  return (
    (await findIn([acpFolder(env)], 'acp')) ??
    (await findIn(await workspaceFolders(env, cwd), 'terminal')) ??
    findIn(await workspaceFolders(env), 'terminal')
  )
}

/** The folders of chat sessions, and of terminal sessions in `cwd` or anywhere. */
async function listChatFolders(stores: readonly ConversationStore[], cwd?: string): Promise<ChatFolder[]> {
  const lists = stores.map(async ({ env, accountId }) =>
    collectFrom([acpFolder(env), ...(await workspaceFolders(env, cwd))], async (parent) => {
      // The parent alone tells the two kinds apart; nothing inside a chat is read for it.
      const strategy: SessionStrategy = parent === acpFolder(env) ? 'acp' : 'terminal'
      return (await namesIn(parent)).filter(isSafeId).map((id) => ({ path: join(parent, id), strategy, accountId }))
    }),
  )
  // Two levels are removed, one for the stores and one for the parent folders within each.
  return (await Promise.all(lists)).flat(2)
}

async function withActivity(chat: ChatFolder) {
  const filePath = join(chat.path, names.store)
  // SQLite in write-ahead mode writes to the `-wal` file first, so the store's own time can lag
  // behind. With 100 for the store and 300 for the log, the chat was last active at 300.
  const [store, log] = await Promise.all([statusOf(filePath), statusOf(`${filePath}-wal`)])
  return store && { ...chat, filePath, lastActiveAt: Math.max(store.mtimeMs, log?.mtimeMs ?? 0) }
}

/** What a listing shows of a chat. `cwd` is the folder for a terminal's chat that names none. */
async function readChat(chat: ChatFolder, cwd?: string) {
  const active = await withActivity(chat)
  if (!active) return undefined
  const { path, strategy, accountId, filePath } = active
  const metadata = await readRecordFile(join(path, names.metadata))
  // The database is opened only for a terminal chat without metadata. A chat session without it
  // has no facts, hence no folder, and is dropped below.
  const facts = metadata ?? (strategy === 'terminal' ? readChatFacts(filePath) : {})
  const folder = textOf(facts.cwd) ?? (strategy === 'terminal' ? cwd : undefined)
  if (!folder || facts.hasConversation === false) return undefined
  // The recorded time counts only for terminal chats, and one that is missing or not finite
  // becomes 0, so it can never lower the result.
  const lastActiveAt = Math.max(
    active.lastActiveAt,
    (strategy === 'terminal' && finiteNumberOf(facts.updatedAtMs)) || 0,
  )
  return {
    adapterId,
    sessionId: basename(path),
    title: storedTitleOf(facts.title),
    lastActiveAt,
    cwd: folder,
    accountId,
    filePath,
  }
}

export async function listExternalSessions(cwd: string, stores: readonly ConversationStore[]) {
  const forms = folderForms(cwd)
  const entries = await collectFrom(await listChatFolders(stores, cwd), async (chat) => {
    const entry = await readChat(chat, cwd)
    // Chat sessions of all workspaces share one folder and must be compared by path. Terminal
    // chats were already chosen by the hash of theirs.
    return entry && (chat.strategy === 'terminal' || forms.includes(resolve(entry.cwd))) ? entry : undefined
  })
  return latestOfEach(entries)
}

export async function listExternalSessionsShallow(
  stores: readonly ConversationStore[],
  limits: { sinceMs: number; cap: number },
) {
  // File times are enough to apply the limits, so metadata is read only for the chats that remain.
  // No folder is known here, and a terminal chat that names none is left out.
  return collectFrom(mostRecent(await collectFrom(await listChatFolders(stores), withActivity), limits), readChat)
}

/** The ids of the chats that were begun in terminals in this folder. */
export async function listTerminalChatIds(cwd: string, env: Environment): Promise<string[]> {
  const chats = await listChatFolders([{ env, accountId: null }], cwd)
  return chats.filter(({ strategy }) => strategy === 'terminal').map(({ path }) => basename(path))
}

export async function findExternalSession(chatId: string, stores: readonly ConversationStore[], folder?: string) {
  const found = await collectFrom(stores, async ({ env, accountId }) => {
    const store = await findCursorStore(chatId, folder, env)
    // `readChat` expects the chat's folder, not its store, and may still reject a chat that was
    // found.
    return store ? readChat({ path: dirname(store.path), strategy: store.strategy, accountId }, folder) : undefined
  })
  return found[0]
}
