/** The JQL that Orvane writes, read strictly: whatever else a query holds is a syntax error, as a broken quote would be. */

export interface JqlRow {
  /**
   * Holds both the id and the key, as a query may name a project by either.
   */
  project: string[]
  assignee: string | undefined
  creator: string | undefined
  comments: string[]
  isDone: boolean
}

export interface JqlQuery {
  matches: (row: JqlRow) => boolean
  /**
   * The projects named in the query, gathered while parsing, so that the caller can refuse unknown
   * ones before it matches any row.
   */
  projects: string[]
  order: { field: string; isDescending: boolean }
}

export function parseJql(jql: string, currentUser: string): JqlQuery {
  // Any other character becomes a token of its own. A quote that isn't closed thus ends up as a
  // lone `"`, which no rule accepts.
  const tokens: string[] = jql.match(/"(?:\\.|[^"\\])*"|currentUser\(\)|!=|\w+|\S/g) ?? []
  const projects: string[] = []
  // Takes the next token only if it is the given word; otherwise the list stays as it is and
  // another rule can try.
  const accept = (word: string) => tokens[0] === word && Boolean(tokens.shift())
  const expect = (...words: string[]) => {
    if (!words.every(accept)) throw new Error(`Error in the JQL Query: unexpected '${tokens[0]}' in ${jql}`)
  }
  const unquote = (text = '') => {
    if (!/^".*"$/s.test(text)) throw new Error(`Error in the JQL Query: ${text} is not a value`)
    return text.slice(1, -1).replace(/\\(.)/g, '$1')
  }
  const value = () => (accept('currentUser()') ? currentUser : unquote(tokens.shift()))
  const list = <Item>(separator: string, read: () => Item) => {
    const items = [read()]
    while (accept(separator)) items.push(read())
    return items
  }

  // Reads one condition from the front of `tokens` and returns its test. Parentheses call it again
  // for each way, so groups can be nested.
  function clause(): JqlQuery['matches'] {
    if (accept('(')) {
      const ways = list('OR', clause)
      expect(')')
      return (row) => ways.some((way) => way(row))
    }
    if (accept('project')) {
      expect('in', '(')
      projects.push(...list(',', value))
      expect(')')
      return (row) => row.project.some((name) => projects.includes(name))
    }
    if (accept('statusCategory')) {
      const isDone = accept('=')
      expect(...(isDone ? [] : ['!=']), 'Done')
      return (row) => row.isDone === isDone
    }
    if (accept('comment')) {
      expect('~')
      // The phrase is quoted twice, once for JQL and once for the text search: `"\"a b\""` becomes
      // `"a b"`, then `a b`. A phrase quoted only once throws.
      const phrase = unquote(value())
      return (row) => row.comments.some((comment) => comment.includes(phrase))
    }
    const field = accept('creator') ? 'creator' : (expect('assignee'), 'assignee')
    expect('=')
    const user = value()
    return (row) => row[field] === user
  }

  const clauses = list('AND', clause)
  // The order is required; a query that ends after its conditions throws here.
  expect('ORDER', 'BY')
  const order = { field: tokens[0] ?? '', isDescending: tokens[1] === 'DESC' }
  return { matches: (row) => clauses.every((test) => test(row)), projects, order }
}
