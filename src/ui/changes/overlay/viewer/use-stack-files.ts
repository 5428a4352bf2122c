/*
 * Reads the wanted files of a stack in two rounds and turns every row into an item for the viewer.
 * Diffs come first; files whose diff has no lines are then asked for their contents. Both answers
 * are merged into a phase per file, and from these the items are built, with a placeholder where
 * lines aren't there. Unchanged items keep their identity, which rests on two collections that
 * live as long as the component: the last item built per path, and the order in which paths were
 * last wanted.
 */
import { useQueryClient } from '@tanstack/react-query'
import { useCallback, useMemo, useState } from 'react'
import type { ChangedFileDiff, DiffFileReference, DiffSource, DiffSummaryFile } from '#common/git/diffs.ts'
import type { FileContents } from '#common/git/file-contents.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { useLatest } from '#ui/foundation/helpers/use-latest.ts'
import { buildFileDiff, buildPlaceholderDiff } from '#ui/changes/code/patch/file-diffs.ts'
import { createFullTexts, type FullTexts } from '#ui/changes/code/patch/full-texts.ts'
import type { ViewerItem } from '#ui/changes/code/viewer-item.ts'
import { diffFileKey, useDiffFiles } from '#ui/changes/data/diff-reads.ts'
import { useFileContentsList } from '#ui/changes/data/file-reads.ts'
import { hasNoLines, withAddedLines } from './file-notes.ts'

export const referenceOf = ({ path, oldPath }: DiffFileReference): DiffFileReference =>
  oldPath === undefined ? { path } : { path, oldPath }

/** A file of the stack, as far as it is read. */
export interface StackFile {
  row: DiffSummaryFile
  phase: 'unread' | 'loading' | 'ready' | 'failed'
  diff?: ChangedFileDiff
  /** The texts of a file without lines to compare. */
  contents?: FileContents
}

type DiffItem = Extract<ViewerItem, { type: 'diff' }>
export type ItemParts = Pick<DiffItem, 'annotations' | 'collapsed'>

interface StackInput {
  repoPath: string
  source: DiffSource
  /** In their order in the view. */
  rows: readonly DiffSummaryFile[]
  /** The files whose lines are wanted. */
  reads: ReadonlySet<string>
  partsOf: (path: string) => ItemParts
}

interface StackFiles {
  items: readonly ViewerItem[]
  fileOf: (path: string) => StackFile | undefined
  texts: FullTexts
  /** Reads again what failed. */
  retry: () => void
  error: Error | null
}

interface BuiltItem {
  sourceKey: string
  /** The diff, or the summary's row while that isn't read. */
  from: object
  row: DiffSummaryFile
  parts: ItemParts
  item: DiffItem
}

/** The files of a view below each other: those that are wanted with their lines, the others at about their height. */
export function useStackFiles({ repoPath, source, rows, reads, partsOf }: StackInput): StackFiles {
  const { git } = useBackendClient()
  const queryClient = useQueryClient()
  // Stands for the source in dependency lists and in built items, so an equal source in a new
  // object doesn't count as another one.
  const sourceKey = JSON.stringify(source)
  const wanted = useMemo(() => rows.filter(({ path }) => reads.has(path)), [rows, reads])
  const diffs = useDiffFiles(
    repoPath,
    source,
    useMemo(() => wanted.map(referenceOf), [wanted]),
  )
  const lineless = useMemo(
    () =>
      wanted.filter((row) => {
        const diff = diffOfRow(diffs.loaded, row)
        return diff && hasNoLines(diff)
      }),
    [wanted, diffs],
  )
  const contents = useFileContentsList(
    repoPath,
    useMemo(
      () => lineless.map((row) => ({ ...source, files: [{ ...referenceOf(row), status: row.status }] })),
      // oxlint-disable-next-line react-hooks/exhaustive-deps -- the key stands for the source
      [lineless, sourceKey],
    ),
  )

  const files = useMemo(() => {
    const contentsOf = new Map(lineless.map(({ path }, index) => [path, contents.loaded.get(String(index))?.[0]]))
    // Failed contents are named by their index in `lineless`, so they are turned into file keys to
    // join the failed diffs: `'1'` means the second lineless file.
    const failed = new Set([...diffs.failed, ...contents.failed.map((index) => diffFileKey(lineless[Number(index)]!))])
    return new Map(
      rows.map((row): [string, StackFile] => {
        if (!reads.has(row.path)) return [row.path, { row, phase: 'unread' }]
        if (failed.has(diffFileKey(row))) return [row.path, { row, phase: 'failed' }]
        const diff = diffOfRow(diffs.loaded, row)
        const whole = contentsOf.get(row.path)
        // A diff without lines isn't ready by itself: the file waits for its contents, which may
        // hold text to show.
        if (!diff || (hasNoLines(diff) && !whole)) return [row.path, { row, phase: 'loading' }]
        return [row.path, { row, phase: 'ready', diff, ...(whole && { contents: whole }) }]
      }),
    )
  }, [rows, reads, diffs, contents, lineless])

  // Lets the callbacks below look up current rows without `files` as a dependency, which would
  // make new full texts with every answer.
  const latest = useLatest(files)
  const texts = useMemo(
    () =>
      createFullTexts({
        findFile: (name) => latest.current.get(name)?.row,
        readContents: async (file) =>
          (
            await git.getFileContents(repoPath, { ...source, files: [{ ...referenceOf(file), status: file.status }] })
          )[0],
        readWholeDiff: async (file) =>
          (await git.diffFiles(repoPath, { source, files: [referenceOf(file)], whole: true }))[0]?.files[0],
        onStaleDiff(path) {
          const row = latest.current.get(path)?.row
          if (!row) return
          void queryClient.invalidateQueries({ queryKey: queryKeys.gitDiffFile(repoPath, source, referenceOf(row)) })
        },
        onNewText: () => {},
      }),
    // oxlint-disable-next-line react-hooks/exhaustive-deps -- the key stands for the source
    [git, queryClient, latest, repoPath, sourceKey],
  )

  const [built] = useState(() => new Map<string, BuiltItem>())
  const [recent] = useState(() => new Set<string>())
  const items = useMemo(() => {
    // Has to come before the rows are gone through, since `recent` decides which built items may
    // be used again.
    noteRecent(recent, reads)
    return rows.map((row) => {
      const { path } = row
      const file = files.get(path)!
      const parts = isLineless(file) ? linelessParts : partsOf(path)
      const before = built.get(path)
      // An item of another source, or of a file not wanted for long, isn't used again; `before`
      // then serves only for its version number.
      const known = before?.sourceKey === sourceKey && recent.has(path) ? before : undefined
      const from = originOf(file, known)
      if (known?.from === from && isSameParts(known.parts, parts)) return known.item
      // New parts on an unchanged origin reuse the built diff, so only the object around it is
      // new. The version goes up with each build of a path, across sources too: 1, then 2, then 3.
      const item: DiffItem = {
        ...parts,
        id: path,
        type: 'diff',
        fileDiff: known?.from === from ? known.item.fileDiff : buildDiff(file, `${repoPath}:${sourceKey}`),
        version: (before?.item.version ?? 0) + 1,
      }
      built.set(path, { sourceKey, from, row, parts, item })
      return item
    })
  }, [rows, reads, files, partsOf, built, recent, repoPath, sourceKey])
  return {
    items,
    fileOf: useCallback((path: string) => files.get(path), [files]),
    texts,
    error: diffs.error ?? contents.error,
    retry() {
      diffs.retry()
      contents.retry()
    },
  }
}

const linelessParts: ItemParts = { collapsed: true }

/** Lines take memory: those of files that were read long ago go. */
const keptFiles = 300

/**
 * A set iterates in insertion order, so deleting and adding again moves a path to the end, and the
 * oldest stand in front. With 310 paths and 40 reads, the first 10 go; with 350 reads the limit is
 * 350, so a wanted file is never dropped.
 */
function noteRecent(recent: Set<string>, reads: ReadonlySet<string>) {
  for (const path of reads) {
    recent.delete(path)
    recent.add(path)
  }
  for (const path of recent) {
    if (recent.size <= Math.max(keptFiles, reads.size)) return
    recent.delete(path)
  }
}

/**
 * Undefined until the file was answered; an answer without a file gives a diff without lines
 * instead, so it doesn't pass for loading.
 */
export const diffOfRow = (loaded: ReadonlyMap<string, { files: ChangedFileDiff[] }>, row: DiffSummaryFile) => {
  const answer = loaded.get(diffFileKey(row))
  return answer && (answer.files[0] ?? withoutLines(row))
}

/**
 * One diff per row object: `originOf` hands it on as an identity, and a fresh object on each call
 * would have the item built anew.
 */
const lineless = new WeakMap<DiffSummaryFile, ChangedFileDiff>()
/** Git compares no untracked file. */
const withoutLines = (row: DiffSummaryFile): ChangedFileDiff =>
  lineless.getOrInsertComputed(row, () => ({ ...row, additions: row.additions ?? 0, deletions: row.deletions ?? 0 }))

/** Lines that were read once stay where the person left them, folds included, as long as the file has not changed. */
function originOf({ phase, row, diff, contents }: StackFile, before: BuiltItem | undefined): object {
  // A file that leaves the reads gets its earlier origin back, so its item stays with its lines.
  // If a new summary changes its additions from 3 to 4, the row becomes the origin, and a
  // placeholder is built.
  if (phase === 'ready') return contents ?? diff!
  return before && isSameRow(before.row, row) ? before.from : row
}

const isSameRow = (one: DiffSummaryFile, other: DiffSummaryFile) =>
  one === other ||
  (one.status === other.status &&
    one.additions === other.additions &&
    one.deletions === other.deletions &&
    one.oldPath === other.oldPath)

const isSameParts = (one: ItemParts, other: ItemParts) =>
  one.annotations === other.annotations && one.collapsed === other.collapsed

/** The text of a file that git doesn't compare, as it doesn't know it. */
function newTextOf({ diff, contents }: StackFile): string | undefined {
  const text = contents?.newContent?.kind === 'text' ? contents.newContent.text : ''
  // Only a text with no old side counts: a renamed file or one with old content isn't shown as all
  // new lines.
  return text !== '' && !contents?.oldContent && diff?.oldPath === undefined ? text : undefined
}

/** With the lines of a file that git doesn't compare. */
export function shownDiffOf(file: StackFile): ChangedFileDiff | undefined {
  const text = newTextOf(file)
  return file.diff && text !== undefined ? withAddedLines(file.diff, text) : file.diff
}

/** Whether there is nothing to show below the file's head, which says why. */
export const isLineless = (file: StackFile): boolean =>
  file.phase === 'ready' && file.diff?.hunks.length === 0 && newTextOf(file) === undefined

function buildDiff(file: StackFile, sourceKey: string) {
  const { row, phase } = file
  const shown = shownDiffOf(file)
  if (phase !== 'ready' || !shown) return buildPlaceholderDiff(row, sourceKey)
  // Zero counts, since a ready file without lines has none to make room for; the key prefix keeps
  // it apart from an unread file's placeholder.
  const empty = { ...row, additions: 0, deletions: 0, status: 'added' as const }
  return buildFileDiff(shown, sourceKey, newTextOf(file)) ?? buildPlaceholderDiff(empty, `lineless:${sourceKey}`)
}
