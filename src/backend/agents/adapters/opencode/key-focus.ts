import type { KeyFocusReader } from '../shared/key-focus.ts'

/** The lower edge of OpenCode's input box. */
const boxEdge = /^\s*╹▀{8}/
/** The title of a picker. Pickers lie over the conversation, and their title ends with the key that closes them. */
const pickerTitle = /\S {6,}esc$/
const question = /Allow once\s+Allow always\s+Reject|⇆ select|\b(enter (confirm|submit)|esc dismiss)\b/
const maxQuestionLines = 6

export const readKeyFocus: KeyFocusReader = (screen) => {
  const lines = screen.map((line) => line.trimEnd())
  if (lines.some((line) => pickerTitle.test(line))) return 'dialog'
  if (lines.some((line) => boxEdge.test(line))) return 'line'
  const last = lines.filter((line) => /[^\s┃]/.test(line)).slice(-maxQuestionLines)
  return question.test(last.join('\n')) ? 'dialog' : 'unknown'
}
