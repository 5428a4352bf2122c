/*
 * Turns a stored trigger into the state of the editor, and that state back into a form to save.
 * The state keeps both builders, the raw query, the schedule and the agent side by side, so
 * switching a choice loses nothing. Only on the way out does the code pick what counts, and the
 * check for problems uses the same query as saving does.
 */
import { longestGitHubSearch, type AiTrigger, type AutomationProvider } from '#common/automations/automation.ts'
import { buildScheduleRule, parseScheduleRule } from '#common/schedules/rule.ts'
import { schedulePreset, type AutomationSchedule } from '#common/schedules/schedule.ts'
import type { PlainMessageKey } from '#contract/messages/english.ts'
import { isValidBranchName } from '#common/providers/write-checks.ts'
import { agentConfigOf } from '#ui/session/data/agent-config.ts'
import type { SessionLaunchOverrides } from '#ui/work/agents/launch-choice.ts'
import { buildGitHubQuery, validateGitHubQueryModel, type GitHubQueryModel } from '../query/github-query.ts'
import { buildJql, defaultJqlModel, parseJql, type JqlModel } from '../query/jql.ts'
import { nextRunTimes } from './schedule-fields.tsx'
import { formOfTrigger, type TriggerForm } from './trigger-input.ts'

/** Everything that the person has entered, also what another choice hides at the moment. */
export interface EditorState {
  form: TriggerForm
  /**
   * In the raw view form.query is the search. In the builder view the search is built from the
   * model of the provider, and form.query is left alone.
   */
  queryView: 'builder' | 'raw'
  github: GitHubQueryModel
  jira: JqlModel
  schedule: AutomationSchedule
  /** A stored rule that the form can't hold. It stays until the schedule is changed. */
  rawRule: string | undefined
  mode: 'prompt' | 'action'
  agent: SessionLaunchOverrides
  joinsGroup: boolean
}

const defaultGitHubModel: GitHubQueryModel = {
  kind: 'issue',
  states: ['open'],
  relationship: 'assignee',
  user: null,
  orgs: [],
  repos: [],
  labels: [],
  excludeLabels: [],
  excludeBots: false,
  review: 'any',
  excludeDrafts: false,
}

const emptyForm: TriggerForm = {
  name: '',
  provider: 'schedule',
  query: '',
  prompt: '',
  actionId: '',
  rootFolder: '',
  baseBranch: '',
  runOnce: true,
  ignoreOwnActivity: true,
  runOn: 'any',
  taskGroup: '',
}

/**
 * The day by the local clock, where toISOString would give the day in UTC. Months count from zero,
 * hence the added one, and padding turns 3 into 03.
 */
const today = () => {
  const now = new Date()
  return [now.getFullYear(), now.getMonth() + 1, now.getDate()].map((part) => String(part).padStart(2, '0')).join('-')
}

/**
 * Without a saved trigger this starts from the empty form, whose provider is the schedule, in the
 * builder view.
 */
export function stateOfTrigger(saved: AiTrigger | undefined, agent: SessionLaunchOverrides): EditorState {
  const form = saved ? formOfTrigger(saved) : emptyForm
  const timezone = Intl.DateTimeFormat().resolvedOptions().timeZone
  const stored = form.schedule
  // Has no value in two cases: nothing was stored, or the stored rule doesn't fit the form. Only
  // the second one sets rawRule below.
  const schedule = stored && parseScheduleRule(stored.rule, stored.timezone, stored.startDate)
  const parsed = form.provider === 'jira' ? parseJql(form.query) : null
  // A rule that can't be parsed leaves the preset of weekdays at 09:00 in the fields, but with the
  // stored timezone and start date. Saving takes those two from the schedule even when the raw
  // rule is kept. The mode is action only if there is an action and no prompt.
  return {
    form,
    // Nothing reads a GitHub search back into the form.
    queryView: saved && !parsed ? 'raw' : 'builder',
    github: defaultGitHubModel,
    jira: parsed ?? defaultJqlModel,
    schedule:
      schedule ??
      schedulePreset('weekdays', {
        time: '09:00',
        timezone: stored?.timezone || timezone,
        startDate: stored?.startDate || today(),
      }),
    rawRule: stored && !schedule ? stored.rule : undefined,
    mode: form.prompt || !form.actionId ? 'prompt' : 'action',
    agent,
    joinsGroup: form.taskGroup !== '',
  }
}

export function queryOf({ form, queryView, github, jira }: EditorState): string {
  if (form.provider === 'schedule' || queryView === 'raw') return form.query
  return form.provider === 'github' ? buildGitHubQuery(github) : buildJql(jira)
}

/** The form as it is saved. */
export function finishedForm(state: EditorState): TriggerForm {
  const { form, mode, schedule, rawRule, agent, joinsGroup } = state
  const { timezone, startDate } = schedule
  // The spread comes first so that the fields after it replace what was entered. In action mode
  // the prompt and the agent are left out, though the editor still holds them. A raw rule goes
  // back unchanged, and the schedule is written for other providers as well.
  return {
    ...form,
    query: queryOf(state),
    prompt: mode === 'prompt' ? form.prompt : '',
    agentConfig: mode === 'prompt' ? agentConfigOf(agent) : undefined,
    taskGroup: joinsGroup ? form.taskGroup : '',
    schedule: { rule: rawRule ?? buildScheduleRule(schedule), timezone, startDate },
  }
}

type Problems = Partial<Record<'name' | 'source' | 'work' | 'folder' | 'base' | 'site', PlainMessageKey>>

const needed: PlainMessageKey = 'automations.editor.required'

/** What has to change before it can be saved. */
export function problemsOf(state: EditorState): Problems {
  // At most one problem is kept for each field. Texts are trimmed before the test, so spaces alone
  // count as empty.
  const { form, queryView, github, schedule, rawRule, mode } = state
  const { provider, name, prompt, actionId, rootFolder, baseBranch, domain } = form
  const problems: Problems = {}
  if (!name.trim()) problems.name = needed
  if (provider === 'schedule') {
    // A raw rule isn't tested here, because the schedule fields don't describe it.
    if (rawRule === undefined && nextRunTimes(schedule).length === 0) problems.source = 'automations.schedule.never'
  } else if (provider === 'github' && queryView === 'builder') {
    // The builder is checked by its model, so that the message can name what is missing in it
    // instead of only saying that a search is required.
    const error = validateGitHubQueryModel(github)
    if (error) problems.source = error
  } else if (!queryOf(state).trim()) problems.source = needed
  else if (provider === 'github' && form.query.trim().length > longestGitHubSearch) {
    // Reached only for a GitHub search in the raw view. A text of exactly the longest length still
    // passes.
    problems.source = 'aiTriggers.builder.error.queryTooLong'
  }
  if (provider === 'jira' && !domain?.trim()) problems.site = needed
  if (!(mode === 'prompt' ? prompt : actionId).trim()) problems.work = needed
  if (needsFolder(provider) && !rootFolder.trim()) problems.folder = needed
  // The base branch is optional: an empty one is no problem, and only a filled one must be a valid
  // name.
  if (baseBranch.trim() && !isValidBranchName(baseBranch.trim())) problems.base = 'automations.baseBranch.invalid'
  return problems
}

/** An item of a git host names its own repository. */
export const needsFolder = (provider: AutomationProvider): boolean => provider !== 'github'

/** Only the person, or who works with them, can bring an item into such a search. */
const ownSearch = /(?:^|\s)(?:author|assignee|review-requested|reviewed-by):@me(?:\s|$)/

/** Others decide which words the agent gets to read. */
export const isOpenToAnyone = ({ provider, query }: Pick<TriggerForm, 'provider' | 'query'>): boolean =>
  provider === 'github' && !ownSearch.test(query)
