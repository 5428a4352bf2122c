/** Many items in one GraphQL request, each under an alias and with variables of its own. */
import type { SettledItem } from '#common/providers/reads/settled-result.ts'
import { judgeAliasedGitHubError } from '../model/graphql-errors.ts'
import type { AliasedAnswer, GitHubRequests, Variables } from './requesters.ts'

export interface GitHubItemCoordinate {
  owner: string
  repo: string
  number: number
}

/** By the name without its `$`: the GraphQL type and the value. */
export type TypedVariables = Record<string, readonly [type: string, value: unknown]>

export function declareVariables(typed: readonly TypedVariables[]): { declarations: string; variables: Variables } {
  const entries = typed.flatMap((each) => Object.entries(each))
  return {
    declarations: entries.map(([name, [type]]) => `$${name}: ${type}`).join(', '),
    variables: Object.fromEntries(entries.map(([name, [, value]]) => [name, value])),
  }
}

export const itemVariables = ({ owner, repo, number }: GitHubItemCoordinate, i: number): TypedVariables => ({
  [`o${i}`]: ['String!', owner],
  [`n${i}`]: ['String!', repo],
  [`k${i}`]: ['Int!', number],
})

/** The item at a position, by the variables of `itemVariables`. */
export const selectItem = (field: 'issue' | 'pullRequest', i: number, fields: string): string =>
  `repository(owner: $o${i}, name: $n${i}) { ${field}(number: $k${i}) { ${fields} } }`

/** One settled item for each alias. `pick` finds the item in the alias's value. */
export function settleAliases<Value, Item>(
  github: GitHubRequests,
  { data, errors }: AliasedAnswer<Record<string, Value | null>>,
  aliases: readonly string[],
  pick: (value: Value) => Item | null | undefined,
): SettledItem<Item>[] {
  return aliases.map((alias) => {
    const value = data?.[alias]
    const item = (value ? pick(value) : undefined) ?? undefined
    const verdict = judgeAliasedGitHubError(github.call.session, errors, alias, item)
    return typeof verdict === 'object' ? verdict : { status: 'fulfilled', value: item }
  })
}

/** A mapper that fails costs its own item only. */
export function mapSettled<Item, Mapped>(
  items: readonly SettledItem<Item>[],
  map: (item: Item, index: number) => Mapped | undefined,
  onFailure?: (error: unknown, index: number) => void,
): SettledItem<Mapped>[] {
  return items.map((item, index) => {
    if (item.status === 'rejected') return item
    try {
      return { status: 'fulfilled', value: item.value === undefined ? undefined : map(item.value, index) }
    } catch (reason) {
      onFailure?.(reason, index)
      return { status: 'rejected', reason }
    }
  })
}

/** The value of a read of one item. */
export function valueOrThrow<Item>(item: SettledItem<Item> | undefined): Item | undefined {
  if (item?.status === 'rejected') throw item.reason
  return item?.value
}

export const describeItem = ({ owner, repo, number }: GitHubItemCoordinate): string => `${owner}/${repo}#${number}`
