export type DeepLinkTarget =
  | 'task-new'
  | 'task-open'
  | 'session-open'
  | 'note-open'
  | 'session-agent'
  | 'session-new'
  | 'settings-open'

export interface LinkRoute {
  route: Exclude<DeepLinkTarget, 'session-agent'>
  id?: string
}

/** The scheme of every build's links, so that a link in a note or a share opens wherever Orvane is installed. */
export const appLinkScheme = 'orvane'

/** `task/import` is the address of a shared task. */
export const isEntityId = (text: string): boolean => /^[\w-]{1,128}$/.test(text) && text.toLowerCase() !== 'import'
const isSettingsId = (text: string) => text.length <= 128 && /^[a-z\d][\w-]*(\.[\w-]+)*$/.test(text)

/** The address, when it is one of Orvane's scheme or of one of `schemes`. */
export function parseAppUrl(text: string, schemes: readonly string[] = []): URL | undefined {
  const url = URL.parse(text.trim())
  const isAccepted = [appLinkScheme, ...schemes].some((scheme) => `${scheme.toLowerCase()}:` === url?.protocol)
  return url && isAccepted ? url : undefined
}

/** The host in lower case, and the one segment that may follow it. */
export function splitLink(host: string, path: string): [host: string, segment?: string] | undefined {
  const pieces = path.split('/')
  if (pieces[0] === '') pieces.shift()
  if (pieces.at(-1) === '') pieces.pop()
  return host === '' || pieces.length > 1 || pieces.includes('') ? undefined : [host.toLowerCase(), pieces[0]]
}

export function routeFromLink(host: string, path: string): LinkRoute | undefined {
  const [kind, segment] = splitLink(host, path) ?? []
  const id = segment?.toLowerCase()
  if (kind === 'settings') {
    if (id === undefined) return { route: 'settings-open' }
    return isSettingsId(id) ? { route: 'settings-open', id } : undefined
  }
  if (kind === 'note') return id !== undefined && isEntityId(id) ? { route: 'note-open', id } : undefined
  if (kind !== 'task' && kind !== 'session') return undefined
  if (id === undefined) return { route: `${kind}-open` }
  if (id === 'new') return { route: `${kind}-new` }
  return isEntityId(id) ? { route: `${kind}-open`, id } : undefined
}
