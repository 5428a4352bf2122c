/*
 * Answers REST requests for one viewer out of the shared `GitLabState`, with the field names and
 * page headers that a REST client expects. A table of routes maps each request to a handler; those
 * for merge requests go through `ofMergeRequest`, which itself goes through `inProject`, so that a
 * missing record ends in a 404. Small view functions turn records into JSON, and `list` filters
 * items before `paged` cuts out the page. Writing handlers change the state itself, so later
 * requests see the result.
 */
import type { IssueSchema, MergeRequestSchema } from '@gitbeaker/core'
import { routes, type HostAnswer, type HostHandler, type RouteHandler } from '../stand-in.ts'
import {
  filterItems,
  webUrlOf,
  type AnyItem,
  type GitLabMergeRequest,
  type GitLabProject,
  type GitLabState,
} from './gitlab-state.ts'

type Request = Parameters<RouteHandler>[0]

/**
 * One object shared by many answers, so nothing may be written into it.
 */
const notFound: HostAnswer = { status: 404, json: { message: '404 Not Found' } }

/** The REST API as one viewer meets it. */
export function createRestApi(state: GitLabState, viewer: string, prefix: string): HostHandler {
  // A function, so that each request asks for the visible projects anew and changes to the state
  // count at once.
  const visible = () => state.visibleProjects(viewer)

  // Pages by number, counted from 1. With 45 rows and 20 per page, page 2 holds rows 20 to 39 and
  // names page 3 as next; page 3 holds the last five and names none. `x-total` counts all rows.
  function paged<Row>(
    rows: readonly Row[],
    { query }: Request,
    view: (row: Row) => unknown = (row) => row,
  ): HostAnswer {
    // `pageLimit` caps whatever size was asked for, so a client has to go by `x-next-page` and not
    // by how full a page is.
    const [page, size] = [Number(query.page ?? 1), Math.min(Number(query.per_page ?? 20), state.pageLimit)]
    // The end is tested first, so the last page names no next one even with `repeatsCursors`. With
    // that switch, a page between the first and the last names itself.
    const next = page * size >= rows.length ? '' : state.repeatsCursors && page > 1 ? page : page + 1
    const headers = { 'x-page': String(page), 'x-next-page': String(next), 'x-total': String(rows.length) }
    return { headers, json: rows.slice((page - 1) * size, page * size).map(view) }
  }

  // `avatar_url` is a full address here, while the GraphQL node of the same user has just a path.
  function user(username: string) {
    const { id, name } = state.addUser(username)
    return {
      id,
      name,
      username,
      avatar_url: `${state.url}/uploads/avatar/${id}.png`,
      web_url: `${state.url}/${username}`,
    }
  }

  // `satisfies` checks the names and types against the client library's schemas without widening
  // the object. The fields outside it are not checked that way. References read `acme/app#3` for
  // an issue and `acme/app!3` for a merge request.
  function item(found: AnyItem) {
    const { id, iid, title, description, labels, upvotes, project } = found
    const shared = {
      ...({
        id,
        iid,
        title,
        description,
        labels,
        upvotes,
        state: found.state,
        project_id: project.id,
        web_url: webUrlOf(state, found),
        created_at: found.createdAt,
        updated_at: found.updatedAt,
        user_notes_count: found.notes.length,
      } satisfies Partial<IssueSchema & MergeRequestSchema>),
      closed_at: found.state === 'closed' ? found.updatedAt : null,
      author: user(found.author),
      assignees: found.assignees.map(user),
      milestone: found.milestone && {
        id: 1,
        iid: 1,
        title: found.milestone,
        state: 'active',
        due_date: null,
        web_url: state.url,
      },
      references: { full: `${project.fullPath}${found.kind === 'issue' ? '#' : '!'}${iid}` },
    }
    // Besides ending early, this narrows `found` to a merge request for the fields below.
    if (found.kind === 'issue') return shared
    const own = {
      draft: found.draft,
      sha: found.headSha,
      source_branch: found.sourceBranch,
      target_branch: found.targetBranch,
      source_project_id: found.sourceProject ? state.addProject(found.sourceProject).id : undefined,
      merged_at: found.state === 'merged' ? found.updatedAt : null,
      merge_status: found.hasConflicts ? 'cannot_be_merged' : 'can_be_merged',
    } satisfies Partial<MergeRequestSchema>
    return { ...shared, ...own }
  }

  /**
   * A page of issues or merge requests. Without a scope, the list of all projects is that of the viewer's own items.
   */
  function list(projects: readonly GitLabProject[], request: Request, defaultScope = 'all'): HostAnswer {
    // A `scope` in the query beats `defaultScope`. With `created_by_me` the viewer is the author,
    // and `author_username` is ignored.
    const { query, params } = request
    const { scope = defaultScope } = query
    const assignees = [query.assignee_username, query.assignee_id, scope === 'assigned_to_me' ? viewer : undefined]
    // Archived projects drop out only if `non_archived` is 'true' and the route names no single
    // project: whoever asks for one project gets its items either way.
    const items = projects
      .filter(({ archived }) => !archived || params.project || query.non_archived !== 'true')
      .flatMap((project): AnyItem[] => (params.kind === 'issues' ? project.issues : project.mergeRequests))
    // Query texts become the filter's values: labels `bug,ui` turn into two entries, and `wip` is
    // true for 'yes', false for any other value and no condition when missing.
    // `order_by=updated_at` with `sort=asc` gives `updated_asc`; without both it is
    // `created_desc`.
    const matching = filterItems(items, {
      state: query.state,
      author: scope === 'created_by_me' ? viewer : query.author_username,
      assignees: assignees.filter((name) => name !== undefined),
      reviewer: query.reviewer_username,
      labels: query.labels?.split(','),
      milestone: query.milestone,
      draft: query.wip === undefined ? undefined : query.wip === 'yes',
      search: query.search,
      updatedAfter: query.updated_after,
      createdAfter: query.created_after,
      sort: `${query.order_by?.replace('_at', '') ?? 'created'}_${query.sort ?? 'desc'}`,
    })
    return paged(matching, request, item)
  }

  // Finds the project by its id or full path, such as `42` or `acme/app`, and hands it to the
  // handler. A handler can answer undefined to get the same 404 as for an unknown project.
  const inProject =
    (handler: (project: GitLabProject, request: Request) => HostAnswer | undefined): RouteHandler =>
    (request) => {
      const name: string = request.params.project
      // A project whose `fullPath` a test has changed is still known here by its first one.
      const first = state.projects.get(name)
      // The search runs over the visible projects even when `first` is known, so a hidden project
      // stays unknown to this viewer. An undefined `first` equals none of them.
      const found = visible().find((each) => each === first || [String(each.id), each.fullPath].includes(name))
      return (found && handler(found, request)) || notFound
    }

  const ofMergeRequest = (handler: (found: GitLabMergeRequest, request: Request) => HostAnswer | undefined) =>
    inProject((project, request) => {
      // The `iid` counts within one project, so it has to be looked up there and not among all
      // merge requests.
      const found = project.mergeRequests.find(({ iid }) => String(iid) === request.params.iid)
      return found && handler(found, request)
    })

  // `acme/tools/app` gives the path `app` in the namespace `acme/tools`. Expects at least one
  // slash.
  function named(fullPath: string) {
    const slash = fullPath.lastIndexOf('/')
    return { path: fullPath.slice(slash + 1), namespace: { full_path: fullPath.slice(0, slash) } }
  }

  // Commits and notes all bear this one time, so their order shows only in their place in the
  // list.
  const time = '2020-01-01T00:00:00Z'
  const commit = ({ sha, authorName, authorEmail }: GitLabProject['commits'][number]) => ({
    id: sha,
    parent_ids: [],
    message: 'Change something',
    author_name: authorName,
    author_email: authorEmail,
    authored_date: time,
    committer_name: authorName,
    committer_email: authorEmail,
    committed_date: time,
  })

  // Sets the viewer's own entry and keeps the others. A viewer who wasn't a reviewer gets an entry
  // too, and so appears among the reviewers in GraphQL. The approvals route reads the same entry.
  const review = (word: GitLabMergeRequest['reviews'][string]) =>
    ofMergeRequest((found) => ({
      status: 201,
      json: item(state.update(found, { reviews: { ...found.reviews, [viewer]: word } })),
    }))

  // Admits just these two words. `list` reads the matched one to choose between issues and merge
  // requests.
  const kind = ':kind(issues|merge_requests)'
  const mergeRequest = '/projects/:project/merge_requests/:iid'
  return routes(
    {
      'GET /user': () => ({ json: user(viewer) }),
      'GET /personal_access_tokens/self': () => ({ json: { scopes: ['api'] } }),
      'GET /users/:id/keys': ({ params }) => {
        // Searches the known users rather than calling `user`, since an id without a user has to
        // end in a 404.
        const found = [...state.users.values()].find(({ id }) => String(id) === params.id)
        return found ? { json: found.keys } : notFound
      },
      'GET /groups': (request) => {
        // Groups aren't stored but follow from the projects. `acme/tools/app` and `acme/web` give
        // the groups `acme/tools` and `acme`; with `top_level_only` both shorten to `acme`, which
        // the set then keeps once.
        const paths = visible().map(({ fullPath }) => named(fullPath).namespace.full_path)
        const groups = [
          ...new Set(paths.map((path) => (request.query.top_level_only === 'true' ? path.replace(/\/.*/, '') : path))),
        ]
        // The id is the place in the whole list, not in the page, so groups on different pages
        // never share one.
        return paged(groups, request, (path) => ({
          id: groups.indexOf(path) + 1,
          path,
          name: path,
          full_path: path,
          web_url: `${state.url}/groups/${path}`,
        }))
      },
      [`GET /${kind}`]: (request) => list(visible(), request, 'created_by_me'),
      [`GET /groups/:group/${kind}`]: (request) => {
        // The slash keeps `acme` from matching `acme-labs/app`. A group without visible projects
        // is a 404, whereas one whose projects have no fitting items gets an empty page.
        const inside = visible().filter(({ fullPath }) => fullPath.startsWith(`${request.params.group}/`))
        return inside.length > 0 ? list(inside, request) : notFound
      },
      [`GET /projects/:project/${kind}`]: inProject((project, request) => list([project], request)),

      'GET /projects/:project': inProject(({ id, fullPath, forkedFrom }) => ({
        json: { id, ...named(fullPath), forked_from_project: forkedFrom ? named(forkedFrom) : undefined },
      })),
      'GET /projects/:project/repository/branches': inProject(({ defaultBranch, commits }, request) =>
        paged(commits.slice(-1), request, (head) => ({ name: defaultBranch, commit: commit(head) })),
      ),
      'GET /projects/:project/repository/merge_base': inProject(
        ({ commits: [first] }) => first && { json: commit(first) },
      ),
      'GET /projects/:project/repository/commits/:sha': inProject(({ commits }, { params }) => {
        // Needs the full id: a shortened one finds nothing and ends in a 404.
        const found = commits.find(({ sha }) => sha === params.sha)
        return found && { json: commit(found) }
      }),
      'GET /projects/:project/repository/commits/:sha/merge_requests': inProject(({ mergeRequests }, { params }) => ({
        json: mergeRequests.filter(({ headSha }) => headSha === params.sha).map(item),
      })),
      // Each paragraph of a file is blamed on its first commit.
      'GET /projects/:project/repository/files/:file/blame': inProject(({ files, commits: [first] }, { params }) => {
        // The text `a`, `b`, an empty line and `c` gives two entries, with the lines `a` and `b`
        // in the first and `c` in the second. An unknown file or a project without commits ends in
        // a 404.
        const paragraphs = files[params.file]?.split('\n\n')
        return (
          first &&
          paragraphs && { json: paragraphs.map((text) => ({ commit: commit(first), lines: text.split('\n') })) }
        )
      }),
      'GET /projects/:project/repository/tree': inProject(({ files }, { url, query }) => {
        // Pages by a token in the `link` header instead of page numbers. The token is the offset
        // of the next file, and the size is `pageLimit` whatever the query asks. With 5 files and
        // a limit of 2, the offsets are 0, 2 and 4, and the last page has no `next` link.
        const [paths, start] = [Object.keys(files), Number(query.page_token ?? 0)]
        // A copy, so the request's own address stays as it is while its other parameters carry
        // over to the next page.
        const next = new URL(url)
        next.searchParams.set('page_token', String(start + state.pageLimit))
        const links = [
          `<${url.origin}${url.pathname}>; rel="first"`,
          ...(start + state.pageLimit < paths.length ? [`<${next}>; rel="next"`] : []),
        ]
        const json = paths
          .slice(start, start + state.pageLimit)
          .map((path) => ({ id: path, name: path, path, type: 'blob', mode: '100644' }))
        return { headers: { link: links.join(', ') }, json }
      }),

      'GET /projects/:project/issues/:iid/notes': (request) => {
        const { params, query } = request
        // An unknown project and an unknown issue both end up as undefined here and share the 404
        // below.
        const notes = state.projects.get(params.project)?.issues.find(({ iid }) => String(iid) === params.iid)?.notes
        if (!notes) return { status: 404, json: { message: '404 Not found' } }
        const view = (note: (typeof notes)[number]) => ({ ...note, author: user(note.author), created_at: time })
        // Newest first unless the query asks for `asc`. `toReversed` copies, so the stored order
        // survives.
        return paged(query.sort === 'asc' ? notes : notes.toReversed(), request, view)
      },
      [`GET ${mergeRequest}/notes`]: ofMergeRequest(({ notes }, request) =>
        paged(notes, request, (note) => ({ system: false, ...note, author: user(note.author), created_at: time })),
      ),
      [`POST ${mergeRequest}/notes`]: ofMergeRequest((found, { json }) => ({
        status: 201,
        json: state.addNote(state.update(found), { author: viewer, body: json.body }),
      })),
      [`PUT ${mergeRequest}/notes/:note`]: ofMergeRequest(({ notes }, { params, json }) => {
        // `Object.assign` writes into the stored note, so later reads show the new text. Unlike
        // posting a note, this doesn't call `state.update` on the merge request.
        const note = notes.find(({ id }) => String(id) === params.note)
        return note && { json: Object.assign(note, { body: json.body }) }
      }),
      [`PUT ${mergeRequest}/discussions/:thread`]: ofMergeRequest((_, { params }) => ({ json: { id: params.thread } })),
      [`GET ${mergeRequest}/approvals`]: ofMergeRequest(({ reviews }) => ({
        json: { user_has_approved: reviews[viewer] === 'APPROVED' },
      })),
      [`POST ${mergeRequest}/approve`]: review('APPROVED'),
      [`POST ${mergeRequest}/unapprove`]: review('UNREVIEWED'),
    },
    prefix,
  )
}
