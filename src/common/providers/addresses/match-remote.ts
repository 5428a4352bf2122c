/*
 * Finds the connections that serve a git remote, and builds the web address of its repository at a
 * given installation. Matching reads the remote as a URL, then narrows the connections by host,
 * scheme and context path; building restores whatever part of the installation's path the remote
 * leaves out. Both also accept the scp-like form `user@host:path`.
 */
import {
  connectionBaseUrl,
  installationKey,
  normalizeContextPath,
  startsWithPath,
  trimTrailingSlashes,
  type ConnectionAddress,
} from './base-urls.ts'
import { normalizeHost } from './hosts.ts'

const scpLike = /^(?:[^@/]+@)?([^:/]+):(.*)$/

function readRemote(remote: string): URL | undefined {
  const text = remote.trim()
  const [, host, path = ''] = (!text.includes('://') && scpLike.exec(text)) || []
  // Only a first segment that is all digits is a port: `3d-team/app.git` is a path.
  const isScpLike = host && !/^(\d+(\/|$)|\/|$)/.test(path)
  const url = URL.parse(isScpLike ? `ssh://${host}/${path}` : text.includes('://') ? text : `https://${text}`)
  return url && /^(https?|ssh):$/.test(url.protocol) ? url : undefined
}

/** The connections that serve a git remote. */
export function matchRemoteUrlToConnections<Connection extends ConnectionAddress>(
  connections: readonly Connection[],
  remote: string,
  providerId: string,
): Connection[] {
  const url = readRemote(remote)
  if (!url) return []
  const installed = connections.flatMap((connection) => {
    const base = URL.parse(connectionBaseUrl(connection) ?? '')
    // A connection without a readable base drops out here instead of failing the whole search.
    return base ? { connection, base, path: normalizeContextPath(providerId, base.pathname) } : []
  })

  if (url.protocol === 'ssh:') {
    // An SSH address has no context path, so it can't choose between installations on one host.
    const onHost = installed.filter(({ base }) => base.hostname === normalizeHost(url.hostname))
    // Counts installations, not connections: several accounts on one installation are all
    // returned, while none or two installations give an empty list.
    const isOne = new Set(onHost.map(({ base }) => installationKey(providerId, base.href))).size === 1
    return isOne ? onHost.map(({ connection }) => connection) : []
  }

  const path = normalizeContextPath(providerId, url.pathname)
  const onHost = installed.filter(
    (candidate) =>
      candidate.base.host === normalizeHost(url.host) && (path === '' || startsWithPath(path, candidate.path)),
  )
  const sameScheme = onHost.filter(({ base }) => base.protocol === url.protocol)
  // An HTTP remote may use the server's HTTPS connection, never the reverse.
  const mayChangeScheme = !remote.includes('://') || (url.protocol === 'http:' && sameScheme.length === 0)
  const candidates = mayChangeScheme ? onHost : sameScheme
  const exact = candidates.filter((candidate) => candidate.path === path)
  const longest = Math.max(...candidates.map((candidate) => candidate.path.length))
  // For `/tools/team/app.git`, bases at the root and at `/tools` both fit, and the longer path
  // wins. A remote without a path can't choose, so it keeps all candidates unless one matches
  // exactly.
  const deepest = candidates.filter((candidate) => path === '' || candidate.path.length === longest)
  return (exact.length > 0 ? exact : deepest).map(({ connection }) => connection)
}

/** The web address of a remote's repository at the installation that lies at `baseUrl`. */
export function repositoryWebUrlFromRemote(remote: string, providerId: string, baseUrl: string): string | undefined {
  if (/^https?:\/\//i.test(remote)) return remote.replace(/^(https?:\/\/)[^/?#]*@/i, '$1')
  const url = remote.includes('://') ? URL.parse(remote) : undefined
  // `undefined` means the scp-like form, whereas `null` is a URL that failed to parse and yields
  // no host.
  const [, host, given] =
    url === undefined ? (scpLike.exec(remote) ?? []) : url?.protocol === 'ssh:' ? ['', url.hostname, url.pathname] : []
  const base = URL.parse(baseUrl)
  if (!base || given === undefined || host?.toLowerCase() !== base.hostname) return undefined

  let path = given.replace(/^\/+/, '')
  if (providerId === 'bitbucketServer' && !path.startsWith('scm/')) path = `scm/${path}`
  const context = trimTrailingSlashes(base.pathname).split('/').filter(Boolean)
  const beginsWith = (segments: string[]) => path.toLowerCase().startsWith(`${segments.join('/').toLowerCase()}/`)
  const holdsCollection = providerId === 'azureDevopsServer' && beginsWith(context.slice(-1))
  // With the context `tfs/Main`, a path starting `tfs/Main/` needs nothing, `Main/` needs `tfs`,
  // and any other needs both.
  const missing = beginsWith(context) ? [] : holdsCollection ? context.slice(0, -1) : context
  return [base.origin, ...missing, path].join('/')
}
