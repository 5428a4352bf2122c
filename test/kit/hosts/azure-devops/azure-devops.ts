/*
 * Plays Azure DevOps, as the cloud service or as a server, on top of a state that tests seed and
 * read. `handle` checks the address, the token and the organization, in this order, then notes in
 * `visit` who is asking and where. The request must next pass the check against the published
 * requests and the one on its api-version before a route sees it. Paths below an organization go
 * to one table, which includes the work item and Git routes, and the others to a small table for
 * accounts and profiles. Both tables read `visit`, so it has to be set before either is called.
 */
import { createPublishedCheck } from '../published.ts'
import { type HostAnswer, type HostRequest, pageOf, routes, type StandIn } from '../stand-in.ts'
import { createAzureAnswers, emailOf, list, refusal } from './azure-answers.ts'
import { gitRoutes } from './azure-git-routes.ts'
import { createAzureState, type Grant, guidOf, identityIdOf, projectIdOf, sameName } from './azure-state.ts'
import { readPublishedLocations, readPublishedRequests } from './published-requests.ts'
import { findProject, noSuchProject, type Visit, workRoutes } from './azure-work-routes.ts'

const refuseUnpublished = createPublishedCheck(readPublishedRequests, ['api-version'])

export interface AzureDevOpsOptions {
  /** The address of an Azure DevOps Server above its collections, such as `https://tfs.example.com/tfs`. */
  server?: string
  /** The newest api-version. A server below 6.0 has its last one as a preview only, and names no state categories. */
  maxVersion?: number
}

/**
 * Derived from what the function returns, so methods of the state can be called on it directly.
 */
export type AzureDevOps = ReturnType<typeof createAzureDevOps>

/**
 * Plays the cloud service, or a server. Seed it with `addPullRequest('acme/Web/app', {…})`, `addWorkItem('acme/Web')`
 * and `addToken('t', { organization: 'acme' })`; spoil its answers with `hosts.intercept`.
 */
export function createAzureDevOps({ server, maxVersion = 7.1 }: AzureDevOpsOptions = {}) {
  const baseUrl = server ?? 'https://dev.azure.com'
  const { hostname, pathname } = new URL(baseUrl)
  // The path above the collections without its last slash: `/tfs/` becomes `/tfs`, and the bare
  // `/` of the cloud becomes empty, so that it can be put before another path.
  const directory = pathname.replace(/\/$/, '')
  // With 5.1 as the newest version, 5 is the last released one; with 7.1, both are 7.1.
  const releasedVersion = maxVersion < 6 ? Math.floor(maxVersion) : maxVersion
  const state = createAzureState()
  const answers = createAzureAnswers(baseUrl)

  // Every route answers at once, so one request's view never meets another's.
  let visit: Visit
  // Serves both tables. The top one passes an empty organization, as its path names none.
  const connectionData = (organization: string) => {
    const { person } = visit
    const user = {
      id: identityIdOf(organization, person),
      providerDisplayName: person.name,
      properties: { Account: { $type: 'System.String', $value: emailOf(person) } },
    }
    // Written without a leading slash but with one at the end: below `/tfs`, the organization
    // `acme` gives `tfs/acme/`, and no organization gives `tfs/`. The cloud leaves the field out.
    const webApplicationRelativeDirectory = server && `${directory}/${organization && `${organization}/`}`.slice(1)
    return {
      json: {
        authenticatedUser: user,
        authorizedUser: user,
        instanceId: guidOf(organization),
        webApplicationRelativeDirectory,
      },
    }
  }

  // Routes for paths that begin with `_apis`, where no organization is named. Accounts are listed
  // only for the profile id of the person who asks; another id gets an empty list.
  const topRoutes = routes({
    'GET /_apis/connectiondata': () => connectionData(''),
    'GET /_apis/profile/profiles/me': () => ({
      json: {
        id: guidOf('profile', visit.person.name),
        displayName: visit.person.name,
        emailAddress: emailOf(visit.person),
      },
    }),
    'GET /_apis/accounts': ({ query }) =>
      query.memberId === guidOf('profile', visit.person.name)
        ? list(state.organizations.map((name) => ({ accountId: guidOf(name), accountName: name })))
        : list([]),
    'GET /_apis/projectcollections': ({ query }) => {
      const { rows } = pageOf(state.organizations, Number(query.$skip ?? 0), Number(query.$top ?? 100))
      return list(rows.map((name) => ({ id: guidOf(name), name })))
    },
  })

  // Routes below an organization, whose name has been cut from the path by then. Locations are
  // told by a server only; the cloud refuses that request.
  const organizationRoutes = routes({
    'OPTIONS /_apis/:area': ({ params }) =>
      server ? list(locationsOf(params.area)) : refusal(405, 'Not needed here.'),
    'GET /_apis/connectiondata': () => connectionData(visit.organization),
    'GET /_apis/projectcollections': () => refusal(404, 'The resource cannot be found.'),
    'GET /_apis/projects': ({ query }) => {
      const projects = state.projects.filter(({ organization }) => organization === visit.organization)
      const { rows, next } = pageOf(projects, Number(query.$skip ?? 0), Number(query.$top ?? 100))
      // The token is the place where the next page starts. The last page has none, which is how a
      // client knows to stop.
      const continuation = next ? { 'x-ms-continuationtoken': String(next) } : undefined
      return list(
        rows.map((project) => ({ id: projectIdOf(project), name: project.name })),
        continuation,
      )
    },
    'GET /_apis/projects/:project': ({ params }) => {
      const project = findProject(visit, params.project)
      return project ? { json: { id: projectIdOf(project), name: project.name } } : noSuchProject
    },
    'GET /_apis/identities': ({ query }) => {
      // Ids cannot be turned back into people, so each member's id is derived again and compared.
      // The answer is one entry with the names of the groups that hold the person, or with none
      // for an unknown id.
      const isMember = (person: Visit['person']) => identityIdOf(visit.organization, person) === query.identityIds
      return list([{ memberOf: state.groups.filter(({ members }) => members?.some(isMember)).map(({ name }) => name) }])
    },
    'POST /_apis/identitybatch': ({ json }) =>
      list(json.descriptors.map((name: string) => ({ id: identityIdOf(visit.organization, { name }) }))),
    ...workRoutes(() => visit),
    ...gitRoutes(() => visit),
  })

  // An area that is not among the published locations gives an empty list.
  function locationsOf(area: string) {
    return (readPublishedLocations()[area] ?? []).map(([resource, id]) => ({
      id,
      routeTemplate: `${area === 'IMS' || (resource === 'workItems' && maxVersion < 6) ? '' : '{project}/'}_apis/${area}/${resource}`,
      minVersion: '1.0',
      maxVersion: maxVersion.toFixed(1),
      releasedVersion: releasedVersion.toFixed(1),
      resourceVersion: 2,
    }))
  }

  // Returns undefined for a request that may pass. Reads may leave the version out, other methods
  // may not.
  function refuseVersion({ url, method }: HostRequest): HostAnswer | undefined {
    const version = url.searchParams.get('api-version')
    if (!version) return ['GET', 'OPTIONS'].includes(method) ? undefined : refusal(400, 'No api-version was supplied.')
    const number = Number.parseFloat(version)
    if (number > maxVersion) return refusal(400, `The requested REST API version of ${version} is out of range.`)
    // `parseFloat` stops at the suffix, so `5.1-preview.1` counts as 5.1. Where 5.1 is the newest
    // version, that passes, plain `5.1` is refused as a preview, and `6.0` has already been
    // refused as out of range.
    const needsPreview = number > releasedVersion && !version.includes('-preview')
    return needsPreview ? refusal(400, `The requested version "${version}" is under preview.`) : undefined
  }

  // With Basic, the credential is base64 of `user:token`, and the user up to the first colon is
  // dropped. For other schemes, the credential is looked up as it is.
  function grantOf({ headers: { authorization = '' } }: HostRequest): Grant | undefined {
    const [scheme, credential = ''] = authorization.split(' ')
    return state.grants.get(scheme === 'Basic' ? atob(credential).replace(/^[^:]*:/, '') : credential)
  }

  const standIn: StandIn = {
    hostNames: server ? [hostname] : [hostname, 'vssps.dev.azure.com', 'app.vssps.visualstudio.com'],
    handle(request) {
      if (!request.url.pathname.toLowerCase().startsWith(`${directory.toLowerCase()}/`)) return { status: 404 }
      // Cuts off the server's directory and lowers the three words that clients write in differing
      // case, as the routes spell them in lower case. Names of projects and repositories keep
      // theirs.
      const path = request.url.pathname
        .slice(directory.length)
        .replace(/\/(pullRequests|connectionData|projectCollections)(?=\/|$)/gi, (word) => word.toLowerCase())
      // The check above has made sure of a leading slash, so the part at 1 exists. It is an
      // organization, or `_apis`.
      const first = decodeURIComponent(path.split('/')[1]!)
      const organization = state.organizations.find((name) => sameName(name, first))
      const grant = grantOf(request)
      // A token bound to one organization gets the same 401 elsewhere as an unknown token. This
      // comes before the 404 below, so without a valid token nobody learns which organizations
      // exist.
      if (!grant || (grant.organization && !sameName(grant.organization, first))) return { status: 401 }
      if (first !== '_apis' && !organization) return refusal(404, 'The resource cannot be found.')

      visit = {
        state,
        answers,
        organization: organization ?? '',
        person: grant.person,
        hasStateCategories: maxVersion >= 6,
      }
      // The organization goes, the query stays: `/acme/Web/_apis/projects?$top=5` becomes
      // `/Web/_apis/projects?$top=5`.
      const url = new URL((organization ? path.replace(/^\/[^/]+/, '') : path) + request.url.search, request.url)
      // The first refusal wins, and a route runs only when both checks return nothing, so a
      // refused request changes no state. The first check gets the path after `_apis`, such as
      // `/git/repositories`.
      return (
        refuseUnpublished(request, request.url.pathname.replace(/^.*\/_apis(?=\/)/, '')) ??
        refuseVersion(request) ??
        (organization ? organizationRoutes : topRoutes)({ ...request, url })
      )
    },
  }

  // Tests get the address builders too, so they can expect the same links that the answers hold.
  const { repositoryUrl, pullRequestUrl, workItemUrl } = answers
  return { ...state, ...standIn, baseUrl, repositoryUrl, pullRequestUrl, workItemUrl }
}
