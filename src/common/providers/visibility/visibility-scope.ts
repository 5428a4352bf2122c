/** The organizations, repositories and projects that a person hides of one provider. */
import { isRecord } from '#common/json/read.ts'
import { installationKey, normalizeBaseUrl } from '../addresses/base-urls.ts'

export interface HiddenProject {
  /** The repository's id, in lower case. On Azure DevOps the organization, a slash and the project. */
  id: string
  /**
   * Only for display: neither `projectKey` nor the comparison of scopes looks at it.
   */
  name: string
  /** Whether `id` holds the provider's id of the project, or its name. */
  identity?: 'provider-id' | 'name'
}

export interface VisibilityLists {
  orgs: string[]
  /** Owner, a slash and name. */
  repos: string[]
  projects: HiddenProject[]
}

export interface VisibilityScope extends VisibilityLists {
  /** The lists of each installation of a self-hosted provider, by its base URL. */
  installations?: Record<string, VisibilityLists>
}

export type ParseMode = 'strict' | 'lenient'

/**
 * Trims each part and drops the empty ones, so ' Acme/App/' becomes 'Acme/App', and a text of only
 * slashes and spaces becomes ''. Case is kept for display.
 */
const scopeName = (text: string) =>
  text
    .split('/')
    .map((part) => part.trim())
    .filter(Boolean)
    .join('/')
/**
 * The identity is part of the key, so an id known to be a name and the same text without an
 * identity stay two entries: 'name:acme/web' and ':acme/web'.
 */
const projectKey = ({ id, identity }: HiddenProject) => `${identity ?? ''}:${id}`

/**
 * Keeps the first entry of each key, in the given order. `add` returns the set, which is truthy,
 * so the filter keeps an entry while recording it.
 */
function distinct<Entry>(entries: Entry[], keyOf: (entry: Entry) => string): Entry[] {
  const seen = new Set<string>()
  return entries.filter((entry) => !seen.has(keyOf(entry)) && seen.add(keyOf(entry)))
}

/**
 * Only concatenates: duplicates stay until the result is normalized. Given no lists, it returns
 * three empty ones.
 */
export const joinVisibilityLists = (lists: readonly VisibilityLists[]): VisibilityLists => ({
  orgs: lists.flatMap(({ orgs }) => orgs),
  repos: lists.flatMap(({ repos }) => repos),
  projects: lists.flatMap(({ projects }) => projects),
})

/**
 * An undefined scope counts as empty, and so does one whose installations hold nothing but empty
 * lists.
 */
export const isEmptyVisibilityScope = (scope: VisibilityScope | undefined): boolean =>
  [scope, ...Object.values(scope?.installations ?? {})].every(
    (lists) => !lists || lists.orgs.length + lists.repos.length + lists.projects.length === 0,
  )

/**
 * Names that differ only in case are one entry, spelled as the first was. A project id is lowered
 * and also stands in for a blank name; a project whose id is blank is dropped.
 */
export function normalizeVisibilityLists({ orgs, repos, projects }: VisibilityLists): VisibilityLists {
  const names = (texts: string[]) => distinct(texts.map(scopeName).filter(Boolean), (name) => name.toLowerCase())
  const normal = projects.map(({ id, name, identity }): HiddenProject => {
    const key = id.trim().toLowerCase()
    return { id: key, name: name.trim() || key, ...(identity && { identity }) }
  })
  return {
    orgs: names(orgs),
    repos: names(repos),
    projects: distinct(
      normal.filter(({ id }) => id),
      projectKey,
    ),
  }
}

/**
 * Brings a scope into its one form. With a provider, two base URLs that it takes for one installation become one entry.
 */
export function normalizeVisibilityScope(scope: VisibilityScope, providerId = ''): VisibilityScope {
  // Collects the lists under the key of their installation, so two spellings of one address are
  // joined instead of one replacing the other. An address that yields no key is dropped with its
  // lists.
  const byKey = new Map<string, VisibilityLists[]>()
  for (const [baseUrl, lists] of Object.entries(scope.installations ?? {})) {
    const key = installationKey(providerId, baseUrl)
    if (key) byKey.set(key, [...(byKey.get(key) ?? []), lists])
  }
  // Normalizing comes before the check for emptiness, since a list of blank names turns empty only
  // then. With no installation left, the member is omitted, not set to an empty object.
  const installations = [...byKey]
    .map(([key, lists]) => [key, normalizeVisibilityLists(joinVisibilityLists(lists))] as const)
    .filter(([, lists]) => !isEmptyVisibilityScope(lists))
  return {
    ...normalizeVisibilityLists(scope),
    ...(installations.length > 0 && { installations: Object.fromEntries(installations) }),
  }
}

const isName = (value: unknown): value is string => typeof value === 'string' && scopeName(value) !== ''

const isProject = (value: unknown): value is HiddenProject =>
  isRecord(value) &&
  typeof value.id === 'string' &&
  value.id.trim() !== '' &&
  typeof value.name === 'string' &&
  (value.identity === undefined || value.identity === 'provider-id' || value.identity === 'name')

/** `strict` refuses the whole value for one bad entry; `lenient` drops the entry. */
export function parseVisibilityLists(value: unknown, mode: ParseMode = 'lenient'): VisibilityLists | undefined {
  if (!isRecord(value)) return undefined
  // `entries` is `list` itself only if that was an array. Strict mode therefore also refuses a
  // missing list, where lenient mode reads it as empty.
  function listOf<Entry>(list: unknown, isValid: (entry: unknown) => entry is Entry): Entry[] | undefined {
    const entries: unknown[] = Array.isArray(list) ? list : []
    return mode === 'strict' && !(entries === list && entries.every(isValid)) ? undefined : entries.filter(isValid)
  }
  const [orgs, repos, projects] = [
    listOf(value.orgs, isName),
    listOf(value.repos, isName),
    listOf(value.projects, isProject),
  ]
  return orgs && repos && projects && normalizeVisibilityLists({ orgs, repos, projects })
}

export function parseVisibilityScope(value: unknown, mode: ParseMode = 'lenient'): VisibilityScope | undefined {
  const lists = parseVisibilityLists(value, mode)
  if (!lists || !isRecord(value) || value.installations === undefined) return lists
  if (!isRecord(value.installations)) return mode === 'strict' ? undefined : lists

  const installations: Record<string, VisibilityLists> = {}
  for (const [baseUrl, entry] of Object.entries(value.installations)) {
    // Installations don't nest: an entry with an `installations` member of its own is a bad entry,
    // even if that member is empty.
    const isFlat = isRecord(entry) && entry.installations === undefined
    const parsed =
      isFlat && baseUrl.includes('://') && normalizeBaseUrl(baseUrl) ? parseVisibilityLists(entry, mode) : undefined
    if (parsed) installations[baseUrl] = parsed
    else if (mode === 'strict') return undefined
  }
  // No provider is known here, so spellings that only a certain provider takes for one
  // installation may stay apart until the scope is normalized with its id.
  return normalizeVisibilityScope({ ...lists, installations })
}

/**
 * Ignores order, case and the display names of projects, and takes undefined for an empty scope.
 * Both sides are normalized first, so duplicates make no difference either.
 */
export function visibilityScopesEqual(a: VisibilityScope | undefined, b: VisibilityScope | undefined): boolean {
  const sorted = (names: string[]) => names.map((name) => name.toLowerCase()).sort()
  const listsText = ({ orgs, repos, projects }: VisibilityLists) =>
    JSON.stringify([orgs, repos, projects.map(projectKey)].map(sorted))
  function textOf(given: VisibilityScope | undefined) {
    const scope = normalizeVisibilityScope(given ?? joinVisibilityLists([]))
    const installations = Object.entries(scope.installations ?? {}).map(([key, lists]) => `${key} ${listsText(lists)}`)
    return [listsText(scope), ...installations.sort()].join('\n')
  }
  return textOf(a) === textOf(b)
}
