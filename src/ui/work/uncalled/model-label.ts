/** Words of a label that don't tell which model is meant. */
const genericTokens = new Set(['model', 'models', 'all', 'latest', 'default', 'preview'])
const genericScore = 1

const tokensOf = (text: string): string[] => text.toLowerCase().match(/[a-z]+|\d+(?:\.\d+)*/g) ?? []
const maker = 'claude'
const withoutMaker = (tokens: readonly string[]) => (tokens[0] === maker ? tokens.slice(1) : tokens)

/** Whether all words of the label stand in the model's name, in their order. */
function isNamedBy(tokens: readonly string[], model: readonly string[]): boolean {
  let place = -1
  return tokens.every((token) => (place = model.indexOf(token, place + 1)) !== -1)
}

/** How well the label of a usage window, such as "Opus & Sonnet · weekly", names a model; 0 for another one. */
export function scoreModelLabelMatch(label: string, model: { name: string; id: string } | undefined): number {
  if (!model) return 0
  const names = [model.name, model.id].map(tokensOf)
  const scores = label
    .split(' · ')[0]!
    .split('&')
    .map((alternative) => {
      const whole = tokensOf(alternative)
      const tokens = whole.length > 1 ? withoutMaker(whole) : whole
      if (tokens.length === 0) return 0
      const isMatch = names.some((name) => isNamedBy(whole, name) || isNamedBy(tokens, withoutMaker(name)))
      if (!isMatch) return 0
      return tokens.every((token) => genericTokens.has(token)) ? genericScore : tokens.length
    })
  return Math.max(0, ...scores)
}
