/*
 * Reads the two small languages of Bitbucket's lists: `q`, which becomes a test for one record,
 * and `fields`, which trims an answer to the named paths. The parser cuts the text into tokens and
 * descends from OR to AND to single comparisons, all moving one shared position forward.
 */
import { recordOf } from '#common/json/read.ts'

type Test = (record: unknown) => boolean

/**
 * Sticky, so matching stops at the first character that fits no token. The parser then notices
 * that the joined matches fall short of the query.
 */
const tokenPattern = /\s*("(?:[^"\\]|\\.)*"|[\w.]+|[=~(),])/gy

/** Every value at a dotted path; a list on the way stands for each of its entries. */
function valuesAt(record: unknown, [name, ...rest]: string[]): unknown[] {
  // With `reviewers.name`, a list of two reviewers gives both names, and an empty list gives no
  // values, so no comparison on it holds.
  if (Array.isArray(record)) return record.flatMap((entry) => valuesAt(entry, name ? [name, ...rest] : []))
  return name === undefined ? [record] : record ? valuesAt(recordOf(record)?.[name], rest) : []
}

/** The `q` of a list. A text that breaks the language throws. */
export function parseBitbucketQuery(query: string): Test {
  const matches = [...query.matchAll(tokenPattern)]
  if (matches.map(([text]) => text).join('') !== query) throw new Error('Invalid filter query expression')
  const tokens = matches.map((match) => match[1]!)
  let at = 0
  const take = (word: string) => tokens[at] === word && ++at > 0
  const expect = (word: string) => {
    if (!take(word)) throw new Error(`Expected ${word} in place of ${tokens[at]}`)
  }
  const value = () => {
    const token = tokens[at++] ?? ''
    if (!/^("|\d+$)/.test(token)) throw new Error(`Expected a value in place of ${token}`)
    // Numbers stay text, as record values are turned into text too: `id = 12` matches the number
    // 12.
    return token.startsWith('"') ? token.slice(1, -1).replace(/\\(.)/g, '$1') : token
  }
  const joined = <T>(word: string, part: () => T) => {
    const parts = [part()]
    while (take(word)) parts.push(part())
    return parts
  }

  function comparison(): Test {
    if (take('(')) {
      const inner = alternatives()
      expect(')')
      return inner
    }
    const path = tokens[at++]!.split('.')
    const some = (fits: (text: string) => boolean) => (record: unknown) => valuesAt(record, path).map(String).some(fits)
    if (take('~')) {
      const part = value().toLowerCase()
      return some((text) => text.toLowerCase().includes(part))
    }
    if (take('=')) {
      const wanted = value()
      return some((text) => text === wanted)
    }
    expect('IN')
    expect('(')
    const wanted = joined(',', value)
    expect(')')
    return some((text) => wanted.includes(text))
  }

  function alternatives(): Test {
    // AND binds tighter: `a = 1 OR b = 2 AND c = 3` becomes [[a], [b, c]], and one group must hold
    // in full.
    const parts = joined('OR', () => joined('AND', comparison))
    return (record) => parts.some((tests) => tests.every((test) => test(record)))
  }

  const test = alternatives()
  if (at < tokens.length) throw new Error(`Unexpected ${tokens[at]}`)
  return test
}

/** Keeps only the dotted paths, as a `fields` without a plus does. */
export function pickFields(record: unknown, paths: string[][]): unknown {
  if (Array.isArray(record)) return record.map((entry) => pickFields(entry, paths))
  // A path that ends here keeps everything below it, even if a longer path goes on.
  if (!record || paths.some((path) => path.length === 0)) return record
  // Grouping by first name merges `values.id` and `values.title` into one `values` with both
  // fields.
  const byName = Object.groupBy(paths, ([name]) => name!)
  return Object.fromEntries(
    Object.entries(byName).map(([name, below]) => [
      name,
      pickFields(
        recordOf(record)?.[name],
        below!.map((path) => path.slice(1)),
      ),
    ]),
  )
}
