import { StringDelimiterIterator } from '#common/collections/iterators.ts'

/** Nothing for a word that git would not read as a boolean. */
export function parseGitBoolean(value: string | undefined): boolean | undefined {
  const word = value?.trim().toLowerCase()
  if (word === undefined) return undefined
  if (/^-?\d+$/.test(word)) return Number(word) !== 0
  if (word === 'true' || word === 'yes' || word === 'on') return true
  return word === 'false' || word === 'no' || word === 'off' || word === '' ? false : undefined
}

/** The output of `git config --null`: every key with its values in order. A key without a value reads "true". */
export function parseConfigListing(output: string): Map<string, string[]> {
  const listing = new Map<string, string[]>()
  for (const record of new StringDelimiterIterator(output, '\0')) {
    const end = record.indexOf('\n')
    const [key, value] = end === -1 ? [record, 'true'] : [record.slice(0, end), record.slice(end + 1)]
    listing.set(key, [...(listing.get(key) ?? []), value])
  }
  return listing
}

/** Takes the value that counts for each key: the last of several. */
export const lastValues = (listing: ReadonlyMap<string, string[]>): Map<string, string> =>
  new Map(Array.from(listing, ([key, values]) => [key, values.at(-1)!]))

export const parseConfigValues = (output: string): Map<string, string> => lastValues(parseConfigListing(output))

/** As git lists it: section and variable in lower case, the subsection between them as it is. */
export const normalizeConfigKey = (key: string): string => key.replace(/^[^.]*|[^.]*$/g, (part) => part.toLowerCase())

/** `branch.<name>.<field>`; the name may hold dots. */
export function splitBranchKey(key: string): { branch: string; field: string } | undefined {
  const [, branch, field] = /^branch\.(.+)\.([^.]+)$/s.exec(key) ?? []
  return branch && field ? { branch, field } : undefined
}

/**
 * The values of a file that holds only keys of branches, as git itself writes them. Nothing for any other file: quotes,
 * comments and includes are for git to read.
 */
export function parsePlainBranches(text: string): Map<string, string> | undefined {
  const values = new Map<string, string>()
  let branch: string | undefined
  for (const line of text.split('\n')) {
    const [, name] = /^\[branch "([^"\\]+)"\]$/.exec(line) ?? []
    const [, field, value] = /^\t([a-z][a-z\d-]*) = ([^\s"\\#;]+)$/i.exec(line) ?? []
    if (name) branch = name
    else if (branch && field && value) values.set(`branch.${branch}.${field.toLowerCase()}`, value)
    else if (line) return undefined
  }
  return values
}
