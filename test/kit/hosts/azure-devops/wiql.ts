/**
 * Parses a query by recursive descent and runs it over rows in memory. The text is first cut into
 * tokens, and the nested functions then move one shared position through them, so the order of
 * their calls is the grammar itself. Conditions become closures over a row's values, which filter
 * the rows once the whole query has been read. Text is compared in lower case throughout the
 * conditions.
 */
type Values = Record<string, string | number | undefined>
type Test = (values: Values) => boolean

/**
 * Sticky, so each token must begin where the last one ended, and matching stops at the first
 * character that fits none. A doubled quote stays inside its string.
 */
const tokenPattern = /\s*('(?:[^']|'')*'|\[[\w.]+\]|@?\w+|<>|>=|[=(),])/gy

/** Runs the part of WIQL that Orvane writes. Whatever else it meets throws, as it would be refused. */
export function runWiql<Row>(query: string, rows: readonly Row[], valuesOf: (row: Row) => Values, me: string): Row[] {
  const matches = [...query.matchAll(tokenPattern)]
  // Each match includes the blanks before it, so together they give back the query only if nothing
  // was skipped. Blanks at the very end belong to no token and are refused too.
  if (matches.map(([text]) => text).join('') !== query) throw new Error('The query has an unknown character')
  const tokens = matches.map((match) => match[1]!)
  let at = 0
  const take = (word: string) => tokens[at] === word && ++at > 0
  const expect = (...words: string[]) => {
    for (const word of words) if (!take(word)) throw new Error(`Expected ${word} in place of ${tokens[at]}`)
  }

  function field(): string {
    const name = /^\[(.+)\]$/.exec(tokens[at++] ?? '')?.[1]
    // The first row stands for all of them in telling which fields exist. Without rows, any name
    // passes.
    if (!name || (rows[0] && !(name in valuesOf(rows[0])))) throw new Error(`Unknown field ${tokens[at - 1]}`)
    return name
  }

  function value(): string {
    const token = tokens[at++] ?? ''
    if (token === '@Me') return me.toLowerCase()
    if (/^\d+$/.test(token)) return token
    if (!token.startsWith("'")) throw new Error(`Expected a value in place of ${token}`)
    return token.slice(1, -1).replaceAll("''", "'").toLowerCase()
  }

  function comparison(): Test {
    if (take('(')) {
      const inner = alternatives()
      expect(')')
      return inner
    }
    const name = field()
    const read = (values: Values) => String(values[name] ?? '').toLowerCase()
    const operator = tokens[at++]
    if (operator === 'IN') {
      expect('(')
      const wanted = new Set([value()])
      while (take(',')) wanted.add(value())
      expect(')')
      return (values) => wanted.has(read(values))
    }
    const wanted = value()
    if (operator === '=') return (values) => read(values) === wanted
    if (operator === '<>') return (values) => read(values) !== wanted
    // Compared as text, which puts ISO times of the same form in order of time.
    if (operator === '>=') return (values) => read(values) >= wanted
    if (operator !== 'CONTAINS') throw new Error(`Unknown operator ${operator}`)
    // Tags match whole and other fields by part: 'ui' finds the tags 'UI; Build' but not 'Guide',
    // while a title 'Guide' does match.
    return (values) => (name === 'System.Tags' ? read(values).split('; ') : read(values)).includes(wanted)
  }

  function joined(word: string, part: () => Test): Test[] {
    const parts = [part()]
    while (take(word)) parts.push(part())
    return parts
  }
  function conjunction(): Test {
    const parts = joined('AND', comparison)
    return (values) => parts.every((test) => test(values))
  }
  // Each part is a whole conjunction, so AND binds tighter: A OR B AND C reads as A OR (B AND C).
  function alternatives(): Test {
    const parts = joined('OR', conjunction)
    return (values) => parts.some((test) => test(values))
  }

  expect('SELECT', '[System.Id]', 'FROM', 'WorkItems')
  const test = take('WHERE') ? alternatives() : () => true
  expect('ORDER', 'BY')
  const order: { name: string; sign: number }[] = []
  // The direction must be written out, as the token after the field is consumed whatever it is.
  // Anything but DESC sorts upwards.
  do order.push({ name: field(), sign: tokens[at++] === 'DESC' ? -1 : 1 })
  while (take(','))
  // The time is read and dropped, so the rows are searched as they are now.
  if (take('ASOF')) value()
  if (at < tokens.length) throw new Error(`Unexpected ${tokens[at]}`)

  return rows
    .map((row) => ({ row, values: valuesOf(row) }))
    .filter(({ values }) => test(values))
    .sort((a, b) => {
      // The first field in which the two rows differ decides. Rows equal in all of them keep their
      // order, as the sort is stable.
      const decisive = order.find(({ name }) => a.values[name] !== b.values[name])
      if (!decisive) return 0
      return (a.values[decisive.name]! < b.values[decisive.name]! ? -1 : 1) * decisive.sign
    })
    .map(({ row }) => row)
}
