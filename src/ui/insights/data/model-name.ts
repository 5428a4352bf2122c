/** Short names of models that people know them by. Any other id stays as it is. */
export function modelDisplayName(model: string): string {
  const [, family, major, minor] = /^claude-([a-z]+)-(\d+)-(\d+)$/.exec(model) ?? []
  if (family) return `${capitalized(family)} ${major}.${minor}`
  if (/^(?:opus|sonnet|haiku|fable)$/.test(model)) return capitalized(model)
  const version = /^gpt-(\d+(?:\.\d+)?)/.exec(model)?.[1]
  return version === undefined ? model : `GPT-${version}`
}

const capitalized = (word: string) => word.charAt(0).toUpperCase() + word.slice(1)
