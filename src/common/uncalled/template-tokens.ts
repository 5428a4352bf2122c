import { LruCache } from '../collections/lru-cache.ts'

export interface TemplateToken {
  key: string
  /** The place of the opening `${`. */
  start: number
  /** Just past the closing brace. */
  end: number
  options: {
    prefix: string | undefined
    suffix: string | undefined
    truncateTo: number | undefined
    collapseWhitespace: boolean
    padDirection: 'left' | 'right'
  }
}

const tokenBody = /^(?:'([^']*)'|(?!')(\W*))(\w*)(?:\|(\d*)([?-]?))?(?:'([^']*)'|(\W*))/
const parsed = new LruCache<string, readonly TemplateToken[]>({ maxEntries: 200 })

/** The tokens of a text such as `${(author|10?)}${' - 'date}`: a prefix, the key, options behind a bar, a suffix. */
export function parseTemplateTokens(template: string): readonly TemplateToken[] {
  const known = parsed.get(template)
  if (known) return known
  const tokens: TemplateToken[] = []
  for (const { 0: whole, 1: body = '', index: start } of template.matchAll(/\$\{([^}]*)\}/g)) {
    const match = tokenBody.exec(body)
    // A quote is never closed.
    if (!match) break
    const [, quotedPrefix, barePrefix, key = '', digits, mark, quotedSuffix, bareSuffix] = match
    tokens.push({
      key,
      start,
      end: start + whole.length,
      options: {
        prefix: quotedPrefix || barePrefix || undefined,
        suffix: quotedSuffix || bareSuffix || undefined,
        truncateTo: digits ? Number(digits) : undefined,
        collapseWhitespace: mark === '?',
        padDirection: mark === '-' ? 'left' : 'right',
      },
    })
  }
  parsed.set(template, tokens)
  return tokens
}
