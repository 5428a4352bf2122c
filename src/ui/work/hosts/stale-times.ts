const minuteMs = 60_000

/**
 * How long a git host's or tracker's answer counts as fresh. Changes are announced, so these times matter only for
 * missed ones.
 */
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
