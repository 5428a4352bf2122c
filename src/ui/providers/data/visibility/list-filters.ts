/*
 * Removes hidden rows from each kind of list by asking the matcher about them one by one. The
 * filters return copies and leave the list they were given as it was, so a cached list can be
 * filtered again when the scope changes. Other fields are copied as they are: a page may have
 * fewer rows than its paging says.
 */
import type {
  IssuePage,
  OrgList,
  ProjectList,
  PullRequestPage,
  RepoList,
  RepositoryIssueList,
  RepositoryPullRequestList,
} from '#common/providers/read-answers.ts'
import type { VisibilityMatcher } from '#common/providers/visibility/visibility-matcher.ts'
import type { PagedList } from '../lists/paged-list.ts'

/** Takes what the person hides out of a list. */
export type HiddenFilter<Data> = (data: Data, matcher: VisibilityMatcher) => Data

/** For pages on which the person chooses what is hidden. */
export const includeHidden = <Data>(data: Data): Data => data

const withoutHiddenPullRequests = <Page extends PullRequestPage>(page: Page, matcher: VisibilityMatcher): Page => ({
  ...page,
  pullRequests: page.pullRequests.filter((row) => !matcher.hidesPullRequest(row)),
})

/**
 * The functions are made once, as `filterOnce` compares filters by identity; one written inline in
 * a component would filter anew on each render.
 */
export const hiddenFilters = {
  // A page stays even when all its rows are hidden, so `pages` keeps its length and still matches
  // `pageParams`.
  allIssues: (list, matcher) => ({
    ...list,
    pages: list.pages.map((page) => ({ ...page, issues: page.issues.filter((row) => !matcher.hidesIssue(row)) })),
  }),
  allPullRequests: (list, matcher) => ({
    ...list,
    pages: list.pages.map((page) => withoutHiddenPullRequests(page, matcher)),
  }),
  repoPullRequests: withoutHiddenPullRequests,
  repoIssues: (list, matcher) => ({ ...list, issues: list.issues.filter((row) => !matcher.hidesIssue(row)) }),
  orgs: (list, matcher) => ({
    ...list,
    orgs: list.orgs.filter((org) => !matcher.hidesOrg(org.providerId, org.name, org)),
  }),
  projects: (list, matcher) => ({
    ...list,
    projects: list.projects.filter((project) => !matcher.hidesProject(project)),
  }),
  repos: (list, matcher) => ({
    ...list,
    repos: list.repos.filter((repository) => !matcher.hidesProviderRepo(repository)),
  }),
} satisfies {
  allIssues: HiddenFilter<PagedList<IssuePage>>
  allPullRequests: HiddenFilter<PagedList<PullRequestPage>>
  repoPullRequests: HiddenFilter<RepositoryPullRequestList>
  repoIssues: HiddenFilter<RepositoryIssueList>
  orgs: HiddenFilter<OrgList>
  projects: HiddenFilter<ProjectList>
  repos: HiddenFilter<RepoList>
}
