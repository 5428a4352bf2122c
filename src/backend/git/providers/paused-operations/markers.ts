/*
 * Works out from the git directory's files alone which operation stands paused there, and
 * describes it as one record. A single directory listing yields the set of markers, and the order
 * in which these are tested decides the type. Details then come from small files read through one
 * helper, where a failed read gives undefined by default, so that a missing detail is left out of
 * the record and doesn't spoil it. The listing has no such net: its error reaches the caller.
 */
import { readdir } from 'node:fs/promises'
import { join } from 'node:path'
import type { PausedOperationType } from '#common/git/status.ts'
import { readSmallFile } from '#backend/git/process/git-dir-files.ts'
import type { CutOffStep, GitPausedOperationStatus, PausedMarker } from './types.ts'

/**
 * Insertion order is the order in which readMarkedOperation tries these, so a cherry-pick is found
 * before a revert; a merge has returned by then.
 */
const markerFiles = new Map<string, PausedMarker & PausedOperationType>([
  ['CHERRY_PICK_HEAD', 'cherry-pick'],
  ['MERGE_HEAD', 'merge'],
  ['REVERT_HEAD', 'revert'],
])
const markerFolders = ['rebase-apply', 'rebase-merge', 'sequencer'] as const

export async function scanGitDir(gitDir: string): Promise<Set<PausedMarker>> {
  // A name counts only for the right kind of entry: a folder called MERGE_HEAD or a file called
  // sequencer gives an empty array, which flatMap drops.
  const markers = (await readdir(gitDir, { withFileTypes: true })).flatMap((entry) => {
    if (entry.isDirectory()) return markerFolders.filter((name) => name === entry.name)
    return (entry.isFile() && markerFiles.get(entry.name)) || []
  })
  return new Set(markers)
}

interface ReadOptions {
  /**
   * Trims unless this is false; a numeric read pays no heed to it.
   */
  trim?: boolean
  throw?: boolean
}

export function readDotGitFile(
  gitDir: string,
  segments: string[],
  options: ReadOptions & { numeric: true },
): Promise<number | undefined>
export function readDotGitFile(gitDir: string, segments: string[], options?: ReadOptions): Promise<string | undefined>
export async function readDotGitFile(
  gitDir: string,
  segments: string[],
  options: ReadOptions & { numeric?: boolean } = {},
) {
  try {
    const text = await readSmallFile(join(gitDir, ...segments))
    if (!options.numeric) return options.trim === false ? text : text.trim()
    // A trailing newline does no harm: "3\n" gives 3. An empty file gives NaN, hence undefined.
    const number = Number.parseInt(text, 10)
    return Number.isNaN(number) ? undefined : number
  } catch (err) {
    // Without `throw`, every failure reads as undefined, not just that of a missing file.
    if (options.throw) throw err
    return undefined
  }
}

export type MarkedOperation = Omit<GitPausedOperationStatus, 'repoPath'>

/** A rebase goes first: it leaves the markers of the picks and merges that it is made of. */
export async function readMarkedOperation(gitDir: string): Promise<MarkedOperation | undefined> {
  const markers = await scanGitDir(gitDir)
  const read = (...segments: string[]) => readDotGitFile(gitDir, segments)
  if (markers.has('rebase-merge')) return readRebase(gitDir, 'rebase-merge', ['msgnum', 'end'])
  if (markers.has('rebase-apply')) {
    const rebase = await readRebase(gitDir, 'rebase-apply', ['next', 'last'])
    // Compared with undefined because the marker file may be empty, and an empty string still
    // means that it exists.
    const isPatchSeries = (await read('rebase-apply', 'applying')) !== undefined
    return isPatchSeries ? { type: 'am', incoming: { name: 'HEAD' }, start: 'ORIG_HEAD', steps: rebase.steps } : rebase
  }

  if (markers.has('merge')) {
    const [heads = '', message = ''] = await Promise.all([read('MERGE_HEAD'), read('MERGE_MSG')])
    // A merge of several branches has one hash on each line; the first stands for them all.
    const sha = heads.split('\n', 1)[0]!
    // "Merge branch 'topic' into main" gives the name topic. A message that was reworded, or that
    // says "Merge branches", doesn't match, and the hash serves as the name.
    return {
      type: 'merge',
      incoming: { name: /^Merge (?:remote-tracking branch|branch|tag) '(.+?)'/.exec(message)?.[1] ?? sha, sha },
    }
  }
  for (const [file, type] of markerFiles) {
    const sha = markers.has(type) && (await read(file))
    // Passes over a marker that is absent as well as a file that was empty or couldn't be read.
    if (!sha) continue
    const start = markers.has('sequencer') && (await read('sequencer', 'head'))
    return { type, incoming: { name: sha, sha }, commit: { sha }, ...(start && { start }) }
  }
  // Between two picks of a series, after the person committed by hand.
  const [, verb, sha] =
    (markers.has('sequencer') && /^(pick|p|revert) (\w+)/.exec((await read('sequencer', 'todo')) ?? '')) || []
  // No `commit` is given here, and continuePausedOperation goes by that when it decides to call
  // repeatRefusedPick.
  return sha ? { type: verb === 'revert' ? 'revert' : 'cherry-pick', incoming: { name: sha, sha } } : undefined
}

/** The last step, with the commit that it applies. Git ends in the midst of one when a filter fails, as the machine may. */
const lastPick = /(?:^|\n)((?:p|pick|r|reword|e|edit|s|squash|f|fixup|m|merge) (?:-[cC] )?([0-9a-f]{7,}).*)$/

type ReadFile = (name: string) => Promise<string | undefined>

async function findCutOffStep(read: ReadFile, done: string): Promise<CutOffStep | undefined> {
  // Without the m flag `$` matches only at the very end, so a last line such as `exec make` finds
  // nothing and no step counts as cut off.
  const [, step, sha] = lastPick.exec(done) ?? []
  if (!step || !sha) return undefined
  const [todo = '', applied = ''] = await Promise.all([read('git-rebase-todo'), read('rewritten-list')])
  // Where a command failed, git notes the step before it once more, and begins with the command when it goes on.
  const [before, failed] = done.split('\n').slice(-3)
  const isRepeated = before === step && failed !== undefined && todo.startsWith(failed)
  return isRepeated || applied.includes(sha) ? undefined : { step, sha }
}

async function readRebase(
  gitDir: string,
  folder: string,
  counters: [current: string, total: string],
): Promise<MarkedOperation> {
  // These reads are trimmed, so `done` loses its final newline. Both lastPick, which anchors at
  // the end, and the test for earlier edits, which wants a newline behind the line, depend on
  // that.
  const read = (name: string) => readDotGitFile(gitDir, [folder, name])
  const [headName, sha, onto, toEdit, done, todo, autostash, stop, stoppedAt, current, total] = await Promise.all([
    read('head-name'),
    read('orig-head'),
    read('onto'),
    read('amend'),
    read('done'),
    read('git-rebase-todo'),
    read('autostash'),
    read('stopped-sha'),
    readDotGitFile(gitDir, ['REBASE_HEAD']),
    readDotGitFile(gitDir, [folder, counters[0]], { numeric: true }),
    readDotGitFile(gitDir, [folder, counters[1]], { numeric: true }),
  ])
  // A stopped-sha shows that git stopped by itself, so a cut-off step is looked for only without
  // one.
  const cutOff = stop === undefined && done ? await findCutOffStep(read, done) : undefined
  const commit = cutOff?.sha ?? stoppedAt
  // A detached head has no name under refs/, so the old tip's hash takes its place, or HEAD when
  // that can't be read either. Steps need both counters, as one alone says nothing of progress.
  return {
    type: 'rebase',
    incoming: { name: headName?.startsWith('refs/') ? headName : (sha ?? 'HEAD'), sha },
    onto,
    ...(toEdit && { toEdit }),
    // The last line is where it has stopped now.
    ...(done && /^e(?:dit)? .*\n/m.test(done) && { wasEdited: true }),
    ...(todo && /^(?:x|exec) /m.test(todo) && { hasCommands: true }),
    ...(autostash && { autostash }),
    ...(cutOff && { cutOff }),
    ...(commit && { commit: { sha: commit } }),
    ...(current !== undefined && total !== undefined && { steps: { current, total } }),
  }
}
