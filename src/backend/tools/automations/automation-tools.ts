/*
 * Gives agents four tools over the automations port: two that read, one that drafts and one that
 * pauses. A draft has its arguments checked against each other and against what the port knows,
 * then its schedule is turned into a rule with a time zone and a start date, and it is saved with
 * `enabled` false. automationRow shapes both the list and the answer to a draft. No tool here
 * switches an automation on, and a new tool must keep to that.
 */
import { isAbsolute } from 'node:path'
import { z } from 'zod'
import { automationProviders, type AiTrigger } from '#common/automations/automation.ts'
import { nextScheduleOccurrences } from '#common/schedules/occurrences.ts'
import { buildScheduleRule, parseScheduleRule } from '#common/schedules/rule.ts'
import { scheduleFrequencies, schedulePreset, weekdayCodes } from '#common/schedules/schedule.ts'
import { isTimeZone, minuteMs, timeZoneOffsetMinutes } from '#common/schedules/time-zones.ts'
import { errorMessage } from '#common/text/error-message.ts'
import type { AutomationToolsPort } from '../ports/automations-port.ts'
import { listAnswer, recordAnswer } from '../server/answers.ts'
import { cutPage, detailArgument, pagingArguments } from '../server/paging.ts'
import { badArgument, unknownId } from '../server/refusals.ts'
import { defineTool, type ToolFamily } from '../server/tool.ts'
import { parseToolId, typedId } from '../text/tool-ids.ts'

/**
 * Unknown keys are refused rather than dropped, so a misspelt field can't quietly fall back to its
 * default. The time needs two digits on both sides and ends at 23:59, so 9:05 and 24:00 fail.
 * Rules that span fields, such as weekdays going only with weekly, are checked in scheduleFields.
 */
const scheduleArgument = z.strictObject({
  frequency: z.enum(scheduleFrequencies),
  time: z
    .string()
    .regex(/^([01]\d|2[0-3]):[0-5]\d$/, 'write HH:MM')
    .describe('HH:MM; for hourly only the minutes count.'),
  interval: z.int().min(1).max(99).default(1).describe('Every n-th hour, day or week.'),
  weekdays: z.array(z.enum(weekdayCodes)).min(1).optional().describe('For weekly. Default: that of startDate.'),
  timezone: z.string().optional().describe("An IANA name. Default: the user's."),
  startDate: z.iso.date().optional().meta({ description: 'YYYY-MM-DD. Default: today.', pattern: undefined }),
})

/** An instant as `YYYY-MM-DD HH:MM` on the clocks of the time zone. */
const wallClock = (timeZone: string, instant: number) =>
  new Date(instant + timeZoneOffsetMinutes(timeZone, instant) * minuteMs).toISOString().slice(0, 16).replace('T', ' ')

/**
 * Shapes an automation for an answer. The short form leaves out the prompt and the settings of its
 * runs, which can be long; the full form adds them to the same fields.
 */
function automationRow(automation: AiTrigger, detail: 'short' | 'full') {
  const { scheduleRRule = '', scheduleTimezone: timezone, scheduleStartDate = '' } = automation
  // The rule can be read only together with its time zone, so an automation without one has no
  // schedule here.
  const schedule = timezone ? parseScheduleRule(scheduleRRule, timezone, scheduleStartDate) : undefined
  // A paused automation gets no next run, even though its rule is still shown. Destructuring the
  // empty array leaves `next` undefined.
  const [next] = schedule && automation.enabled ? nextScheduleOccurrences(schedule, 1) : []
  return {
    id: typedId('automation', automation.id),
    name: automation.name,
    status: automation.enabled ? 'enabled' : 'paused',
    source: automation.provider,
    query: automation.query || undefined,
    schedule: automation.scheduleRRule,
    timezone,
    nextRun: next && timezone && wallClock(timezone, next),
    actionId: automation.actionId || undefined,
    lastRun: automation.lastRun,
    lastRunStatus: automation.lastRunStatus,
    ...(detail === 'full' && {
      prompt: automation.prompt,
      folder: automation.rootFolder,
      baseBranch: automation.baseBranch,
      site: automation.domain,
      group: automation.taskGroup,
      runOnce: automation.runOnce,
    }),
  }
}

/**
 * The tools about automations. An automation starts agents with nobody there, so agents draft and pause them, and only
 * the person switches one on.
 */
export function createAutomationTools(port: AutomationToolsPort): ToolFamily {
  // Turns the schedule argument into the three fields that are stored. It throws for bad input,
  // and create calls it while building the argument of createAutomation, so nothing is saved then.
  function scheduleFields(given: z.output<typeof scheduleArgument>, callerSessionId: string) {
    // The user's time zone is looked up only when none was passed, and it goes through the same
    // check as a given one.
    const { frequency, time, interval, weekdays, timezone = port.timeZoneFor(callerSessionId) } = given
    if (!isTimeZone(timezone)) throw badArgument(`"${timezone}" is no time zone. Pass a name like Europe/Paris.`)
    if (weekdays && frequency !== 'weekly') throw badArgument('weekdays goes with frequency weekly.')
    // Today is taken on the clocks of the time zone, not in UTC. At 23:30 UTC on the 10th, a zone
    // that is 540 minutes ahead reads 08:30 on the 11th, so the start date is the 11th.
    const startDate = given.startDate ?? wallClock(timezone, Date.now()).slice(0, 10)
    const daily = schedulePreset('daily', { time, timezone, startDate })
    // The daily preset supplies the remaining parts of a schedule. The given frequency and
    // interval must come after the spread to win over the preset's own, and its weekdays stay when
    // none were given.
    const scheduleRRule = buildScheduleRule({ ...daily, frequency, interval, weekdays: weekdays ?? daily.weekdays })
    return { scheduleRRule, scheduleTimezone: timezone, scheduleStartDate: startDate }
  }

  const list = defineTool({
    name: 'automation_list',
    description: "Lists the user's automations, which start tasks on a schedule or for issues that match a query.",
    readOnly: true,
    inputSchema: { detail: detailArgument, ...pagingArguments() },
    async handler(args) {
      // Only the rows of the wanted page go through automationRow, so next runs are not worked out
      // for the others.
      const { header, rows } = cutPage('automation_list', await port.listAutomations(), args)
      return listAnswer(
        header,
        rows.map((automation) => automationRow(automation, args.detail)),
      )
    },
  })

  const options = defineTool({
    name: 'automation_options',
    description: "Tells what automation_create can use: sources, actions, Jira sites and the user's time zone.",
    readOnly: true,
    inputSchema: {},
    async handler(_args, { callerSessionId }) {
      const sources = await port.listSources()
      const timezone = port.timeZoneFor(callerSessionId)
      const known = { sources, actions: port.listActions(), timezone, now: wallClock(timezone, Date.now()) }
      // Sites are asked for only when jira is among the sources.
      if (!sources.includes('jira')) return recordAnswer(known)
      // A failed lookup of the sites becomes an `errors` entry instead of failing the call, so the
      // agent still learns the sources, actions and time zone.
      const jira = await port.listJiraSites().then(
        (jiraSites) => ({ jiraSites }),
        (err: unknown) => ({ errors: [errorMessage(err)] }),
      )
      return recordAnswer({ ...known, ...jira })
    },
  })

  const create = defineTool({
    name: 'automation_create',
    description: 'Drafts an automation that the user asked for. It is saved paused: only they can switch it on.',
    inputSchema: {
      name: z.string().trim().min(1).describe('A short name.'),
      source: z.enum(automationProviders).describe('What starts it, one of the sources of automation_options.'),
      schedule: scheduleArgument.optional().describe('For source schedule.'),
      query: z.string().optional().describe('For github a search, for jira JQL: each new match starts a task.'),
      site: z.string().optional().describe('For jira: the host of a site from automation_options.'),
      prompt: z.string().optional().describe("What each run's agent is told."),
      actionId: z.string().optional().describe('In place of prompt: an action from automation_options.'),
      folder: z.string().optional().describe('For schedule and jira: the path of the repository, from repo_get.'),
      baseBranch: z.string().optional().describe("The branch that runs start from. Default: the repository's."),
      group: z.string().optional().describe('The name of a group for its tasks.'),
      runOnce: z.boolean().optional().describe('true gives an issue no new run when it changes.'),
    },
    // All checks come before createAutomation, so a refused call saves nothing. Those that only
    // compare arguments or look up an action come before those that wait for the port.
    async handler({ source, schedule, site, folder, group, ...fields }, { callerSessionId }) {
      const { prompt, actionId } = fields
      // Both sides are equal when both are missing or both are given, and either case is refused.
      // A prompt of spaces alone counts as missing: without an actionId that compares true with
      // true.
      if (!prompt?.trim() === !actionId) throw badArgument('Pass either prompt or actionId.')
      if (actionId && !port.listActions().some(({ id }) => id === actionId)) {
        throw badArgument(`No action has the id ${actionId}. Pass an id from automation_options.`)
      }
      // Refuses both mismatches: source schedule without a schedule, and a schedule with any other
      // source.
      if ((source === 'schedule') !== (schedule !== undefined)) {
        throw badArgument('Pass schedule with source schedule, and query with any other source.')
      }
      // A schedule needs no connected account, so the sources are not asked for then.
      if (source !== 'schedule' && !(await port.listSources()).includes(source)) {
        throw badArgument(
          `No ${source} account is connected. Ask the user to connect one in Settings, then call again.`,
        )
      }
      // A relative path is refused before the port is asked, as it would depend on the directory
      // the process runs in.
      if (folder !== undefined && !(isAbsolute(folder) && (await port.isDirectory(folder)))) {
        throw badArgument(`${folder} is not a folder on this machine. Pass the path from repo_get.`)
      }
      // The port names some fields differently: site becomes domain, folder becomes rootFolder and
      // group becomes taskGroup. `enabled: false` stands after the spreads, so nothing spread in
      // earlier can switch the draft on.
      const created = await port.createAutomation({
        ...fields,
        ...(schedule && scheduleFields(schedule, callerSessionId)),
        ...(prompt && { agentConfig: {} }),
        provider: source,
        domain: site,
        rootFolder: folder,
        taskGroup: group,
        enabled: false,
        runHere: true,
      })
      const hint = 'It does not run yet. Tell the user to look it over and switch it on in Automations.'
      return recordAnswer({ ...automationRow(created, 'short'), hint })
    },
  })

  const pause = defineTool({
    name: 'automation_pause',
    description: 'Pauses an automation, when the user asked for that. Only they can switch it on again.',
    inputSchema: { automationId: z.string().describe('The automation (automation:…).') },
    async handler({ automationId }) {
      // The tool takes the typed id, while the port works with the raw one inside it.
      const { raw } = parseToolId(automationId, 'automation', 'automationId')
      const automation = (await port.listAutomations()).find(({ id }) => id === raw)
      if (!automation) throw unknownId('automation', raw, 'automation_list')
      // Pausing twice is harmless: for a paused automation the port is not called, and the answer
      // carries `unchanged: true`.
      if (automation.enabled) await port.pauseAutomation(raw)
      const id = typedId('automation', raw)
      return recordAnswer({ id, name: automation.name, status: 'paused', unchanged: !automation.enabled || undefined })
    },
  })

  return { tools: [list, options, create, pause], executors: [] }
}
