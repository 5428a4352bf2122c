/**
 * What GitHub can be asked, and what its answers mean. Each read of this folder is a query and its pure reader, side by
 * side; it sends nothing and doesn't know who asks. The two clients choose reads, send them and shape what was found.
 */
import { recordOf } from '#common/json/read.ts'
import type { GraphQLErrorEntry } from '#backend/providers/clients/core/errors.ts'
import { GitHubGraphQLError, isErrorInChecks, isToleratedError, type GitHubAnswer } from '../model/graphql-errors.ts'
import type { GitHubAbilities, Selection } from '../model/selections.ts'

/** By the name without its `$`: the GraphQL type and the value. */
export type TypedVariables = Record<string, readonly [type: string, value: unknown]>

export interface GitHubQuery {
  document: string
  variables: Record<string, unknown>
}

export interface GitHubRead<Value> {
  /** For the failure of an answer that holds nothing: `issue batch`. */
  what: string
  write: (abilities: GitHubAbilities) => GitHubQuery
  read: (answer: GitHubAnswer) => Value
}

/** Only the host's own "not found" for this very item, or a plain null without any error, proves its absence. */
export type Found<Value> =
  | { is: 'found'; value: Value; /** Why details are missing. */ withheld: readonly GraphQLErrorEntry[] }
  | { is: 'absent' | 'unread'; because: GitHubGraphQLError }

/** An error within a list is about one of its rows. */
const isAboutRow = ({ path = [] }: GraphQLErrorEntry, way: readonly string[]) =>
  path.slice(way.length).some((step) => typeof step === 'number')

/** The item that a way of field names and aliases leads to. */
export function findAt<Item>(answer: GitHubAnswer, ...way: string[]): Found<Item> {
  const item = way.reduce<unknown>((value, name) => recordOf(value)?.[name], answer.data)
  // An error without a path can be about anything: a time-out, or a limit of GitHub's.
  const errors = (answer.errors ?? []).filter(({ path = [] }) => way.every((name, i) => (path[i] ?? name) === name))
  if (item !== null && item !== undefined) {
    const fatal = errors.filter(
      (error) => !isToleratedError(error) && !isErrorInChecks(error) && !isAboutRow(error, way),
    )
    if (fatal.length === 0) return { is: 'found', value: item as Item, withheld: errors }
    return { is: 'unread', because: new GitHubGraphQLError({ ...answer, errors: fatal }) }
  }
  // A missing detail can null its whole item, which then must not pass for gone.
  const saysAbsent = ({ type, path }: GraphQLErrorEntry) => type === 'NOT_FOUND' && path && path.length <= way.length
  const others = answer.data ? errors.filter((error) => !saysAbsent(error)) : answer.errors
  return others?.length === 0
    ? { is: 'absent', because: new GitHubGraphQLError({ ...answer, errors }) }
    : { is: 'unread', because: new GitHubGraphQLError({ ...answer, errors: others }) }
}

/** For a list whose missing rows nobody would ask for again: an error without a path may have cut it short. */
export function unlessCutShort<Item>(found: Found<Item>): Found<Item> {
  const errors = found.is === 'found' ? found.withheld.filter(({ path }) => !path) : []
  return errors.length > 0 ? { is: 'unread', because: new GitHubGraphQLError({ errors }) } : found
}

/** `head` is the kind of the operation with its name, and `fragment` stands behind it. */
export function writeDocument(head: string, typed: TypedVariables, selection: string, fragment = ''): GitHubQuery {
  const entries = Object.entries(typed)
  const declarations = entries.map(([name, [type]]) => `$${name}: ${type}`).join(', ')
  return {
    document: `${head}${declarations && `(${declarations})`} { ${selection} } ${fragment}`,
    variables: Object.fromEntries(entries.map(([name, [, value]]) => [name, value])),
  }
}

/** One item, to which `way` leads. */
export const lookUp = <Item>(
  operation: string,
  variables: TypedVariables,
  selection: Selection,
  ...way: string[]
): GitHubRead<Found<Item>> => ({
  what: operation,
  write: (abilities) => writeDocument(`query ${operation}`, variables, selection(abilities)),
  read: (answer) => findAt<Item>(answer, ...way),
})

export interface RepositoryName {
  owner: string
  repo: string
}

/** One item of one repository. `way` begins in the repository, which is the item when it is empty. */
export const lookUpInRepository = <Item>(
  { owner, repo }: RepositoryName,
  operation: string,
  variables: TypedVariables,
  selection: string | Selection,
  ...way: string[]
) =>
  lookUp<Item>(
    operation,
    { owner: ['String!', owner], repo: ['String!', repo], ...variables },
    (abilities) => {
      const fields = typeof selection === 'string' ? selection : selection(abilities)
      return `repository(owner: $owner, name: $repo) { ${fields} }`
    },
    'repository',
    ...way,
  )

interface EachRead<Target> {
  operation: string
  what: string
  /** Each target's alias has its position behind this. */
  alias: string
  /** Of all targets. */
  shared?: TypedVariables
  variables: (target: Target, i: number) => TypedVariables
  select: (target: Target, i: number, abilities: GitHubAbilities) => string
  fragment?: Selection
  /** From the alias to the item. */
  way?: readonly string[]
}

/** Many items in one request, each under an alias and with variables of its own. Answers them in order. */
export function lookUpEach<Target, Item>(
  targets: readonly Target[],
  { operation, what, alias, shared, variables, select, fragment, way = [] }: EachRead<Target>,
): GitHubRead<Found<Item>[]> {
  const typed = Object.assign({ ...shared }, ...targets.map(variables)) as TypedVariables
  return {
    what,
    write(abilities) {
      const selections = targets.map((target, i) => `${alias}${i}: ${select(target, i, abilities)}`)
      return writeDocument(`query ${operation}`, typed, selections.join('\n'), fragment?.(abilities))
    },
    read: (answer) => targets.map((_, i) => findAt<Item>(answer, `${alias}${i}`, ...way)),
  }
}

/** The item of a batch that wasn't asked for, as its id can't exist. */
export const neverAsked: Found<never> = { is: 'absent', because: new GitHubGraphQLError({ errors: [] }) }
