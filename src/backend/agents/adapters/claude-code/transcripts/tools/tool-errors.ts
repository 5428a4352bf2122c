/**
 * Sorts the text of a failed tool call into a small set of kinds by testing its beginning against
 * ordered patterns.
 */
const searchedChars = 200

/** The kinds of tool errors; the first rule that matches wins. */
const rules = [
  ['command_failed', /^Exit code \d/],
  ['rejected', /^(The user doesn't want to proceed|Permission denied|Permission for this action was denied|Blocked:)/],
  ['interrupted', /^(\[Request interrupted|Claude stopped this tool call before it ran)/],
  ['invalid_input', /MCP error -32602|InputValidationError|Invalid arguments for tool|Input validation error/],
  ['invalid_input', /No such tool available|File has not been read yet/],
  ['not_found', /^(File|Path|Directory) does not exist/],
  ['timeout', /\b(TimeoutError|timed out)\b/],
] as const

export const withoutErrorMarkup = (text: string) => text.replace(/<\/?tool_use_error>/g, '').trim()

export function classifyToolError(text: string): (typeof rules)[number][0] | 'other' {
  // The markup is removed before the cut, because patterns anchored with `^` would miss a text
  // that begins with the tag. Words past the limit don't count.
  const start = withoutErrorMarkup(text).slice(0, searchedChars)
  return rules.find(([, pattern]) => pattern.test(start))?.[0] ?? 'other'
}
