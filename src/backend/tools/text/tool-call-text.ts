/*
 * Folds the updates of one tool call into a single view and renders that view as text. A caller
 * starts from an empty view, applies the updates to it in the order in which they came, and
 * renders at the end; applying changes the view in place, rendering leaves it alone. Title, kind,
 * status, result and exit code hold the latest value, while terminal output piles up.
 */
import { stripVTControlCharacters } from 'node:util'
import { textOf, type JsonRecord } from '#common/json/read.ts'
import { clipText } from '#common/text/clip-text.ts'
import type { DetailLevel } from '../transcript-reader/transcript-pages.ts'
import { contentBlockText } from './content-blocks.ts'
import { cleanLine } from './event-texts.ts'
import { membersOf } from './members.ts'

/** What is known about a tool call after all its updates. */
export interface ToolCallView {
  title: string
  kind: string | null
  status: string | null
  /** The terminal output in the order in which it arrived. */
  outputChunks: string[]
  resultParts: string[]
  /** The parts of the result that only stand for an embedded terminal. */
  terminalMarkers: string[]
  exitCode?: number
}

const defaultTitle = 'Tool call'
const maxJoinedLength = 200_000
const maxWholeBodyLength = 2000
const cutBodyLength = 1500
const cutMarker = '[… cut; read with detail "raw" for all of it]'

export const emptyToolCallView = (): ToolCallView => ({
  title: '',
  kind: null,
  status: null,
  outputChunks: [],
  resultParts: [],
  terminalMarkers: [],
})

export function applyToolCallUpdate(view: ToolCallView, update: JsonRecord): void {
  view.title = textOf(update.title) ?? view.title
  view.kind = textOf(update.kind) ?? view.kind
  view.status = textOf(update.status) ?? view.status
  // New content replaces the whole earlier result, and an update without a content list leaves it
  // standing.
  if (Array.isArray(update.content)) {
    const parts = update.content.map(membersOf)
    view.resultParts = parts.map(resultPartText)
    // Made with the same function as the result parts, because rendering finds the markers among
    // them by equal text.
    view.terminalMarkers = parts.filter(({ type }) => type === 'terminal').map(resultPartText)
  }
  const meta = membersOf(update._meta)
  // Where an update has both members, only the delta is read. Either one is appended, never put in
  // place of earlier output.
  const output = textOf(membersOf(meta.terminal_output_delta ?? meta.terminal_output).data)
  if (output) view.outputChunks.push(output)
  const { exit_code: exitCode } = membersOf(meta.terminal_exit)
  if (typeof exitCode === 'number') view.exitCode = exitCode
}

function resultPartText(part: JsonRecord): string {
  if (part.type === 'terminal') return `[terminal ${textOf(part.terminalId) ?? ''}]`
  if (part.type !== 'diff') return contentBlockText(part.content)
  const path = textOf(part.path) ?? 'a file'
  // Any string as `oldText`, even an empty one, means that the file was there before. Only the new
  // text is shown.
  return `[${typeof part.oldText === 'string' ? 'changed' : 'created'} ${path}]\n${textOf(part.newText) ?? ''}`
}

/** Renders a tool call as text. `cut` says that the body was too long even for `raw`. */
export function renderToolCallText(view: ToolCallView, detail: DetailLevel): { text: string; cut: boolean } {
  const kind = cleanLine(view.kind ?? '')
  const header = [cleanLine(view.title) || defaultTitle, kind && `kind: ${kind}`, cleanLine(view.status ?? '')]
    .filter(Boolean)
    .join(' — ')
  const output = view.outputChunks.join('')
  // Real output takes the place of the terminal markers. Without output they stay, as the only
  // trace of the terminal.
  const parts = output
    ? [...view.resultParts.filter((part) => !view.terminalMarkers.includes(part)), output]
    : [...view.resultParts]
  // Exit code 0 adds nothing, just like a missing one.
  if (view.exitCode) parts.push(`[exit code: ${view.exitCode}]`)
  const joined = parts.join('\n')
  // Tells of the 200,000 limit alone; the shortening of a long body further down doesn't set it.
  const cut = joined.length > maxJoinedLength
  const body = stripVTControlCharacters(clipText(joined, maxJoinedLength)).replaceAll('\r\n', '\n').trim()
  if (!body) return { text: header, cut }
  // A body of 2000 characters stays whole, while one of 2001 is clipped to 1500 and gets the
  // marker, so a cut saves at least 500 characters before the marker.
  const isWhole = detail === 'raw' || body.length <= maxWholeBodyLength
  return { text: `${header}\n${isWhole ? body : `${clipText(body, cutBodyLength)}\n${cutMarker}`}`, cut }
}
