/*
 * Lets an agent start, list and stop watches on the open pull requests of its task. Starting one
 * goes from the calling session to its task, then to a pull request, and then to the port, whose
 * result becomes either an answer or an error that says what to do next. Listing and stopping go
 * by the session alone and need no task. The tools keep no state of their own; it is all behind
 * the port.
 */
import { z } from 'zod'
import { prWatchEvents, type PrWatchEvent, type WatchablePullRequest } from '#common/tasks/pr-watch.ts'
import { maxWatchesPerSession } from '#backend/tasks/watches/pull-request-watch.ts'
import type { PrWatchPort } from '../ports/holds/pr-watch-port.ts'
import { describePullRequests, selectPullRequest } from '../ports/holds/pull-request-reference.ts'
import { stopWatch } from '../ports/holds/stop-watch.ts'
import { listAnswer, recordAnswer } from '../server/answers.ts'
import { notAttached } from '../server/refusals.ts'
import { defineTool, type ToolFamily } from '../server/tool.ts'
import { ToolError } from '../tool-error.ts'

/**
 * Applies whenever events are left out. As a repeated call replaces the events, leaving them out
 * the second time brings back these four.
 */
const defaultEvents: PrWatchEvent[] = ['checks', 'merge-queue', 'mergeability', 'reviews']

const prArgument = z.string().optional().describe('Its url or number. Leave it out when there is only one.')

/** The tools by which an agent hears of its pull requests through its inbox, instead of polling their host. */
export function createWatchTools(prWatchPort: PrWatchPort): ToolFamily {
  // Tries what is already known first and refreshes the task's links only when that finds nothing,
  // so the usual case does without the refresh.
  async function findPullRequest(taskId: string, pr: string | undefined): Promise<WatchablePullRequest> {
    // Asks the port for the open pull requests on each call, which is why the second try can see
    // what the refresh brought in.
    const select = () =>
      selectPullRequest(prWatchPort.openPullRequests(taskId), pr, { things: 'open pull requests', argument: 'pr' })
    const known = select()
    if (known) return known
    // It may have been opened a moment ago.
    const status = await prWatchPort.refreshTaskLinks(taskId)
    const found = select()
    if (found) return found
    // Tells a wrong reference from a task without open pull requests, so the agent either gets a
    // list to choose from or learns that there is none.
    const open = prWatchPort.openPullRequests(taskId)
    const missing =
      open.length > 0
        ? `That is not an open pull request of your task, which has: ${describePullRequests(open)}.`
        : 'Your task has no open pull request.'
    // After any other status the absence is uncertain, and the message says so.
    const unread = status === 'refreshed' || status === 'skipped' ? '' : ' Its host could not be read just now.'
    throw new ToolError(`${missing}${unread} If you opened one, link it with task_link_update, then call again.`)
  }

  const watch = defineTool({
    name: 'pr_watch',
    description:
      'Watches an open pull request of your task: news arrives in your inbox until it is merged or closed. Use it in place of polling CI. Calling it again replaces the events.',
    inputSchema: {
      pr: prArgument,
      events: z
        .array(z.enum(prWatchEvents))
        .default(defaultEvents)
        .describe('What to hear of. check-logs adds the log ends of failed checks; comments adds what people wrote.'),
    },
    async handler({ pr, events }, { callerSessionId }) {
      const taskId = prWatchPort.callerTaskId(callerSessionId)
      if (!taskId) throw notAttached()
      const { bindingId, url } = await findPullRequest(taskId, pr)
      const result = await prWatchPort.watch(callerSessionId, bindingId, events)
      switch (result.kind) {
        case 'not-found':
          // The pull request was found a moment earlier, but its link can be gone by the time the
          // watch is set up.
          throw new ToolError(`${url} is no longer linked to your task. Link it with task_link_update first.`)
        case 'limit':
          throw new ToolError(
            `A session watches at most ${maxWatchesPerSession} pull requests. You watch: ${describePullRequests(prWatchPort.watching(callerSessionId))}. End one with pr_watch_stop first.`,
          )
        case 'not-connected':
          throw new ToolError(
            `No connection of Orvane can read ${url}, so you would never hear of it. Ask the user to connect its host in Settings, or look at it with your own tools.`,
          )
        case 'ended':
          // An ended pull request is an ordinary answer, not an error, since the agent has nothing
          // to correct.
          return recordAnswer({ url, status: result.status, hint: 'It has ended, so there is nothing to watch.' })
        case 'watching': {
          // The events that were asked for but not granted. If checks and reviews were requested
          // and only checks came back, the hint names reviews as something to look up elsewhere.
          const unread = events.filter((event) => !result.events.includes(event)).join(', ')
          // A session that can be woken should end its turn; one that cannot has to wait on its
          // inbox, or it would miss the news.
          const hint = prWatchPort.wakesSession(callerSessionId)
            ? 'Only changes from this state on are reported. They wake you, so end your turn in place of polling.'
            : 'Only changes from this state on are reported. Orvane cannot wake this session: wait for them with inbox_read.'
          return recordAnswer({
            url,
            status: 'watching',
            events: result.events,
            replaced: result.replaced || undefined,
            state: result.state,
            hint: unread ? `${hint} Orvane cannot read these on this host, so look there yourself: ${unread}.` : hint,
          })
        }
      }
    },
  })

  const list = defineTool({
    name: 'pr_watch_list',
    description: 'Lists the pull requests that you watch.',
    readOnly: true,
    inputSchema: {},
    handler(_args, { callerSessionId }) {
      const rows = prWatchPort.watching(callerSessionId).map(({ url, events }) => ({ url, events }))
      return listAnswer({ total: rows.length }, rows)
    },
  })

  const stop = defineTool({
    name: 'pr_watch_stop',
    description: 'Stops watching a pull request.',
    inputSchema: { pr: prArgument },
    handler: ({ pr }, { callerSessionId }) => recordAnswer(stopWatch(prWatchPort, callerSessionId, pr)),
  })

  return { tools: [watch, list, stop], executors: [] }
}
