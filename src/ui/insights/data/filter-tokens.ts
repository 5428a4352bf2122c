/** What the person narrows the insights to, as `DIMENSION:VALUE`. A value may hold colons. */
export const filterDimensions = ['adapter', 'model', 'repo', 'task'] as const
export type FilterDimension = (typeof filterDimensions)[number]

export const filterToken = (dimension: FilterDimension, value: string): string => `${dimension}:${value}`

export function parseFilterToken(token: string): { dimension: FilterDimension; value: string } | null {
  const at = token.indexOf(':')
  const dimension = filterDimensions.find((name) => name === token.slice(0, at))
  return dimension && at < token.length - 1 ? { dimension, value: token.slice(at + 1) } : null
}

/** Several values of one dimension widen it, and dimensions narrow each other. Tokens of no known dimension are left out. */
export function filtersOfTokens(tokens: readonly string[]): Record<string, string[]> {
  const filters: Record<string, string[]> = {}
  for (const token of tokens) {
    const parsed = parseFilterToken(token)
    if (parsed) (filters[parsed.dimension] ??= []).push(parsed.value)
  }
  return filters
}

export const toggleToken = (tokens: readonly string[], token: string): string[] =>
  tokens.includes(token) ? tokens.filter((each) => each !== token) : [...tokens, token]
