/*
 * Turns filter tokens into a single test for items. Each side of tokens is compiled up front; the
 * test then collects the values an item has for a token's facet and compares them with the wanted
 * one. Sides within a group are alternatives and all groups must hold, just as tokens of one
 * groupKey are alternatives within a side. The time is fixed when compiling, so a filter that is
 * kept goes on judging ages by its old `now`.
 */
import { readToken, type FilterGroup, type FilterToken, type ReadToken } from '#common/task-query/tokens.ts'
import { noValue, todoFields } from '#common/task-query/vocabulary.ts'
import { itemRecord } from '#ui/work/items/items.ts'
import { ageOfItem, attentionOfItem, priorityOfItem, roleOfItem } from './item-facts.ts'
import { linkedTaskOf } from './provider-items.ts'
import { isProviderItem, type TodoItem } from './todo-item.ts'

export const noAttention = '__no-attention__'

const present = (...values: (string | null | undefined)[]) => values.filter((value): value is string => Boolean(value))

/** What an item has for a facet, as filters store it. */
export function dashboardFacetValues(item: TodoItem, facet: string, now: number): readonly string[] {
  // Both kinds of session answer `session` for their type, and otherwise only name their agent.
  // For other facets the list is empty, so they can match the word for having none, but no value.
  if (!isProviderItem(item)) {
    if (facet === 'type') return ['session']
    if (facet !== 'agent') return []
    return [item.kind === 'session' ? item.session.adapterId : item.discovered.adapterId]
  }
  const { assignees = [], milestone } = itemRecord(item)
  const pullRequest = item.kind === 'pr' ? item.pr.pullRequest : undefined
  const issue = item.kind === 'issue' ? item.issue.issue : undefined
  switch (facet) {
    case 'type':
      return [item.kind]
    case 'status':
      return [item.statusToken]
    case 'provider':
      return [item.provider]
    case 'attention':
      return [attentionOfItem(item) ?? noAttention]
    case 'role':
      return [roleOfItem(item) ?? noValue.role]
    case 'priority':
      return [priorityOfItem(item)]
    case 'age':
      return item.createdAt ? [ageOfItem(item, now)] : []
    case 'linked':
      // `archived` is said only when there are linked tasks but linkedTaskOf gives none.
      return [linkedTaskOf(item) ? 'current' : item.linkedTasks.length > 0 ? 'archived' : 'none']
    case 'reviewRequest':
      return pullRequest?.reviewRequestedFromMe ? ['mine'] : []
    case 'repo':
      return present(item.repo)
    case 'assignee':
      return present(...assignees.map(({ username }) => username))
    case 'author':
      return present((pullRequest ?? issue)?.author?.username)
    case 'reviewer':
      return present(...(pullRequest?.reviewers ?? []).map(({ username }) => username))
    case 'issueType':
      return present(issue?.issueType)
    case 'label':
      return item.labels
    case 'milestone':
      return present(milestone?.title)
    case 'project':
      return present(issue?.project?.name)
    case 'iteration':
      return present(...(issue?.iterations ?? []).map(({ name }) => name))
    default:
      return []
  }
}

/** With the words for having any value, and for having none. */
function valuesWithPresence(item: TodoItem, facet: string, now: number): readonly string[] {
  const values = dashboardFacetValues(item, facet, now)
  // Saved views may still ask for open issues by the word that git hosts have for them.
  if (facet === 'status' && values.includes('open')) return [...values, 'opened']
  // An item labelled `bug` gets `bug` and `field.some`, one without labels only `field.none`, so
  // presence is matched like any other value.
  const field = todoFields.get(facet)
  return field ? [...values, values.length > 0 ? field.some : field.none] : values
}

/** A scope names a provider, and behind slashes an owner, a project or a repository there. */
function isInScope(item: TodoItem, scope: string): boolean {
  if (!isProviderItem(item)) return false
  const [provider, ...narrower] = scope.toLowerCase().split('/')
  if (item.provider.toLowerCase() !== provider) return false
  const { repoOwner = '', repoName = '' } = itemRecord(item)
  // Owners can be nested: `group/sub` with `shop` makes three parts, compared from the left with
  // the scope. `github/ada` has one part to compare and so takes in each repository of that owner.
  const place = [...repoOwner.split('/'), repoName].map((part) => part.toLowerCase())
  return narrower.every((part, index) => part === place[index])
}

function matches(item: TodoItem, { facet, mode, value }: ReadToken, now: number): boolean {
  const values = valuesWithPresence(item, facet, now)
  if (mode === 'exact') return values.includes(value)
  const wanted = value.toLowerCase()
  return values.some((own) => (mode === 'prefix' ? own.toLowerCase().startsWith(wanted) : own.toLowerCase() === wanted))
}

type Test = (item: TodoItem) => boolean

function compileSide(tokens: readonly FilterToken[], now: number): Test {
  // Tokens that can't be read fall away here and restrict nothing.
  const read = tokens.flatMap((token) => readToken(token) ?? [])
  const excluding = read.filter(({ exclude }) => exclude)
  const wanted = [
    ...Map.groupBy(
      read.filter(({ exclude }) => !exclude),
      ({ groupKey }) => groupKey,
    ).values(),
  ]
  // Only the first token of a group is asked for its scope, so tokens that share a groupKey must
  // share their scope too.
  const [scoped, global] = [wanted.filter(([first]) => first!.scope), wanted.filter(([first]) => !first!.scope)]
  return (item) => {
    const fits = (token: ReadToken) => matches(item, token, now)
    const isOwn = ({ scope }: ReadToken) => scope === undefined || isInScope(item, scope)
    // A scoped exclusion touches only what is in its scope: `!label@github:bug` keeps a GitLab
    // item whatever its labels.
    if (excluding.some((token) => isOwn(token) && fits(token))) return false
    if (!global.every((tokens) => tokens.some(fits))) return false
    // What is asked of one provider leaves the items of all others out, unless something is asked of those as well.
    const own = scoped.filter(([first]) => isOwn(first!))
    // With `repo@github/ada:shop` and `repo@gitlab:lab`, a GitLab item in `lab` owns only the
    // second group and passes by it. With the first token alone it would own none and fail.
    return scoped.length === 0 || (own.length > 0 && own.every((tokens) => tokens.some(fits)))
  }
}

/** Reads the tokens once, for any number of items. */
export function compileItemFilter(filters: readonly FilterToken[], anyOf: readonly FilterGroup[], now: number): Test {
  // The plain filters become a group with a single side, so they must hold in any case. A side
  // without tokens passes every item, a group without sides none.
  const groups = [[[...filters]], ...anyOf].map((group) => group.map((side) => compileSide(side, now)))
  return (item) => groups.every((sides) => sides.some((side) => side(item)))
}
