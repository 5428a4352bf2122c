/*
 * Finds stored conversations, which lie in `sessions/<group>/<session id>`, where the group is
 * named after the working folder. Listing collects the update files with their times first and
 * reads the summaries last, so the shallow list reads only those that `mostRecent` leaves. Finding
 * one by its id looks for the summary instead, and derives the path of the updates from it. The
 * summary's `cwd`, not the group's name, tells which folder a conversation belongs to.
 */
import { basename, dirname, join, resolve } from 'node:path'
import { recordOf, textOf } from '#common/json/read.ts'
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
import { grokHome, grokId as adapterId, summaryFile, updatesFile } from './home.ts'

const longestGroupName = 255

const sessionsDir = (env: Environment) => join(grokHome(env), 'sessions')

/**
 * `encodeURIComponent` leaves these five signs alone, so they are encoded by hand: `/a (b)`
 * becomes `%2Fa%20%28b%29`.
 */
const groupNameOf = (folder: string) =>
  encodeURIComponent(folder).replace(/[!'()*]/g, (sign) => `%${sign.charCodeAt(0).toString(16).toUpperCase()}`)

/**
 * The folders in which a working folder's conversations may lie. Grok names them after it, but shortens a name that is
 * too long in a way that we don't know; then all folders are answered.
 */
async function listGroups(env: Environment, cwd?: string): Promise<string[]> {
  const names = cwd === undefined ? [] : folderForms(cwd).map(groupNameOf)
  // `every` is true for an empty list, so the length must be checked as well; otherwise a call
  // without a folder would find no groups. One form that is too long is enough to list them all.
  const isKnown = names.length > 0 && names.every((name) => name.length <= longestGroupName)
  return (isKnown ? names : await namesIn(sessionsDir(env))).map((name) => join(sessionsDir(env), name))
}

/** The path of the conversation's updates, also when they are still to be written. */
export async function locateSession(sessionId: string, env: Environment, cwd?: string): Promise<string | undefined> {
  // The id becomes part of a path, so one that fails this check isn't looked up.
  if (!isSafeId(sessionId)) return undefined
  const findIn = (groups: string[]) => findFile(groups.map((group) => join(group, sessionId, summaryFile)))
  // A miss in the folder's own groups leads to a search of all groups, so a wrong `cwd` doesn't
  // hide a conversation.
  const found = (cwd && (await findIn(await listGroups(env, cwd)))) || (await findIn(await listGroups(env)))
  return found && join(dirname(found.path), updatesFile)
}

async function listTranscripts(stores: readonly ConversationStore[], cwd?: string) {
  const files = []
  for (const { env, accountId } of stores) {
    const groups = await collectFrom(await listGroups(env, cwd), async (group) =>
      (await namesIn(group)).filter(isSafeId).map((name) => join(group, name, updatesFile)),
    )
    files.push(await collectFrom(groups.flat(), (filePath) => describeFile(filePath, accountId)))
  }
  return files.flat()
}

async function describeFile(filePath: string, accountId: string | null) {
  const status = await statusOf(filePath)
  return status && { sessionId: basename(dirname(filePath)), filePath, lastActiveAt: status.mtimeMs, accountId }
}

async function withSummary<File extends { filePath: string }>(file: File) {
  const summary = await readRecordFile(join(dirname(file.filePath), summaryFile))
  const cwd = textOf(recordOf(summary?.info)?.cwd)
  // Leaves out the conversations of sub-agents, and those whose summary is missing or names no
  // folder.
  if (!summary || !cwd || textOf(summary.session_kind)?.startsWith('subagent')) return undefined
  const title = storedTitleOf(summary.generated_title) ?? storedTitleOf(summary.session_summary)
  return { adapterId, ...file, title, cwd }
}

export async function listExternalSessions(cwd: string, stores: readonly ConversationStore[]) {
  const forms = folderForms(cwd)
  const entries = await collectFrom(await listTranscripts(stores, cwd), withSummary)
  // After a search of all groups the entries may come from other folders, and this comparison
  // removes them.
  return latestOfEach(entries.filter((entry) => forms.includes(resolve(entry.cwd))))
}

export const listExternalSessionsShallow = async (
  stores: readonly ConversationStore[],
  limits: { sinceMs: number; cap: number },
) => collectFrom(mostRecent(await listTranscripts(stores), limits), withSummary)

export async function findExternalSession(sessionId: string, stores: readonly ConversationStore[], folder?: string) {
  for (const { env, accountId } of stores) {
    const path = await locateSession(sessionId, env, folder)
    const file = path && (await describeFile(path, accountId))
    // The first store with a described file settles the answer, even when its summary is then
    // turned down. Without one, the next store is tried.
    if (file) return withSummary(file)
  }
  return undefined
}
