const pasteStart = '\x1b[200~'
const pasteEnd = '\x1b[201~'

/**
 * Removes control characters from a text, which may come from anybody: in a terminal, such a character would be a key,
 * and could end the paste or answer a dialog.
 */
export const stripControlCharacters = (text: string): string =>
  text.replace(/\r\n?/g, '\n').replace(/[^\P{Cc}\n\t]/gu, '')

/** The bytes that put a text on a program's input line without submitting it. */
export function toTypedText(text: string, takesPastes: boolean): string {
  const plain = stripControlCharacters(text)
  // Outside a paste a line feed submits, and a tab completes.
  return takesPastes ? `${pasteStart}${plain}${pasteEnd}` : plain.replace(/[\n\t]/g, ' ')
}

/** Whether the output leaves the program taking bracketed pastes; undefined when it doesn't say. */
export function readPasteMode(output: string): boolean | undefined {
  if (!output.includes('2004')) return undefined
  // oxlint-disable-next-line no-control-regex -- the sequence begins with one
  const last = [...output.matchAll(/\x1b\[\?(?:\d+;)*2004(?:;\d+)*([hl])/g)].at(-1)
  return last && last[1] === 'h'
}

export interface LineScan {
  line: 'empty' | 'text'
  inPaste: boolean
}

export const emptyLineScan: LineScan = { line: 'empty', inPaste: false }

// oxlint-disable-next-line no-control-regex -- keys are control characters
const keys = /\x1b\[[0-?]*[ -/]*[@-~]?|\x1bO.?|\x1b.?|./gsy
const [shift, control, capsLock, numLock] = [1, 4, 64, 128]

/** Finds the Enter that submits a prompt among what a person types. */
export function scanTypedInput(state: LineScan, data: string): LineScan & { submittedPrompt: boolean } {
  let { line, inPaste } = state
  let submittedPrompt = false
  for (const [key] of data.matchAll(keys)) {
    if (key === pasteStart || key === pasteEnd) {
      inPaste = key === pasteStart
      continue
    }
    const effect = inPaste ? 'text' : effectOf(key)
    if (effect === 'submit') submittedPrompt ||= line === 'text'
    if (effect) line = effect === 'text' ? 'text' : 'empty'
  }
  return { line, inPaste, submittedPrompt }
}

function effectOf(key: string): 'text' | 'submit' | 'clear' | undefined {
  if (key === '\r') return 'submit'
  if (key === '\x03' || key === '\x15') return 'clear'
  if (!key.startsWith('\x1b')) return isPrintable(key.charCodeAt(0)) ? 'text' : undefined

  const [, codeText, modifierText = '1', event] = /^.\[(\d+)[\d:]*(?:;(\d+)(?::(\d))?)?(?:;[\d:]*)?u$/.exec(key) ?? []
  if (!codeText || event === '3') return undefined
  const code = Number(codeText)
  const modifiers = (Number(modifierText) - 1) & ~(capsLock | numLock)
  if (modifiers === control) return 'cu'.includes(String.fromCharCode(code)) ? 'clear' : undefined
  if (modifiers === 0 && code === 13) return 'submit'
  const isFunctionKey = code >= 0xe0_00 && code <= 0xf8_ff
  return (modifiers & ~shift) === 0 && isPrintable(code) && !isFunctionKey ? 'text' : undefined
}

const isPrintable = (code: number) => code >= 32 && code !== 127
