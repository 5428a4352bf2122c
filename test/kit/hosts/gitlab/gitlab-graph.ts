/** The state as the objects that GraphQL documents are run over. A field with arguments, or a costly one, is a function. */
import type { HostRequest } from '../stand-in.ts'
import {
  filterItems,
  webUrlOf,
  type AnyItem,
  type GitLabIssue,
  type GitLabMergeRequest,
  type GitLabProject,
  type GitLabState,
} from './gitlab-state.ts'

type Node = Record<string, unknown>
type Args = HostRequest['json']

/**
 * Cuts off a fraction of a second: `10:00:00.123Z` becomes `10:00:00Z`, while a time without a
 * fraction passes unchanged.
 */
const wholeSecond = (time: string) => time.replace(/\.\d+Z$/, 'Z')
const nameInId = (id: string) => id.slice(id.lastIndexOf('/') + 1)

/**
 * Builds one object for queries and mutations alike, as `viewer` meets them. The visible projects
 * are taken once here, and the root fields look for projects in that list alone, so a hidden
 * project gets the same answer as one that doesn't exist.
 */
export function createRoot(state: GitLabState, viewer: string): Node {
  const visible = state.visibleProjects(viewer)

  // The cursor is the offset of the next row, as a decimal text. With 250 rows, `first` 100,
  // `after` '100' and a `pageLimit` of 100, the page holds rows 100 to 199, `endCursor` is '200'
  // and `hasNextPage` is true. `count` covers all rows, not just the page.
  function connection<Row>(rows: readonly Row[], { first = 100, after }: Args, view: (row: Row) => unknown) {
    const start = Number(after ?? 0)
    // May lie beyond the last row: `slice` stops there by itself, and `hasNextPage` is then false.
    const end = start + Math.min(first, state.pageLimit)
    // With `repeatsCursors`, a later page hands back the cursor it was asked with, so a client
    // that blindly follows cursors gets the same page again. The first page has no `after` and
    // still moves on.
    const endCursor = state.repeatsCursors && after ? after : String(end)
    return {
      count: rows.length,
      nodes: () => rows.slice(start, end).map(view),
      pageInfo: { hasNextPage: end < rows.length, endCursor },
    }
  }

  // Maps the argument names of GraphQL to those of `filterItems`. Arguments that need no mapping
  // pass through the spread, which has to come first so that the mapped ones win.
  function list<Item extends AnyItem>(items: readonly Item[], args: Args) {
    const filter = {
      ...args,
      author: args.authorUsername,
      assignees: args.assigneeUsername ? [args.assigneeUsername] : args.assigneeUsernames,
      reviewer: args.reviewerUsername,
      labels: args.labelName ?? args.labels,
    }
    // A missing argument lets everything pass: the optional call yields undefined, which `??`
    // turns into true, while a real false stays false. An empty `iids` hence matches nothing.
    // Issues have no source branch and skip that test. Without a `projectId` the project's id is
    // compared with itself.
    const matching = filterItems(items, filter)
      .filter((found) => args.iids?.includes(String(found.iid)) ?? true)
      .filter((found) => found.kind === 'issue' || (args.sourceBranches?.includes(found.sourceBranch) ?? true))
      .filter(
        ({ project: { fullPath, id } }) =>
          fullPath === (args.projectPath ?? fullPath) && String(id) === nameInId(args.projectId ?? `${id}`),
      )
    return connection(matching, args, item)
  }

  function user(username: string): Node {
    const { id, name, publicEmail } = state.addUser(username)
    // The fixed filter is spread last, so a query's own `authorUsername` can't replace the user
    // whose list this is. These fields must stay functions: merge requests lead to users and users
    // to merge requests, without an end.
    const own = (filter: Args) => (args: Args) =>
      list(
        visible.flatMap(({ mergeRequests }) => mergeRequests),
        { ...args, ...filter },
      )
    // `avatarUrl` is a path without a host, unlike `webUrl`. An installation at `/gitlab` gets
    // `/gitlab/uploads/avatar/5.png` for user 5, one at the root `/uploads/avatar/5.png`.
    return {
      id: `gid://gitlab/User/${id}`,
      name,
      username,
      publicEmail,
      state: 'active',
      avatarUrl: `${new URL(state.url).pathname.replace(/\/$/, '')}/uploads/avatar/${id}.png`,
      webUrl: `${state.url}/${username}`,
      authoredMergeRequests: own({ authorUsername: username }),
      assignedMergeRequests: own({ assigneeUsername: username }),
      reviewRequestedMergeRequests: own({ reviewerUsername: username }),
    }
  }

  // The id ends in the title, so a mutation that is given label ids can recover the titles with
  // `nameInId` alone.
  const label = (title: string) => ({
    id: `gid://gitlab/ProjectLabel/${title}`,
    title,
    color: '#ededed',
    description: null,
  })

  const milestone = ({ fullPath }: GitLabProject, title: string) => ({
    id: `gid://gitlab/Milestone/${title}`,
    iid: '1',
    title,
    description: null,
    state: 'active',
    startDate: null,
    dueDate: null,
    webPath: new URL(`${state.url}/${fullPath}/-/milestones/1`).pathname,
  })

  function project(found: GitLabProject): Node {
    const { fullPath, archived, issues, mergeRequests } = found
    // Compares as text, because GraphQL passes an `iid` as a string while the state's may be a
    // number. Without a match the answer is undefined.
    const numbered = (items: readonly AnyItem[]) => (args: Args) => {
      const match = items.find(({ iid }) => String(iid) === args.iid)
      return match && item(match)
    }
    // `ref` is compared with commit ids only. Any other revision, such as a branch name, leaves
    // `lastCommit` undefined.
    const tree = ({ ref }: Args) => {
      const commit = found.commits.find(({ sha }) => sha === ref)
      return { lastCommit: commit && { ...commit, author: null } }
    }
    // Projects keep no list of milestones here, so it is gathered from their items. Items without
    // one add nothing, and the set drops duplicates.
    const milestones = () => [...new Set([...issues, ...mergeRequests].flatMap((each) => each.milestone ?? []))]
    return {
      id: `gid://gitlab/Project/${found.id}`,
      fullPath,
      archived,
      webUrl: `${state.url}/${fullPath}`,
      httpUrlToRepo: `${state.url}/${fullPath}.git`,
      sshUrlToRepo: `git@${new URL(state.url).hostname}:${fullPath}.git`,
      lastActivityAt: null,
      repository: { rootRef: found.defaultBranch, tree },
      userPermissions: { pushCode: true, adminProject: false },
      isForked: found.forkedFrom !== null,
      forkedFrom: found.forkedFrom && { fullPath: found.forkedFrom },
      issue: numbered(issues),
      mergeRequest: numbered(mergeRequests),
      issues: (args: Args) => list(issues, args),
      mergeRequests: (args: Args) => list(mergeRequests, args),
      labels: (args: Args) => connection(found.labels, args, label),
      milestones: (args: Args) => connection(milestones(), args, (title) => milestone(found, title)),
      projectMembers: (args: Args) => connection(found.members ?? [], args, (username) => ({ user: user(username) })),
    }
  }

  // Fields that issues and merge requests share come first, then those of the one kind. No closing
  // time is stored: the update time of a closed issue serves as `closedAt`.
  function item(found: AnyItem): Node {
    const { title, description, upvotes } = found
    const updatedAt = wholeSecond(found.updatedAt)
    return {
      id: `gid://gitlab/${found.kind === 'issue' ? 'Issue' : 'MergeRequest'}/${found.id}`,
      iid: String(found.iid),
      state: found.state,
      title,
      description,
      upvotes,
      userNotesCount: found.notes.length,
      webUrl: webUrlOf(state, found),
      createdAt: wholeSecond(found.createdAt),
      updatedAt,
      author: () => user(found.author),
      assignees: { nodes: () => found.assignees.map(user) },
      labels: { nodes: found.labels.map(label) },
      milestone: found.milestone && milestone(found.project, found.milestone),
      ...(found.kind === 'issue'
        ? { type: 'ISSUE', closedAt: found.state === 'closed' ? updatedAt : null }
        : mergeRequestFields(found)),
    }
  }

  function mergeRequestFields(found: GitLabMergeRequest): Node {
    const { draft, sourceBranch, targetBranch, headSha } = found
    const jobs = found.jobs.map((job) => ({ allowFailure: false, ...job }))
    // The first word in this order that a job has wins, and jobs that are allowed to fail don't
    // count. A failed job with `allowFailure` next to a running one gives RUNNING. If none of the
    // words fits, the pipeline is SUCCESS, and without jobs there is no pipeline at all.
    const status = ['FAILED', 'RUNNING', 'MANUAL'].find((word) =>
      jobs.some((job) => job.status === word && !job.allowFailure),
    )
    const reviewers = () =>
      Object.entries(found.reviews).map(([username, reviewState]) => ({
        ...user(username),
        mergeRequestInteraction: { reviewState },
      }))
    // With `reviews` of `{ ada: 'APPROVED', bob: 'UNREVIEWED' }` and `unaskedApprovals` of
    // `['cy']`, the approvers are ada and cy.
    const approvers = [
      ...Object.keys(found.reviews).filter((name) => found.reviews[name] === 'APPROVED'),
      ...found.unaskedApprovals,
    ]
    return {
      draft,
      sourceBranch,
      targetBranch,
      mergedAt: found.state === 'merged' ? wholeSecond(found.updatedAt) : null,
      diffRefs: { baseSha: 'b'.repeat(40), headSha },
      mergeStatusEnum: found.hasConflicts ? 'CANNOT_BE_MERGED' : 'CAN_BE_MERGED',
      detailedMergeStatus: found.hasConflicts ? 'CONFLICT' : found.mergeStatus,
      reviewers: { nodes: reviewers },
      approvedBy: { nodes: () => approvers.map(user) },
      headPipeline:
        jobs.length > 0 ? { status: status ?? 'SUCCESS', stages: { nodes: [{ jobs: { nodes: jobs } }] } } : null,
      notes: {
        // The global id and the user node must follow the spread, or the note's raw id and author
        // name would win.
        nodes: () =>
          found.notes.map(({ system = false, ...note }) => ({
            ...note,
            id: `gid://gitlab/Note/${note.id}`,
            system,
            author: user(note.author),
          })),
      },
      commitCount: 1,
      diffStatsSummary: { additions: 10, deletions: 2, fileCount: 1 },
      project: () => project(found.project),
      sourceProject: () => found.sourceProject && project(state.addProject(found.sourceProject)),
    }
  }

  /** `change` answers what to change, or a text for why GitLab refuses. */
  function mutation<Item extends AnyItem>(
    kind: Item['kind'],
    change: (found: Item, input: Args) => Partial<Item> | string,
  ) {
    // Refusals leave the item as it was and come back in `errors` beside it. An archived project
    // refuses before `change` is even called. The node is built after `state.update`, so that the
    // answer shows the new values.
    return ({ input }: Args) => {
      const { issues = [], mergeRequests = [] } = visible.find(({ fullPath }) => fullPath === input.projectPath) ?? {}
      const found = (kind === 'issue' ? issues : mergeRequests).find(({ iid }) => String(iid) === input.iid) as
        | Item
        | undefined
      if (!found) return null
      const outcome = found.project.archived ? 'The project is archived' : change(found, input)
      if (typeof outcome !== 'string') state.update(found, outcome)
      return { [kind]: item(found), errors: typeof outcome === 'string' ? [outcome] : [] }
    }
  }
  const ofMergeRequest = (change: Parameters<typeof mutation<GitLabMergeRequest>>[1]) =>
    mutation('mergeRequest', change)
  const ofIssue = (change: Parameters<typeof mutation<GitLabIssue>>[1]) => mutation('issue', change)

  // Each entry answers just the fields to change. Setting reviewers replaces the whole set but
  // keeps the state of those who stay: from ada APPROVED and bob UNREVIEWED, the names ada and cy
  // lead to ada APPROVED and cy UNREVIEWED.
  const mutations = {
    mergeRequestUpdate: ofMergeRequest(() => ({ state: 'closed' })),
    mergeRequestAccept: ofMergeRequest((found, { sha, squash }) =>
      sha === found.headSha ? { state: 'merged', wasSquashed: squash } : 'The merge-head is not at the anticipated SHA',
    ),
    mergeRequestSetMilestone: ofMergeRequest((_, { milestoneId }) => ({
      milestone: milestoneId && nameInId(milestoneId),
    })),
    mergeRequestSetDraft: ofMergeRequest((_, { draft }) => ({ draft })),
    mergeRequestSetReviewers: ofMergeRequest(({ reviews }, { reviewerUsernames }) => ({
      reviews: Object.fromEntries(reviewerUsernames.map((name: string) => [name, reviews[name] ?? 'UNREVIEWED'])),
    })),
    mergeRequestReviewerRereview: ofMergeRequest(({ reviews }, { userId }) => {
      // The input holds a global id while `reviews` is keyed by username, so the id of each
      // reviewer's node is compared.
      const asked = Object.keys(reviews).find((name) => user(name).id === userId)
      return asked ? { reviews: { ...reviews, [asked]: 'UNREVIEWED' } } : 'Reviewer not found'
    }),
    mergeRequestRequestChanges: ofMergeRequest(({ reviews }) => ({
      reviews: { ...reviews, [viewer]: 'REQUESTED_CHANGES' },
    })),
    mergeRequestSetAssignees: ofMergeRequest((_, { assigneeUsernames }) => ({ assignees: assigneeUsernames })),
    mergeRequestSetLabels: ofMergeRequest((_, { labelIds }) => ({ labels: labelIds.map(nameInId) })),
    issueSetAssignees: ofIssue((_, { assigneeUsernames }) => ({ assignees: assigneeUsernames })),
    updateIssue: ofIssue((_, { stateEvent, labelIds, milestoneId }) => {
      // One call makes one change: a `stateEvent` hides the other inputs, and `labelIds` hides
      // `milestoneId`. An empty `labelIds` is still truthy and clears the labels.
      if (stateEvent) return { state: stateEvent === 'CLOSE' ? 'closed' : 'opened' }
      return labelIds ? { labels: labelIds.map(nameInId) } : { milestone: milestoneId }
    }),
  }

  return {
    ...mutations,
    currentUser: () => user(viewer),
    // The check comes first because `user` goes through `addUser`, which isn't meant to be reached
    // with a name that the state lacks.
    user: ({ username }: Args) => (state.users.has(username) ? user(username) : null),
    users: (args: Args) => {
      // The search has to equal a name, username or address in full, including case; a part of one
      // finds nobody.
      const found = [...state.users.values()].filter(({ name, username, publicEmail }) =>
        [name, username, publicEmail].includes(args.search),
      )
      return connection(found, args, ({ username }) => user(username))
    },
    project: (args: Args) => {
      const found = visible.find(({ fullPath }) => fullPath === args.fullPath)
      return found && project(found)
    },
    projects: (args: Args) =>
      connection(
        visible.filter(({ id }) => args.ids?.includes(`gid://gitlab/Project/${id}`) ?? true),
        args,
        project,
      ),
    namespace: (args: Args) => {
      // The slash keeps `acme` from taking in `acme-labs/app`, while projects of subgroups such as
      // `acme/tools/app` do count. A namespace without visible projects answers null.
      const inside = visible.filter(({ fullPath }) => fullPath.startsWith(`${args.fullPath}/`))
      return inside.length > 0 ? { projects: (paging: Args) => connection(inside, paging, project) } : null
    },
  }
}
