import { EditorSelection, EditorState, type Extension, type Transaction } from '@codemirror/state'
import { EditorView, type Command } from '@codemirror/view'
import { completeCodeFence, findFenceAt } from './code-ranges.ts'
import { composerDecorationState } from './markup-state.ts'
import type { TextRange } from './text-range.ts'

/** Where the caret goes when it moves down from a code block's last line; null on any other line. */
function findCodeExit(view: EditorView): number | null {
  const { main } = view.state.selection
  const { codeRanges } = view.state.field(composerDecorationState)
  const fence = findFenceAt(codeRanges, main.head)
  if (!fence?.close) return null
  const below = view.moveVertically(main, true).head
  return below === main.head || below >= fence.close.from ? fence.to + 1 : null
}

/** Moves the caret from a code block's end to the line below it, which is added when there is none. */
export const leaveCodeBlock: Command = (view) => {
  const { selection, doc } = view.state
  const exit = selection.main.empty ? findCodeExit(view) : null
  if (exit === null) return false
  if (exit <= doc.length) view.dispatch({ selection: { anchor: exit }, scrollIntoView: true })
  else {
    view.dispatch({
      changes: { from: doc.length, insert: '\n' },
      selection: { anchor: exit },
      scrollIntoView: true,
      userEvent: 'input.type',
    })
  }
  return true
}

/**
 * Where the caret goes instead when a space is typed before a space that a link chip follows; null when the space is to
 * be inserted.
 */
export function skipSpaceBeforeChip(transaction: Transaction, linkChips: readonly TextRange[]): number | null {
  const { startState, changes } = transaction
  const { ranges, main } = startState.selection
  if (!transaction.isUserEvent('input.type') || ranges.length !== 1 || !main.empty) return null
  const edits: string[] = []
  changes.iterChanges((from, to, _newFrom, _newTo, inserted) => edits.push(`${from}-${to}:${inserted.toString()}`))
  if (edits.length !== 1 || edits[0] !== `${main.head}-${main.head}: `) return null
  const after = main.head + 1
  const isBeforeChip = linkChips.some(({ from }) => from === after)
  return isBeforeChip && startState.sliceDoc(main.head, after) === ' ' ? after : null
}

const completeFenceOnInput = EditorView.inputHandler.of((view, from, to, text) => {
  if (text !== '`' || from !== to || view.composing) return false
  const completion = completeCodeFence(view.state.doc.toString(), from)
  if (!completion) return false
  view.dispatch({
    changes: { from: completion.replaceFrom, to: from, insert: completion.insert },
    selection: EditorSelection.cursor(completion.caret),
    scrollIntoView: true,
    userEvent: 'input.complete',
  })
  return true
})

const keepOneSpaceBeforeChips = EditorState.transactionFilter.of((transaction) => {
  if (!transaction.docChanged) return transaction
  const { linkChips } = transaction.startState.field(composerDecorationState)
  const caret = linkChips.length > 0 ? skipSpaceBeforeChip(transaction, linkChips) : null
  return caret === null ? transaction : { selection: { anchor: caret }, scrollIntoView: true }
})

export const composerMarkup: Extension = [composerDecorationState, completeFenceOnInput, keepOneSpaceBeforeChips]
