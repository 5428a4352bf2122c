import { parse, printParseErrorCode, type ParseError } from 'jsonc-parser'
import { posix } from 'node:path'
import type { Finding } from '../conflicts/conflict.ts'

export interface Diagnostic extends Pick<Finding, 'category' | 'severity' | 'message'> {
  file: string
  /** From 1. */
  line: number
}

export interface ValidatedScope {
  scope: 'file' | 'set'
  role: 'ours' | 'theirs' | 'result'
  /** What the resolution removes. */
  deleted?: readonly string[]
}

/** Knows what a project's files must be like. With a reason it did not look. */
export interface ProjectValidator {
  validate(
    files: ReadonlyMap<string, string>,
    signal: AbortSignal | undefined,
    scope: ValidatedScope,
  ): Promise<Diagnostic[] | { reason: string }>
}

const allowsComments = (path: string) =>
  /\.(?:jsonc|code-workspace)$/.test(path) ||
  /^(?:[jt]sconfig.*|devcontainer|\.eslintrc|\.babelrc)(?:\.json)?$/.test(posix.basename(path)) ||
  /(?:^|\/)\.vscode\//.test(path)

/** Reads data files, and runs nothing of the repository: what a merge made of its scripts may do anything. */
export const jsonValidator: ProjectValidator = {
  async validate(files) {
    return [...files].flatMap(([file, text]) => {
      const isJson = /\.(?:json|jsonc|webmanifest|code-workspace)$/.test(file)
      return isJson && text.trim() !== '' ? validateJson(file, text) : []
    })
  },
}

function validateJson(file: string, text: string): Diagnostic[] {
  const errors: ParseError[] = []
  const isLenient = allowsComments(file)
  parse(text.replace(/^\uFEFF/, ' '), errors, { disallowComments: !isLenient, allowTrailingComma: isLenient })
  // One mistake makes many more behind it.
  return errors.slice(0, 1).map(({ error, offset }) => ({
    category: 'invalid-json',
    severity: 'error',
    file,
    line: text.slice(0, offset).split('\n').length,
    message: `The JSON can't be read here: ${printParseErrorCode(error)}.`,
  }))
}

export const toFinding = ({ file, line, ...problem }: Diagnostic): Finding => ({
  ...problem,
  tier: 'file',
  location: { file, line },
})
