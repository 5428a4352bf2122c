/*
 * Validates the input of an automation and throws at the first problem, so the person sees one
 * message at a time. Checks that hold for every provider come first; then a schedule gets its own
 * checks, while the others need a query. Trimming serves the checks only: the input itself is not
 * changed.
 */
import { isAbsolute } from 'node:path'
import { longestGitHubSearch, type AiTriggerInput } from '#common/automations/automation.ts'
import { parseScheduleRule } from '#common/schedules/rule.ts'
import type { AutomationSchedule } from '#common/schedules/schedule.ts'
import { isTimeZone } from '#common/schedules/time-zones.ts'
import { CodedError } from '#common/server/coded-error.ts'
import { escapeContextBlockBody } from '#backend/agents/sessions/context/context-block.ts'
import { expandHome } from '#backend/repos/catalog/default-roots.ts'
import { checkBranchName } from '../places/branch-names.ts'

/**
 * The return type never lets TypeScript narrow after a call, so query counts as a string once the
 * check for an empty one is passed.
 */
function refuse(message: string): never {
  throw new CodedError('automation_invalid', message, { kind: 'invalid' })
}

/** Whether a prompt contains a tag by which it could pass for Orvane's own instructions. */
export const holdsReservedTag = (prompt: string): boolean => escapeContextBlockBody(prompt) !== prompt

export function scheduleOf(input: Omit<AiTriggerInput, 'name'>): AutomationSchedule | undefined {
  const { scheduleRRule = '', scheduleTimezone = '', scheduleStartDate = '' } = input
  return parseScheduleRule(scheduleRRule, scheduleTimezone, scheduleStartDate)
}

/**
 * A bare host such as acme.atlassian.net gets the https scheme. A missing domain leaves the scheme
 * alone, which doesn't parse and gives null.
 */
export const jiraSiteOf = (domain = ''): URL | null => URL.parse(domain.includes('://') ? domain : `https://${domain}`)

/** Checks an automation. Fails with a sentence that says what to change. */
export function checkTriggerInput(input: AiTriggerInput): void {
  const { name, provider, query, prompt, actionId, rootFolder, baseBranch, domain } = input
  if (!name.trim()) refuse('Give the automation a name.')
  if (!prompt?.trim() && !actionId) refuse('Write a prompt for the automation, or pick an Action.')
  if (prompt && holdsReservedTag(prompt)) {
    refuse('The prompt contains a tag Orvane reserves for its own instructions. Remove it.')
  }
  if (rootFolder && !isAbsolute(expandHome(rootFolder))) refuse(`Give the whole path of the folder ${rootFolder}.`)
  // A blank branch counts as none. The result is ignored, so checkBranchName can refuse a name
  // only by throwing.
  if (baseBranch?.trim()) checkBranchName(baseBranch.trim())
  if (provider === 'schedule') return checkSchedule(input)
  if (!query?.trim()) refuse('Write the query that finds the items for the automation.')
  if (provider === 'github' && query.trim().length > longestGitHubSearch) {
    refuse(`GitHub takes no search over ${longestGitHubSearch} characters. Shorten the query.`)
  }
  if (provider === 'jira' && !jiraSiteOf(domain)) refuse('Name the Jira site, such as acme.atlassian.net.')
}

function checkSchedule(input: AiTriggerInput): void {
  const { scheduleTimezone = '', scheduleStartDate: date = '' } = input
  if (!scheduleOf(input)) refuse("The schedule's rule can't be read. Write it like FREQ=DAILY;BYHOUR=9;BYMINUTE=30.")
  if (!isTimeZone(scheduleTimezone)) refuse("Name the schedule's time zone, such as Europe/Madrid.")
  // The pattern checks the shape, the round trip the calendar. If 30 February rolls over into
  // March, the text no longer starts with the given date; for month 13 the date is invalid and
  // toJSON gives null.
  const isDate = /^\d{4}-\d\d-\d\d$/.test(date) && new Date(date).toJSON()?.startsWith(date)
  if (!isDate) refuse("Give the schedule's first day as YYYY-MM-DD.")
}
