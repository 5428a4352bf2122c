const minuteMs = 60_000

/** How long an answer of a provider counts as new. What changes is announced, so these only bound what was missed. */
export const staleTimes = {
  providers: minuteMs,
  issues: minuteMs,
  pullRequests: minuteMs,
  repositoryLists: 3 * minuteMs,
  orgs: 10 * minuteMs,
  projects: 10 * minuteMs,
  repos: 10 * minuteMs,
  missingImage: minuteMs,
  image: 60 * minuteMs,
}
