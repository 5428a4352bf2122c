/** Converts between the forms in which hooks get a repository, for hosts that name one only by its owner and name. */
import { recordOf, textOf } from '#common/json/read.ts'
import type { RepositoryDescriptor } from '#common/providers/models/item-parts.ts'
import type { RepositoryInput } from '#common/providers/search-criteria.ts'
import type { ItemCoordinate, RepositoryCoordinate } from './hook-types.ts'

export const toCoordinate = ({ owner, name }: RepositoryDescriptor): RepositoryCoordinate => ({ owner, repo: name })

/** The repositories in these scopes. A scope that names none is left out. */
export const toRepositories = (scopes: readonly object[] | undefined): RepositoryInput[] | undefined =>
  scopes?.flatMap((scope) => {
    const [namespace, name] = [textOf(recordOf(scope)?.owner), textOf(recordOf(scope)?.name)]
    return namespace && name ? { namespace, name } : []
  })

/** The coordinate of an item; undefined unless `id` is a number. */
export function toItemCoordinate(repository: object, id: string): ItemCoordinate | undefined {
  const [named] = toRepositories([repository]) ?? []
  return named && /^\d+$/.test(id) ? { owner: named.namespace, repo: named.name, number: Number(id) } : undefined
}
