/** The state as the objects that GitHub's schema is executed over. A field with arguments, or a costly one, is a function. */
import { GraphQLError } from 'graphql'
import type {
  GitHubCheck,
  GitHubComment,
  GitHubIssue,
  GitHubPullRequest,
  GitHubRepository,
  GitHubReview,
} from './github-records.ts'
import { searchItems } from './github-search.ts'
import {
  canPush,
  canSee,
  fileAt,
  historyOf,
  pathOf,
  permissionOf,
  resolveRevision,
  type GitHubState,
  type GitHubViewer,
} from './github-state.ts'

type Node = Record<string, unknown>

interface Paging {
  first?: number
  last?: number
  after?: string
  before?: string
}

/** An error as GitHub words it: `type` stands beside `message` in the answer. */
export const refusal = (type: string, message: string) => new GraphQLError(message, { extensions: { type } })

/**
 * Made from the name alone, so labels of one name in two repositories share an id, and milestones
 * do likewise.
 */
export const labelId = (name: string) => `LA_${name}`
export const milestoneId = (title: string) => `MI_${title}`

export type GitHubGraph = ReturnType<typeof createGraph>

/**
 * The nodes form a cycle: a repository leads to its pull requests, and these lead back to it. Such
 * links are functions, which graphql-js calls with the field's arguments once a query selects
 * them; built eagerly, they would recurse without end. `viewer` is closed over, so a graph answers
 * for the rights of one viewer and must not be reused for another.
 */
export function createGraph(state: GitHubState, viewer: GitHubViewer) {
  /** A cursor is a word, a blank and a position, like those of a commit history. */
  function connection<Row>(rows: readonly Row[], paging: Paging, view: (row: Row) => unknown) {
    const asked = paging.first ?? paging.last
    if (asked !== undefined && asked > 100) throw refusal('EXCESSIVE_PAGINATION', `Requesting ${asked} records`)
    const positionOf = (cursor: string) => {
      // `at 4` gives 4. Text of another form makes the match null, which ends as
      // `Number(undefined)`, so NaN stands for a cursor that wasn't made here.
      const position = Number(/^at (\d+)$/.exec(cursor)?.[1])
      if (Number.isNaN(position)) throw refusal('INVALID_CURSOR_ARGUMENTS', `\`${cursor}\` is not a valid cursor.`)
      return position
    }
    // The page runs from `start` up to but not including `end`. With 10 rows and a `pageLimit` of
    // at least 3, `first: 3` and `after: 'at 2'` give 3 and 6, so rows 3 to 5 and the end cursor
    // `at 5`. `last: 2` alone gives 8 and 10. `state.pageLimit` shortens `first` but not `last`.
    // An `after` past the rows leaves `start` above `end`, and the page is empty.
    let start = paging.after ? positionOf(paging.after) + 1 : 0
    let end = paging.before ? Math.min(positionOf(paging.before), rows.length) : rows.length
    if (paging.first !== undefined) end = Math.min(end, start + Math.min(paging.first, state.pageLimit))
    if (paging.last !== undefined) start = Math.max(start, end - paging.last)
    // Null on an empty page. When `state.repeatsCursors` is set, a given `after` is handed back in
    // its place, so a client that follows it blindly asks for the same page again and again.
    const endCursor = end > start ? `at ${end - 1}` : null
    return {
      totalCount: rows.length,
      // Refused here and not at the top, so that a query for `totalCount` alone gets by without
      // bounds.
      nodes() {
        if (asked === undefined) throw refusal('MISSING_PAGINATION_BOUNDARIES', 'You must provide `first` or `last`.')
        return rows.slice(start, end).map((row) => valueOrRefusal(() => view(row)))
      },
      // `node` stays a function, so a row that is refused fails in its own edge and the cursors of
      // the others survive.
      edges: () =>
        rows.slice(start, end).map((row, index) => ({ cursor: `at ${start + index}`, node: () => view(row) })),
      pageInfo: {
        hasNextPage: end < rows.length,
        hasPreviousPage: start > 0,
        startCursor: end > start ? `at ${start}` : null,
        endCursor: (state.repeatsCursors && paging.after) || endCursor,
      },
    }
  }

  function user(login: string): Node {
    const account = state.addUser(login)
    // Membership is kept on the organization's account, so the organizations of a login are found
    // by scanning all accounts, and only when a query asks.
    const organizations = () => [...state.users.values()].filter(({ members }) => members.includes(login))
    return {
      ...account,
      __typename: account.kind,
      url: `${state.origin}/${account.login}`,
      avatarUrl: ({ size }: { size?: number }) =>
        `${state.origin}/avatars/u/${account.databaseId}${size ? `?s=${size}` : ''}`,
      organizations: (paging: Paging) => connection(organizations(), paging, (found) => user(found.login)),
      organization: (args: { login: string }) =>
        organizations().some((found) => found.login === args.login) ? user(args.login) : null,
      membersWithRole: (paging: Paging) => connection(account.members, paging, user),
    }
  }
  const actor = (login: string | null) => (login === null ? null : user(login))

  function repository(repo: GitHubRepository): Node {
    const path = pathOf(repo)
    const url = `${state.origin}/${path}`
    // `kind` only words the refusal; `items` decides what can be found. The number of a pull
    // request asked for as an issue is thus NOT_FOUND, while `issueOrPullRequest` searches both
    // lists.
    const numbered = (kind: string, items: (GitHubIssue | GitHubPullRequest)[], number: number) => {
      const found = items.find((candidate) => candidate.number === number)
      if (!found) throw refusal('NOT_FOUND', `Could not resolve to ${kind} with the number of ${number}.`)
      return item(found)
    }
    return {
      __typename: 'Repository',
      id: repo.id,
      databaseId: repo.databaseId,
      name: repo.name,
      nameWithOwner: path,
      url,
      sshUrl: `git@${new URL(state.origin).hostname}:${path}.git`,
      owner: () => user(repo.owner),
      visibility: repo.visibility,
      isFork: repo.parent !== null,
      // `repo.parent` is a path, turned into a repository only on demand. Null passes through `&&`
      // and becomes a null field.
      parent: () => repo.parent && repository(state.addRepository(repo.parent)),
      isArchived: repo.isArchived,
      isLocked: false,
      isDisabled: false,
      hasIssuesEnabled: true,
      viewerPermission: permissionOf(repo, viewer),
      mergeCommitAllowed: repo.mergeMethods.includes('MERGE'),
      squashMergeAllowed: repo.mergeMethods.includes('SQUASH'),
      rebaseMergeAllowed: repo.mergeMethods.includes('REBASE'),
      viewerDefaultMergeMethod: 'MERGE',
      defaultBranchRef: () => repo.defaultBranch && ref(repo, repo.defaultBranch),
      // `refs/heads/feat/x` becomes `feat/x`: only the first two segments go, since the state keys
      // branches and tags by their short names. A name without the prefix stays as it is.
      ref: ({ qualifiedName }: { qualifiedName: string }) => ref(repo, qualifiedName.replace(/^refs\/\w+\//, '')),
      refs: (args: Paging & { refPrefix: string; query?: string }) => {
        // A prefix other than `refs/tags/` lists branches. The query matches anywhere in a name,
        // and a missing one matches every name, as each string contains the empty one.
        const names = Object.keys(args.refPrefix === 'refs/tags/' ? repo.tags : repo.branches)
        const matching = names.filter((name) => name.includes(args.query ?? ''))
        return connection(matching, args, (name) => ref(repo, name))
      },
      object: (args: { oid?: string; expression?: string }) => {
        // `main:src/a.ts` asks for a file at a revision and gives a Blob, or null if the file
        // isn't there. Without a colon `file` is undefined and the answer is the commit itself. A
        // revision that can't be resolved ends the search before the file is looked at.
        const [revision = '', file] = (args.oid ?? args.expression ?? '').split(':')
        const oid = resolveRevision(repo, revision)
        if (!oid || file === undefined) return oid && commit(repo, oid)
        return fileAt(repo, oid, file) === undefined ? null : { __typename: 'Blob', oid }
      },
      issue: ({ number }: { number: number }) => numbered('an Issue', repo.issues, number),
      pullRequest: ({ number }: { number: number }) => numbered('a PullRequest', repo.pullRequests, number),
      issueOrPullRequest: ({ number }: { number: number }) =>
        numbered('an issue or pull request', [...repo.issues, ...repo.pullRequests], number),
      assignableUsers: (paging: Paging) => connection(Object.keys(repo.permissions), paging, user),
      labels: (paging: Paging) => connection(repo.labels, paging, label),
      milestones: (paging: Paging) => connection(repo.milestones, paging, (title) => milestone(repo, title)),
      mergeQueue: ({ branch }: { branch?: string }) =>
        repo.hasMergeQueue
          ? { entries: (paging: Paging) => connection(queueOf(repo, branch), paging, queueEntry) }
          : null,
    }
  }

  const label = (name: string) => ({ id: labelId(name), name, color: 'ededed', description: null })

  function milestone(repo: GitHubRepository, title: string): Node {
    // The number is the place of the title in the repository's list, counted from 1, so reordering
    // that list changes the numbers and urls of its milestones.
    const number = repo.milestones.indexOf(title) + 1
    const url = `${state.origin}/${pathOf(repo)}/milestone/${number}`
    return { id: milestoneId(title), number, title, url, description: null, state: 'OPEN', dueOn: null }
  }

  function ref(repo: GitHubRepository, name: string): Node | null {
    // A branch hides a tag of the same name.
    const oid = repo.branches[name] ?? repo.tags[name]
    if (!oid) return null
    return {
      __typename: 'Ref',
      id: `REF_${repo.id}:${name}`,
      name,
      target: () => commit(repo, oid),
      refUpdateRule: { requiresLinearHistory: repo.requiresLinearHistory },
      rules: (paging: Paging) =>
        connection(repo.rules, paging, ({ type, allowedMergeMethods }) => ({
          type,
          parameters: type === 'PULL_REQUEST' ? { __typename: 'PullRequestParameters', allowedMergeMethods } : null,
        })),
      // A pull request from a fork is held by the repository it targets, so all repositories are
      // searched, and the head's repository is compared as well as its name. Otherwise a branch
      // called `main` in another fork would match too.
      associatedPullRequests: (args: Paging & { states?: string[] }) =>
        pullRequestsWhere(
          args,
          (found) =>
            found.headRepository === pathOf(repo) &&
            found.headRef === name &&
            (args.states?.includes(found.state) ?? true),
        ),
    }
  }

  function pullRequestsWhere(paging: Paging, test: (found: GitHubPullRequest) => boolean) {
    // Pull requests in repositories that the viewer can't see are left out in silence, where a
    // direct lookup would be refused. The sort works on a fresh array, so the state keeps its own
    // order.
    const all = [...state.repositories.values()].flatMap((repo) => (canSee(repo, viewer) ? repo.pullRequests : []))
    const newestFirst = all.filter(test).sort((a, b) => Date.parse(b.updatedAt) - Date.parse(a.updatedAt))
    return connection(newestFirst, paging, item)
  }

  function commit(repo: GitHubRepository, oid: string): Node {
    // An oid without a record still gives a commit, with an empty message, no parents and a fixed
    // date. Pull requests can therefore name shas that the repository holds no commit for.
    const found = repo.commits.find((candidate) => candidate.oid === oid)
    const date = found?.date ?? '2020-01-01T00:00:00Z'
    const author = () => {
      // Commits know their author by email only; the account is looked up from that, and `user`
      // stays empty if nobody has the address.
      const account = [...state.users.values()].find(({ email }) => email === found?.author.email)
      return { ...found?.author, date, avatarUrl: `${state.origin}/avatars/e`, user: account && user(account.login) }
    }
    return {
      __typename: 'Commit',
      id: `C_${repo.id}:${oid}`,
      oid,
      message: found?.message ?? '',
      authoredDate: date,
      committedDate: date,
      author,
      committer: author,
      additions: 1,
      deletions: 0,
      changedFiles: Object.keys(found?.files ?? {}).length,
      parents: (paging: Paging) => connection(found?.parents ?? [], paging, (parent) => commit(repo, parent)),
      history: (args: Paging & { path?: string; since?: string; until?: string }) => {
        // `path` has to equal a key of the commit's files, so a directory finds nothing. Both time
        // bounds are inclusive.
        const commits = historyOf(repo, oid)
          .filter(({ files }) => !args.path || args.path in files)
          .filter((entry) => !args.since || Date.parse(entry.date) >= Date.parse(args.since))
          .filter((entry) => !args.until || Date.parse(entry.date) <= Date.parse(args.until))
        return connection(commits, args, (entry) => commit(repo, entry.oid))
      },
      blame: ({ path }: { path: string }) => {
        // The whole file is one range, credited to the first commit in the order of `historyOf`
        // that holds the path. Two lines joined by one newline give 1 to 2; a path that no commit
        // holds gives no ranges.
        const last = historyOf(repo, oid).find(({ files }) => path in files)
        const endingLine = last?.files[path]?.split('\n').length
        return { ranges: last ? [{ startingLine: 1, endingLine, commit: commit(repo, last.oid) }] : [] }
      },
      associatedPullRequests: (paging: Paging) =>
        pullRequestsWhere(paging, ({ headSha, commits }) => headSha === oid || commits.includes(oid)),
      statusCheckRollup: () => {
        // A fine-grained token has to be given this right apart from others.
        if (viewer.scopes === null) throw refusal('FORBIDDEN', 'Resource not accessible by personal access token')
        // Checks belong to a pull request, not to a commit, so only the current head of one has a
        // rollup. After a push the former head answers null.
        const checks = repo.pullRequests.find(({ headSha }) => headSha === oid)?.checks ?? []
        if (checks.length === 0) return null
        // One failure outweighs whatever is pending, and one pending check outweighs the
        // successes: SUCCESS, PENDING and FAILURE together give FAILURE.
        const states = checks.map(statusStateOf)
        return {
          state: ['FAILURE', 'PENDING'].find((word) => states.includes(word)) ?? 'SUCCESS',
          contexts: (paging: Paging) => connection(checks, paging, (entry) => check(repo, entry)),
        }
      },
    }
  }

  function check(repo: GitHubRepository, entry: GitHubCheck): Node {
    const url = `${state.origin}/${pathOf(repo)}/runs/${entry.databaseId}`
    const startedAt = '2020-01-01T00:00:00Z'
    const shared = { id: entry.id, isRequired: entry.required }
    // A status has a single `state`, whereas a check run splits it into `status` and `conclusion`.
    // A null conclusion is therefore PENDING on the one, and IN_PROGRESS without a `completedAt`
    // on the other.
    if (entry.kind === 'status') {
      const status = { context: entry.name, state: statusStateOf(entry), targetUrl: url, createdAt: startedAt }
      return { ...shared, __typename: 'StatusContext', ...status }
    }
    // Only the kind `run` shows its log as text. Other check runs get null for both `text` and
    // `title`.
    const output = entry.kind === 'run' && entry.log !== null ? String(entry.log) : null
    return {
      ...shared,
      __typename: 'CheckRun',
      databaseId: entry.databaseId,
      name: entry.name,
      status: entry.conclusion ? 'COMPLETED' : 'IN_PROGRESS',
      conclusion: entry.conclusion,
      url,
      detailsUrl: url,
      title: output && entry.name,
      summary: null,
      text: output,
      startedAt,
      completedAt: entry.conclusion && '2020-01-01T00:05:00Z',
      checkSuite: {
        app: { slug: entry.kind === 'job' ? 'github-actions' : 'other-ci' },
        workflowRun: entry.kind === 'job' ? { workflow: { name: entry.workflowName } } : null,
      },
    }
  }

  const queueOf = (repo: GitHubRepository, branch: string | undefined) =>
    repo.pullRequests.filter((found) => found.queueEntry && found.baseRef === branch)

  // The position counts within one base branch, in the order in which the repository holds its
  // pull requests. The second one queued for `main` is 2, even if one for another branch stands
  // between them. Null means that the pull request isn't queued.
  const queueEntry = (found: GitHubPullRequest) =>
    found.queueEntry && {
      ...found.queueEntry,
      id: `MQE_${found.id}`,
      position: queueOf(found.repository, found.baseRef).indexOf(found) + 1,
      pullRequest: () => item(found),
    }

  // The record is spread first so that the fields after it win: `author` is a login in the record
  // and has to become an account node. The same order matters in `review` and `item`.
  function comment(parent: GitHubIssue | GitHubPullRequest, entry: GitHubComment, __typename = 'IssueComment'): Node {
    return {
      ...entry,
      __typename,
      fullDatabaseId: String(entry.databaseId),
      url: `${urlOf(parent)}#comment-${entry.databaseId}`,
      author: () => actor(entry.author),
      publishedAt: entry.createdAt,
      viewerDidAuthor: entry.author === viewer.login,
    }
  }

  function review(parent: GitHubPullRequest, entry: GitHubReview): Node {
    return {
      ...comment(parent, entry, 'PullRequestReview'),
      publishedAt: entry.submittedAt,
      commit: () => commit(parent.repository, entry.commitSha),
      // Inline comments take their commit from the review that holds them. They count as outdated
      // as soon as the head differs from the sha that was reviewed.
      comments: (paging: Paging) =>
        connection(entry.comments, paging, (inline) => ({
          ...comment(parent, inline, 'PullRequestReviewComment'),
          originalLine: inline.line,
          outdated: entry.commitSha !== parent.headSha,
          replyTo: inline.replyTo && { id: inline.replyTo },
          commit: () => commit(parent.repository, entry.commitSha),
        })),
    }
  }

  const urlOf = (found: GitHubIssue | GitHubPullRequest) =>
    `${state.origin}/${pathOf(found.repository)}/${found.kind === 'Issue' ? 'issues' : 'pull'}/${found.number}`

  function item(found: GitHubIssue | GitHubPullRequest): Node {
    const repo = found.repository
    // An archived repository is closed even to the author of the item. Elsewhere either the right
    // to push or authorship is enough, while deletion asks for ADMIN.
    const mayChange = !repo.isArchived && (canPush(repo, viewer) || found.author === viewer.login)
    return {
      ...found,
      __typename: found.kind,
      fullDatabaseId: String(found.databaseId),
      url: urlOf(found),
      closed: found.state !== 'OPEN',
      repository: () => repository(repo),
      author: () => actor(found.author),
      assignees: (paging: Paging) => connection(found.assignees, paging, user),
      labels: (paging: Paging) => connection(found.labels, paging, label),
      milestone: () => found.milestone && milestone(repo, found.milestone),
      comments: (paging: Paging) => connection(found.comments, paging, (entry) => comment(found, entry)),
      reactions: { totalCount: found.thumbsUp },
      viewerDidAuthor: found.author === viewer.login,
      viewerCanUpdate: mayChange,
      viewerCanClose: mayChange,
      viewerCanReopen: mayChange,
      viewerCanDelete: permissionOf(repo, viewer) === 'ADMIN',
      // This one holds for issues. The fields of a pull request are spread in after it, and their
      // `timelineItems` replaces it.
      timelineItems: (paging: Paging) => connection(found.comments, paging, (entry) => comment(found, entry)),
      ...(found.kind === 'PullRequest' && pullRequestFields(found)),
    }
  }

  function pullRequestFields(found: GitHubPullRequest): Node {
    const repo = found.repository
    const stack = repo.stacks.find(({ pullRequests }) => pullRequests.includes(found.number))
    const submitted = found.reviews.filter((entry) => entry.state !== 'PENDING')
    // The map keeps the last review of each author, so `reviews` has to run from old to new. If
    // ann requests changes, bob approves and ann then approves, two approvals remain and the
    // decision is APPROVED. Had ann not come back, her request would outweigh bob's approval.
    const latest = [...new Map(submitted.map((entry) => [entry.author, entry])).values()]
    const decision = ['CHANGES_REQUESTED', 'APPROVED'].find((word) => latest.some((entry) => entry.state === word))
    // Only required checks block, and a pending one does so as much as a failed one. Reviews have
    // no say in `mergeStateStatus`.
    const isBlocked = found.checks.some((entry) => entry.required && statusStateOf(entry) !== 'SUCCESS')
    return {
      permalink: urlOf(found),
      headRefName: found.headRef,
      headRefOid: found.headSha,
      // Null when the pull request no longer names a head repository.
      headRepository: () => found.headRepository && repository(state.addRepository(found.headRepository)),
      baseRefName: found.baseRef,
      baseRefOid: found.baseSha,
      baseRef: () => ref(repo, found.baseRef),
      isCrossRepository: found.headRepository !== pathOf(repo),
      additions: 10,
      deletions: 2,
      changedFiles: 1,
      totalCommentsCount: found.comments.length,
      mergeStateStatus: isBlocked ? 'BLOCKED' : 'CLEAN',
      reviewDecision: decision ?? (found.reviewRequests.length > 0 ? 'REVIEW_REQUIRED' : null),
      reviewRequests: (paging: Paging) =>
        connection(found.reviewRequests, paging, (login) => ({ asCodeOwner: false, requestedReviewer: user(login) })),
      latestReviews: (paging: Paging) => connection(latest, paging, (entry) => review(found, entry)),
      // The head comes last, so `last: 1` gives the newest commit. `found.commits` must hold only
      // those before it, or the head would be listed twice.
      commits: (paging: Paging) =>
        connection([...found.commits, found.headSha], paging, (oid) => ({ commit: commit(repo, oid) })),
      isMergeQueueEnabled: repo.hasMergeQueue,
      isInMergeQueue: found.queueEntry !== null,
      mergeQueueEntry: () => queueEntry(found),
      stack: stack && {
        id: `PRS_${stack.id}`,
        number: stack.number,
        size: stack.pullRequests.length,
        baseRefName: stack.baseRef,
      },
      stackEntry: stack && { position: stack.pullRequests.indexOf(found.number) + 1 },
      // In the order of creation, while `since` looks at the last change: an edited old item comes again, and first.
      timelineItems: (args: Paging & { since?: string; itemTypes?: string[] }) => {
        // The three kinds are brought to a common shape, so that one filter and one sort serve
        // them all. `view` waits until the page is cut. Entries of the same moment go by
        // `databaseId`, which puts a removal from the queue, with its 0, ahead of those with
        // positive ids. A pending review shows up for its own author alone.
        const entries = [
          ...found.comments.map((entry) => ({ ...entry, type: 'ISSUE_COMMENT', view: () => comment(found, entry) })),
          ...found.reviews
            .filter((entry) => entry.state !== 'PENDING' || entry.author === viewer.login)
            .map((entry) => ({ ...entry, type: 'PULL_REQUEST_REVIEW', view: () => review(found, entry) })),
          ...found.queueRemovals.map((entry) => ({
            ...entry,
            databaseId: 0,
            updatedAt: entry.createdAt,
            type: 'REMOVED_FROM_MERGE_QUEUE_EVENT',
            view: () => ({ ...entry, __typename: 'RemovedFromMergeQueueEvent' }),
          })),
        ]
          .filter(({ type }) => args.itemTypes?.includes(type) ?? true)
          .filter(({ updatedAt }) => !args.since || Date.parse(updatedAt) >= Date.parse(args.since))
          .sort((a, b) => Date.parse(a.createdAt) - Date.parse(b.createdAt) || a.databaseId - b.databaseId)
        return connection(entries, args, ({ view }) => view())
      },
    }
  }

  function visible(repo: GitHubRepository | undefined, missing: string): GitHubRepository {
    // Asked before `canSee`, so that this case gets its own error. A hidden repository is answered
    // in the same words as an absent one, which keeps its existence from the viewer.
    if (repo && permissionOf(repo, viewer) === 'forbidden') {
      throw refusal('FORBIDDEN', 'Resource protected by organization SAML enforcement.')
    }
    if (!repo || !canSee(repo, viewer)) throw refusal('NOT_FOUND', missing)
    return repo
  }

  const missingNode = (id: string) => `Could not resolve to a node with the global id of '${id}'`

  function findItem(id: string) {
    const found = state.items().find((candidate) => candidate.id === id)
    if (!found) throw refusal('NOT_FOUND', missingNode(id))
    // Called for its refusal; the returned repository isn't needed.
    visible(found.repository, missingNode(id))
    return found
  }

  function node(id: string): Node | null {
    // Takes apart the ids that `ref` and `commit` make: `REF_R1:main` gives `REF`, `R1` and
    // `main`. The first colon ends the repository's id. For other ids `repositoryId` is undefined
    // and matches no repository, so the search goes on through the checks and then the items.
    const [, prefix, repositoryId, name = ''] = /^(REF|C)_([^:]+):(.*)$/.exec(id) ?? []
    for (const repo of state.repositories.values()) {
      if (repo.id === repositoryId) return prefix === 'C' ? commit(repo, name) : ref(repo, name)
      const found = repo.pullRequests.flatMap(({ checks }) => checks).find((entry) => entry.id === id)
      if (found) return check(visible(repo, missingNode(id)), found)
    }
    return item(findItem(id))
  }

  function search(args: Paging & { query: string; type: string }) {
    // The query is understood in one form for each type: `in:email` with an exact address for
    // users, and words like `user:ann` for repositories. Issues and pull requests go to
    // `searchItems`.
    if (args.type === 'USER') {
      const found = [...state.users.values()].filter(({ email }) => args.query === `in:email ${email}`)
      return connection(found, args, ({ login }) => user(login))
    }
    if (args.type === 'REPOSITORY') {
      const owners = args.query.split(' ')
      const found = [...state.repositories.values()].filter((repo) => owners.includes(`user:${repo.owner}`))
      return connection(found, args, repository)
    }
    const found = searchItems(state, viewer, args.query)
    // A row behind single sign-on is counted, and then withheld.
    const view = (row: GitHubIssue | GitHubPullRequest) => visible(row.repository, '') && item(row)
    // `searchLimit` cuts what can be paged through but not `issueCount`. With 1200 matches and a
    // limit of 1000, the pages end after 1000 while the count says 1200.
    return { ...connection(found.slice(0, state.searchLimit), args, view), issueCount: found.length }
  }

  const queries = {
    viewer: () => user(viewer.login),
    user: ({ login }: { login: string }) => {
      if (state.users.has(login.toLowerCase())) return user(login)
      throw refusal('NOT_FOUND', `Could not resolve to a User with the login of '${login}'.`)
    },
    repository: ({ owner, name, followRenames = true }: { owner: string; name: string; followRenames?: boolean }) => {
      const path = `${owner}/${name}`
      const missing = `Could not resolve to a Repository with the name '${path}'.`
      // Renamed paths are keyed in lower case. With `followRenames: false` the old path is looked
      // up as it is.
      const present = (followRenames && state.renamed.get(path.toLowerCase())) || path
      return repository(visible(state.findRepository(present), missing))
    },
    node: ({ id }: { id: string }) => node(id),
    search,
  }
  return { queries, item, findItem, comment, review, commit, ref, repository, queueEntry }
}

function statusStateOf({ conclusion }: GitHubCheck): string {
  // A check without a conclusion is still running. Skipped and neutral ones pass, and any
  // conclusion not listed below, such as CANCELLED, counts as a failure.
  if (conclusion === null) return 'PENDING'
  return ['SUCCESS', 'SKIPPED', 'NEUTRAL'].includes(conclusion) ? 'SUCCESS' : 'FAILURE'
}

/** An error among the nodes of a list nulls that node alone. */
function valueOrRefusal(view: () => unknown): unknown {
  try {
    return view()
  } catch (error) {
    // graphql-js treats a returned Error like a thrown one, but for this entry only. A throw would
    // leave `map` and fail the whole list.
    return error
  }
}
