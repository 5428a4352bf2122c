import type { DiscoveredConversation } from '#common/agents/discovered-conversation.ts'
import type { ResumeSource } from '#common/session/record.ts'
import { locationKey } from '#backend/storage/tables/location-keys.ts'
import type { ChatScopeRun, RawImportWorkspace } from './import-source.ts'

/** What names a stored conversation beside its id. */
export interface ChatSelection {
  accountId: string | null
  conversationScope?: string
  cwd: string
  resumeSource?: ResumeSource
}

export interface ImportChat {
  /** The adapter of the chat's agent program; null for one that Orvane doesn't run. */
  adapterId: string | null
  sessionId: string
  title: string | null
  cwd?: string
  selection?: ChatSelection
  /** Milliseconds. */
  lastActiveAt?: number
}

export interface DiscoveredChat extends ImportChat {
  adapterId: string
  selection: ChatSelection
  lastActiveAt: number
}

/** Lists the chats that agent programs have stored for a folder. Each folder is read once. */
export type DiscoverChats = (folder: string) => Promise<DiscoveredChat[]>

export type ChatId = Pick<ImportChat, 'adapterId' | 'sessionId'>
export const chatKey = ({ adapterId, sessionId }: ChatId): string => `${adapterId}\0${sessionId}`

/**
 * A chat counts to a run that the tool has noted when its time differs by at most this: the agent program stores it a
 * little before or after.
 */
const scopeSlackMs = 10 * 60_000

export function createChatDiscovery(
  listFolderConversations: (folder: string) => Promise<readonly DiscoveredConversation[]>,
): DiscoverChats {
  const reads = new Map<string, Promise<DiscoveredChat[]>>()

  async function read(folder: string): Promise<DiscoveredChat[]> {
    const found = await listFolderConversations(folder)
    // An import speaks of no accounts, so only chats of the default one can go on.
    return found.flatMap(
      ({ adapterId, accountId, sessionId, title = null, lastActiveAt, cwd, conversationScope, resumeSource }) =>
        accountId === null
          ? {
              adapterId,
              sessionId,
              title,
              lastActiveAt,
              selection: { accountId, cwd: cwd || folder, conversationScope, resumeSource },
              ...(cwd && locationKey(cwd) !== locationKey(folder) && { cwd }),
            }
          : [],
    )
  }

  return (folder) =>
    reads.getOrInsertComputed(locationKey(folder), (key) => {
      const reading = read(folder)
      // The next call asks again.
      reading.catch(() => reads.delete(key))
      return reading
    })
}

interface ChatSearch {
  discover: DiscoverChats
  toAdapterId: (agent: string | null) => string | null
  /** Whether a session of Orvane holds the chat already. */
  isHeld: (chat: ChatId) => boolean
}

/** The source's own chats, completed by what the agent programs stored, and then the further ones of those programs. */
export async function withDiscoveredChats(
  { worktreePath, chatScope }: Pick<RawImportWorkspace, 'worktreePath' | 'chatScope'>,
  ownChats: readonly ImportChat[],
  { discover, toAdapterId, isHeld }: ChatSearch,
): Promise<ImportChat[]> {
  const discovered = chatScope ? await discoverRuns(chatScope.runs) : await discover(worktreePath)
  const byKey = new Map(discovered.map((chat) => [chatKey(chat), chat]))
  const own = ownChats.map((chat) => {
    const stored = byKey.get(chatKey(chat))
    return { ...stored, ...chat, title: chat.title ?? stored?.title ?? null }
  })
  const known = new Set(own.map(chatKey))
  return [...own, ...byKey.values().filter((chat) => !known.has(chatKey(chat)) && !isHeld(chat))]

  async function discoverRuns(all: readonly ChatScopeRun[]): Promise<DiscoveredChat[]> {
    const runs = all
      .map((run) => ({ ...run, adapterIds: run.agents.map(toAdapterId).filter((id) => id !== null) }))
      .filter(({ adapterIds }) => adapterIds.length > 0)
    if (runs.length === 0) return []
    const folders = new Map(
      [worktreePath, ...runs.flatMap((run) => run.folders)].map((folder) => [locationKey(folder), folder]),
    )
    const found = (await Promise.all(folders.values().map(discover))).flat()
    return found.filter(({ adapterId, lastActiveAt }) =>
      runs.some(
        ({ adapterIds, since, until = Infinity }) =>
          adapterIds.includes(adapterId) &&
          lastActiveAt >= since - scopeSlackMs &&
          lastActiveAt <= until + scopeSlackMs,
      ),
    )
  }
}
