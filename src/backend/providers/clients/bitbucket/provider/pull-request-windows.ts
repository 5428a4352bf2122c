import type { ServerPage, ServerPullRequest } from '../model/server-wire.ts'

/*
 * Bitbucket Server lists pull requests by their last update and pages by offset. The order of pull requests with the
 * same update time can differ from one request to the next, so a page that ends inside such a run would repeat one and
 * lose another. A window therefore takes every run that starts in it, whole.
 */

/** Reads the list from an offset on; without a limit, with the list's default one. */
export type PullRequestRead = (start: number, limit?: number) => Promise<ServerPage<ServerPullRequest>>

export interface PullRequestWindow {
  values: ServerPullRequest[]
  hasNextPage: boolean
  /** Whether the next page can be asked for by its number. */
  canContinue: boolean
  /** Whether values near the end may belong to the next window. */
  mayPassBoundary: boolean
}

/**
 * The longest page that the server answers. It is requested when pull requests with the same update time fill a whole
 * page.
 */
const widenedLimit = 1000

interface Run {
  start: number
  updatedDate: number
  values: ServerPullRequest[]
}

/** Identifies a pull request. Numbers repeat across repositories, and the dashboard lists many of these. */
export const serverPullRequestKey = (pullRequest: ServerPullRequest) =>
  `${pullRequest.toRef?.repository?.id}:${pullRequest.id}`

export function distinctPullRequests(values: readonly ServerPullRequest[]): ServerPullRequest[] {
  return [...new Map(values.map((value) => [serverPullRequestKey(value), value])).values()]
}

export async function readWindow(read: PullRequestRead, start: number, end: number): Promise<PullRequestWindow> {
  return (await readUpdateOrderedWindow(read, start, end)) ?? readOffsetWindow(read, start, end)
}

/** Removes pull requests that a later window will list, too. A page with gaps can reach beyond the next one. */
export async function recoverBoundary(
  read: PullRequestRead,
  values: readonly ServerPullRequest[],
  start: number,
  end: number,
): Promise<ServerPullRequest[]> {
  const keys = new Set(values.map(serverPullRequestKey))
  const listedLater = new Set<string>()
  let mayReachFurther = values.length > 0
  for (let from = end; mayReachFurther; from += end - start) {
    const later = await readWindow(read, from, from + end - start)
    const laterKeys = later.values.map(serverPullRequestKey)
    for (const key of laterKeys) listedLater.add(key)
    mayReachFurther = later.hasNextPage && later.canContinue && laterKeys.every((key) => keys.has(key))
  }
  return values.filter((value) => !listedLater.has(serverPullRequestKey(value)))
}

/**
 * Reads a window of a list that is sorted by update time. Undefined when the answers are inconsistent: the list has
 * gaps, isn't sorted by time, or changed meanwhile.
 */
export async function readUpdateOrderedWindow(
  read: PullRequestRead,
  windowStart: number,
  windowEnd: number,
): Promise<PullRequestWindow | undefined> {
  const values: ServerPullRequest[] = []
  const answer = (hasNextPage: boolean, mayPassBoundary = false) => ({
    values: distinctPullRequests(values),
    hasNextPage,
    canContinue: true,
    mayPassBoundary,
  })
  // The value before the window tells whether the window's first run started in the previous one.
  let offset = Math.max(0, windowStart - 1)
  let limit: number | undefined
  let carried: Run | undefined

  for (;;) {
    const page = await read(offset, limit)
    const pageEnd = offset + page.values.length
    if (!page.isLastPage && (page.values.length === 0 || page.nextPageStart !== pageEnd)) return undefined
    const runs = splitIntoRuns(page.values, offset, carried)
    if (!runs) return undefined

    let mayPassBoundary = false
    if (page.isLastPage && page.values.length > 0) {
      mayPassBoundary = offset === 0 && windowStart === 0 && pageEnd <= windowEnd
      if (!mayPassBoundary && (await read(pageEnd)).values.length > 0) return undefined
    }

    const heldBack = page.isLastPage ? undefined : runs.pop()
    for (const run of runs) {
      if (run.start >= windowEnd) return answer(true)
      if (run.start >= windowStart) values.push(...run.values)
    }
    if (!heldBack) return answer(false, mayPassBoundary)
    if (heldBack.start >= windowEnd) return answer(true)

    if (runs.length > 0) {
      offset = heldBack.start
      carried = undefined
      limit = undefined
    } else if (limit === undefined && page.values.length < widenedLimit) {
      limit = widenedLimit
    } else {
      if (heldBack.start >= windowStart) values.push(...heldBack.values)
      offset = pageEnd
      carried = heldBack
    }
  }
}

function splitIntoRuns(values: readonly ServerPullRequest[], offset: number, carried?: Run): Run[] | undefined {
  const runs: Run[] = []
  for (const [index, value] of values.entries()) {
    const { updatedDate } = value
    const current = runs.at(-1)
    const before = current ?? carried
    if (before && updatedDate > before.updatedDate) return undefined
    if (current?.updatedDate === updatedDate) current.values.push(value)
    else {
      const start = before?.updatedDate === updatedDate ? before.start : offset + index
      runs.push({ start, updatedDate, values: [value] })
    }
  }
  return runs
}

export async function readOffsetWindow(
  read: PullRequestRead,
  windowStart: number,
  windowEnd: number,
): Promise<PullRequestWindow> {
  const values: ServerPullRequest[] = []
  const answer = (rest: Omit<PullRequestWindow, 'values'>) => ({ values: distinctPullRequests(values), ...rest })

  for (let offset = windowStart; ;) {
    const page = await read(offset)
    // The next window may be read in the order of updates again, and then leaves out a run that started in this one.
    const room = endOfRun(page.values, windowEnd - offset)
    if (page.isLastPage) {
      values.push(...page.values.slice(0, room))
      const hasNextPage = page.values.length > room
      return answer({ hasNextPage, canContinue: true, mayPassBoundary: page.values.length > 0 })
    }
    const next = page.nextPageStart
    if (typeof next !== 'number' || !Number.isFinite(next)) {
      values.push(...page.values)
      return answer({ hasNextPage: true, canContinue: false, mayPassBoundary: false })
    }
    if (next <= offset) {
      throw new Error(`Bitbucket Server returned nextPageStart ${next} for start ${offset}; pagination cannot advance`)
    }
    // A page with gaps left out what the user may not see, so its values can't be told apart by offset.
    const isContiguous = next === offset + page.values.length
    values.push(...(isContiguous ? page.values.slice(0, room) : page.values))
    if (next >= windowEnd) {
      const mayPassBoundary = next > windowEnd && (!isContiguous || offset + room > windowEnd)
      return answer({ hasNextPage: true, canContinue: true, mayPassBoundary })
    }
    offset = next
  }
}

/** Where the window ends: at `count`, or behind it when pull requests with the same update time go on there. */
function endOfRun(values: readonly ServerPullRequest[], count: number): number {
  let end = count
  while (values[end] && values[end]?.updatedDate === values[count - 1]?.updatedDate) end++
  return end
}
