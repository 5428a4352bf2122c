import { randomBytes } from 'node:crypto'
import { lstat, mkdir, readdir, rm, unlink, writeFile } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { z } from 'zod'
import { parseJson } from '#common/json/read.ts'
import { codeOf, unlessMissing } from '#backend/foundation/files/error-codes.ts'
import { readOutsideText } from '#backend/foundation/files/outside-files.ts'
import { replaceFile } from '#backend/foundation/files/replace-file.ts'
import { seenSubmodulesSchema } from './submodules.ts'

/** Beside the files of each removed worktree. */
const recordSchema = z.object({
  /** Several profiles may keep worktrees in one repository, and each looks after its own. */
  dataDir: z.string(),
  repoId: z.string(),
  repoPath: z.string(),
  worktreePath: z.string(),
  branch: z.string().nullable(),
  head: z.string().nullable(),
  taskIds: z.array(z.string()),
  removedAt: z.string(),
  /** When its time was first found to be over. */
  foundOverAt: z.string().optional(),
  submodules: seenSubmodulesSchema.optional(),
  /** Commits that may be on no branch any more stay for as long as the files, by a ref of ours. */
  keepsCommits: z.boolean().optional(),
})
export type RemovedRecord = z.infer<typeof recordSchema>

/** A removed worktree, where it lies now. */
export interface KeptWorktree extends RemovedRecord {
  folder: string
}

const filesFolder = 'files'
export const filesOf = ({ folder }: KeptWorktree): string => join(folder, filesFolder)
/** What git knew of the worktree, above all its index. */
export const gitEntryOf = ({ folder }: KeptWorktree): string => join(folder, 'git')

/** Below the data folder and, for worktrees on the disk of their repository, in its git directory. */
export const keepingFolder = 'removed-worktrees'
export const keepingFolderInGit = 'orvane-removed-worktrees'

const recordFile = 'record.json'
/** After so long, whoever made a folder has written its record. */
const recordedAfterMs = 60 * 60_000
/** Given up for the record of a worktree that is removed because the disk is full. */
const spareFile = '.spare'
const spareBytes = 64 * 1024

export const isDiskFull = (err: unknown): boolean => ['ENOSPC', 'EDQUOT'].includes(codeOf(err) ?? '')

const makeSpare = (root: string) =>
  writeFile(join(root, spareFile), Buffer.alloc(spareBytes, 1), { flag: 'wx', mode: 0o600 }).catch((err: unknown) => {
    if (codeOf(err) !== 'EEXIST' && !isDiskFull(err)) throw err
  })

export async function prepareRoot(root: string): Promise<void> {
  await mkdir(root, { recursive: true, mode: 0o700 })
  await makeSpare(root)
}

/** Makes the place that the folder of a worktree is to be moved to. Its owner alone can enter it. */
export async function writeRecord(root: string, record: RemovedRecord): Promise<KeptWorktree> {
  const folder = join(root, `${record.removedAt.replace(/\D/g, '')}-${randomBytes(4).toString('hex')}`)
  const write = async () => {
    await mkdir(folder, { recursive: true, mode: 0o700 })
    await replaceFile(join(folder, recordFile), JSON.stringify(record, undefined, 2), 0o600)
  }
  try {
    await write().catch(async (err: unknown) => {
      if (!isDiskFull(err)) throw err
      await unlessMissing(unlink(join(root, spareFile)))
      await write()
    })
  } catch (err) {
    await rm(folder, { recursive: true, force: true })
    throw err
  }
  return { ...record, folder }
}

export const keptCommitsRef = ({ folder }: KeptWorktree): string => `refs/orvane/removed/${basename(folder)}`

export async function changeRecord({ folder, ...record }: KeptWorktree, change: Partial<RemovedRecord>): Promise<void> {
  const file = join(folder, recordFile)
  // It may have been let go of meanwhile.
  if ((await unlessMissing(lstat(file))) !== undefined)
    await replaceFile(file, JSON.stringify({ ...record, ...change }, undefined, 2), 0o600)
}

/** Takes away what a crash has left of folders that were being made, or removed after their files. */
export async function removeRemains(root: string): Promise<void> {
  for (const name of (await unlessMissing(readdir(root))) ?? []) {
    const folder = join(root, name)
    const parts = await readdir(folder).catch(() => undefined)
    if (!parts || parts.includes(recordFile) || parts.includes(filesFolder)) continue
    const { mtimeMs } = await lstat(folder)
    if (Date.now() - mtimeMs > recordedAfterMs) await rm(folder, { recursive: true, force: true })
  }
}

/** The latest first. */
export async function listKept(root: string): Promise<KeptWorktree[]> {
  const names = (await unlessMissing(readdir(root))) ?? []
  const found = await Promise.all(
    names.map(async (name): Promise<KeptWorktree[]> => {
      const folder = join(root, name)
      const text = await readOutsideText(join(folder, recordFile)).catch(() => '')
      const record = recordSchema.safeParse(parseJson(text)).data
      return record ? [{ ...record, folder }] : []
    }),
  )
  return found.flat().toSorted((one, other) => other.removedAt.localeCompare(one.removedAt))
}
