/** A pattern that any segment of a path can match, or one that is bound to the root folder. */
type IgnoreRule =
  | { kind: 'floating'; matches: (name: string) => boolean }
  | { kind: 'anchored'; literals: string[]; maxDepth: number }

const globCharacter = /[*?[\\]/

/**
 * Turns patterns as in a `.gitignore` into a test for folders, by path relative to the root: true when a floating
 * pattern names a segment of the path, or when the folder lies on the way to what an anchored pattern names.
 */
export function parseIgnorePatterns(
  patterns: readonly string[],
  platform: NodeJS.Platform = process.platform,
): (path: string) => boolean {
  const ignoresCase = platform === 'darwin' || platform === 'win32'
  const comparable = (text: string) => (ignoresCase ? text.toLowerCase() : text)
  const rules = patterns.flatMap((pattern) => parseRule(comparable(pattern)) ?? [])

  return (path) => {
    const segments = comparable(path).split('/').filter(Boolean)
    return rules.some((rule) => {
      if (rule.kind === 'floating') return segments.some(rule.matches)
      return (
        segments.length < rule.maxDepth &&
        rule.literals.every((literal, depth) => depth >= segments.length || literal === segments[depth])
      )
    })
  }
}

function parseRule(pattern: string): IgnoreRule | undefined {
  const text = pattern.trim()
  if (text === '' || /^[#!]/.test(text)) return undefined
  const isAnchored = text.startsWith('/')
  const path = text.replace(/^\/+|\/+$/g, '')
  const rest = path.replace(/^(?:\*\*\/)+/, '')
  if (rest === '' || rest === '**') return undefined

  const segments = rest.split('/')
  if (rest !== path || (!isAnchored && segments.length === 1)) {
    const name = segments[0]!
    return name === '' || name === '**' ? undefined : { kind: 'floating', matches: nameMatcher(name) }
  }
  const firstGlob = segments.findIndex((segment) => globCharacter.test(segment))
  return {
    kind: 'anchored',
    literals: firstGlob === -1 ? segments : segments.slice(0, firstGlob),
    maxDepth: segments.includes('**') ? Infinity : segments.length,
  }
}

type CharacterTest = (character: string) => boolean

/**
 * Matches one name by git's rules for `*`, `?`, `[…]` and backslashes. A regular expression would do it in fewer lines,
 * but the patterns come with the repository, and one with many stars could keep it busy for ever.
 */
function nameMatcher(glob: string): (name: string) => boolean {
  const parts = parseGlob(glob)
  return (name) => {
    const characters = Array.from(name)
    let part = 0
    let at = 0
    let lastStar: { part: number; at: number } | undefined
    while (at < characters.length) {
      const test = parts[part]
      if (test === '*') {
        lastStar = { part, at }
        part++
      } else if (test?.(characters[at]!)) {
        part++
        at++
      } else if (lastStar) {
        // The last star takes one character more; earlier ones need no second thought.
        lastStar.at++
        part = lastStar.part + 1
        at = lastStar.at
      } else {
        return false
      }
    }
    return parts.slice(part).every((rest) => rest === '*')
  }
}

function parseGlob(glob: string): ('*' | CharacterTest)[] {
  const tokens = glob.matchAll(/\*+|\?|\[(?<negated>[!^]?)(?<set>\]?(?:\\.|[^\]\\])*)\]|\\?(?<literal>.)/gsu)
  return Array.from(tokens, ({ 0: token, groups }) => {
    if (token.startsWith('*')) return '*'
    if (token === '?') return () => true
    const { negated, set, literal } = groups!
    if (set === undefined) return (character) => character === literal
    const isInSet = parseCharacterSet(set)
    return negated ? (character) => !isInSet(character) : isInSet
  })
}

function parseCharacterSet(set: string): CharacterTest {
  const ranges = Array.from(set.matchAll(/\\?(.)(?:-\\?(.))?/gsu), ([, from, to]) => ({ from: from!, to: to ?? from! }))
  return (character) => ranges.some(({ from, to }) => from <= character && character <= to)
}
