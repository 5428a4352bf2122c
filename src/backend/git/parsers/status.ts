/*
 * Turns the output of `git status` into one record of branch, commit, upstream and changed files.
 * `parseStatus` finds out whether entries end with NUL or with a newline, picks the reader for the
 * porcelain version and hands it an iterator over the entries. A reader's loop and its handling of
 * renames draw from that same iterator, so an original path that stands as an entry of its own is
 * taken out before the loop can mistake it for a status line.
 */
import { parseTrackText } from '#backend/git/records/branch.ts'
import { createStatusFile, type GitStatus, type GitStatusFile } from '#backend/git/records/status.ts'
import { splitPathPair, unquotePath } from './path-quoting.ts'
import { timedParse } from './timed-parse.ts'

/** Reads `git status --porcelain`, with or without `-z`. `repoPath` is written with forward slashes already. */
export function parseStatus(
  data: string | undefined,
  repoPath: string,
  porcelainVersion: number,
): GitStatus | undefined {
  return timedParse(
    `Git.parseStatus(${repoPath}, v=${porcelainVersion})`,
    data,
    (output) => {
      // A path cannot contain NUL, so a single one proves that `-z` was given.
      const isRaw = output.includes('\0')
      const entries = output.split(isRaw ? '\0' : '\n').filter(Boolean)
      if (entries.length === 0) return undefined
      return (porcelainVersion < 2 ? parseVersion1 : parseVersion2)(entries.values(), isRaw, repoPath)
    },
    (status) => `${status ? status.files.length : 'no'} files`,
  )
}

/** With `-z` paths come unquoted, and the original path of a rename is an entry of its own. */
function parseVersion1(entries: ArrayIterator<string>, isRaw: boolean, repoPath: string): GitStatus {
  const status: GitStatus = { repoPath, branch: '', sha: '', files: [] }
  for (const entry of entries) {
    if (entry.startsWith('##')) {
      // `## main...origin/main [ahead 1]` yields the names `main...origin/main` and the track text
      // `[ahead 1]`, which is joined again because it holds blanks itself. In a repository without
      // commits the phrase before the branch is cut first, or `No` would be read as the branch.
      const [, names = '', ...track] = entry.replace(/^## (?:No commits yet|Initial commit) on /, '## ').split(' ')
      const [branch = '', upstream] = names.split('...')
      status.branch = branch
      if (upstream) status.upstream = { name: upstream, ...parseTrackText(track.join(' ')) }
      continue
    }
    const code = entry.slice(0, 2)
    const text = entry.slice(3)
    const isRename = /[RC]/.test(code)
    // For `R  new` the next raw entry is `old`. Taking it here also moves the loop past it.
    const [originalPath, path] = isRaw
      ? [isRename ? entries.next().value : undefined, text]
      : (isRename && splitPathPair(text, ' -> ')) || [undefined, unquotePath(text)]
    status.files.push(createStatusFile(repoPath, code, path, { originalPath }))
  }
  return status
}

/**
 * How many fields stand before an entry's path, and which hold a submodule's two commits, by the entry's first
 * character.
 */
const version2Layouts: Record<string, { fields: number; previousOid: number; oid: number }> = {
  1: { fields: 8, previousOid: 6, oid: 7 },
  2: { fields: 9, previousOid: 6, oid: 7 },
  u: { fields: 10, previousOid: 7, oid: 9 },
}

/**
 * Field 4 is the mode in the index and field 7 the object there. A staged deletion has mode
 * `000000`, hence null.
 */
const readStagedId = ({ 4: mode, 7: oid }: readonly string[]) => (Number(mode) === 0 ? null : `${mode} ${oid}`)

function parseVersion2(entries: ArrayIterator<string>, isRaw: boolean, repoPath: string): GitStatus {
  const headers = new Map<string, string[]>()
  const files: GitStatusFile[] = []
  const readPath = isRaw ? (text: string) => text : unquotePath

  for (const entry of entries) {
    const kind = entry[0]!
    if (kind === '#') {
      const [, name = '', ...values] = entry.split(' ')
      headers.set(name, values)
    } else if (kind === '?') files.push(createStatusFile(repoPath, '??', readPath(entry.slice(2))))

    // Headers, untracked and ignored entries have no layout and end here.
    const layout = version2Layouts[kind]
    if (!layout) continue
    // The limit keeps one piece more than the fields, the first word of the path. Once that is
    // popped, the length of the joined fields tells where the path starts, so `my file` keeps its
    // blank.
    const fields = entry.split(' ', layout.fields + 1)
    if (fields.length <= layout.fields) continue
    fields.pop()
    const text = entry.slice(fields.join(' ').length + 1)
    const [path = '', original] = kind !== '2' ? [text] : isRaw ? [text, entries.next().value] : text.split('\t')
    // Character 5 opens the submodule field, `N...` or `S` with three flags. An unmerged entry
    // gets no `stagedId`, as its fields 4 and 7 belong to different stages.
    files.push(
      createStatusFile(repoPath, fields[1]!, readPath(path), {
        originalPath: original && readPath(original),
        submodule: entry[5] === 'S' ? { oid: fields[layout.oid]!, previousOid: fields[layout.previousOid] } : undefined,
        ...(fields[2] === 'S..U' && { hasOnlyUntracked: true }),
        ...(kind !== 'u' && fields[1]![0] !== '.' && { stagedId: readStagedId(fields) }),
      }),
    )
  }

  const header = (name: string) => headers.get(`branch.${name}`)?.[0]
  const status: GitStatus = { repoPath, branch: header('head') ?? '', sha: header('oid') ?? '', files }
  const name = header('upstream')
  if (name) {
    // Git names an upstream that is gone, but gives no counts for it.
    const counts = headers.get('branch.ab')?.map((count) => Number(count.slice(1)) || 0)
    status.upstream = { name, missing: !counts, state: { ahead: counts?.[0] ?? 0, behind: counts?.[1] ?? 0 } }
  }
  return status
}

/**
 * The ignored paths of version 1 status lines, each replaced by its highest folder that holds no untracked file.
 * @uncalled
 */
export function collapseIgnoredPaths(lines: readonly string[]): string[] {
  const pathsOf = (code: string) =>
    lines.filter((line) => line.length >= 4 && line.startsWith(code)).map((line) => line.slice(3))
  // With `?? a/b/new`, both `a/` and `a/b/` are taken. Then `!! a/c/y` becomes `a/c/`, while `!!
  // a/b/x` has no free folder and stays.
  const withUntracked = new Set(pathsOf('?? ').flatMap(folderPrefixes))
  const collapse = (path: string) => folderPrefixes(path).find((folder) => !withUntracked.has(folder)) ?? path
  return [...new Set(pathsOf('!! ').map(collapse))]
}

/**
 * Shallowest first, each with its slash: `a/b/c` gives `a/` and `a/b/`. The search for the highest
 * folder depends on this order.
 */
const folderPrefixes = (path: string): string[] =>
  [...path.matchAll(/\//g)].map(({ index }) => path.slice(0, index + 1))
