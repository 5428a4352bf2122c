import { useQueryClient } from '@tanstack/react-query'
import { useEffect, useEffectEvent, useRef } from 'react'
import type { ChangedFileDiff, DiffSource, DiffSummaryFile } from '#common/git/diffs.ts'
import { baseName } from '#common/text/base-name.ts'
import { errorMessage } from '#common/text/error-message.ts'
import { orderSelection, type CodeSelection } from '#ui/changes/code/code-documents.ts'
import type { CodeSelectionController } from '#ui/changes/code/selection/code-selection.ts'
import type { SelectionSurface } from '#ui/changes/code/selection-surface.ts'
import { findTopLine } from '#ui/changes/code/view/visible-lines.ts'
import { diffFileQuery } from '#ui/changes/data/diff-reads.ts'
import { announceText } from '#ui/components/primitives/announce-text.ts'
import { toast } from '#ui/components/toasts/toast.tsx'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { translate } from '#ui/foundation/settings/locale.tsx'
import { changeBlocksOf, moveFromAnchor, type ChangeAnchor, type ChangeBlock, type Direction } from './change-blocks.ts'

interface NavigationOptions {
  repoPath: string
  source: DiffSource
  section: string
  /** The files below each other. */
  rows: readonly DiffSummaryFile[]
  /** A file's diff, where the view has it. */
  diffOf: (path: string) => ChangedFileDiff | undefined
  surface: SelectionSurface | undefined
  selection: CodeSelectionController
  /** Shows the next file of the list, if there is one. */
  onEdge: (direction: Direction) => boolean
}

/** Goes from change to change, and on to the next file. Files are read on the way, one after the other. */
export function useChangeNavigation(options: NavigationOptions): (direction: Direction) => void {
  const { repoPath, source, section, rows, diffOf, surface, selection, onEdge } = options
  const client = useBackendClient()
  const queryClient = useQueryClient()
  /** Where the last step led, as long as the person stays there. */
  const landed = useRef<{ path: string; index: number; selection: CodeSelection | undefined }>(undefined)
  const walk = useRef<{ latest: number; entering?: Direction | undefined }>({ latest: 0 })

  const keyOf = (path: string) => ({ path, section })
  const blocksOf = async (row: DiffSummaryFile): Promise<readonly ChangeBlock[]> => {
    const { path, oldPath } = row
    const file = oldPath === undefined ? { path } : { path, oldPath }
    const held = diffOf(path)
    const diff = held ?? (await queryClient.fetchQuery(diffFileQuery(client, repoPath, source, file))).files[0]
    return changeBlocksOf(diff ?? row)
  }

  /** The lines that the person is at. */
  function findAnchor(): ChangeAnchor | undefined {
    const selected = selection.current()
    if (selected && rows.some(({ path }) => path === selected.doc.itemId)) {
      const { itemId, side } = selected.doc
      const { start, end } = orderSelection(selected)
      const key = keyOf(itemId)
      if (side !== 'old') return { key, start: start.line, end: end.line }
      const diff = diffOf(itemId)
      const holder = diff && changeBlocksOf(diff).find(({ removed }) => removed && removed.end >= start.line)
      return holder && { key, start: holder.at, end: Math.max(holder.at, holder.through ?? 0) }
    }
    const { scroller } = surface ?? {}
    if (!surface || !scroller || scroller.scrollTop <= 0) return undefined
    const top = findTopLine(scroller, surface.hosts(), ({ doc }) => doc.side !== 'old')
    return top && { key: keyOf(top.itemId), start: top.line, end: top.line - 1 }
  }

  function land({ path }: DiffSummaryFile, blocks: readonly ChangeBlock[], index: number) {
    const { side, start, end } = blocks[index]!
    const doc = { itemId: path, side: side === 'deletions' ? 'old' : 'new' } as const
    const last = surface?.documents(path)
    const length = last?.kind === 'diff' ? (last[doc.side].lineText(end)?.length ?? 0) : 0
    selection.set({ doc, anchor: { line: start, column: 0 }, active: { line: end, column: length } })
    landed.current = { path, index, selection: selection.current() }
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
    const stays = before !== undefined && before.selection === selection.current()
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
      toast.error({ id: 'change-not-read', title, message: errorMessage(err), cause: err })
      return
    }
    if (rows.length === 1 && onEdge(direction)) walk.current.entering = direction
    else announceText(translate('changesOverlay.noMoreChanges'))
  }

  const enter = useEffectEvent(() => {
    const direction = walk.current.entering
    walk.current.entering = undefined
    // What was under way was for files that are no longer shown.
    walk.current.latest++
    if (direction) void step(direction, true)
  })
  useEffect(() => enter(), [rows])
  return (direction) => void step(direction)
}
