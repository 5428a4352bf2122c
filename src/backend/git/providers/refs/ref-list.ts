import { timedListParse } from '#backend/git/parsers/timed-parse.ts'
import { headsPrefix, remotesPrefix, replacePrefix, tagsPrefix } from '#backend/git/records/ref-names.ts'
import type { RefRecord } from '#backend/git/records/ref-record.ts'

export type RefList = readonly RefRecord[]

/** No ref holds a NUL, nor the path of a worktree. */
const separators = { record: '\0\x1e', field: '\0\x1d' }

/** For `git for-each-ref`. A field whose placeholder is empty is left out of the format and of the records. */
export function createRefParser<Parsed>(fields: Record<keyof Parsed, string>) {
  const included = Object.entries<string>(fields).filter(([, placeholder]) => placeholder)
  const readRecord = (record: string) => {
    const values = record.split(separators.field).slice(0, -1)
    return Object.fromEntries(included.slice(0, values.length).map(([key], at) => [key, values[at]])) as Parsed
  }
  return {
    arguments: [`--format=%00%1e${included.map(([, placeholder]) => `${placeholder}%00%1d`).join('')}`],
    separators,
    parse: (output: string): Parsed[] =>
      timedListParse('Git.RefParser.parse', 'records', output, (text) =>
        text.split(separators.record).filter(Boolean).map(readRecord),
      ),
  }
}

/** The commit that a ref denotes. */
export const tipOf = (record: RefRecord): string => record.peeledObjectname || record.objectname

const indexes = new WeakMap<RefList, Map<string, RefRecord>>()

/** Finds a ref by its full name. */
export const getRef = (refs: RefList, fullName: string): RefRecord | undefined =>
  indexes.getOrInsertComputed(refs, () => new Map(refs.map((record) => [record.name, record]))).get(fullName)

/** The branches that a name can denote, the local one first. */
export const branchRefsOf = (name: string): string[] =>
  name.startsWith('refs/') ? [name] : [headsPrefix + name, remotesPrefix + name]

/** Finds a ref by its full or its short name. Unlike git, it prefers a branch to a tag of the same name. */
export function findRef(refs: RefList, name: string): RefRecord | undefined {
  return [...branchRefsOf(name), tagsPrefix + name].map((ref) => getRef(refs, ref)).find(Boolean)
}

export function getRefTip(refs: RefList, name: string): string | undefined {
  const record = findRef(refs, name)
  return record && tipOf(record)
}

export interface RefListSummary {
  /** The branches that are checked out in some worktree; absent when git can't tell. */
  checkedOut: ReadonlySet<string> | undefined
  checkedOutTips: ReadonlySet<string>
  /** Changes whenever a replacement ref does, and with it every answer about history. */
  replaced: string
}

const summaries = new WeakMap<RefList, RefListSummary>()

/** Sums the list up. The same list gives the same object. */
export function summarizeRefList(refs: RefList): RefListSummary {
  return summaries.getOrInsertComputed(refs, () => {
    const heads = refs.filter(({ name }) => name.startsWith(headsPrefix))
    const isKnown = heads.every(({ worktreePath }) => worktreePath !== undefined)
    const checkedOut = isKnown ? heads.filter(({ worktreePath }) => worktreePath) : []
    const replacements = refs.filter(({ name }) => name.startsWith(replacePrefix))
    return {
      checkedOut: isKnown ? new Set(checkedOut.map(({ name }) => name)) : undefined,
      checkedOutTips: new Set(checkedOut.map(({ objectname }) => objectname)),
      replaced: replacements
        .map(({ name, objectname }) => `${name}\0${objectname}`)
        .sort()
        .join('\n'),
    }
  })
}
