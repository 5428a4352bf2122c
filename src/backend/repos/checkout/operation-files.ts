import { cp, mkdir, rm, writeFile } from 'node:fs/promises'
import { unlessMissing } from '#backend/foundation/files/error-codes.ts'
import { readOutsideText } from '#backend/foundation/files/outside-files.ts'
import type { RunGit } from './ref-moves.ts'
import { statsOf } from './swap-files.ts'

/** What git keeps of a merge, a rebase or picks that wait for somebody, in the git folder of a worktree. */
const operationFiles = [
  'AUTO_MERGE',
  'CHERRY_PICK_HEAD',
  'MERGE_AUTOSTASH',
  'MERGE_HEAD',
  'MERGE_MODE',
  'MERGE_MSG',
  'MERGE_RR',
  'ORIG_HEAD',
  'REBASE_HEAD',
  'REVERT_HEAD',
  'SQUASH_MSG',
  'rebase-apply',
  'rebase-merge',
  'refs/rewritten',
  'sequencer',
]

/** The refs among an operation's files, which are no files where the repository keeps its refs in tables. */
const operationRefs = ['AUTO_MERGE', 'MERGE_AUTOSTASH', '*_HEAD', 'refs/rewritten']
/** Has such refs in a folder that is no git folder. */
const refList = 'operation-refs'

export const keepsRefsInTables = (gitDir: string) => statsOf(`${gitDir}/reftable`) !== undefined

/** Makes one git folder keep what the other does, or nothing. Can be done again where it was cut off. */
export async function copyOperation(from: string, to: string, git: RunGit): Promise<void> {
  for (const name of operationFiles) {
    if (statsOf(`${to}/${name}`)) await rm(`${to}/${name}`, { recursive: true, force: true })
    if (statsOf(`${from}/${name}`)) await unlessMissing(cp(`${from}/${name}`, `${to}/${name}`, { recursive: true }))
  }
  const refs = await readTableRefs(from, git)
  if (!keepsRefsInTables(to)) {
    if (refs.size === 0) return
    await mkdir(to, { recursive: true })
    return writeFile(`${to}/${refList}`, [...refs].map((ref) => ref.join(' ')).join('\n'))
  }
  const gone = new Set((await readTableRefs(to, git)).keys()).difference(refs)
  const lines = [
    ...[...gone].map((ref) => `delete ${ref}\n`),
    ...[...refs].map(([ref, sha]) => `update ${ref} ${sha}\n`),
  ]
  if (lines.length > 0) await git(['update-ref', '--stdin'], { env: { GIT_DIR: to }, stdin: lines.join('') })
}

async function readTableRefs(folder: string, git: RunGit): Promise<Map<string, string>> {
  const list = ['for-each-ref', '--include-root-refs', '--format=%(refname) %(objectname)', ...operationRefs]
  const text = keepsRefsInTables(folder)
    ? await git(list, { env: { GIT_DIR: folder } })
    : await unlessMissing(readOutsideText(`${folder}/${refList}`))
  const lines = (text ?? '').split('\n').filter(Boolean)
  return new Map(lines.map((line) => line.split(' ', 2) as [string, string]))
}
