import { CodedError, invalidRequest } from '#common/server/coded-error.ts'
import {
  maxShareFileBytes,
  maxSharePatchBytes,
  type CreateTaskShareRequest,
  type TaskShareOptions,
} from '#common/sharing/task-share.ts'
import { mimeTypeOf } from '#common/files/mime-types.ts'
import { openOutsideFile } from '#backend/foundation/files/outside-files.ts'
import { requireTask } from '../service/task-errors.ts'
import { findRepo } from '../service/task-parts.ts'
import {
  bundleVersion,
  isPortableFileName,
  isShareableLink,
  normalizeRemoteUrl,
  type TaskShareBundle,
} from './bundle.ts'
import { TaskShareError } from './share-errors.ts'
import type { ShareParts } from './share-parts.ts'

/** Reads what is shared of a task, without things that were set aside or are being removed. */
function readShareable({ db, listTaskResources, listTaskSessions }: ShareParts, taskId: string) {
  const task = requireTask(db, taskId)
  const resources = listTaskResources(taskId).filter(({ bindingState }) => bindingState === 'live')
  const noteIds = new Set(
    resources.flatMap((each) => (each.kind === 'note' && each.origin !== 'prompt' ? each.id : [])),
  )
  const worktrees = resources.filter((each) => each.kind === 'worktree')
  return {
    task,
    notes: db.listTaskFiles(taskId).filter(({ id }) => noteIds.has(id)),
    links: resources.filter((each) => each.kind === 'link').filter(({ url }) => isShareableLink(url)),
    worktrees: worktrees.filter((each) => each === worktrees.find(({ repo }) => repo.id === each.repo.id)),
    files: resources.filter((each) => each.kind === 'file').filter(({ onDisk }) => onDisk),
    sessions: listTaskSessions(taskId),
  }
}

export function describeTaskForShare(parts: ShareParts, taskId: string): TaskShareOptions {
  const { task, notes, links, worktrees, files, sessions } = readShareable(parts, taskId)
  return {
    name: task.name,
    noteCount: notes.length,
    linkCount: links.length,
    repositories: worktrees.map(({ repo }) => repo.name),
    files: files.map(({ id, name, sizeBytes }) => ({ id, name, sizeBytes })),
    sessions: sessions.map(({ id, label, adapterId, adapterName }) => ({ id, label, adapterId, adapterName })),
  }
}

export async function readShareAttachment(path: string): Promise<Buffer> {
  const unfit = () => invalidRequest('Selected attachments must be regular files of at most 10 MiB.')
  await using file = await openOutsideFile(path).catch(() => Promise.reject(unfit()))
  const before = await file.stat()
  if (before.size > maxShareFileBytes) throw unfit()
  const bytes = Buffer.alloc(before.size)
  for (let filled = 0; filled < bytes.length;) {
    const { bytesRead } = await file.read(bytes, filled)
    if (bytesRead === 0) throw invalidRequest('A selected attachment changed during export.')
    filled += bytesRead
  }
  const after = await file.stat()
  if (after.size === before.size && after.mtimeMs === before.mtimeMs) return bytes
  throw invalidRequest('A selected attachment changed during export. Try sharing again.')
}

function pick<Item extends { id: string }>(offered: Item[], ids: string[], what: string): Item[] {
  const picked = offered.filter(({ id }) => ids.includes(id))
  if (picked.length === new Set(ids).size) return picked
  throw invalidRequest(`A selected ${what} is no longer part of the task. Select again.`)
}

/** Makes a file name that is valid on every platform. */
export function toPortableFileName(name: string): string {
  const plain = name.replace(/[\\/<>:"|?*\p{Cc}]|[.\s]$/gu, '_')
  return [plain, `_${plain}`].find(isPortableFileName) ?? `_${Array.from(plain).slice(-60).join('')}`
}

/** Makes a bundle of a task. It contains no path of this machine. */
export async function captureTask(parts: ShareParts, request: CreateTaskShareRequest): Promise<TaskShareBundle> {
  const { db, git } = parts
  const { task, notes, links, worktrees, ...offered } = readShareable(parts, request.taskId)
  const sessions = pick(offered.sessions, request.sessionIds, 'session')

  const files: TaskShareBundle['files'] = []
  for (const { path, name } of pick(offered.files, request.fileIds, 'file')) {
    const bytes = await readShareAttachment(path)
    const facts = { name: toPortableFileName(name), mimeType: mimeTypeOf(name).split(';')[0]!, sizeBytes: bytes.length }
    files.push({ ...facts, base64: bytes.toString('base64') })
    if (files.reduce((sum, { base64 }) => sum + base64.length, 0) > maxSharePatchBytes) {
      throw new TaskShareError('Task share patch exceeds the size limit', 'too-large')
    }
  }

  const conversations = sessions.map(async ({ id, label, adapterName }) => {
    const name = label || adapterName
    const content = await parts.readConversation(id).catch((cause: unknown) => {
      const message = `The session ${name} can't be read. Deselect it and try again.`
      throw new CodedError('conversation-unavailable', message, { kind: 'conflict', data: { name }, cause })
    })
    return { label: name, content }
  })

  const repositories = worktrees.map(async ({ repo: { id, name }, branch }, index) => {
    const path = findRepo(db, id)?.path
    const remotes = path ? await git.listRemotes(path).catch(() => []) : []
    const { url = '' } = remotes.find((remote) => remote.name === 'origin') ?? remotes[0] ?? {}
    return { key: `repo-${index + 1}`, name, remoteUrl: normalizeRemoteUrl(url) ?? null, branch }
  })

  return {
    version: bundleVersion,
    capturedAt: new Date().toISOString(),
    task: { name: task.name, prompt: task.prompt },
    notes: notes.map(({ title, content }) => ({ title, content: content ?? '' })),
    links: links.map(({ url, title, label }) => ({ url, title: label ?? title })),
    files,
    conversations: await Promise.all(conversations),
    repositories: await Promise.all(repositories),
  }
}
