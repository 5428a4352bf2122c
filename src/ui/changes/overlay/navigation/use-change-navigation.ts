import { useQueryClient } from '@tanstack/react-query'
import { useEffect, useEffectEvent, useRef } from 'react'
import type { ChangedFileDiff, DiffSource, DiffSummaryFile } from '#common/git/diffs.ts'
import { baseName } from '#common/text/base-name.ts'
import { documentOf, orderSelection, type CodeSelection } from '#ui/changes/code/code-documents.ts'
import { selectionInEditor, type CodeSelectionController } from '#ui/changes/code/selection/code-selection.ts'
import type { SelectionSurface } from '#ui/changes/code/selection-surface.ts'
import { findTopLine } from '#ui/changes/code/view/visible-lines.ts'
import { diffFileQuery } from '#ui/changes/data/diff-reads.ts'
import { announceText } from '#ui/components/primitives/announce-text.ts'
import { toast } from '#ui/components/toasts/toast.tsx'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { translate } from '#ui/foundation/settings/locale.tsx'
import { changeBlocksOf, moveFromAnchor, type ChangeAnchor, type ChangeBlock, type Direction } from './change-blocks.ts'

export interface ChangeNavigationOptions {
  repoPath: string
  /** Null while there is nothing to step through. */
  source: DiffSource | null
  section: string
  /** The files below each other. */
  rows: readonly DiffSummaryFile[]
  /** A file's diff, where the view has it. */
  diffOf: (path: string) => ChangedFileDiff | undefined
  surface: SelectionSurface | undefined
  selection: CodeSelectionController | undefined
  /** The id of the one file that is shown whole, and not as its changes. */
  wholeId?: string | undefined
  /** Shows the next file of the list, if there is one. An unsaved edit may keep the person here. */
  onEdge: (direction: Direction, onShown: () => void) => boolean
}

/** A step leads to the next file, whose text may not be there yet. */
interface Entering {
  direction: Direction
  rows?: readonly DiffSummaryFile[]
}

/** Goes from change to change, and on to the next file. Files are read on the way, one after the other. */
export function useChangeNavigation(options: ChangeNavigationOptions): (direction: Direction) => void {
  const { repoPath, source, section, rows, diffOf, surface, selection, wholeId, onEdge } = options
  const client = useBackendClient()
  const queryClient = useQueryClient()
  /** Where the last step led, as long as the person stays there. */
  const landed = useRef<{ path: string; index: number; selection: CodeSelection | undefined }>(undefined)
  const walk = useRef<{ latest: number; entering?: Entering | undefined }>({ latest: 0 })

  const keyOf = (path: string) => ({ path, section })
  const blocksOf = async (row: DiffSummaryFile): Promise<readonly ChangeBlock[]> => {
    const { path, oldPath } = row
    const file = oldPath === undefined ? { path } : { path, oldPath }
    const held = diffOf(path)
    if (!source) return []
    const diff = held ?? (await queryClient.fetchQuery(diffFileQuery(client, repoPath, source, file))).files[0]
    return changeBlocksOf(diff ?? row)
  }

  const itemIdOf = (path: string) => wholeId ?? path
  /** The lines that the person is at. */
  function findAnchor(): ChangeAnchor | undefined {
    const selected = (surface && selectionInEditor(surface)) ?? selection?.current()
    const row = selected && rows.find(({ path }) => itemIdOf(path) === selected.doc.itemId)
    if (row) {
      const { start, end } = orderSelection(selected)
      const key = keyOf(row.path)
      if (selected.doc.side !== 'old') return { key, start: start.line, end: end.line }
      const diff = diffOf(row.path)
      const holder = diff && changeBlocksOf(diff).find(({ removed }) => removed && removed.end >= start.line)
      return holder && { key, start: holder.at, end: Math.max(holder.at, holder.through ?? 0) }
    }
    const { scroller } = surface ?? {}
    if (!surface || !scroller || scroller.scrollTop <= 0) return undefined
    const top = findTopLine(scroller, surface.hosts(), ({ doc }) => doc.side !== 'old')
    const path = rows.find((each) => itemIdOf(each.path) === top?.itemId)?.path
    return top && path !== undefined ? { key: keyOf(path), start: top.line, end: top.line - 1 } : undefined
  }

  /** The lines of a change in what is shown. */
  function findPlace(path: string, { side, start, end, at }: ChangeBlock) {
    const itemId = itemIdOf(path)
    if (wholeId === undefined)
      return { doc: { itemId, side: side === 'deletions' ? 'old' : 'new' }, start, end } as const
    // Of removed lines, the whole file has only the place.
    const lines = side === 'deletions' ? { start: at, end: at } : { start, end }
    return { doc: { itemId, side: 'file' }, ...lines } as const
  }

  function land({ path }: DiffSummaryFile, blocks: readonly ChangeBlock[], index: number) {
    const block = blocks[index]!
    const { doc, start, end } = findPlace(path, block)
    const length = documentOf(surface?.documents(doc.itemId), doc.side)?.lineText(end)?.length ?? 0
    const isRemoved = doc.side === 'file' && block.side === 'deletions'
    selection?.set({ doc, anchor: { line: start, column: 0 }, active: { line: end, column: isRemoved ? 0 : length } })
    landed.current = { path, index, selection: selection?.current() }
    surface?.revealPosition(doc, { line: start, column: 0 }, { align: 'center', focus: true })
    const place = { index: index + 1, total: blocks.length }
    announceText(
      rows.length > 1
        ? translate('changesOverlay.changeOfInFile', { ...place, file: baseName(path) })
        : translate('changesOverlay.changeOf', place),
    )
  }

  async function step(direction: Direction, isEntering = false) {
    const walked = ++walk.current.latest
    const before = landed.current
    const stays = before !== undefined && before.selection === selection?.current()
    let anchor = isEntering ? undefined : findAnchor()
    const from = anchor ? rows.findIndex(({ path }) => path === anchor!.key.path) : -1
    let at = from >= 0 ? from : direction === 1 ? 0 : rows.length - 1
    try {
      for (; rows[at]; at += direction) {
        const row = rows[at]!
        const blocks = await blocksOf(row)
        if (walked !== walk.current.latest) return
        const next = stays && !isEntering && before.path === row.path ? before.index + direction : undefined
        if (next !== undefined) {
          if (blocks[next]) return land(row, blocks, next)
        } else {
          const place = moveFromAnchor([{ key: keyOf(row.path), blocks }], anchor, direction)
          if (place !== 'edge') return land(row, blocks, place.index)
        }
        anchor = undefined
      }
    } catch (err) {
      if (walked !== walk.current.latest) return
      const title = translate('changesOverlay.fileLoadFailed', { path: rows[at]!.path })
      toast.error({ id: 'change-not-read', title, cause: err })
      return
    }
    const hasNext = rows.length < 2 && onEdge(direction, () => (walk.current.entering = { direction }))
    if (!hasNext) announceText(translate('changesOverlay.noMoreChanges'))
  }

  const enter = useEffectEvent(() => {
    const { entering } = walk.current
    // What was under way was for files that are no longer shown.
    walk.current.latest++
    if (!entering) return
    const isElsewhere = entering.rows !== undefined && entering.rows !== rows
    entering.rows = rows
    if (!surface && !isElsewhere) return
    walk.current.entering = undefined
    if (!isElsewhere) void step(entering.direction, true)
  })
  useEffect(() => enter(), [rows, surface])
  return (direction) => void step(direction)
}
