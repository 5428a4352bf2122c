/*
 * Reduces the address of one remote, `origin` if there is one and else the first, to a host and
 * path that can be compared.
 */
import type { RepoRemote } from '#common/git/network.ts'

const scpAddress = /^(?:[^@/]+@)?([^:/]+):(?!\/\/)(.+)$/
const webAddress = /^[a-z][\w+.-]*:\/\/(?:[^@/]+@)?([^/:]+)(?::\d+)?\/(.*)$/i

/** What a repository's remote is, however its address is written; null without a remote. */
export function normalizeRemoteUrl(remotes: readonly Pick<RepoRemote, 'name' | 'url'>[]): string | null {
  const preferred = remotes.find(({ name }) => name === 'origin') ?? remotes[0]
  const url = preferred?.url.trim()
  if (!url) return null
  const withoutEnd = (text: string) => text.replace(/\/+$/, '').replace(/\.git$/i, '')
  const match = (url.includes('://') ? null : scpAddress.exec(url)) ?? webAddress.exec(url)
  if (!match) return withoutEnd(url)
  return `${match[1]!.toLowerCase()}/${withoutEnd(match[2]!.replace(/^\/+/, ''))}`
}
