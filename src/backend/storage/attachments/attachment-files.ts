import { randomUUID } from 'node:crypto'
import { constants, mkdirSync, rmSync, writeFileSync } from 'node:fs'
import { copyFile, link, lstat, mkdir, open, realpath, rm, stat, symlink } from 'node:fs/promises'
import { dirname, isAbsolute, join, relative, resolve, sep } from 'node:path'
import { maxAttachmentBytes, type InlineAttachment, type PromptAttachment } from '#common/session/attachments.ts'
import { codeOf, isMissing } from '#backend/foundation/files/error-codes.ts'
import { openOutsideFile, refuseOwnFile } from '#backend/foundation/files/outside-files.ts'
import { renameWhenFree } from '#backend/foundation/files/rename-when-free.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import { isPlainFolderName, safeAttachmentFileName } from './attachment-names.ts'
import { AttachmentMissingError, AttachmentTooLargeError } from './attachment-records.ts'

/**
 * Every attachment lies alone in a private folder of its own, so that it can keep its name and leaves no trace when it
 * is deleted.
 */

const privateFolder = { mode: 0o700 }
const privateFile = { mode: 0o600, flag: 'wx' } as const
const temporaryPrefix = '.partial-'

export interface StoredAttachment {
  path: string
  sizeBytes: number
}

export interface StoreOptions {
  /**
   * Names the attachment's folder, whose former content is deleted. The caller makes sure that no other store with the
   * same name runs.
   */
  dirName?: string
}

export type AttachmentContent = Uint8Array | AsyncIterable<Uint8Array>

/** Stores what was uploaded. Nothing is left behind when it fails. */
export async function storeAttachmentUpload(
  root: string,
  name: string,
  mimeType: string,
  content: AttachmentContent,
  limitBytes: number,
  { dirName }: StoreOptions = {},
): Promise<StoredAttachment> {
  if (content instanceof Uint8Array && content.byteLength > limitBytes) {
    throw new AttachmentTooLargeError(limitBytes, name, content.byteLength)
  }
  const { folder, path } = await createAttachmentFolder(root, name, mimeType, dirName)
  try {
    // Under a fixed name somebody may already look for the file, and must not find half of it.
    const writtenPath = dirName === undefined ? path : join(folder, temporaryPrefix + randomUUID())
    const sizeBytes = await writeContent(writtenPath, content, limitBytes, name)
    if (writtenPath !== path) await renameWhenFree(writtenPath, path)
    return { path, sizeBytes }
  } catch (err) {
    await removeFolder(folder)
    throw err
  }
}

async function writeContent(path: string, content: AttachmentContent, limitBytes: number, name: string) {
  await using file = await open(path, privateFile.flag, privateFile.mode)
  let sizeBytes = 0
  for await (const chunk of content instanceof Uint8Array ? [content] : content) {
    sizeBytes += chunk.byteLength
    if (sizeBytes > limitBytes) throw new AttachmentTooLargeError(limitBytes, name, sizeBytes)
    // Unlike `write`, this never stops half-way through the chunk.
    await file.appendFile(chunk)
  }
  return sizeBytes
}

export type LinkOperations = Record<'symlink' | 'link', (existingPath: string, newPath: string) => Promise<void>>

/** Errors that say that this kind of link can't be made, because of the file system or of the person's rights. */
const linkRefusals = new Set([
  'EPERM',
  'EACCES',
  'EXDEV',
  'EMLINK',
  'ENOSYS',
  'ENOTSUP',
  'EOPNOTSUPP',
  'EINVAL',
  'UNKNOWN',
])

/** Stages a file that the user has picked: as a link, whatever its size, or else as a copy. */
export async function stageAttachmentFile(
  root: string,
  name: string,
  mimeType: string,
  sourcePath: string,
  limitBytes: number,
  { dirName, ops = { symlink, link } }: StoreOptions & { ops?: LinkOperations } = {},
): Promise<StoredAttachment> {
  if (dirName !== undefined) assertFolderName(dirName)
  if (!isAbsolute(sourcePath)) throw new AttachmentMissingError(name, `path must be absolute: ${sourcePath}`)
  const source = await realpath(sourcePath).catch(() => null)
  if (source === null) throw new AttachmentMissingError(name, `does not exist: ${sourcePath}`)
  const stats = await stat(source)
  if (!stats.isFile()) throw new AttachmentMissingError(name, `is not a regular file: ${sourcePath}`)

  const { folder, path } = await createAttachmentFolder(root, name, mimeType, dirName)
  for (const makeLink of [ops.symlink, ops.link]) {
    try {
      await makeLink(source, path)
      return { path, sizeBytes: stats.size }
    } catch (err) {
      if (linkRefusals.has(codeOf(err) ?? '')) continue
      await removeFolder(folder)
      throw err
    }
  }
  await removeFolder(folder)
  if (stats.size > limitBytes) throw new AttachmentTooLargeError(limitBytes, name, stats.size)
  await using file = await openOutsideFile(source)
  const content = file.createReadStream({ autoClose: false })
  return await storeAttachmentUpload(root, name, mimeType, content, limitBytes, { dirName })
}

async function createAttachmentFolder(root: string, name: string, mimeType: string, dirName: string | undefined) {
  if (dirName !== undefined) {
    assertFolderName(dirName)
    await removeFolder(join(root, dirName))
  }
  await mkdir(root, { recursive: true, ...privateFolder })
  const folder = join(root, dirName ?? randomUUID())
  // Not recursive: this fails when something else has taken the place, a link to another folder for example.
  await mkdir(folder, privateFolder)
  const path = join(folder, safeAttachmentFileName(name, mimeType))
  if (dirname(path) !== folder) {
    await removeFolder(folder)
    throw new Error('Invalid attachment name: resolves outside its storage directory.')
  }
  return { folder, path }
}

function assertFolderName(dirName: string) {
  if (!isPlainFolderName(dirName)) throw new Error(`Invalid attachment folder name: ${dirName}`)
}

const removeFolder = (folder: string) => rm(folder, { recursive: true, force: true })

/** The folder in which a session keeps attachments of its own. */
export function sessionAttachmentFolder(root: string, sessionId: string): string {
  assertFolderName(sessionId)
  return join(root, sessionId)
}

/** Turns an older record, which carries its bytes, into a file in the session's attachment folder. */
export function materializeInlineAttachment(
  root: string,
  sessionId: string,
  { name, mimeType, data }: InlineAttachment,
  limitBytes = maxAttachmentBytes,
): PromptAttachment {
  const bytes = Buffer.from(data, 'base64')
  if (bytes.byteLength > limitBytes) {
    throw new Error(`Attachment "${name}" is too large: ${bytes.byteLength} bytes (max ${limitBytes})`)
  }
  const folder = join(sessionAttachmentFolder(root, sessionId), randomUUID())
  mkdirSync(folder, { recursive: true, ...privateFolder })
  const path = join(folder, `0-${safeAttachmentFileName(name, mimeType)}`)
  try {
    writeFileSync(path, bytes, privateFile)
  } catch (err) {
    rmSync(folder, { recursive: true, force: true })
    throw err
  }
  return { name, mimeType, path }
}

export interface CopiedUploads {
  attachments: PromptAttachment[]
  /** The names of uploads that no longer exist. */
  missing: string[]
  /** The paths of the copied uploads in the staging folder, for `removeStagedUpload`. */
  stagedSources: string[]
}

/** Gives a chat its own copies of what was uploaded for it before it began. */
export async function copyStagedUploads(
  stagingRoot: string,
  sessionFolder: string,
  attachments: readonly PromptAttachment[],
  logger: ScopedLogger,
): Promise<CopiedUploads> {
  const copies = await Promise.all(
    attachments.map(async (attachment) => {
      const staged = stagedUploadAt(stagingRoot, attachment.path)
      if (!staged) return { attachment }
      const path = join(sessionFolder, staged.folderName, staged.fileName)
      if (await copyIfMissing(staged.path, path)) return { attachment: { ...attachment, path }, source: staged.path }
      logger.warn('staged upload gone before the chat started; starting without it', { path: staged.path })
      return { missing: attachment.name }
    }),
  )
  return {
    attachments: copies.flatMap(({ attachment }) => attachment ?? []),
    missing: copies.flatMap(({ missing }) => missing ?? []),
    stagedSources: copies.flatMap(({ source }) => source ?? []),
  }
}

/** Removes a staged upload with its folder. Does nothing for any other path. */
export async function removeStagedUpload(stagingRoot: string, path: string): Promise<void> {
  const staged = stagedUploadAt(stagingRoot, path)
  if (staged) await removeFolder(dirname(staged.path))
}

/**
 * Finds the staged upload to which a path belongs. The path is only read as text, never followed: a picked file is
 * staged as a link, and behind the link lies the person's own folder, which must not be taken for the upload's.
 */
export function stagedUploadAt(stagingRoot: string, path: string) {
  const resolved = resolve(path)
  const [folderName, fileName, ...deeper] = relative(resolve(stagingRoot), resolved).split(sep)
  const isStaged = isAbsolute(path) && folderName && isPlainFolderName(folderName) && fileName && deeper.length === 0
  return isStaged ? { path: resolved, folderName, fileName } : null
}

/**
 * Copies a file unless the target exists. Answers whether the target is there afterwards; the source may be missing.
 */
export async function copyIfMissing(source: string, target: string): Promise<boolean> {
  if (await lstat(target).then(Boolean, () => false)) return true
  await mkdir(dirname(target), { recursive: true, ...privateFolder })
  const partialPath = join(dirname(target), temporaryPrefix + randomUUID())
  try {
    await refuseOwnFile(source)
    await copyFile(source, partialPath, constants.COPYFILE_EXCL | constants.COPYFILE_FICLONE)
    await renameWhenFree(partialPath, target)
    return true
  } catch (err) {
    await rm(partialPath, { force: true })
    if (isMissing(err)) return false
    throw err
  }
}
