import { join } from 'node:path'
import { readOutsideFile } from '#backend/foundation/files/outside-files.ts'
import { resolveGitDirUris } from '#backend/git/process/git-dir-files.ts'
import { maxIndexBytes } from '#backend/git/process/copy-index.ts'
import { readableName } from '../checkout/place.ts'
import { runGit } from '../facade/run-git.ts'
import type { GitLibrary } from '../library/git-library.ts'
import { findMarks } from './index-marks.ts'

/** Git passes over a folder that it can't open, and only mentions it. */
const unopened = /^warning: could not open directory '(.+)':/gm

export interface CheckoutFiles {
  /** Null before the first commit. */
  head: string | null
  /** Null on a detached head. */
  branch: string | null
  /**
   * What a status shows, with the blob that is staged where it isn't the committed one. Not every name is valid text, so
   * here they have one character for each byte.
   */
  changed: Map<string, string | undefined>
  /** The names of folders end with a slash. */
  ignored: string[]
  unreadable: string[]
}

/** All that lies in a checkout and is not as committed, with one git. */
export async function readCheckoutFiles(lib: GitLibrary, path: string): Promise<CheckoutFiles> {
  const args = ['--untracked-files=all', '--find-renames', '--ignored=matching', '--branch', '--no-ahead-behind']
  const { stdout, stderr } = await runGit(lib, path, ['status', '--porcelain=v2', '-z', ...args], {
    encoding: 'latin1',
  })
  const found: CheckoutFiles = {
    head: null,
    branch: null,
    changed: new Map(),
    ignored: [],
    unreadable: [...stderr.matchAll(unopened)].map(([, folder]) => folder!),
  }
  const records = stdout.split('\0')
  for (let at = 0; at < records.length; at++) {
    const record = records[at]!
    if (record.startsWith('# ')) {
      const [, name, value = ''] = record.split(' ')
      if (name === 'branch.oid' && value !== '(initial)') found.head = value
      if (name === 'branch.head' && value !== '(detached)') found.branch = readableName(value)
    } else if (record.startsWith('! ')) found.ignored.push(readableName(record.slice(2)))
    else if (record.startsWith('? ')) found.changed.set(record.slice(2), undefined)
    else if (record !== '') {
      const fields = record.split(' ')
      const from = { 1: 8, 2: 9, u: 10 }[record[0]!] ?? 8
      const isStaged = record[0] !== 'u' && fields[1]![0] !== '.'
      found.changed.set(fields.slice(from).join(' '), isStaged ? fields[7] : undefined)
      // The former name of a renamed file follows.
      if (record.startsWith('2 ')) at++
    }
  }
  return found
}

/** What a checkout's index has that no status tells of, and that needs another look. */
export async function readIndexMarks(path: string, head: string | null) {
  const unknown = { hidden: true, submodules: true }
  const gitDir = await resolveGitDirUris(path)
  if (!gitDir) return unknown
  try {
    const bytes = await readOutsideFile(join(gitDir.uri, 'index'), { maxBytes: maxIndexBytes })
    // Where a part of it lies elsewhere, git has to be asked.
    return findMarks(bytes, head?.length === 64 ? 32 : 20) ?? unknown
  } catch {
    // Git says what is wrong with it.
    return unknown
  }
}
