/*
 * Writes filters, groups, search sources and free text as one query string. Each stored token goes
 * through `renderFilterToken`, which picks a presence word or a head with a value;
 * `renderFilterTokens` then merges values under a shared head into comma lists. Groups are
 * rendered strictly, so one token that can't be said drops its whole group, while the plain filter
 * list just leaves such a token out. The spelling has to agree with how `resolveFacetValue` reads
 * bare and quoted values.
 */
import { isSameText } from '#common/text/compare-text.ts'
import type { TaskQueryContext } from './context.ts'
import { resolveFacetValue, wordsOf } from './resolve.ts'
import { quote } from './tokenize.ts'
import {
  distinct,
  groupKeyOf,
  orderSources,
  readToken,
  scopedKey,
  type FilterGroup,
  type FilterToken,
  type ReadToken,
  type TaskFilterState,
} from './tokens.ts'
import { findFacet, providerOfScope, todoFields, vocabularies, type FacetDefinition } from './vocabulary.ts'

interface Rendering {
  /** The text before the colon. */
  head: string
  value: string
  /** The value may share a comma list with others under its head. */
  joinable: boolean
  /** A presence word, which is never joined. */
  alone: boolean
}

/** As much of a value as can stand without quotes. */
const barePart = (value: string) => /^[^\s,"][^\s,]*/.exec(value)?.[0].replace(/\)+$/, '') ?? ''

function renderPresence(
  { facet, scope, value, mode, exclude }: ReadToken,
  { segment }: TaskQueryContext,
): Rendering | undefined {
  const said = (head: string, word: string) => ({ head, value: word, joinable: true, alone: true })
  if (mode !== 'exact') return undefined
  if (segment === 'todo') {
    // An exclusion stays a minus on the head here, `-no:` or `-has:`, as `resolveTodoPresence`
    // reads it; the loop below changes the head instead.
    const field = todoFields.get(facet)
    const head = value === field?.none ? 'no' : value === field?.some ? 'has' : undefined
    return head && said(exclude ? `-${head}` : head, scopedKey(facet, scope))
  }
  // Each row holds a vocabulary table, then the heads for a positive and for a negative statement.
  for (const [kind, positive, negative] of [
    ['no', 'has', 'no'],
    ['is', 'is', '-is'],
  ] as const) {
    const found = Object.entries(vocabularies[segment][kind]).find(
      ([, word]) => word.facet === facet && word.value === value,
    )
    // The word's own sense and the exclusion can cancel out: in the first table, a word that says
    // `has` gives `has:` when included and `no:` when excluded, and one that says `no` the other
    // way round.
    if (found) return said((found[1].says === 'has') !== exclude ? positive : negative, found[0])
  }
  return undefined
}

/** The name that a person knows an id by, unless another one has it too. */
function shownName({ facet, value }: ReadToken, { taskGroups = [], repoNames }: TaskQueryContext): string {
  // Only task groups and repositories have names here; for other facets the value itself is shown.
  const names =
    facet === 'taskGroup'
      ? new Map(taskGroups.map(({ id, name }) => [id, name]))
      : facet === 'repo'
        ? repoNames
        : undefined
  const name = names?.get(value)
  // The count includes the name itself, so 1 means unique. Two repositories with the same name are
  // both written by id, for the name couldn't tell them apart.
  return name?.trim() && [...names!.values()].filter((other) => isSameText(other, name)).length === 1 ? name : value
}

function writeValue(token: ReadToken, definition: FacetDefinition, context: TaskQueryContext): string {
  const { mode, value } = token
  // A prefix has to stay bare, since quoted text isn't read as one. What can't stand bare is cut
  // off: `a b` becomes `a`.
  if (mode === 'prefix') return barePart(value)
  if (!value.trim()) return ''
  // Listed words and as-typed values resolve exactly without quotes; for other facets, bare text
  // could come back as a prefix.
  const takesBare = wordsOf(definition, context) !== undefined || definition.asTyped
  if (takesBare && barePart(value) === value) return value
  return quote(mode === 'exact' ? shownName(token, context) : value)
}

function renderFilterToken(token: FilterToken, context: TaskQueryContext): Rendering | undefined {
  const read = readToken(token)
  const definition = read && findFacet(context.segment, read.facet)
  // A scoped facet needs a scope with a known provider, and an unscoped one must have no scope.
  if (!definition || (definition.scoped ? !providerOfScope(read.scope) : read.scope !== undefined)) return undefined
  const presence = renderPresence(read, context)
  if (presence || !definition.head) return presence
  const value = writeValue(read, definition, context)
  if (!value) return undefined
  // A value that its facet's word list doesn't hold stays out of comma lists, and makes a strict
  // rendering give up.
  const joinable =
    !wordsOf(definition, context) || resolveFacetValue(definition, read.value, false, context) !== undefined
  return { head: (read.exclude ? '-' : '') + scopedKey(definition.head, read.scope), value, joinable, alone: false }
}

/** Strictly, a token that can't be said leaves the whole list unsaid. */
export function renderFilterTokens(
  tokens: readonly FilterToken[],
  context: TaskQueryContext,
  strict: boolean,
): string[] | undefined {
  const entries: { head: string; values: string[]; alone: boolean; isShared: boolean; key: string | undefined }[] = []
  for (const token of tokens) {
    const rendering = renderFilterToken(token, context)
    if (strict && !rendering?.joinable) return undefined
    if (!rendering) continue
    const { head, value, joinable, alone } = rendering
    const { facet, exclude, groupKey } = readToken(token)!
    const isShared = joinable && !alone && !findFacet(context.segment, facet)!.noList
    // The first entry with this head collects the later values and keeps its place: `repo:a`,
    // `is:b`, `repo:c` become `repo:a,c` and `is:b`.
    const shared = isShared && entries.find((entry) => entry.isShared && entry.head === head)
    if (shared) shared.values.push(value)
    else entries.push({ head, values: [value], alone, isShared, key: exclude ? undefined : groupKey })
  }
  const textOf = ({ head, values }: (typeof entries)[number]) => `${head}:${distinct(values).join(',')}`
  return entries.flatMap((entry) => {
    // A presence word beside another value of its key would look like an AND.
    const ofKey = entry.key === undefined ? [] : entries.filter(({ key }) => key === entry.key)
    if (ofKey.length < 2 || !ofKey.some(({ alone }) => alone)) return textOf(entry)
    // The group stands where the first entry of its key stood. The later entries yield nothing, as
    // they are in it already.
    return entry === ofKey[0] ? `(${ofKey.map(textOf).join(' OR ')})` : []
  })
}

export function renderFilterGroup(group: FilterGroup, context: TaskQueryContext): string | undefined {
  const sides = group.filter((side) => side.length > 0)
  // A side with more than one key gets its own parentheses if there are other sides, as in
  // `((repo:a is:b) OR repo:c)`; a lone side needs only the outer pair.
  const texts = sides.map((side) => {
    const text = renderFilterTokens(side, context, true)?.join(' ')
    return text && sides.length > 1 && distinct(side.map(groupKeyOf)).length > 1 ? `(${text})` : text
  })
  return sides.length === 0 || texts.includes(undefined) ? undefined : `(${texts.join(' OR ')})`
}

export function renderTaskQuery(
  { filters, anyOf = [], q, searchIn = [] }: TaskFilterState,
  context: TaskQueryContext,
): string {
  // Only strict rendering can return undefined, so the `!` holds. Groups that can't be said are
  // removed by the `filter(Boolean)` at the end.
  const conditions = [
    ...renderFilterTokens(filters, context, false)!,
    ...anyOf.map((group) => renderFilterGroup(group, context)),
  ]
  const sources = context.segment !== 'todo' && searchIn.length > 0 && `in:${orderSources(searchIn).join(',')}`
  const text = q.trim()
  // An operator word at the end of the text must not join what would follow it.
  const pieces = /(^|\s)(OR|AND)$/.test(text) ? [sources, text, ...conditions] : [...conditions, sources, text]
  return pieces.filter(Boolean).join(' ')
}
