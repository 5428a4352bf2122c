/**
 * Reads `orvane:` links. Anybody can write one, so a parameter that can't be used is dropped, and the rest still acts.
 *
 *     task/ID    task?url=…    task/new?url&provider&kind&repo&repoId&repoPath&action&prompt&start
 *     session/ID    session/new?task|url&prompt&start    session/AGENTS_OWN_ID?agent&cwd
 *     note/ID?section&comment    settings    settings/ID
 */
import { isProviderId } from '#common/providers/provider-ids.ts'
import type { DeepLinkIntent, IntentOf, LinkedItem, LinkedPrompt, RepoReference } from './deep-link.ts'
import { withoutHidden } from '#common/text/hidden-characters.ts'
import { fileUrlToPath, percentDecode } from './file-url.ts'
import { isEntityId, parseAppUrl, routeFromLink, splitLink, type LinkRoute } from './link-route.ts'

export interface DroppedParam {
  param: string
  reason: 'too-long' | 'malformed' | 'unsupported' | 'missing'
}

export interface ParsedDeepLink {
  intent: DeepLinkIntent
  dropped: DroppedParam[]
}

const maxPromptLength = 32_000
const maxParamLength = 4096
const maxAgentSessionIdLength = 256

export function parseDeepLink(text: string, schemes: readonly string[] = []): ParsedDeepLink | undefined {
  const url = parseAppUrl(text, schemes)
  if (!url) return undefined
  const { host, pathname, searchParams: query } = url
  const dropped: DroppedParam[] = []
  const [kind, segment] = splitLink(host, pathname) ?? []
  if (kind === 'session' && segment && segment.toLowerCase() !== 'new' && (query.has('agent') || query.has('cwd'))) {
    return { intent: parseSessionAgentParams(query, percentDecode(segment) ?? segment, dropped), dropped }
  }
  const route = routeFromLink(host, pathname)
  return route && { intent: readIntent(route, url, dropped), dropped }
}

/** Answers the usable value of a parameter. `read` answers nothing for one that is dropped for `reason`. */
function paramReader(query: URLSearchParams, dropped: DroppedParam[]) {
  return <Value>(
    param: string,
    read: (text: string) => Value | undefined,
    reason: DroppedParam['reason'] = 'malformed',
  ) => {
    const text = query.get(param)?.trim()
    if (!text) return undefined
    const isTooLong = text.length > (param === 'prompt' ? maxPromptLength : maxParamLength)
    const value = isTooLong ? undefined : read(text)
    if (value === undefined) dropped.push({ param, reason: isTooLong ? 'too-long' : reason })
    return value
  }
}

const withoutEmpty = <Fields extends object>(fields: Fields) =>
  Object.fromEntries(Object.entries(fields).filter(([, value]) => value !== undefined)) as Fields

const asText = (text: string) => text
const asId = (text: string) => (isEntityId(text) ? text.toLowerCase() : undefined)
const asWebUrl = (text: string) => (/^https?:\/\/\S+$/i.test(text) && URL.canParse(text) ? text : undefined)
const asFlag = (text: string) => (/^(1|true)$/i.test(text) ? true : /^(0|false)$/i.test(text) ? false : undefined)

/** The prompt of a link. What can't be seen must not be part of what the person approves by reading it. */
const asPrompt = (text: string) => withoutHidden(text).replaceAll('\r', '')

/** A folder's path, but no network path: merely looking at one makes Windows sign in to that host. */
function asFolder(text: string): string | undefined {
  const path = fileUrlToPath(text)
  return path === undefined || /^[\\/]{2}|\p{Cc}/u.test(path) ? undefined : path
}

/** An address to clone from, or `owner/name`. */
function asRepo(text: string): RepoReference | undefined {
  if (/^((https?|ssh):\/\/\w\S*|\w[\w.-]*@\w[\w.-]*:\S+)$/i.test(text)) return { kind: 'url', url: text }
  const [, owner, name] = /^([\w.-]+(?:\/[\w.-]+)*)\/([\w.-]+)$/.exec(text) ?? []
  return owner && name ? { kind: 'slug', owner, name } : undefined
}

function readIntent({ route: target, id }: LinkRoute, url: URL, dropped: DroppedParam[]): DeepLinkIntent {
  const take = paramReader(url.searchParams, dropped)
  const item = (): LinkedItem => ({
    url: take('url', asWebUrl),
    provider: take('provider', (text) => (isProviderId(text) ? text : undefined), 'unsupported'),
    kind: take('kind', (text) => (['issue', 'pr'] as const).find((kind) => kind === text), 'unsupported'),
  })
  const prompt = (): LinkedPrompt => ({ prompt: take('prompt', asPrompt), start: take('start', asFlag) || undefined })
  function repo(): RepoReference | undefined {
    const [repoId, path, named] = [
      take('repoId', asText),
      take('repoPath', asFolder, 'unsupported'),
      take('repo', asRepo),
    ]
    return repoId ? { kind: 'id', id: repoId } : path ? { kind: 'path', path } : named
  }

  switch (target) {
    case 'task-new':
      return withoutEmpty({ target, ...item(), repo: repo(), actionId: take('action', asText), ...prompt() })
    case 'task-open':
      return withoutEmpty({ target, taskId: id, ...item() })
    case 'session-new':
      return withoutEmpty({ target, taskId: take('task', asId), ...item(), ...prompt() })
    case 'session-open':
      return withoutEmpty({ target, sessionId: id })
    case 'note-open': {
      // A note's own links to its headings carry them after the `#`.
      const section = take('section', asText) ?? (percentDecode(url.hash.slice(1)) || undefined)
      return withoutEmpty({ target, noteId: id!, section, comment: take('comment', asText) })
    }
    case 'settings-open':
      return withoutEmpty({ target, settingId: id })
  }
}

/** The id keeps its case: it is the agent program's. Which agents exist only the back end knows, as people add their own. */
function parseSessionAgentParams(
  query: URLSearchParams,
  id: string,
  dropped: DroppedParam[],
): IntentOf<'session-agent'> {
  const take = paramReader(query, dropped)
  const fault = id.length > maxAgentSessionIdLength ? 'too-long' : /^\w[\w.:-]*$/.test(id) ? undefined : 'malformed'
  if (fault) dropped.push({ param: 'id', reason: fault })
  if (!query.get('agent')?.trim()) dropped.push({ param: 'agent', reason: 'missing' })
  return withoutEmpty({
    target: 'session-agent',
    agentSessionId: fault ? undefined : id,
    adapterId: take('agent', (text) => (/^[a-z][a-z\d:_-]*$/.test(text) ? text : undefined), 'unsupported'),
    cwd: take('cwd', asFolder, 'unsupported'),
  })
}
