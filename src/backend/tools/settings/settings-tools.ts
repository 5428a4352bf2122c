/*
 * Lets an agent search and change settings, list the user's actions and ask for a new prompt for
 * one of them. A change is checked first: one that is refused or changes nothing ends there, a
 * setting that needs no approval is written directly, and the rest is filed as a request of kind
 * setting-change. One executor serves both sorts of request and tells them apart by actionEdit in
 * the stored arguments. It checks again before it writes, because the value or the prompt may have
 * changed while the user was deciding.
 */
import { z } from 'zod'
import { parseJson } from '#common/json/read.ts'
import type { ApprovalQueue } from '#backend/agents/sessions/approvals/approval-queue.ts'
import type { ActionsToolsPort } from '../ports/settings/actions-port.ts'
import { settingLink, settingValueText, type SettingsToolsPort } from '../ports/settings/settings-port.ts'
import { listAnswer, recordAnswer, recordText } from '../server/answers.ts'
import { approvalToolResult, badArgumentsSentence, defineExecutor } from '../server/gated.ts'
import { cutPage, detailArgument, pagingArguments } from '../server/paging.ts'
import { badArgument } from '../server/refusals.ts'
import { defineTool, type ToolFamily } from '../server/tool.ts'
import { ToolError } from '../tool-error.ts'
import { settingChangeRecord, settingRefusalText } from './setting-answers.ts'

export interface SettingsPorts {
  settingsToolsPort: SettingsToolsPort
  actions: ActionsToolsPort
  approvals: Pick<ApprovalQueue, 'request'>
}

const searchLimits = { default: 10, max: 100 }
const settingValue = z.union([z.boolean(), z.number(), z.string(), z.null()])
/**
 * previousPrompt is the prompt that the action held when the request was made. It travels with the
 * edit, so the later check and the update receive it too.
 */
const actionEditSchema = z.object({ actionId: z.string(), prompt: z.string(), previousPrompt: z.string() })

export function createSettingsTools({ settingsToolsPort, actions, approvals }: SettingsPorts): ToolFamily {
  const search = defineTool({
    name: 'settings_search',
    description: "Finds Orvane's settings, each with its value, the values it takes and a link to its page.",
    readOnly: true,
    inputSchema: {
      query: z.string().default('').describe('A few English words, or an id. Leave it out to list all.'),
      ...pagingArguments(searchLimits),
    },
    handler(args) {
      const { header, rows } = cutPage('settings_search', settingsToolsPort.search(args.query), args, searchLimits)
      return listAnswer({ ...header, hint: header.total ? undefined : 'Try other words, or no query.' }, rows)
    },
  })

  /** Checks the value as the agent meant it: some agent programs send every value of a mixed type as text. */
  function checkAsMeant(sessionId: string, id: string, given: unknown) {
    // The value is tried as given first, so a setting that takes text keeps a text such as "true"
    // as text.
    const asGiven = { value: given, check: settingsToolsPort.checkChange(sessionId, id, given) }
    // Parsed only when the text itself is invalid. For a setting that takes numbers, "5" fails as
    // text, becomes 5 and is checked once more. Undefined means that there is no second value to
    // try.
    const value = asGiven.check.status === 'invalid' && typeof given === 'string' ? parseJson(given) : undefined
    const check = value === undefined ? undefined : settingsToolsPort.checkChange(sessionId, id, value)
    // When the parsed value is invalid too, the first check is answered, so the refusal is about
    // what the agent sent.
    return check && check.status !== 'invalid' ? { value, check } : asGiven
  }

  const set = defineTool({
    name: 'settings_set',
    description:
      "Changes one of Orvane's settings, when the user asked for that. For one marked needsApproval the user is asked first.",
    inputSchema: {
      id: z.string().describe('The id from settings_search.'),
      value: settingValue.describe('The new value, as its "allowed" says.'),
    },
    async handler({ id, value: given }, { callerSessionId }) {
      // value may be the parsed one. Use it from here on, and not given, or a text would be
      // written that the check did not accept.
      const { value, check } = checkAsMeant(callerSessionId, id, given)
      // A check that is not ready ends the call: settingChangeRecord answers a record when nothing
      // changed or could be applied, and throws for the other refusals.
      if (check.status !== 'ready') return recordAnswer(settingChangeRecord(check))
      if (!check.needsApproval) {
        return recordAnswer(settingChangeRecord(await settingsToolsPort.write(callerSessionId, id, value)))
      }
      // The key and the stored value are filed as a precondition, so the executor can notice that
      // the setting was changed while the request was waiting.
      const filed = approvals.request({
        requesterSessionId: callerSessionId,
        kind: 'setting-change',
        args: { id: check.id, value },
        preconditions: { setting: { key: check.key, stored: check.stored } },
        facts: { kind: 'setting-change', settingId: check.id, value: settingValueText(value) },
      })
      return approvalToolResult(filed, { url: check.url })
    },
  })

  const listActions = defineTool({
    name: 'action_list',
    description: "Lists the user's actions: saved prompts that start a task. Detail full adds each prompt.",
    readOnly: true,
    inputSchema: { detail: detailArgument, ...pagingArguments() },
    handler(args) {
      const { header, rows } = cutPage('action_list', actions.list(), args)
      return listAnswer(
        header,
        rows.map(({ id, title, targets, content }) => ({
          id,
          title,
          targets,
          prompt: args.detail === 'full' ? content : undefined,
        })),
      )
    },
  })

  const updateAction = defineTool({
    name: 'action_update',
    description: 'Asks the user to replace the prompt of an action. Keep the placeholders that it holds.',
    inputSchema: {
      actionId: z.string().describe('The id from action_list.'),
      prompt: z.string().describe('The whole new prompt.'),
    },
    handler({ actionId, prompt }, { callerSessionId }) {
      // The trim serves only this test. The prompt goes on with its white space as it was given.
      if (!prompt.trim()) throw badArgument('prompt is empty. Pass the whole new prompt.')
      // An unknown id gives an empty previousPrompt here and no error. Whether the edit can go on
      // is left to actions.check.
      const previousPrompt = actions.list().find(({ id }) => id === actionId)?.content ?? ''
      const actionEdit = { actionId, prompt, previousPrompt }
      const check = actions.check(actionEdit)
      if (check.status === 'refused') throw badArgument(check.reason)
      if (check.status === 'unchanged') return recordAnswer({ id: actionId, unchanged: true })
      return approvalToolResult(
        approvals.request({
          requesterSessionId: callerSessionId,
          kind: 'setting-change',
          args: { actionEdit },
          preconditions: {},
          facts: { kind: 'setting-change', actionName: check.title, value: prompt },
        }),
      )
    },
  })

  const executor = defineExecutor({
    kind: 'setting-change',
    args: z.union([z.object({ actionEdit: actionEditSchema }), z.object({ id: z.string(), value: settingValue })]),
    preconditions: z.object({ setting: z.object({ key: z.string(), stored: z.string().nullable() }).optional() }),
    // Runs the checks of the tool again. A returned text says why nothing is written, and null
    // lets execute go on.
    recheck(args, { setting }, requesterSessionId) {
      if ('actionEdit' in args) {
        const check = actions.check(args.actionEdit)
        if (check.status === 'refused') return check.reason
        return check.status === 'unchanged' ? 'Action already has this prompt; nothing was written.' : null
      }
      // The schema has setting as optional because an action edit files empty preconditions. For a
      // setting change it is required, since the comparison below needs it.
      if (!setting) return badArgumentsSentence
      const check = settingsToolsPort.checkChange(requesterSessionId, args.id, args.value)
      if (check.status === 'unchanged') {
        return `${check.id} changed since the user was asked and already has that value, so nothing was written.`
      }
      if (check.status !== 'ready') return settingRefusalText(check)
      // Passes when savedOn is set, or when key and stored value are both those that were filed.
      // If "a" was stored at the time of asking and "b" is stored now, the request is dropped, so
      // a newer choice is not overwritten.
      if (check.savedOn || (check.key === setting.key && check.stored === setting.stored)) return null
      return `${check.id} changed since the user was asked (it is ${check.fromText} now), so it was left as it is.`
    },
    async execute(args, requesterSessionId) {
      if (!('actionEdit' in args)) {
        // The write can still be refused after the recheck; settingChangeRecord then throws, and
        // the agent gets the reason.
        return recordText(settingChangeRecord(await settingsToolsPort.write(requesterSessionId, args.id, args.value)))
      }
      const outcome = actions.update(args.actionEdit)
      if (outcome.status === 'refused') throw new ToolError(outcome.reason)
      return recordText({ ...outcome, url: settingLink('actions.list') })
    },
  })

  return { tools: [search, set, listActions, updateAction], executors: [executor] }
}
