/*
 * Works out what the term at the caret may become, as a list of edits that the caller can apply to
 * the text. The term decides the route: with no term there are keys on request, a bare word is
 * matched against keys and values, and a term with a key gets that key's values or its fixed
 * words. Values come from the groups of the filter source and are rendered by the same code that
 * writes filters as text, so a suggestion reads as the query would. Nothing here changes the text
 * or keeps state between calls.
 */
import type { TaskQueryContext } from '#common/task-query/context.ts'
import { queryTermAt, type QueryTerm } from '#common/task-query/query-term.ts'
import { renderFilterTokens } from '#common/task-query/render.ts'
import { scopedKey } from '#common/task-query/tokens.ts'
import { findFacet, todoFields, vocabularies } from '#common/task-query/vocabulary.ts'
import type { Translator } from '#contract/messages/translator.ts'
import { fullGroupLabel, optionLabel, optionToken, type FilterGroup } from '../facet-groups.ts'
import type { FilterSource } from '../use-filter-source.ts'

export interface QuerySuggestion {
  id: string
  kind: 'exclude' | 'key' | 'value'
  label: string
  /** How a key is written. */
  detail?: string
  count?: number
  color?: string | null
  /** An exclusion without one leads to all that can be excluded. */
  facet?: string
  /** What it writes, and over what. */
  edit: { from: number; to: number; insert: string }
}

interface AskedAt {
  text: string
  caret: number
  /** The person has asked for them, also where nothing is typed yet. */
  isRequested: boolean
}

/**
 * Cuts the lists that hold option values. Keys offered without a term and fixed words are returned
 * whole.
 */
const mostSuggestions = 10
/** One letter fits too many values to be of help. */
const shortestValueSearch = 2

/**
 * Adds a space so that the next term can be typed at once, unless whitespace already follows. At
 * the end of the text there is no next character, so the space is added.
 */
const finished = (insert: string, text: string, to: number) => (/\s/.test(text[to] ?? '') ? insert : `${insert} `)
/**
 * Takes one quote off either end, so a value still being quoted, such as `"web sh`, is searched as
 * `web sh`.
 */
const bare = (typed: string) => typed.replace(/^"|"$/g, '').toLowerCase()

/** One of the text's words begins so. */
function hasWord(text: string, wanted: string): boolean {
  // Goes on past hits inside a word: for `door` in `outdoor door` the hit at 3 follows a letter,
  // and the one at 8 counts. An empty search is found at 0 and so matches every text.
  for (let at = text.indexOf(wanted); at >= 0; at = text.indexOf(wanted, at + 1)) {
    if (at === 0 || !/[\p{L}\p{N}]/u.test(text[at - 1]!)) return true
  }
  return false
}

interface KeyWord {
  head: string
  label: string
}

/** How a query writes the name of a group, as `repo` or `label@github`. Nothing where only other words can say it. */
function headOf({ key }: Pick<FilterGroup, 'key'>, { segment }: TaskQueryContext): string | undefined {
  // `label@github` splits into facet and scope; `repo` has no scope, and its key is written
  // without one.
  const [facet = '', scope] = key.split('@')
  const head = findFacet(segment, facet)?.head
  return head && scopedKey(head, scope)
}

/** The words before a colon that this list takes, with what they mean. */
function keyWords(t: Translator, { context, groups }: FilterSource): KeyWord[] {
  const ofGroups = groups().flatMap((group) => {
    // A flag is written as a word, as in `is:starred`, so it has no key to offer.
    const head = group.isFlag ? undefined : headOf(group, context)
    return head ? [{ head, label: fullGroupLabel(group) }] : []
  })
  if (context.segment !== 'tasks') return ofGroups
  return [
    ...ofGroups,
    { head: 'branch', label: t('dashboard.search.branch') },
    { head: 'in', label: t('dashboard.search.sources') },
  ]
}

function suggestKeys(t: Translator, source: FilterSource, typed: string, span: { from: number; to: number }) {
  // The minus is set aside for matching and put back for writing: `-re` looks for `re` and inserts
  // `-repo:`.
  const minus = /^-/.exec(typed)?.[0] ?? ''
  const wanted = typed.slice(minus.length).toLowerCase()
  // `in` says where to search and is no condition, so it isn't offered behind a minus. The rest
  // match by the start of the key or of its label, and an empty word matches them all.
  return keyWords(t, source)
    .filter(({ head }) => minus === '' || head !== 'in')
    .filter(({ head, label }) => head.startsWith(wanted) || label.toLowerCase().startsWith(wanted))
    .map(({ head, label }): QuerySuggestion => {
      const insert = `${minus}${head}:`
      return { id: `key ${insert}`, kind: 'key', label, detail: insert, edit: { ...span, insert } }
    })
}

interface ValueSearch {
  term: QueryTerm
  text: string
  /** Only values of this word before the colon. */
  head?: string
  excludes: boolean
  wanted: string
}

function suggestValues(source: FilterSource, { term, text, head, excludes, wanted }: ValueSearch) {
  const { context, groups, typedGroups } = source
  // The groups with too many values join in only once a key is typed; a bare word doesn't search
  // them.
  const offered = head === undefined ? groups() : [...groups(), ...typedGroups()]
  const found = offered.flatMap((group) =>
    group.options.flatMap((option): QuerySuggestion[] => {
      const label = optionLabel(group, option)
      // A leading `!` marks the excluded form of a filter token; the renderer turns it into the
      // minus of the query.
      const token = (excludes ? '!' : '') + optionToken(group, option)
      // An option that can't be written as text is left out, since there would be nothing to
      // insert.
      const [written] = renderFilterTokens([token], context, false) ?? []
      if (!written || !hasWord(label.toLowerCase(), wanted)) return []
      // Split at the first colon only, so a value that contains colons stays whole.
      const [writtenHead, value] = [written.slice(0, written.indexOf(':')), written.slice(written.indexOf(':') + 1)]
      // An option may be written under another key than its group's: `Without a group` belongs to
      // `group` but reads `no:group`. It is still offered for `group:with`, and then replaces the
      // whole term instead of the value.
      const isOfHead = head !== undefined && writtenHead.replace(/^-/, '') === head
      if (head !== undefined && !isOfHead && headOf(group, context) !== head) return []
      // Only the last of several values is replaced: in `repo:api,w` the edit covers `w` and
      // leaves `api` alone.
      const last = term.parts.at(-1)
      const span = isOfHead && last ? { from: last.from, to: term.end } : { from: term.start, to: term.end }
      return [
        {
          id: `value ${token}`,
          kind: excludes ? 'exclude' : 'value',
          label,
          facet: group.key,
          ...(head === undefined && { detail: fullGroupLabel(group) }),
          ...(option.count !== undefined && { count: option.count }),
          ...(option.color !== undefined && { color: option.color }),
          edit: { ...span, insert: finished(isOfHead ? value : written, text, span.to) },
        },
      ]
    }),
  )
  // Labels that begin with the search come before those where a later word does. The sort is
  // stable, so the order of the groups holds within both halves.
  const begins = ({ label }: QuerySuggestion) => Number(label.toLowerCase().startsWith(wanted))
  return wanted === '' ? found : found.toSorted((one, other) => begins(other) - begins(one))
}

/** `is:`, `has:` and `no:` with the words that they take, and `in:` with where to search. */
function suggestWords(t: Translator, { context, groups }: FilterSource, { term, text, head, wanted }: ValueSearch) {
  const { is, no, sources } = vocabularies[context.segment]
  const last = term.parts.at(-1)
  // With nothing behind the colon yet, the span is empty and the word goes in at the end of the
  // term.
  const span = { from: last?.from ?? term.end, to: term.end }
  // Items of the to-do list have or lack what their provider knows of them.
  const fields = context.segment === 'todo' && head !== 'is' ? groups().map(({ key }) => key) : []
  // Keeps the keys that name a field of the to-do list and carry a scope, such as label@github.
  const known = fields.filter((key) => todoFields.has(key.split('@')[0]!) && key.includes('@'))
  // `has:` and `no:` take the same words, as they ask about the same things from opposite sides.
  const words = head === 'in' ? sources : [...Object.keys(head === 'is' ? is : no), ...known]
  return words
    .filter((word) => word.startsWith(wanted))
    .map((word): QuerySuggestion => ({
      id: `word ${word}`,
      kind: 'value',
      label: head === 'in' ? t(`dashboard.search.source.${word as (typeof sources)[number]}`) : word,
      ...(head === 'in' && { detail: word }),
      edit: { ...span, insert: finished(word, text, span.to) },
    }))
}

/** What the term at the caret may become. */
export function suggestForQuery(t: Translator, source: FilterSource, asked: AskedAt): QuerySuggestion[] {
  const { text, caret, isRequested } = asked
  const term = queryTermAt(text, caret, source.context, true)
  const span = { from: caret, to: caret }
  // Between terms nothing comes up unasked. On request all keys are offered, and a minus that
  // starts an exclusion.
  if (!term) {
    if (!isRequested) return []
    const exclude: QuerySuggestion = {
      id: 'exclude',
      kind: 'exclude',
      label: t('dashboard.search.exclude'),
      edit: { ...span, insert: '-' },
    }
    return [...suggestKeys(t, source, '', span), exclude]
  }
  const { head, start, end, boundary, parts } = term
  if (!boundary) return []
  // Without a key the word may be the start of one or of a value. Keys stand first, so the cut at
  // the end drops values before keys.
  if (!head) {
    const typed = text.slice(start, end)
    const keys = suggestKeys(t, source, typed, { from: start, to: end })
    const excludes = typed.startsWith('-')
    const wanted = bare(typed.replace(/^-/, ''))
    const values = wanted.length >= shortestValueSearch ? suggestValues(source, { term, text, excludes, wanted }) : []
    return [...keys, ...values].slice(0, mostSuggestions)
  }
  const last = parts.at(-1)
  // Only the last value is searched for; right after the colon this is empty, and every value
  // fits.
  const wanted = bare(text.slice(last?.from ?? end, end))
  const search = { term, text, excludes: !('in' in head) && head.exclude, wanted }
  if ('in' in head) return suggestWords(t, source, { ...search, head: 'in' })
  const { entry } = head
  if (entry.presence) return suggestWords(t, source, { ...search, head: entry.presence })
  const values = entry.head ? suggestValues(source, { ...search, head: scopedKey(entry.head, head.scope) }) : []
  // What is written in full needs no help.
  const isWritten = values.length === 1 && text.slice(start, end) + ' ' === writtenBy(values[0]!, text, start)
  return isWritten && !isRequested ? [] : values.slice(0, mostSuggestions)
}

/**
 * The term as it would read after the edit, with exactly one space behind it whether or not the
 * edit brings its own.
 */
const writtenBy = ({ edit: { from, insert } }: QuerySuggestion, text: string, start: number) =>
  `${text.slice(start, from)}${insert.trimEnd()} `

/** How a screen reader calls a suggestion. */
export function suggestionSpokenLabel({ kind, label, detail = '', count }: QuerySuggestion, t: Translator): string {
  if (kind === 'exclude') return exclusionLabel({ label }, t)
  if (kind === 'key') return t('dashboard.search.suggestionKey', { name: label, key: detail })
  // A known count is spoken in place of the detail.
  if (count !== undefined) return t('dashboard.search.suggestionMatches', { label, count })
  return detail ? t('dashboard.search.suggestionDetail', { label, detail }) : label
}

export const exclusionLabel = ({ label, facet }: Pick<QuerySuggestion, 'label' | 'facet'>, t: Translator): string =>
  facet === undefined ? label : t('dashboard.filter.excludedValue', { value: label })
