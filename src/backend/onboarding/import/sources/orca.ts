/*
 * Builds workspaces from the worktrees that Orca tracks in one or more data folders. Within a
 * folder, the repositories and worktrees are read first, then recorded agent chats are attached,
 * and last the chats of sleeping agents and open tabs. All of these steps fill the same chat map
 * of a worktree, and the first chat with a given agent and session id stays, so their order
 * decides titles and folders. The results of several folders are joined by location, with the
 * earlier folder giving the names.
 */
import { existsSync } from 'node:fs'
import { holdsLocation, locationKey } from '#backend/storage/tables/location-keys.ts'
import { finiteNumberOf, isRecord, recordOf, recordsOf, textOf, type JsonRecord } from '#common/json/read.ts'
import type {
  ImportListOptions,
  ImportSource,
  PathMapper,
  RawImportChat,
  RawImportWorkspace,
  SourceGit,
} from '../import-source.ts'
import { lastSegment, latestOf, storedText } from '../stored-values.ts'
import { hasOrcaState, readOrcaDocuments, readOrcaRecords, type OrcaDocuments } from './orca-files.ts'

interface OrcaOptions {
  /** Data folders of the tool. Where several track a worktree, the first of them names it. */
  userDataFolders: readonly string[]
  git: Pick<SourceGit, 'currentBranch'>
  mapPath: PathMapper
}

interface Repo {
  path: string
  name: string
  baseRef: string | undefined
  remoteName: string | undefined
}

/**
 * The key is kept exactly as stored, because tabs and agent records refer to it. The path is the
 * mapped one and may differ from the path inside the key.
 */
interface Worktree {
  key: string
  path: string
  repo: Repo
  meta: JsonRecord
  chats: Map<string, RawImportChat>
}

const separator = '::'
/** Stands in a key between a worktree's path and an addition that marks a place without a folder of its own. */
const virtualMarker = '\0'

export function createOrcaSource({ userDataFolders, git, mapPath }: OrcaOptions): ImportSource {
  async function readFolder(folder: string, options: ImportListOptions): Promise<RawImportWorkspace[]> {
    const documents = readOrcaDocuments(folder, options)
    const worktrees = readWorktrees(documents, mapPath, options)
    // Without worktrees there is nothing to attach chats to, so the agent database is not opened
    // at all.
    if (worktrees.size === 0) return []
    addRecordedChats(readOrcaRecords(folder, options), worktrees, mapPath)
    for (const { workspaceSession } of documents) addSessionChats(recordOf(workspaceSession), worktrees, mapPath)

    const listed: RawImportWorkspace[] = []
    for (const { key, path, repo, meta, chats } of worktrees.values()) {
      // A folder that is gone or not trusted has no branch to tell, and is listed all the same.
      const branch = await git.currentBranch(path).catch(() => null)
      // A missing time becomes 0, and the check below leaves out lastActiveAt for 0 and for
      // negative values.
      const lastActiveAt = finiteNumberOf(meta.lastActivityAt) ?? 0
      listed.push({
        key,
        repoRoot: repo.path,
        repoName: repo.name,
        worktreePath: path,
        branch,
        title: storedText(meta.displayName) ?? branch ?? lastSegment(path),
        notes: storedText(meta.notes) ?? storedText(meta.comment),
        mergeTarget: toMergeTarget(textOf(meta.baseRef) ?? repo.baseRef, repo.remoteName),
        archived: meta.isArchived === true,
        ...(lastActiveAt > 0 && { lastActiveAt }),
        sessions: [...chats.values()],
      })
    }
    return listed
  }

  return {
    id: 'orca',
    label: 'Orca',
    detect: () => userDataFolders.some(hasOrcaState),
    async list(options = {}) {
      const byFolder = new Map<string, RawImportWorkspace>()
      // Folders are read one after another, in the given order, because merge favours whichever
      // came first.
      for (const folder of userDataFolders) {
        for (const workspace of await readFolder(folder, options)) {
          const key = locationKey(workspace.worktreePath)
          const known = byFolder.get(key)
          byFolder.set(key, known ? merge(known, workspace) : workspace)
        }
      }
      return [...byFolder.values()]
    },
  }
}

/**
 * Every field but the time comes from the first workspace. Its chats come first, followed by those
 * of the later one that it lacks, and the later of the two times is kept.
 */
function merge(first: RawImportWorkspace, later: RawImportWorkspace): RawImportWorkspace {
  const lastActiveAt = latestOf(first.lastActiveAt, later.lastActiveAt)
  const known = new Set(first.sessions.map(chatKey))
  const sessions = [...first.sessions, ...later.sessions.filter((chat) => !known.has(chatKey(chat)))]
  return { ...first, ...(lastActiveAt !== undefined && { lastActiveAt }), sessions }
}

const chatKey = ({ agent, sessionId }: Pick<RawImportChat, 'agent' | 'sessionId'>) => `${agent}\0${sessionId}`

function addChat({ path, chats }: Worktree, chat: RawImportChat, cwd: string | null | undefined): void {
  const key = chatKey(chat)
  // The cwd is stored only when it is another place than the worktree, so its absence means the
  // worktree itself.
  if (!chats.has(key)) chats.set(key, { ...chat, ...(cwd && locationKey(cwd) !== locationKey(path) && { cwd }) })
}

/** Worktrees by the tool's own key. */
function readWorktrees(
  documents: readonly OrcaDocuments[],
  mapPath: PathMapper,
  { onUnrecognized }: ImportListOptions,
): Map<string, Worktree> {
  const worktrees = new Map<string, Worktree>()
  // Shared by all documents, so a path that two profiles track is listed once, under the key of
  // the profile read first.
  const taken = new Set<string>()
  for (const { repos: storedRepos, worktreeMeta } of documents) {
    // A document that is absent is fine. One of the wrong shape is reported and then read as
    // empty.
    if (storedRepos !== undefined && !Array.isArray(storedRepos)) onUnrecognized?.('malformed')
    if (worktreeMeta !== undefined && !isRecord(worktreeMeta)) onUnrecognized?.('malformed')
    const repos = readRepos(recordsOf(storedRepos), mapPath)
    for (const [key, value] of Object.entries(recordOf(worktreeMeta) ?? {})) {
      // Splits at the first separator, so a path may contain another one. In "r1::/trees/cart" it
      // is found at 2, which leaves "r1" and, from 4 on, "/trees/cart".
      const at = key.indexOf(separator)
      const stored = key.slice(at + separator.length)
      const repo = at > 0 ? repos.get(key.slice(0, at)) : undefined
      if (!repo || stored === '' || stored.includes(virtualMarker)) continue
      const path = mapPath(stored)
      // The repository's own folder has an entry too, but it is no separate worktree and is
      // skipped.
      if (!path || locationKey(path) === locationKey(repo.path) || taken.has(locationKey(path))) continue
      taken.add(locationKey(path))
      worktrees.set(key, { key, path, repo, meta: recordOf(value) ?? {}, chats: new Map() })
    }
  }
  return worktrees
}

function readRepos(entries: readonly JsonRecord[], mapPath: PathMapper): Map<string, Repo> {
  return new Map(
    entries.flatMap((entry) => {
      const [id, stored] = [textOf(entry.id), textOf(entry.path)]
      const path = stored && mapPath(stored)
      if (!id || !path || entry.kind === 'folder') return []
      // A repository on another host is kept only if its mapped path exists here. A local one is
      // not checked and may name a folder that is gone.
      const isElsewhere = textOf(entry.connectionId) || /^(?:ssh|runtime):/.test(textOf(entry.executionHostId) ?? '')
      if (isElsewhere && !existsSync(path)) return []
      const repo = {
        path,
        name: storedText(entry.displayName) ?? lastSegment(path),
        baseRef: textOf(entry.worktreeBaseRef),
        remoteName: textOf(recordOf(entry.gitRemoteIdentity)?.remoteName),
      }
      return [[id, repo]]
    }),
  )
}

/** The branch that a stored base stands for; null when it is a commit. */
export function toMergeTarget(ref: string | undefined, remoteName: string | undefined): string | null {
  // A full hash of 40 or 64 hex digits names a commit, not a branch.
  if (!ref || /^(?:[\da-f]{40}|[\da-f]{64})$/i.test(ref)) return null
  if (ref.startsWith('refs/heads/')) return ref.slice('refs/heads/'.length) || null
  // The full form shows where the remote's name ends, so any remote is accepted:
  // "refs/remotes/up/feat/x" gives "feat/x". The HEAD of a remote is only a pointer and gives
  // null.
  if (ref.startsWith('refs/remotes/')) {
    const branch = /^refs\/remotes\/[^/]+\/(.+)$/.exec(ref)?.[1]
    return branch && branch !== 'HEAD' ? branch : null
  }
  // In a short ref the first segment may belong to the branch. Only the known remote or origin is
  // cut off, so "origin/main" becomes "main" while "release/2" stays whole.
  const remote = [remoteName, 'origin'].find(
    (name) => name && ref.startsWith(`${name}/`) && ref.length > name.length + 1,
  )
  return remote ? ref.slice(remote.length + 1) : ref
}

function addRecordedChats(
  records: readonly JsonRecord[],
  worktrees: ReadonlyMap<string, Worktree>,
  mapPath: PathMapper,
): void {
  // A worktree may lie inside another one. With the longest path first, the search by folder meets
  // the inner one before the outer one.
  const innermostFirst = [...worktrees.values()].toSorted((a, b) => b.path.length - a.path.length)
  for (const record of records) {
    const chain = record.providerHandleChain
    // The last link of the chain stands for the chat. The earlier ones are not looked at.
    const handle = recordOf(recordOf(Array.isArray(chain) ? chain.at(-1) : undefined)?.handle)
    const chat = handle && readHandle(handle)
    if (!chat) continue
    const launched = textOf(record.launchDirectory)
    const folder = launched && mapPath(launched)
    // The recorded workspace id is tried first. Without a match the launch folder decides, and it
    // may lie anywhere below the worktree.
    const worktree =
      worktrees.get(textOf(recordOf(record.location)?.workspaceId) ?? '') ??
      innermostFirst.find(({ path }) => folder && holdsLocation(locationKey(path), locationKey(folder)))
    if (worktree) addChat(worktree, { ...chat, title: storedText(record.conversationName) }, folder)
  }
}

function readHandle(handle: JsonRecord): Omit<RawImportChat, 'title'> | undefined {
  const [agent, sessionId] =
    handle.provider === 'claude'
      ? ['claude', handle.sessionId]
      : handle.provider === 'codex'
        ? ['codex', handle.threadId]
        : [textOf(handle.agent) ?? null, handle.nativeId]
  // A handle without a usable id gives no chat, whichever provider wrote it.
  const id = textOf(sessionId)
  return id ? { agent, sessionId: id } : undefined
}

/** Adds the chats of open tabs and sleeping agents. A tab has the title under which the person knows the chat. */
function addSessionChats(
  session: JsonRecord | undefined,
  worktrees: ReadonlyMap<string, Worktree>,
  mapPath: PathMapper,
): void {
  // Tabs are collected before anything is added, because a sleeping agent takes its title from the
  // tab with the same chat.
  const tabs = new Map<string, { worktreeId: string; chat: RawImportChat }>()
  for (const groups of [session?.tabsByWorktree, session?.unifiedTabs]) {
    for (const [worktreeId, group] of Object.entries(recordOf(groups) ?? {})) {
      for (const tab of recordsOf(group)) {
        const chat = readTab(tab)
        if (chat && !tabs.has(chatKey(chat))) tabs.set(chatKey(chat), { worktreeId, chat })
      }
    }
  }
  for (const sleeping of recordsOf(Object.values(recordOf(session?.sleepingAgentSessionsByPaneKey) ?? {}))) {
    const provider = recordOf(sleeping.providerSession)
    const [agent, sessionId, cwd] = [textOf(sleeping.agent), textOf(provider?.id), textOf(provider?.cwd)]
    const worktree = worktrees.get(textOf(sleeping.worktreeId) ?? '')
    if (!worktree || !agent || !sessionId) continue
    const title = tabs.get(chatKey({ agent, sessionId }))?.chat.title ?? storedText(sleeping.terminalTitle)
    // Sleeping agents go in before the tabs since they know the cwd. The tab of the same chat then
    // finds its key taken and changes nothing.
    addChat(worktree, { agent, sessionId, title }, cwd && mapPath(cwd))
  }
  for (const { worktreeId, chat } of tabs.values()) {
    const worktree = worktrees.get(worktreeId)
    if (worktree) addChat(worktree, chat, undefined)
  }
}

function readTab(tab: JsonRecord): RawImportChat | undefined {
  const provider = recordOf(tab.providerSession)
  // A plain shell tab has no agent and so gives no chat. The provider's session id is preferred
  // over the one on the tab.
  const [agent, sessionId] = [textOf(tab.agent), textOf(provider?.id) ?? textOf(tab.agentSessionId)]
  return agent && sessionId ? { agent, sessionId, title: storedText(tab.title) } : undefined
}
