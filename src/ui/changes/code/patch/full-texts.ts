import { hydratePartialDiff, type FileContents as RenderedFile, type FileDiffMetadata } from '@pierre/diffs'
import type { ChangedFileDiff } from '#common/git/diffs.ts'
import type { FileContent, FileContents } from '#common/git/file-contents.ts'
import { ListenerSet } from '#ui/foundation/client/event-hub.ts'
import type { ViewerItem } from '../viewer-item.ts'
import { buildFileDiff, isPlaceholderDiff } from './file-diffs.ts'

export interface FullTextPorts {
  findFile: (name: string) => Pick<ChangedFileDiff, 'path' | 'oldPath' | 'status'> | undefined
  /** Reads both versions of a file, from what the view compares. */
  readContents: (file: Pick<ChangedFileDiff, 'path' | 'oldPath' | 'status'>) => Promise<FileContents | undefined>
  /** The diff with all lines of the file, as git compares them. */
  readWholeDiff: (file: Pick<ChangedFileDiff, 'path' | 'oldPath'>) => Promise<ChangedFileDiff | undefined>
  /** The file is another one than its hunks tell of, so its diff is to be read again. */
  onStaleDiff: (path: string) => void
  onNewText: (path: string, text: string) => void
}

interface LoadedTexts {
  oldText: string
  newText: string
  files: { oldFile: RenderedFile | null; newFile: RenderedFile }
  /** The repository has git compare what a program (`textconv`) makes of the file, so nobody can edit these texts. */
  isConverted: boolean
}

/** The whole texts of the diffs of one view, which holds only their hunks at first. */
export interface FullTexts {
  /** Answers whether the item can be shown whole. */
  ensure: (item: ViewerItem) => Promise<boolean>
  /** As `ensure`, with the text that the file has. */
  ensureStored: (item: ViewerItem) => Promise<boolean>
  /** Rejects with the reason. */
  load: (diff: FileDiffMetadata) => Promise<LoadedTexts>
  textsOf: (diff: FileDiffMetadata) => LoadedTexts | undefined
  /** The diff with its whole texts, or as it is. Nothing for a placeholder. */
  wholeDiff: (diff: FileDiffMetadata) => FileDiffMetadata | undefined
  onLoaded: (listener: (diff: FileDiffMetadata) => void) => () => void
}

export function createFullTexts({
  findFile,
  readContents,
  readWholeDiff,
  onStaleDiff,
  onNewText,
}: FullTextPorts): FullTexts {
  const loaded = new WeakMap<FileDiffMetadata, LoadedTexts>()
  const whole = new WeakMap<FileDiffMetadata, FileDiffMetadata>()
  const running = new WeakMap<FileDiffMetadata, Promise<LoadedTexts>>()
  const tooLarge = new Set<string>()
  const reportedStale = new Set<string>()
  const listeners = new ListenerSet<FileDiffMetadata>()

  async function read(diff: FileDiffMetadata): Promise<LoadedTexts> {
    const { name } = diff
    const refuseLarge = () => new Error(`${name} is too large to load in full`)
    if (isPlaceholderDiff(diff)) throw new Error(`${name} is not read yet`)
    const file = findFile(name)
    if (!file) throw new Error(`No changed file named ${name}`)
    if (tooLarge.has(name)) throw refuseLarge()
    const contents = await readContents(file)
    if (!contents) throw new Error(`No contents for ${name}`)
    const { oldContent, newContent } = contents
    if (oldContent?.kind === 'tooLarge' || newContent?.kind === 'tooLarge') {
      tooLarge.add(name)
      throw refuseLarge()
    }
    const [storedOld, storedNew] = [textOf(oldContent), textOf(newContent)]
    // Git may leave out the carriage returns of a working file, as Windows has it by default. A save puts them back.
    const comparedNew = agrees(diff, storedOld, storedNew) ? storedNew : storedNew.replaceAll('\r\n', '\n')
    const isConverted = !agrees(diff, storedOld, comparedNew)
    const [oldText, newText] = isConverted ? linesOf(await readWholeDiff(file)) : [storedOld, comparedNew]
    if (isConverted && !agrees(diff, oldText, newText)) {
      if (!reportedStale.has(name)) onStaleDiff(name)
      reportedStale.add(name)
      throw new Error(`${name} changed after its diff was read`)
    }
    reportedStale.delete(name)
    const isPureRename = diff.type === 'rename-pure'
    const texts: LoadedTexts = {
      oldText: isPureRename ? newText : oldText,
      newText,
      files: {
        oldFile: isPureRename ? null : { name: diff.prevName ?? name, contents: oldText },
        newFile: { name: contents.path, contents: newText },
      },
      isConverted,
    }
    loaded.set(diff, texts)
    listeners.call(diff)
    onNewText(contents.path, newText)
    return texts
  }

  async function load(diff: FileDiffMetadata): Promise<LoadedTexts> {
    const known = loaded.get(diff) ?? running.get(diff)
    if (known) return known
    const reading = read(diff).finally(() => running.delete(diff))
    running.set(diff, reading)
    return reading
  }

  async function ensure(item: ViewerItem): Promise<boolean> {
    if (item.type === 'file' || !item.fileDiff.isPartial) return true
    if (isPlaceholderDiff(item.fileDiff)) return false
    return load(item.fileDiff).then(
      () => true,
      () => false,
    )
  }

  return {
    load,
    textsOf: (diff) => loaded.get(diff),
    onLoaded: (listener) => listeners.add(listener),
    ensure,
    ensureStored: async (item) =>
      (await ensure(item)) && !(item.type === 'diff' && loaded.get(item.fileDiff)?.isConverted),
    wholeDiff(diff) {
      if (isPlaceholderDiff(diff)) return undefined
      const texts = loaded.get(diff)
      if (!diff.isPartial || !texts || diff.type === 'new' || diff.type === 'deleted') return diff
      return whole.getOrInsertComputed(diff, () => hydratePartialDiff('clone', diff, texts.files))
    },
  }
}

const textOf = (content: FileContent | null) => (content?.kind === 'text' ? content.text : '')

function linesOf(file: ChangedFileDiff | undefined): [oldText: string, newText: string] {
  const diff = file && buildFileDiff(file, 'whole')
  return diff ? [diff.deletionLines.join(''), diff.additionLines.join('')] : ['', '']
}

/** A text may lack the byte-order mark that git's hunks keep. */
const withoutMark = (line: string | undefined) => line?.replace(/^\uFEFF/, '')

/** Whether the lines of the hunks stand in the texts, where the hunks say. */
function agrees(diff: FileDiffMetadata, oldText: string, newText: string): boolean {
  const sides = [
    { lines: diff.deletionLines, text: splitLines(oldText), start: 'deletionStart', count: 'deletionCount' },
    { lines: diff.additionLines, text: splitLines(newText), start: 'additionStart', count: 'additionCount' },
  ] as const
  return sides.every(({ lines, text, start, count }) => {
    let index = 0
    return diff.hunks.every((hunk) => {
      for (let offset = 0; offset < hunk[count]; offset++, index++) {
        if (withoutMark(lines[index]) !== withoutMark(text[hunk[start] - 1 + offset])) return false
      }
      return true
    })
  })
}

/** Splits a text into lines that keep their line breaks. */
export const splitLines = (text: string): string[] => text.match(/[^\n]*\n|[^\n]+$/g) ?? []
