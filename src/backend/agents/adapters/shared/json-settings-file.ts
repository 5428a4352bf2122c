import { applyEdits, modify, parse, type FormattingOptions, type ParseError } from 'jsonc-parser'
import { isRecord, type JsonRecord } from '#common/json/read.ts'
import { readOutsideText } from '#backend/foundation/files/outside-files.ts'
import { unlessMissing } from '#backend/foundation/files/error-codes.ts'
import { noOpenerThanItIs } from './file-mode.ts'
import { resolveSymbolicLinks } from './symbolic-links.ts'
import { replaceFile } from '#backend/foundation/files/replace-file.ts'

export interface JsonFileOptions {
  /** The mode of a file that is written. */
  mode: number
  /** The file may contain comments. */
  jsonc?: boolean
}

/** A change of one member, which is given by the names on the way to it. Without a value, the member is removed. */
export interface JsonFileEdit {
  path: string[]
  value?: unknown
}

const formattingOptions: FormattingOptions = { insertSpaces: true, tabSize: 2, eol: '\n' }
const writes = new Map<string, Promise<unknown>>()

/**
 * Reads a settings file; a missing or empty one gives an empty record. Fails when the file holds anything but an
 * object.
 */
export async function readJsonFile(path: string, options: Pick<JsonFileOptions, 'jsonc'>): Promise<JsonRecord> {
  return parseFile(path, await readText(path), options)
}

/**
 * Changes single members of a file that an agent program writes too: it is read right before, and the rest of it stays
 * as it is, comments and all. `plan` gets what the file holds and fails to refuse the change; `check` sees the result.
 */
export async function editJsonFile(
  path: string,
  options: JsonFileOptions,
  plan: (file: JsonRecord) => JsonFileEdit[],
  check?: (file: JsonRecord) => void,
): Promise<void> {
  const target = resolveSymbolicLinks(path)
  const before = writes.get(target)
  const write = (async () => {
    await before?.catch(() => {})
    let text = await readText(target)
    for (const edit of plan(parseFile(path, text, options))) {
      text = applyEdits(text, modify(text, edit.path, edit.value, { formattingOptions }))
    }
    check?.(parseFile(path, text, options))
    await replaceFile(target, text.endsWith('\n') ? text : `${text}\n`, await noOpenerThanItIs(target, options.mode))
  })()
  writes.set(target, write)
  try {
    await write
  } finally {
    if (writes.get(target) === write) writes.delete(target)
  }
}

const readText = async (path: string) => (await unlessMissing(readOutsideText(path))) ?? ''

function parseFile(path: string, text: string, { jsonc = false }: Pick<JsonFileOptions, 'jsonc'>): JsonRecord {
  if (text.trim() === '') return {}
  const errors: ParseError[] = []
  const file: unknown = parse(text, errors, { disallowComments: !jsonc, allowTrailingComma: jsonc })
  if (errors.length > 0 || !isRecord(file)) throw new Error(`${path} is not valid JSON. Correct it, then try again.`)
  return file
}
