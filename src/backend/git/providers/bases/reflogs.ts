import { throwIfCancelled } from '#common/async/cancellation.ts'
import { isZeroSha } from '#common/git/revisions.ts'
import { readOutsideText } from '#backend/foundation/files/outside-files.ts'
import { commonGitDirOf } from '#backend/git/process/git-dir-files.ts'
import { readFileStamp } from '../refs/commit-answers.ts'
import { unreliable, type BaseQuestion } from './question.ts'

/** One move of a ref. */
export interface ReflogLine {
  from: string
  to: string
  message: string
  /** The message proves that `to` holds `from`, or that the ref began here. */
  forward: boolean
}

const forwardMessage =
  /^(?:commit(?: \((?:initial|merge|cherry-pick)\))?:|cherry-pick:|revert:|clone: from|branch: Created from)|^(?:fetch|pull|merge)\b.*: (?:fast-forward|storing head|Merge made by.*)$/i

/** Oldest first. One line that can't be read makes the whole file unreadable. */
export function parseReflogFile(text: string): ReflogLine[] | undefined {
  const lines: ReflogLine[] = []
  for (const line of text.split('\n')) {
    if (!line) continue
    const [, from, to, message = ''] = /^(\S{40}|\S{64}) (\S+) [^\t]*(?:\t(.*))?$/s.exec(line) ?? []
    if (!from || to?.length !== from.length) return undefined
    lines.push({ from, to, message, forward: forwardMessage.test(message) })
  }
  return lines
}

/** Every move is forward, and no move between them is missing from the log. */
export const movesOnlyForward = (lines: readonly ReflogLine[]): boolean =>
  lines.every((line, index) => line.forward && (index === 0 || line.from === lines[index - 1]!.to))

/** The file whose stamp changes with the ref's reflog. `HEAD` has one in each worktree. */
export async function getReflogSource({ provider, repoPath }: BaseQuestion, ref: string) {
  const gitDir = await provider.config.getGitDir(repoPath)
  const folder = ref === 'HEAD' ? gitDir.uri : commonGitDirOf(gitDir)
  const [tables, log] = [`${folder}/reftable/tables.list`, `${folder}/logs/${ref}`]
  const [tablesStamp, logStamp] = await Promise.all([readFileStamp(tables), readFileStamp(log)])
  return {
    key: log,
    uri: tablesStamp ? tables : log,
    stamp: tablesStamp ?? logStamp,
    reftable: tablesStamp !== undefined,
  }
}

/** Without a process. Nothing when the file can't be read, or the repository keeps its refs in tables. */
export async function readBaseReflog(question: BaseQuestion, ref: string): Promise<ReflogLine[] | undefined> {
  const { key, uri, stamp, reftable } = await getReflogSource(question, ref)
  if (reftable) return undefined
  if (stamp === undefined) return []
  return question.memos.baseReflogs.get(key, [stamp], () => readOutsideText(uri).then(parseReflogFile, () => undefined))
}

/** Newest first, from the file or else from git. */
export async function readReflogEntries(question: BaseQuestion, ref: string) {
  const lines = await readBaseReflog(question, ref)
  if (lines) return lines.map(({ to, message }) => ({ sha: to, message })).reverse()
  const { provider, memos, repoPath, priority, signal } = question
  const { key, stamp } = await getReflogSource(question, ref)
  return memos.reflogsFromGit.get(key, [stamp], () =>
    provider.refs.getReflogEntries(repoPath, ref, { priority }, signal).catch(unreliable(question)),
  )
}

export interface ReflogValues {
  /** The commits that the ref held, its tip first. */
  values: string[]
  /** What it held before its oldest logged move. */
  before: string | null
}

/** False: git can't tell what came before the log. Nothing: the log could not be read. */
export async function readReflogValues(question: BaseQuestion, ref: string): Promise<ReflogValues | false | undefined> {
  const lines = await readBaseReflog(question, ref)
  if (!lines) return readReflogFromGit(question, ref)
  const before = lines[0]?.from
  return { values: lines.map(({ to }) => to).reverse(), before: before && !isZeroSha(before) ? before : null }
}

async function readReflogFromGit(question: BaseQuestion, ref: string): Promise<ReflogValues | false | undefined> {
  const values = (await readReflogEntries(question, ref))?.map(({ sha }) => sha)
  if (!values?.length) return values && { values, before: null }
  const { git, repoPath: cwd, signal: cancellation } = question
  const { stdout, stderr, exitCode } = await git.run(
    { cwd, cancellation, errors: 'ignore' },
    'rev-parse',
    '--verify',
    `${ref}@{${values.length}}`,
  )
  throwIfCancelled(cancellation)
  if (exitCode === 0) return stdout.trim() ? { values, before: stdout.trim() } : undefined
  if (!stderr.includes(` only has ${values.length} `)) return undefined
  // An older git says the same when there was a value before.
  return (await git.supports('git:rev-parse:reflog-oldest-old-value')) && { values, before: null }
}
