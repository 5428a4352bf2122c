/*
 * Reduces a shell command's result block, and the structured response beside it, to one output
 * text and an exit code. The sources are tried in order: separate stdout and stderr, an execution
 * record, plain text, then a list of text blocks. The exit code starts as 0, or as undefined for
 * an error, and later steps fill it in or clear it.
 */
import { isText } from '#common/json/checks.ts'
import { finiteNumberOf, listOf, recordOf, type JsonRecord } from '#common/json/read.ts'
import { withoutErrorMarkup } from './tool-errors.ts'

export interface CommandResult {
  output: string
  exitCode: number | undefined
  interrupted: boolean
}

/**
 * Whatever isn't a non-empty string is dropped, so callers can pass `condition && text` directly.
 */
const joinLines = (...texts: unknown[]) => texts.filter((text) => isText(text) && text !== '').join('\n')

/** The output and exit code of a command; undefined for a result that is more than text, such as an image. */
export function commandResultOf({ content, is_error }: JsonRecord, structured: JsonRecord): CommandResult | undefined {
  const { stdout, stderr, isImage, backgroundTaskId, persistedOutputPath: path, persistedOutputSize } = structured
  const result: CommandResult = { output: '', exitCode: is_error ? undefined : 0, interrupted: false }
  const execution = recordOf(content)
  if (isText(stdout) && isText(stderr) && !isImage && !backgroundTaskId) {
    const total = typeof persistedOutputSize === 'number' ? ` (${persistedOutputSize} bytes total)` : ''
    result.interrupted = Boolean(structured.interrupted)
    result.output = joinLines(
      stdout,
      stderr,
      result.interrupted && '[Command was aborted before completion]',
      isText(path) && `[Output truncated${total}: full output saved to ${path}]`,
    )
    // Without this the initial 0 would claim success for these commands.
    if (result.interrupted || structured.returnCodeInterpretation !== undefined) result.exitCode = undefined
  } else if (execution?.type === 'bash_code_execution_result') {
    result.output = joinLines(execution.stdout, execution.stderr)
    result.exitCode = finiteNumberOf(execution.return_code)
  } else if (isText(content)) {
    result.output = content
  } else if (Array.isArray(content)) {
    const texts = listOf(content).map((block) => recordOf(block)?.text)
    if (texts.length === 0 || !texts.every(isText)) return undefined
    result.output = texts.join('\n')
  }
  // For an error whose output begins "Exit code 3" this yields "3"; `??=` below keeps a code that
  // the execution record already gave.
  const stated = is_error ? /^Exit code (\d+)/.exec(withoutErrorMarkup(result.output))?.[1] : undefined
  if (stated) result.exitCode ??= Number(stated)
  if (backgroundTaskId) result.exitCode = undefined
  return result
}
