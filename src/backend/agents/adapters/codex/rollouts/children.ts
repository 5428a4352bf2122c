/*
 * Finds the rollouts of the agents below a thread, however deep. The transcript's path gives the
 * home and the first day; each day folder since then, and the archive, is searched for rollouts
 * that name a parent, and the walk then goes down from the root. Each parent's own transcript adds
 * when and by which call its children began. Two stores outlive a call: the children by folder,
 * and the spawns by transcript with the place where reading stopped.
 */
import { readdir } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { finiteNumberOf, parseJson, recordOf, textOf } from '#common/json/read.ts'
import { LruMap } from '#common/collections/lru-map.ts'
import { withoutUndefined } from '#common/json/without-undefined.ts'
import type { SubagentLookup, SubagentTranscript } from '#backend/agents/adapters/members/transcripts.ts'
import { collectFrom, statusOf } from '#backend/agents/adapters/shared/stored-files.ts'
import { isCompressedTranscript, readFileLines } from '#backend/foundation/files/file-lines.ts'
import { createLineCursor, forEachLineInRange, type LineCursor } from '#backend/foundation/files/line-cursor.ts'
import { openOutsideFile } from '#backend/foundation/files/outside-files.ts'
import type { RolloutLink } from '#backend/storage/insights/sources/rollout-links.ts'
import { archiveFolderName } from '../home.ts'
import { dayMs, recentDayFolders } from './files.ts'
import { readRolloutMeta } from './meta.ts'
import { completedItemOf, timeOf } from './records.ts'

interface Child {
  threadId: string
  parentThreadId: string
  agentType: string | null
  filePath: string
  mtime: number
}

/**
 * About ten years: a limit on how many folders a very old date in a path can make us look through.
 */
const mostDays = 3660
/**
 * The children found in each folder. A rollout's link to its parent never changes, so a folder with the same files has
 * the same children.
 */
const memos = new Map<string, { mtime: number; children: Child[] }>()

/**
 * Undefined when the file is gone or its meta can't be read; childrenIn counts on that to tell
 * whether a folder was read in full.
 */
async function readLink(filePath: string, links: SubagentLookup['links']) {
  const status = await statusOf(filePath)
  if (!status) return undefined
  const { size, mtimeMs: mtime } = status
  // Only compressed files go through the given cache. Size and modification time are part of each
  // lookup, so a changed file is read again.
  const cache = isCompressedTranscript(filePath) ? links : undefined
  let link: RolloutLink | undefined = cache?.get(filePath, size, mtime)
  if (!link) {
    const meta = await readRolloutMeta(filePath)
    if (!meta) return undefined
    link = { threadId: meta.sessionId, parentThreadId: meta.parentThreadId, agentType: meta.agentType }
    cache?.set(filePath, size, mtime, link)
  }
  return { ...link, filePath, mtime }
}

async function childrenIn(folder: string, links: SubagentLookup['links']): Promise<Child[]> {
  // Taken before the names are listed: a file added in between gives the folder a later time, and
  // the next call reads it anew.
  const mtime = (await statusOf(folder))?.mtimeMs
  if (mtime === undefined) return []
  const memo = memos.get(folder)
  if (memo?.mtime === mtime) return memo.children
  const names = (await readdir(folder)).filter((name) => /^rollout-.*\.jsonl(\.zst)?$/.test(name))
  const read = await collectFrom(names, (name) => readLink(join(folder, name), links))
  // Threads without a parent are dropped after reading, not before, so that they still count as
  // read below.
  const children = read.filter((link): link is Child => link.threadId !== null && link.parentThreadId !== null)
  // Kept only when every file gave a link. Writing to a file leaves its folder's time as it was,
  // so a rollout that had no meta yet would otherwise stay missing.
  if (read.length === names.length) memos.set(folder, { mtime, children })
  return children
}

/** The home and the day that a rollout's path tells. `day` is midnight of UTC. */
function placeOf(transcriptPath: string): { home: string; day: number } | undefined {
  const folder = dirname(transcriptPath)
  const isArchived = basename(folder) === archiveFolderName
  // The archive has no day folders, so there the date comes from the file's name.
  const date = isArchived
    ? /^rollout-(\d{4})-(\d\d)-(\d\d)/.exec(basename(transcriptPath))
    : /[\\/](\d+)[\\/](\d+)[\\/](\d+)$/.exec(folder)
  if (!date) return undefined
  const day = Date.UTC(Number(date[1]), Number(date[2]) - 1, Number(date[3]))
  // Four steps up from `home/sessions/2025/01/31` lead back to `home`.
  return { home: isArchived ? dirname(folder) : join(folder, '../../../..'), day }
}

/** When and by which call each child was spawned, by its thread id. */
type Spawns = Map<string, { spawnedAt: number; parentCallId?: string }>

/**
 * Beyond this many transcripts, the least recently used are forgotten and must be read from the
 * start again.
 */
const mostRead = 256
/** The spawns found in each transcript, up to where it was read: they are asked for after every turn. */
const readSpawnsOf = new LruMap<string, { inode: number; cursor: LineCursor; spawns: Spawns }>(mostRead)

/**
 * The plain text search spares parsing most lines. The first start noted for a child stands; later
 * ones are ignored.
 */
function noteSpawn(line: string, spawns: Spawns): void {
  const record = line.includes('SubAgentActivity') ? recordOf(parseJson(line)) : undefined
  const item = completedItemOf(record, 'SubAgentActivity')
  const child = item?.kind === 'started' && textOf(item.agent_thread_id)
  if (!record || !child || spawns.has(child)) return
  // The payload's start time is preferred, then the record's own, then the time at which the
  // record was written.
  const spawnedAt = finiteNumberOf(recordOf(record.payload)?.started_at_ms ?? record.started_at_ms) ?? timeOf(record)
  if (spawnedAt !== undefined) spawns.set(child, withoutUndefined({ spawnedAt, parentCallId: textOf(item.id) }))
}

async function readSpawns(path: string): Promise<Spawns> {
  const compressed: Spawns = new Map()
  if (isCompressedTranscript(path)) {
    await readFileLines(path, (line) => noteSpawn(line, compressed), { capBytes: Infinity })
    return compressed
  }
  // A transcript that can't be read yields no spawns; its children are still listed, but without
  // time and call.
  try {
    await using file = await openOutsideFile(path)
    const { ino: inode, size } = await file.stat()
    const known = readSpawnsOf.get(path)
    // Another inode, or a size below the place reached, means that the file was replaced or cut,
    // so reading starts over with an empty map.
    const isSame = known?.inode === inode && known.cursor.position <= size
    const { cursor, spawns } = isSame ? known : { cursor: createLineCursor(), spawns: new Map() as Spawns }
    await forEachLineInRange(file, cursor.position, size, cursor, (line) => noteSpawn(line, spawns))
    readSpawnsOf.set(path, { inode, cursor, spawns })
    return spawns
  } catch {
    return new Map()
  }
}

/** The rollouts of the agents that a thread spawned, and of those that they spawned: the nearest first. */
export async function locateChildRollouts(
  rootId: string,
  transcriptPath: string,
  { links, spawns: wantsSpawns = true }: SubagentLookup = {},
): Promise<SubagentTranscript[]> {
  const place = placeOf(transcriptPath)
  if (!place) return []
  // The extra day covers folders named by a local date that is behind UTC. From 1 January to noon
  // of 3 January is 2.5 days, which makes 4 folders' worth: back to 31 December.
  const days = Math.min(mostDays, Math.ceil((Date.now() - place.day) / dayMs) + 1)
  const folders = [...recentDayFolders(place.home, days), join(place.home, archiveFolderName)]
  const found = (await collectFrom(folders, (folder) => childrenIn(folder, links))).flat()
  // Sorted from oldest to newest, so when a thread has several files the last one set, the newest,
  // wins.
  const newest = new Map(found.sort((a, b) => a.mtime - b.mtime).map((child) => [child.threadId, child]))
  newest.delete(rootId)
  const byParent = Map.groupBy(newest.values(), ({ parentThreadId }) => parentThreadId)

  const entries: SubagentTranscript[] = []
  // Each thread has one parent and the root has none, so the walk meets none twice.
  const queue = [{ threadId: rootId, filePath: transcriptPath }]
  // The loop also takes what is pushed to the queue while it runs, which gives the order by depth.
  for (const parent of queue) {
    const children = byParent.get(parent.threadId) ?? []
    // A parent without children is not read for spawns at all.
    const spawns = wantsSpawns && children.length > 0 ? await readSpawns(parent.filePath) : undefined
    for (const { threadId, filePath, agentType } of children) {
      entries.push({
        filePath,
        runKey: threadId,
        ...(parent.threadId !== rootId && { parentRunKey: parent.threadId }),
        ...(agentType && { type: agentType }),
        callKeyPrefix: `${rootId}:subagent:${threadId}:`,
        ...spawns?.get(threadId),
      })
    }
    queue.push(...children)
  }
  return entries
}
