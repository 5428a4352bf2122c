/** What is known of the addresses of a git host whose paths hold more than owner and name. */
export interface RemoteAddressRules {
  isAzureDevOpsHost(host: string): boolean
  /** The segments put in order, so that the last one is the repository's name. */
  azureRemotePathSegments(host: string, segments: string[]): string[]
}

export interface RemoteName {
  /** The repository's name as the address has it: neither this nor `owner` is percent-decoded. */
  name: string
  /** Every path segment before the name, joined by `/`. */
  owner?: string
  /** The host without user and port. */
  host?: string
}

/** The name of a repository whose address names nothing. */
const fallbackName = 'repo'

/** What a repository is called, by its remote's address or by its path. */
export function repoNameFromRemote(remote: string, rules: RemoteAddressRules): RemoteName {
  const text = remote.trim()
  if (/^file:\/\//i.test(text)) return { name: nameOfPath(decodePath(text.slice('file://'.length))) }
  const scp = isLocalPath(text) ? null : /^([^\s@/:]+@(?:\[[^\]]+\]|[^\s/:]+)):(.*)$/s.exec(text)
  if (!text.includes('://') && !scp) return { name: nameOfPath(text) }

  const { path, host } = readAddress(scp ? `ssh://${scp[1]}/${scp[2]!.replace(/^\/+/, '')}` : text)
  const segments = path
    .replace(/\/+$/, '')
    .replace(/\.git$/i, '')
    .split('/')
    .filter(Boolean)
  const ordered = host && rules.isAzureDevOpsHost(host) ? rules.azureRemotePathSegments(host, segments) : segments
  const owner = ordered.slice(0, -1).join('/')
  return { name: ordered.at(-1) ?? fallbackName, ...(owner && { owner }), ...(host && { host }) }
}

function readAddress(address: string): { path: string; host?: string } {
  const url = URL.parse(address)
  if (url) return { path: url.pathname, host: url.hostname.toLowerCase() }
  const rest = address.replace(/^[^/]*:\/\//, '')
  return { path: rest.slice(Math.max(0, rest.indexOf('/'))) }
}

function isLocalPath(text: string): boolean {
  return /^(?:[./~\\]|[a-z]:[\\/])/i.test(text)
}

function nameOfPath(path: string): string {
  const names = path.split(/[\\/]/).map((segment) => segment.replace(/\.git$/i, ''))
  return names.findLast((name) => name !== '') ?? fallbackName
}

function decodePath(path: string): string {
  try {
    return decodeURIComponent(path)
  } catch {
    return path
  }
}

/** An address of a host, in its long or its short SSH form, or a `file://` one. The host may be a name from SSH's settings. */
export const isCloneAddress = (text: string): boolean =>
  /^(?:(?:https?|ssh|git):\/\/[^\s/]+\/.*[^\s/]|file:\/\/.+|\w[\w.-]*@[^\s/:]+:\S+|\w[\w.-]+:(?!:|\/\/|\\)\S+)\/*$/i.test(
    text,
  )
