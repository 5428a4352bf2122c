import { parse, printParseErrorCode, type ParseError } from 'jsonc-parser'
import type { ThemeNotice } from './theme-notices.ts'
import { validateThemeFamily, type ThemeError, type ThemeFamily } from './theme-family.ts'

export interface ThemeFileError extends ThemeError {
  file: string
  /** Where the text stops being JSON; line and column count from 1. */
  line?: number
  column?: number
}

export interface ThemeFileReading {
  /** Missing when nothing of the file can be used. */
  family?: ThemeFamily
  /** The file's content as written; comes with `family`. */
  json?: unknown
  errors: ThemeFileError[]
  notices: (ThemeNotice & { file: string })[]
}

/** Loads every theme it can. `file` is the name in the themes folder. */
export function readThemeFile(file: string, text: string): ThemeFileReading {
  const parsed = parseJsonWithComments(text)
  if ('message' in parsed) {
    const { offset, message } = parsed
    const linesBefore = text.slice(0, offset).split('\n')
    const position = { line: linesBefore.length, column: linesBefore.at(-1)!.length + 1 }
    return { errors: [{ file, message, ...position }], notices: [] }
  }
  const { family, errors, notices } = validateThemeFamily(parsed.json)
  return {
    ...(family && { family, json: parsed.json }),
    errors: errors.map((error) => ({ file, ...error })),
    notices: notices.map((notice) => ({ file, ...notice })),
  }
}

function parseJsonWithComments(text: string): { json: unknown } | { message: string; offset: number } {
  const problems: ParseError[] = []
  // Some editors begin a file with a byte order mark; a blank in its place keeps the positions.
  const plain = text.replace(/^\uFEFF/, ' ')
  try {
    const json: unknown = parse(plain, problems, { allowTrailingComma: true, allowEmptyContent: false })
    const [first] = problems
    if (!first) return { json }
    const words = printParseErrorCode(first.error).replaceAll(/(?<=[a-z])(?=[A-Z])/g, ' ')
    return { message: words[0] + words.slice(1).toLowerCase(), offset: first.offset }
  } catch (err) {
    // The parser calls itself for every level, and a file of brackets alone ends its stack.
    if (err instanceof RangeError) return { message: 'Nested too deeply', offset: 0 }
    throw err
  }
}
