import { parseJson } from '#common/json/read.ts'
import type { SearchRepository } from '#common/providers/read-requests.ts'

/** On Azure DevOps the owner is the organization, a slash and the project. */
export type NamedRepository = Required<Pick<SearchRepository, 'owner' | 'name'>> & { installation?: string }

/** One text for a repository of a provider, which can be read back. */
export const repositoryKey = ({ owner, name, installation }: NamedRepository): string =>
  JSON.stringify([owner, name, ...(installation ? [installation] : [])])

export function parseRepositoryKey(key: string): NamedRepository | undefined {
  const parts = parseJson(key)
  if (!Array.isArray(parts) || !parts.every((part) => typeof part === 'string' && part !== '')) return undefined
  const [owner, name, installation] = parts as string[]
  return owner && name ? { owner, name, ...(installation && { installation }) } : undefined
}
