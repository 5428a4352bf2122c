/**
 * What GitHub can be asked, and what its answers mean. Each read of this folder is a query and its pure reader, side by
 * side; it sends nothing and doesn't know who asks. The two clients choose reads, send them and shape what was found.
 */
import { recordOf } from '#common/json/read.ts'
import type { GraphQLErrorEntry } from '#backend/providers/clients/core/errors.ts'
import { GitHubGraphQLError, isErrorInChecks, isToleratedError, type GitHubAnswer } from '../model/graphql-errors.ts'
import type { GitHubAbilities, Selection } from '../model/selections.ts'

/** GraphQL variables by their names without the `$`, each with its type and value. */
export type TypedVariables = Record<string, readonly [type: string, value: unknown]>

export interface GitHubQuery {
  document: string
  variables: Record<string, unknown>
}

export interface GitHubRead<Value> {
  /** Names the read in the failure for an answer without data, such as `issue batch`. */
  what: string
  write: (abilities: GitHubAbilities) => GitHubQuery
  read: (answer: GitHubAnswer) => Value
}

/**
 * The result for one item. It counts as absent only when the host says "not found" for this very item, or answers null
 * without any error.
 */
export type Found<Value> =
  | { is: 'found'; value: Value; /** Why details are missing. */ withheld: readonly GraphQLErrorEntry[] }
  | { is: 'absent' | 'unread'; because: GitHubGraphQLError }

/** Whether an error within a list concerns one of its rows. */
const isAboutRow = ({ path = [] }: GraphQLErrorEntry, way: readonly string[]) =>
  path.slice(way.length).some((step) => typeof step === 'number')

/** Finds an item in an answer by a path of field names and aliases. */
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

/**
 * Treats a list as unread when an error without a path may have cut it short. For lists whose missing rows nobody would
 * ask for again.
 */
export function unlessCutShort<Item>(found: Found<Item>): Found<Item> {
  const errors = found.is === 'found' ? found.withheld.filter(({ path }) => !path) : []
  return errors.length > 0 ? { is: 'unread', because: new GitHubGraphQLError({ errors }) } : found
}

/** Writes a GraphQL document. `head` is the operation's kind and name, and `fragment` stands behind the operation. */
export function writeDocument(head: string, typed: TypedVariables, selection: string, fragment = ''): GitHubQuery {
  const entries = Object.entries(typed)
  const declarations = entries.map(([name, [type]]) => `$${name}: ${type}`).join(', ')
  return {
    document: `${head}${declarations && `(${declarations})`} { ${selection} } ${fragment}`,
    variables: Object.fromEntries(entries.map(([name, [, value]]) => [name, value])),
  }
}

/**
 * Nested fields from the outside in, each with its arguments. `object(oid: $oid) as Commit` is narrowed to that type.
 * The last step may be the requested field itself.
 */
type Steps = readonly string[]

const select = (steps: Steps, fields: string): string =>
  steps.reduceRight((inner, step) => {
    const [field = '', type] = step.split(' as ')
    return inner ? `${field} { ${type ? `... on ${type} { ${inner} }` : inner} }` : field
  }, fields)

interface Lookup {
  variables?: TypedVariables
  steps: Steps
  fields?: Selection
}

/**
 * A read of several items in one request, answered in order. Fields with the same name need an alias: `p0:
 * repository(…)`.
 */
export const lookUpAll = <Items extends readonly unknown[]>(
  operation: string,
  lookups: readonly Lookup[],
  { what = operation, variables, fragment }: { what?: string; variables?: TypedVariables; fragment?: Selection } = {},
): GitHubRead<{ [Index in keyof Items]: Found<Items[Index]> }> => ({
  what,
  write(abilities) {
    const typed = Object.assign({ ...variables }, ...lookups.map((lookup) => lookup.variables)) as TypedVariables
    const selections = lookups.map(({ steps, fields }) => select(steps, fields?.(abilities) ?? ''))
    return writeDocument(`query ${operation}`, typed, selections.join('\n'), fragment?.(abilities))
  },
  read: (answer) =>
    lookups.map(({ steps }) => findAt(answer, ...steps.map((step) => /^\w+/.exec(step)?.[0] ?? ''))) as never,
})

export function lookUp<Item>(
  operation: string,
  variables: TypedVariables,
  steps: Steps,
  fields?: Selection,
): GitHubRead<Found<Item>> {
  const { read, ...all } = lookUpAll<[Item]>(operation, [{ variables, steps, fields }])
  return { ...all, read: (answer) => read(answer)[0] }
}

export interface RepositoryName {
  owner: string
  repo: string
}

export const inRepository = 'repository(owner: $owner, name: $repo)'

export const repositoryVariables = ({ owner, repo }: RepositoryName): TypedVariables => ({
  owner: ['String!', owner],
  repo: ['String!', repo],
})

/** A read of one item in one repository. Without steps, the repository itself is the item. */
export const lookUpIn = <Item>(
  name: RepositoryName,
  operation: string,
  variables: TypedVariables,
  steps: Steps,
  fields?: Selection,
) => lookUp<Item>(operation, { ...repositoryVariables(name), ...variables }, [inRepository, ...steps], fields)

/** The result for an item of a batch that wasn't requested, because its id can't exist. */
export const neverAsked: Found<never> = { is: 'absent', because: new GitHubGraphQLError({ errors: [] }) }
