import {
  parseHunkHeader,
  readDiffFileHeader,
  splitFileSections,
  splitSection,
} from '#backend/git/parsers/diff-header.ts'

export interface CommitIdentity {
  name: string
  email: string
  /** In ISO 8601, with the time zone. */
  date?: string
}

/**
 * One piece of the changes that are regrouped. Headers, content and binary data have one character for each byte, so that a
 * patch comes back as it was; `readableText` makes them readable.
 */
export interface ComposeHunk {
  /** The number by which model and plan name the hunk. */
  index: number
  /** After the change. */
  fileName: string
  /** All hunks of a file share it. */
  diffHeader: string
  /** `rename` for a file that only moved; empty for a change without lines. */
  hunkHeader: string
  content: string
  additions: number
  deletions: number
  /** The file moved, and this is all that says so. */
  isRename: boolean
  originalFileName?: string
  isBinary: boolean
  binaryPatchData?: string
  author?: CommitIdentity
  coAuthors?: CommitIdentity[]
}

export const readableText = (bytes: string): string => Buffer.from(bytes, 'latin1').toString()

const binaryMark = '\nGIT binary patch\n'
const hunkMark = '\n@@ -'

/** Cuts a diff that was read as Latin-1 into its hunks, in the diff's order. */
export function parseDiffHunks(diff: string, firstIndex = 0): ComposeHunk[] {
  const hunks: ComposeHunk[] = []
  for (const section of splitFileSections(diff)) {
    const binaryAt = section.indexOf(binaryMark)
    const { header, hunks: body } =
      binaryAt < 0 ? splitSection(section) : { header: section.slice(0, binaryAt), hunks: '' }
    const diffHeader = header.replace(/\n$/, '')
    const readable = readableText(diffHeader)
    const { path: fileName, originalPath } = readDiffFileHeader(readable)!
    const moved = readable.includes('\nrename from ')
    const ofFile = {
      fileName,
      diffHeader,
      additions: 0,
      deletions: 0,
      isRename: moved && !body,
      isBinary: binaryAt >= 0,
      ...(moved && { originalFileName: originalPath }),
    }
    const add = (hunk: Pick<ComposeHunk, 'hunkHeader' | 'content'> & Partial<ComposeHunk>) =>
      hunks.push({ index: firstIndex + hunks.length, ...ofFile, ...hunk })

    if (binaryAt >= 0)
      add({ hunkHeader: '', content: 'Binary file change', binaryPatchData: section.slice(binaryAt + 1) })
    else if (!body && moved)
      add({ hunkHeader: 'rename', content: `Rename from ${originalPath}\nRename to ${fileName}` })
    else if (!body) add({ hunkHeader: '', content: '' })
    else for (const hunk of splitHunks(body)) add(hunk)
  }
  return hunks
}

function* splitHunks(body: string) {
  for (let start = 0; start < body.length;) {
    const next = body.indexOf(hunkMark, start) + 1 || body.length
    const headerEnd = body.indexOf('\n', start)
    const content = body.slice(headerEnd + 1, body[next - 1] === '\n' ? next - 1 : next)
    let [additions, deletions] = [0, 0]
    for (const line of content.split('\n')) {
      if (line[0] === '+') additions++
      else if (line[0] === '-') deletions++
    }
    yield { hunkHeader: body.slice(start, headerEnd), content, additions, deletions }
    start = next
  }
}

export interface PatchSequence {
  /** The patch that adds these hunks to a tree that has those of the patches before it. Empty without hunks. */
  assemblePatch(hunks: readonly ComposeHunk[]): string
}

/**
 * Turns the hunks of one diff into several patches that follow each other. Each hunk's header says exactly where its lines
 * are by then: git would otherwise take the next place that looks alike.
 */
export function createPatchSequence(all: readonly ComposeHunk[]): PatchSequence {
  const files = Map.groupBy(all, ({ diffHeader }) => diffHeader)
  const applied = new Set<ComposeHunk>()

  function fileParts(diffHeader: string, own: ReadonlySet<ComposeHunk>): string[] {
    const ofFile = files.get(diffHeader) ?? []
    const header = ofFile.some((hunk) => applied.has(hunk)) ? changedAgainHeader(diffHeader) : diffHeader
    const binary = ofFile.find(({ binaryPatchData }) => binaryPatchData !== undefined)
    if (binary) return [header, binary.binaryPatchData!.replace(/\n$/, '')]
    const parts = [header]
    let [before, missing] = [0, 0]
    for (const hunk of ofFile) {
      if (own.has(hunk) && hunk.hunkHeader && !hunk.isRename)
        parts.push(moveHunkHeader(hunk.hunkHeader, before, -missing), hunk.content)
      const growth = hunk.additions - hunk.deletions
      if (applied.has(hunk)) before += growth
      else if (!own.has(hunk)) missing += growth
    }
    return parts
  }

  return {
    assemblePatch(hunks) {
      const own = new Set(hunks)
      // In the diff's order, whatever the plan's: git takes a file that became a link only once the file is gone.
      const headers = new Set(all.filter((hunk) => own.has(hunk)).map(({ diffHeader }) => diffHeader))
      const patch = [...headers].flatMap((header) => fileParts(header, own)).map((part) => `${part}\n`)
      for (const hunk of own) applied.add(hunk)
      return patch.join('')
    },
  }
}

function moveHunkHeader(header: string, oldShift: number, newShift: number): string {
  const { previous, current, func } = parseHunkHeader(header)!
  const [from, to] = [previous.position.start + oldShift, current.position.start + newShift]
  return `@@ -${from},${previous.count} +${to},${current.count} @@${func && ` ${func}`}`
}

/** The file has its new name and mode by now, so only its lines change. */
function changedAgainHeader(diffHeader: string): string {
  const target = /\n\+\+\+ ([^\n]*)/.exec(diffHeader)?.[1]
  if (target === undefined) return diffHeader
  const source = target.replace(/^("?)b\//, '$1a/')
  const [left, right] = [source, target].map((side) => side.replace(/\t$/, ''))
  return `diff --git ${left} ${right}\n--- ${source}\n+++ ${target}`
}

export const createsFile = ({ diffHeader }: ComposeHunk): boolean => /\n(?:new file mode|rename to) /.test(diffHeader)

/** Where a file was that is deleted, or has moved. */
export const vacatedPath = ({ diffHeader, fileName, originalFileName }: ComposeHunk): string | undefined =>
  diffHeader.includes('\ndeleted file mode ') ? fileName : originalFileName

/**
 * Hunks that have to share a commit: what leaves a place and what takes it, where a file became a link, or a folder. Git
 * would refuse the second before the first.
 */
export function findInseparable(hunks: readonly ComposeHunk[]): ComposeHunk[][] {
  const created = Map.groupBy(hunks.filter(createsFile), ({ fileName }) => fileName)
  const vacated = Map.groupBy(
    hunks.filter((hunk) => vacatedPath(hunk) !== undefined),
    (hunk) => vacatedPath(hunk)!,
  )
  const groupOf = new Map<ComposeHunk, Set<ComposeHunk>>()
  const groupAt = (hunk: ComposeHunk) => groupOf.getOrInsertComputed(hunk, () => new Set([hunk]))
  const join = (one: ComposeHunk, other: ComposeHunk) => {
    const [small, large] = [groupAt(one), groupAt(other)].toSorted((a, b) => a.size - b.size) as [
      Set<ComposeHunk>,
      Set<ComposeHunk>,
    ]
    if (small === large) return
    // Thousands of files may join one: only the smaller group moves.
    for (const hunk of small) groupOf.set(hunk, large.add(hunk))
  }
  const whole = new Set<readonly ComposeHunk[]>()
  const joinWhole = (some: readonly ComposeHunk[]) => {
    if (!whole.has(some)) for (const hunk of some) join(some[0]!, hunk)
    whole.add(some)
    return some[0]!
  }
  const joinAbove = (from: typeof created, to: typeof created) => {
    for (const [path, some] of from)
      for (let place = path; place; place = place.slice(0, Math.max(place.lastIndexOf('/'), 0)))
        if (to.has(place)) join(joinWhole(some), joinWhole(to.get(place)!))
  }
  if (created.size > 0 && vacated.size > 0) {
    joinAbove(created, vacated)
    joinAbove(vacated, created)
  }
  return [...new Set(groupOf.values())].filter((group) => group.size > 1).map((group) => [...group])
}
