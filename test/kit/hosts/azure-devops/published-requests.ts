/*
 * Reads which query parameters, body members and resource ids Azure DevOps' published client
 * knows, by running regular expressions over the text of the installed azure-devops-node-api
 * package. A table ties each request to the client's method and, where there is one, its body
 * type. readPublishedRequests turns that table into a list, with parameters from the JavaScript
 * and members from the declarations. readPublishedLocations takes the ids from the same methods
 * and keeps them for later calls. The patterns rest on the package's layout and indentation, so an
 * update of it can call for changes here.
 */
import { readFileSync } from 'node:fs'
import { createRequire } from 'node:module'
import type { PublishedRequest } from '../published.ts'

/*
 * The vendor's own client asks the server for its paths, so the client's source only tells the resources' ids and the
 * names of the parameters, and its declarations those of a body's members.
 */

const sourceOf = (file: string) =>
  readFileSync(createRequire(import.meta.url).resolve(`azure-devops-node-api/${file}`), 'utf8')

/**
 * Cuts one method out of the class by its indentation: from its name after four spaces to the
 * first closing brace at that depth. Calls inside bodies are indented further and don't match, and
 * the opening parenthesis keeps getPullRequest from finding getPullRequests.
 */
function methodOf(api: string, name: string): string {
  const source = sourceOf(`${api}Api.js`)
  const start = source.indexOf(`\n    ${name}(`)
  if (start < 0) throw new Error(`Azure DevOps' client has no ${name}`)
  return source.slice(start, source.indexOf('\n    }\n', start))
}

/**
 * The keys of the method's queryValues object are its query parameters. A method without that
 * object has none and gives an empty list. The two parameters that hold an object are spread into
 * one name for each member, such as searchCriteria.status or versionDescriptor[version].
 */
function parametersOf(api: string, name: string): string[] {
  const [, members = ''] = /queryValues = \{(.*?)\n\s*\};/s.exec(methodOf(api, name)) ?? []
  return [...members.matchAll(/^\s*'?([\w$]+)'?:/gm)].flatMap(([, member = '']) => {
    if (member === 'searchCriteria') return membersOf('GitPullRequestSearchCriteria').map((each) => `${member}.${each}`)
    // The documentation writes these so.
    if (member === 'versionDescriptor') return membersOf('GitVersionDescriptor').map((each) => `${member}[${each}]`)
    return member
  })
}

/**
 * Searched in this order, and the first file that declares a type settles its members.
 */
const declarations = ['Git', 'Core', 'WorkItemTracking', 'Graph', 'common/VSS']

/** The members of a type, with those of the types that it extends. */
function membersOf(type: string): string[] {
  // The blank after the name keeps GitPullRequest from matching GitPullRequestQuery. The first
  // group is the base type without its namespace, as the base may be declared in another file. The
  // body ends at the first closing brace at the start of a line.
  const pattern = new RegExp(`interface ${type} (?:extends (?:\\w+\\.)?(\\w+) )?\\{(.*?)\\n\\}`, 's')
  for (const file of declarations) {
    const [, base, members] = pattern.exec(sourceOf(`interfaces/${file}Interfaces.d.ts`)) ?? []
    // Compared with undefined, since an interface with an empty body gives an empty text and still
    // counts as found.
    if (members === undefined) continue
    // Exactly four spaces before the name, so that doc comments and the members of nested objects
    // are passed over.
    const own = [...members.matchAll(/^ {4}(\w+)\??:/gm)].map(([, member = '']) => member)
    // The base is looked up through all the files again, and its own base in turn. One that no
    // file declares throws.
    return base ? [...own, ...membersOf(base)] : own
  }
  throw new Error(`Azure DevOps' client declares no ${type}`)
}

/**
 * Empty braces take the place of each value in a path.
 */
const repository = '/git/repositories/{}'
const pullRequest = `${repository}/pullrequests/{}`

/**
 * The third entry is the type of the body. Where it is left out, the request's body stays
 * undefined and so has no known members.
 */
const methods: Record<string, [api: string, name: string, body?: string]> = {
  'GET /projects': ['Core', 'getProjects'],
  'GET /projects/{}': ['Core', 'getProject'],
  'GET /git/pullrequests': ['Git', 'getPullRequestsByProject'],
  'GET /git/repositories': ['Git', 'getRepositories'],
  [`GET ${repository}`]: ['Git', 'getRepositoryWithParent'],
  [`GET ${repository}/commits/{}`]: ['Git', 'getCommit'],
  [`GET ${repository}/commits/{}/mergebases`]: ['Git', 'getMergeBases'],
  [`GET ${repository}/items`]: ['Git', 'getItem'],
  [`GET ${repository}/pullrequests`]: ['Git', 'getPullRequests'],
  [`POST ${repository}/pullrequestquery`]: ['Git', 'getPullRequestQuery', 'GitPullRequestQuery'],
  [`GET ${pullRequest}`]: ['Git', 'getPullRequest'],
  [`PATCH ${pullRequest}`]: ['Git', 'updatePullRequest', 'GitPullRequest'],
  [`POST ${pullRequest}/labels`]: ['Git', 'createPullRequestLabel', 'WebApiCreateTagRequestData'],
  [`DELETE ${pullRequest}/labels/{}`]: ['Git', 'deletePullRequestLabels'],
  [`PUT ${pullRequest}/reviewers/{}`]: ['Git', 'createPullRequestReviewer', 'IdentityRefWithVote'],
  [`DELETE ${pullRequest}/reviewers/{}`]: ['Git', 'deletePullRequestReviewer'],
  [`GET ${pullRequest}/threads`]: ['Git', 'getThreads'],
  [`POST ${pullRequest}/threads`]: ['Git', 'createThread', 'GitPullRequestCommentThread'],
  [`PATCH ${pullRequest}/threads/{}/comments/{}`]: ['Git', 'updateComment', 'Comment'],
  'GET /wit/fields': ['WorkItemTracking', 'getFields'],
  'GET /wit/tags': ['WorkItemTracking', 'getTags'],
  'POST /wit/wiql': ['WorkItemTracking', 'queryByWiql', 'Wiql'],
  'GET /wit/workitems': ['WorkItemTracking', 'getWorkItems'],
  'GET /wit/workitems/{}': ['WorkItemTracking', 'getWorkItem'],
  'PATCH /wit/workitems/{}': ['WorkItemTracking', 'updateWorkItem'],
  'GET /wit/workitemtypes': ['WorkItemTracking', 'getWorkItemTypes'],
  'GET /wit/workitemtypes/{}/states': ['WorkItemTracking', 'getWorkItemTypeStates'],
  'GET /work/backlogconfiguration': ['Work', 'getBacklogConfigurations'],
}

/**
 * Requests that are listed with neither query nor body. Both stay undefined, which differs from
 * the empty list of a method that is known to take no parameters.
 */
const undescribed = [
  'GET /connectiondata',
  'GET /profile/profiles/me',
  'GET /accounts',
  'GET /projectcollections',
  'GET /identities',
  'POST /identitybatch',
  'POST /security/permissionevaluationbatch',
  'GET /graph/users',
  // The client leaves out how this list goes on.
  `GET ${repository}/refs`,
  'OPTIONS /{}',
]

export function readPublishedRequests(): PublishedRequest[] {
  const toRequest = (words: string, query?: string[], body?: string[]) => {
    const [method = '', path = ''] = words.split(' ')
    return { method, path, query, body }
  }
  return [
    ...Object.entries(methods).map(([words, [api, name, body]]) =>
      toRequest(words, parametersOf(api, name), body === undefined ? undefined : membersOf(body)),
    ),
    ...undescribed.map((words) => toRequest(words)),
  ]
}

/**
 * Filled on the first call, since each id means reading a source file of the client again. Later
 * calls get the same object, so a change to it would show everywhere.
 */
let locations: Record<string, [resource: string, id: string][]> | undefined

/** The ids of the resources, so that a mistyped one of ours finds none. */
export function readPublishedLocations() {
  // The id is the third quoted argument that the client's method passes to getVersioningData.
  const idOf = (api: string, name: string) =>
    /getVersioningData\("[^"]+", "\w+", "([^"]+)"/.exec(methodOf(api, name))?.[1] ?? ''
  return (locations ??= {
    git: [
      ['pullRequests', idOf('Git', 'getPullRequest')],
      ['pullRequestQuery', idOf('Git', 'getPullRequestQuery')],
      ['repositories', idOf('Git', 'getRepository')],
    ],
    wit: [
      ['workItems', idOf('WorkItemTracking', 'getWorkItem')],
      ['workItemTypes', idOf('WorkItemTracking', 'getWorkItemTypes')],
      ['workItemTypeStates', idOf('WorkItemTracking', 'getWorkItemTypeStates')],
      ['fields', idOf('WorkItemTracking', 'getFields')],
      ['wiql', idOf('WorkItemTracking', 'queryByWiql')],
    ],
    work: [['backlogConfiguration', idOf('Work', 'getBacklogConfigurations')]],
    IMS: [
      ['identities', '28010c54-d0c0-4c89-a5b0-1c9e188b9fb7'],
      ['identityBatch', '299e50df-fe45-4d3a-8b5b-a5836fac74dc'],
    ],
  })
}
