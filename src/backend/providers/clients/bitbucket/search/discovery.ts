/*
 * Lists the projects and repositories that a Data Center connection can find, one page per call.
 * Both lists go through the same page reader, which checks the cursor, fetches the rows, maps
 * them, and drops the ids that earlier pages answered. The cursor carries the next offset and
 * those ids, so no state is kept between calls. Repository rows also get web and clone addresses
 * that are checked against the server's own base.
 */
import { isPositiveInteger, isText } from '#common/json/checks.ts'
import { parseJson, recordOf } from '#common/json/read.ts'
import { carryReadProvenance } from '#common/providers/models/read-provenance.ts'
import type { ProviderRepositoryRecord } from '#common/providers/provider-records.ts'
import { path } from '#backend/providers/clients/core/addresses.ts'
import { digestOf } from '#backend/providers/clients/core/digest.ts'
import { mapProviderError } from '#backend/providers/clients/core/map-provider-error.ts'
import { noCursor, type PagedResult } from '#backend/providers/clients/facade/page-cursor.ts'
import { cloneLinkOf, serverWebBase } from '../model/server-records.ts'
import type { ServerProject, ServerRepository } from '../model/server-wire.ts'
import { type DataCenter, isUsableName, readListingPage } from './listing.ts'

const pageLimit = 100

/** Lists projects. Here a project's id is its key, which every address holds. */
export function discoverDataCenterProjects(server: DataCenter, cursor?: string) {
  const webBase = serverWebBase(server.baseUrl)
  return readDiscoveryPage(server, `${server.baseUrl}/projects`, cursor, ({ key }: ServerProject) => ({
    id: key,
    url: `${webBase}/projects/${encodeURIComponent(key)}`,
  }))
}

export async function discoverDataCenterRepositories(
  server: DataCenter,
  { project, cursor }: { project?: string; cursor?: string } = {},
): Promise<PagedResult<ProviderRepositoryRecord>> {
  // The names `.` and `..` need refusing because encoding leaves dots as they are, and a URL
  // parser would resolve `/projects/../repos` to `/repos`, a different list.
  if (project !== undefined && !isUsableName(project)) throw new Error('Invalid Bitbucket Data Center project key')
  const listing = server.baseUrl + (project === undefined ? '/repos' : path`/projects/${project}/repos`)
  const webBase = new URL(serverWebBase(server.baseUrl))
  return readDiscoveryPage(server, listing, cursor, (row: ServerRepository) => toDiscoveredRepository(row, webBase))
}

/**
 * Reads a page of a list. The cursor holds the ids that were answered so far, so that a row that moves between pages is
 * answered once.
 */
async function readDiscoveryPage<Raw, Row extends { id: string }>(
  server: DataCenter,
  listing: string,
  cursor: string | undefined,
  map: (raw: Raw) => Row,
): Promise<PagedResult<Row>> {
  // Ties a cursor to one connection and one list, so its offset can't be applied to the rows of
  // another.
  const scope = digestOf([server.connectionId, listing])
  // Stands outside the `try`, so an invalid cursor is reported as it is and not mapped as a
  // provider error.
  const { start, seen } = parseDiscoveryCursor(cursor, scope)
  try {
    const invalid = 'Invalid Bitbucket Data Center discovery page'
    const { rows, next, stalled } = await readListingPage<Raw>(server, listing, { start, limit: pageLimit }, invalid)
    // `seen.add` returns the set, which is truthy, so a new id is kept and remembered in one step.
    // A repeat within the page is dropped, too. One row without an id fails the whole page.
    const values = rows.map(map).filter(({ id }) => {
      if (!isText(id) || id === '') throw new Error('Missing Bitbucket Data Center discovery identity')
      return !seen.has(id) && seen.add(id)
    })
    const nextCursor = { type: 'cursor', value: { scope, start: next, seen: [...seen] } }
    // A stalled list has no next offset, so it ends here without a cursor, but is marked as
    // truncated and partial.
    return {
      values,
      paging: {
        more: next !== null,
        cursor: next === null ? noCursor : JSON.stringify(nextCursor),
        ...(stalled && { truncated: true }),
      },
      metadata: { completeness: stalled ? 'partial' : 'complete' },
    }
  } catch (err) {
    return mapProviderError(server.token, err)
  }
}

function parseDiscoveryCursor(text: string | undefined, scope: string): { start: number; seen: Set<string> } {
  if (text === undefined) return { start: 0, seen: new Set() }
  const cursor = recordOf(parseJson(text))
  const { scope: ownScope, start, seen } = recordOf(cursor?.value) ?? {}
  // A cursor is only written with an offset beyond the page just read, so a start of 0 can't be
  // genuine.
  if (
    cursor?.type !== 'cursor' ||
    ownScope !== scope ||
    !isPositiveInteger(start) ||
    !Array.isArray(seen) ||
    !seen.every(isText)
  ) {
    throw new Error('Invalid Bitbucket Data Center discovery cursor for this connection or scope')
  }
  return { start, seen: new Set(seen) }
}

/**
 * Makes a record of a found repository. Git and the browser are sent to its addresses, so the server's own links count
 * only where they lead to the same server.
 */
function toDiscoveredRepository(row: ServerRepository, webBase: URL): ProviderRepositoryRecord {
  const { slug, project } = row
  // A base path of `/bitbucket/` becomes `/bitbucket`, and `/` becomes empty, so that paths can be
  // appended directly.
  const basePath = webBase.pathname.replace(/\/$/, '')
  const own = path`/projects/${project.key}/repos/${slug}`
  // A personal project has a second web address: the key `~jane` is also found under
  // `/users/jane`.
  const personal = project.key.startsWith('~') ? [path`/users/${project.key.slice(1)}/repos/${slug}`] : []
  const clonePath = path`/${project.key}/${slug}.git`

  const hasPath = (url: URL, paths: string[]) => paths.some((each) => each.toLowerCase() === url.pathname.toLowerCase())
  // Answers only the origin and the path of an accepted link, which drops any user info, query and
  // fragment. A link that can't be parsed is null here and gives undefined.
  const acceptWeb = (link: string | undefined, paths: string[]) => {
    const url = URL.parse(link ?? '')
    const isAccepted =
      url?.origin === webBase.origin &&
      hasPath(
        url,
        paths.map((each) => basePath + each),
      )
    return isAccepted ? url.origin + url.pathname : undefined
  }
  // The port isn't compared, as SSH listens on its own. The host name is lower-cased by hand
  // because the URL parser does that for `http` and `https`, but not for `ssh`.
  const ssh = URL.parse(cloneLinkOf(row, 'ssh') ?? '')
  const acceptsSsh =
    ssh?.protocol === 'ssh:' && ssh.hostname.toLowerCase() === webBase.hostname && hasPath(ssh, [clonePath])

  const webPaths = [own, ...personal].flatMap((each) => [each, `${each}/browse`])
  // If a link isn't accepted, the web and HTTPS addresses are built from the server's base, while
  // the SSH address becomes null. An accepted SSH link keeps its user name, but loses password,
  // query and fragment.
  const record: ProviderRepositoryRecord = {
    id: String(row.id ?? ''),
    namespace: project.key,
    name: slug,
    webUrl: acceptWeb(row.links?.self?.[0]?.href, webPaths) ?? `${webBase.origin}${basePath}${own}/browse`,
    httpsUrl:
      acceptWeb(cloneLinkOf(row, 'https', 'http'), [`/scm${clonePath}`]) ??
      `${webBase.origin}${basePath}/scm${clonePath}`,
    sshUrl: acceptsSsh ? Object.assign(ssh, { password: '', search: '', hash: '' }).href : null,
    defaultBranch: null,
    permissions: null,
  }
  return carryReadProvenance(record, row)
}
