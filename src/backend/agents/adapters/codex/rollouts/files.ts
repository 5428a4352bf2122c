import { join } from 'node:path'
import { collectFrom, namesIn, statusOf } from '#backend/agents/adapters/shared/stored-files.ts'

export const dayMs = 86_400_000

const uuid = '[\\da-f]{8}(?:-[\\da-f]{4}){3}-[\\da-f]{12}'
const threadIdShape = new RegExp(`^${uuid}$`, 'i')
const rolloutName = new RegExp(`^rollout-.*?(${uuid})\\.jsonl(?:\\.zst)?$`, 'i')

/** The thread id in a rollout's file name, in lower case. */
export const threadIdInName = (fileName: string) => rolloutName.exec(fileName)?.[1]!.toLowerCase()

export const sessionsFolderIn = (home: string) => join(home, 'sessions')

/** The folders in which a rollout of this moment may lie: versions name them by the local date or by that of UTC. */
export function dayFoldersAt(home: string, ms: number): string[] {
  const utc = new Date(ms)
  const local = new Date(ms - utc.getTimezoneOffset() * 60_000)
  return [local, utc].map((date) => join(sessionsFolderIn(home), ...date.toISOString().slice(0, 10).split('-')))
}

/** The folders of the last days, today's first. */
export function recentDayFolders(home: string, days: number): string[] {
  const now = Date.now()
  return [...new Set(Array.from({ length: days }, (_none, back) => dayFoldersAt(home, now - back * dayMs)).flat())]
}

/** The newest folders that there are: the last days on which the program was used, however long ago. */
export async function newestDayFolders(home: string, days: number): Promise<string[]> {
  let folders = [sessionsFolderIn(home)]
  for (const _part of ['year', 'month', 'day']) {
    const within = await collectFrom(folders, async (folder) =>
      (await namesIn(folder)).filter((name) => /^\d+$/.test(name)).map((name) => join(folder, name)),
    )
    folders = within.flat().sort().reverse().slice(0, days)
  }
  return folders
}

/** The folders that may hold a thread. An id of version 7 begins with the time at which it was made. */
export function candidateFolders(home: string, threadId: string): string[] {
  if (threadId[14] !== '7') return []
  const createdAt = Number.parseInt(threadId.replace('-', '').slice(0, 12), 16)
  return [...new Set([-dayMs, 0, dayMs].flatMap((offset) => dayFoldersAt(home, createdAt + offset)))]
}

/** The file of a thread; when there are several, the one that was written last. */
export async function locateRollout(home: string, threadId: string): Promise<string | null> {
  if (!threadIdShape.test(threadId)) return null
  const id = threadId.toLowerCase()
  const paths = await collectFrom(candidateFolders(home, id), async (folder) =>
    (await namesIn(folder)).flatMap((name) => (threadIdInName(name) === id ? join(folder, name) : [])),
  )
  const files = await collectFrom(paths.flat(), async (path) => {
    const status = await statusOf(path)
    return status?.isFile() ? { path, mtime: status.mtimeMs } : undefined
  })
  return files.toSorted((a, b) => b.mtime - a.mtime)[0]?.path ?? null
}
