import { readdirSync, statSync } from 'node:fs'
import { link, mkdir, readdir, stat } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { textOf } from '#common/json/read.ts'
import { withoutUndefined } from '#common/json/without-undefined.ts'
import { codeOf, isMissing } from '#backend/foundation/files/error-codes.ts'
import { realPathSoFar } from '#backend/foundation/files/real-path-so-far.ts'
import type { SubagentTranscript, TranscriptPresence } from '#backend/agents/adapters/members/transcripts.ts'
import { namesIn, readRecordFile, statusOf } from '#backend/agents/adapters/shared/stored-files.ts'

const candidatesAtOnce = 32

/** Whether the text is a conversation id. Check it before it becomes part of a path. */
export const isConversationId = (id: string) => /^[a-z0-9][\w-]{0,127}$/i.test(id)

/**
 * The folder of transcripts for a working folder. The program names it after the real path, on a Mac with composed
 * accents (Finder writes accents apart, which would make two characters). It shortens very long names in a way of its
 * own; such transcripts are found by their id.
 */
export function projectFolder(root: string, cwd: string): string {
  const path = realPathSoFar(cwd)
  const named = process.platform === 'darwin' ? path.normalize() : path
  return join(root, 'projects', named.replace(/[^a-z0-9]/gi, '-'))
}

async function listCandidateBatches(id: string, root: string): Promise<string[][]> {
  const projects = join(root, 'projects')
  const paths = (await readdir(projects, { withFileTypes: true }))
    .filter((entry) => entry.isDirectory() || entry.isSymbolicLink())
    .map(({ name }) => join(projects, name, `${id}.jsonl`))
  const batches = []
  while (paths.length > 0) batches.push(paths.splice(0, candidatesAtOnce))
  return batches
}

/** The newest transcript of the conversation in the first root that has one. */
export async function findTranscriptPath(id: string, roots: readonly string[]): Promise<string | null> {
  if (!isConversationId(id)) return null
  for (const root of roots) {
    let best: { path: string; at: number } | undefined
    for (const batch of await listCandidateBatches(id, root).catch(() => [])) {
      for (const [index, status] of (await Promise.all(batch.map(statusOf))).entries()) {
        if (status?.isFile() && (!best || status.mtimeMs > best.at)) best = { path: batch[index]!, at: status.mtimeMs }
      }
    }
    if (best) return best.path
  }
  return null
}

/** Looks first where the working folder points to, which spares the search. */
export async function locateInRoot(id: string, root: string, cwd?: string): Promise<string | null> {
  if (!isConversationId(id)) return null
  const expected = cwd && join(projectFolder(root, cwd), `${id}.jsonl`)
  return expected && (await statusOf(expected))?.isFile() ? expected : findTranscriptPath(id, [root])
}

/**
 * Puts a conversation where the program looks for it: only in the folder that is named after where it runs, which
 * changes when a worktree or a home folder is moved. Fails where the conversation is there already under another name
 * of that place.
 */
export async function bringConversation(id: string, root: string, cwd: string): Promise<void> {
  const folder = projectFolder(root, cwd)
  const wanted = join(folder, `${id}.jsonl`)
  const path = await locateInRoot(id, root, cwd)
  if (!path || path === wanted) return
  await mkdir(folder, { recursive: true })
  await link(path, wanted)
}

/** Whether a conversation is stored; `absent` only when every place could be looked at. */
export async function probeTranscript(id: string, roots: readonly string[]): Promise<TranscriptPresence> {
  if (!isConversationId(id)) return 'unknown'
  let verdict: TranscriptPresence = 'absent'
  const note = (err: unknown) => {
    if (!isMissing(err) && codeOf(err) !== 'ENOTDIR') verdict = 'unknown'
    return undefined
  }
  for (const root of roots) {
    for (const batch of (await listCandidateBatches(id, root).catch(note)) ?? []) {
      const found = await Promise.all(batch.map((path) => stat(path).catch(note)))
      if (found.some((status) => status?.isFile() && status.size > 0)) return 'present'
    }
  }
  return verdict
}

/**
 * The ids of the conversations in a root. Linked folders are another account's history, and don't count. Null when a
 * folder cannot be read.
 */
export function listStoredSessionIds(root: string): Set<string> | null {
  const projects = join(root, 'projects')
  const ids = new Set<string>()
  try {
    if (!statSync(projects, { throwIfNoEntry: false })) return ids
    for (const folder of readdirSync(projects, { withFileTypes: true })) {
      if (!folder.isDirectory()) continue
      for (const name of readdirSync(join(projects, folder.name))) {
        if (name.endsWith('.jsonl') && statSync(join(projects, folder.name, name)).size > 0) ids.add(idOfFile(name))
      }
    }
    return ids
  } catch {
    return null
  }
}

export const idOfFile = (name: string) => name.slice(0, -'.jsonl'.length)

export async function locateSubagentTranscripts(id: string, transcriptPath: string): Promise<SubagentTranscript[]> {
  if (!isConversationId(id)) return []
  const folder = join(dirname(transcriptPath), id, 'subagents')
  const found: SubagentTranscript[] = []
  for (const name of await namesIn(folder)) {
    const runKey = /^agent-(.+)\.jsonl$/.exec(name)?.[1]
    if (!runKey) continue
    const meta = await readRecordFile(join(folder, `agent-${runKey}.meta.json`))
    const told = {
      type: textOf(meta?.agentType),
      parentCallId: textOf(meta?.toolUseId),
      parentRunKey: textOf(meta?.parentAgentId),
    }
    found.push({ filePath: join(folder, name), runKey, ...withoutUndefined(told) })
  }
  return found
}
