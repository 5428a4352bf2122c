/*
 * Lets the assistant in the side panel show something in the user's window or run a keyboard
 * command there. Each handler first checks its arguments against the database, the settings
 * catalog or the hotkey list, and only then builds an action. All actions go through `ask`, which
 * finds the window of the calling session, waits for its decision and turns that into an answer.
 * Listing the commands is the one path that needs no window.
 */
import { z } from 'zod'
import type { UiAction, UiDecision, UiTarget } from '#common/page-requests/page-requests.ts'
import { HotkeyCatalog } from '#contract/hotkeys/catalog.ts'
import { translateToEnglish } from '#contract/messages/translator.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import type { SettingsToolsPort } from '../ports/settings/settings-port.ts'
import { listAnswer, recordAnswer } from '../server/answers.ts'
import { badArgument, unknownId, unknownTask } from '../server/refusals.ts'
import { defineTool, type ToolCall, type ToolFamily } from '../server/tool.ts'
import { settingRefusalText } from '../settings/setting-answers.ts'
import { parseToolId, typedId } from '../text/tool-ids.ts'
import { ToolError } from '../tool-error.ts'

export interface ScreenPorts {
  db: AppDatabase
  settingsToolsPort: Pick<SettingsToolsPort, 'findId'>
  /** The window in which the person talks to a chat of the side panel. */
  windowOf: (sessionId: string) => string | undefined
  /**
   * Null stands for no decision. The signal is that of the tool call, so an ended call can end the
   * wait too.
   */
  askWindow: (request: { callerId: string; action: UiAction }, signal: AbortSignal) => Promise<UiDecision | null>
}

/**
 * Typed over all decisions, so a new one without a record here fails to compile. Held-back actions
 * are answers with a hint and not errors.
 */
const decisionRecords: Record<UiDecision, object> = {
  act: { status: 'done' },
  unchanged: { unchanged: true },
  'refuse-typing': { status: 'held-back', hint: "The user is typing. Don't retry: give them a link." },
  'refuse-dialog': { status: 'held-back', hint: "A dialog is open. Don't retry: give the user a link." },
  unavailable: { status: 'unavailable', hint: 'That is not possible on the page where the user is. Tell them.' },
}

/**
 * Commands that agents can't run: those that change a task, prompt or end an agent, listen in, or end Orvane. A
 * shortcut must be no way around an approval.
 */
const userOnlyCommands: ReadonlySet<string> = new Set<(typeof HotkeyCatalog)[number]['id']>([
  'task-row-archive',
  'task-row-delete',
  'task-row-hold',
  'delete-task',
  'move-task-stage-left',
  'move-task-stage-right',
  'chat-interrupt-and-send',
  'chat-send-after-turn',
  'toggle-dictation',
  'close-tab',
  'close-window',
  'quit',
  'quit-mac',
  'quit-and-end-sessions',
  'restart-to-update',
  'sign-out',
])

/** The tools by which the assistant in the side panel acts on the window of the person who talks to it. */
export function createScreenTools({ db, settingsToolsPort, windowOf, askWindow }: ScreenPorts): ToolFamily {
  async function ask(action: UiAction, { callerSessionId, signal }: ToolCall) {
    const callerId = windowOf(callerSessionId)
    // Without a window the request is never sent. That case and a window that gives no decision
    // end in the same error.
    const decision = callerId && (await askWindow({ callerId, action }, signal))
    if (!decision) throw new ToolError("The user's window did not answer. Give them a link, or say what to press.")
    return recordAnswer(decisionRecords[decision])
  }

  // Checks that the target exists before the window is asked, so a wrong id gets a precise
  // refusal. The label is the target's name, where it has one at hand.
  function findTarget(id: string, section: string | undefined): { target: UiTarget; label?: string } {
    // Ids of any other kind are not accepted, so the switch covers every kind that can arrive.
    const { kind, raw } = parseToolId(id, ['task', 'session', 'note', 'view'], 'id')
    switch (kind) {
      case 'task': {
        const label = db.getTaskName(raw)
        if (label === undefined) throw unknownTask(raw)
        return { target: { kind, taskId: raw }, label }
      }
      case 'session': {
        const session = db.getSessionMetadata(raw)
        if (!session) throw unknownId(kind, raw, 'session_list')
        // A session is shown on the page of its task, so one without a task has nowhere to open.
        if (!session.taskId) throw badArgument(`${typedId(kind, raw)} is on no task, so it has no page to show.`)
        return { target: { kind, taskId: session.taskId, sessionId: raw } }
      }
      case 'note': {
        const note = db.findNoteHead(raw)
        // A deleted note can still have a row, so the flag is tested as well.
        if (!note || note.deleted) throw unknownId(kind, raw, 'task_get')
        return { target: { kind, taskId: note.taskId, noteId: raw, section }, label: note.title ?? undefined }
      }
      case 'view': {
        const view = db.listDashboardViews().find((each) => each.id === raw)
        if (!view) throw unknownId(kind, raw, 'view_list')
        return { target: { kind, viewId: raw }, label: view.name }
      }
    }
  }

  const show = defineTool({
    name: 'ui_show',
    description: "Opens a task, session, note, view or setting in the user's window, when they ask to see it.",
    scope: 'panel',
    inputSchema: {
      id: z.string().optional().describe('What to show (task:…, session:…, note:… or view:…).'),
      section: z.string().optional().describe('With a note: the heading to scroll to.'),
      setting: z.string().optional().describe('In place of id: an id from settings_search.'),
    },
    handler({ id, section, setting = '' }, call) {
      // Exactly one of the two must be passed. With neither, both sides are true; with both, both
      // are false; either way the call is refused.
      if ((id === undefined) === (setting === '')) throw badArgument('Pass either id or setting.')
      if (id !== undefined) return ask({ kind: 'show', ...findTarget(id, section) }, call)
      // The window gets the id from the catalog and not the caller's text, which may have spaces
      // around it.
      const settingId = settingsToolsPort.findId(setting)
      if (!settingId) throw badArgument(settingRefusalText({ status: 'unknown', id: setting }))
      return ask({ kind: 'show', target: { kind: 'setting', settingId } }, call)
    },
  })

  // Worked out once, when the tools are made. The listing and the check of a requested id share
  // this array, so a command that isn't listed can't be run by its id either.
  const commands = HotkeyCatalog.filter(
    (each) => !each.aliasOf && !each.unlisted && !each.devOnly && !each.global && !userOnlyCommands.has(each.id),
  )

  const command = defineTool({
    name: 'ui_command',
    description:
      "Runs a keyboard command in the user's window, when they ask for it. Without shortcut it lists the commands and their default keys.",
    scope: 'panel',
    inputSchema: { shortcut: z.string().optional().describe('The id of a command from that list.') },
    handler({ shortcut }, call) {
      if (shortcut === undefined) {
        // A command without a default key gets null for `keys` and can still be run by its id.
        const rows = commands.map(({ id, label, combo }) => ({
          id,
          label: translateToEnglish(label),
          keys: combo || null,
        }))
        return listAnswer({ total: rows.length }, rows)
      }
      // Has to come before the next check: these ids are missing from `commands`, so the agent
      // would be told that they don't exist instead of that only the user runs them.
      if (userOnlyCommands.has(shortcut)) {
        throw new ToolError(`Only the user runs ${shortcut}. Use the tool for that, or tell them what to press.`)
      }
      if (!commands.some(({ id }) => id === shortcut)) {
        throw badArgument(`No command has the id ${shortcut}. Call ui_command without shortcut to list them.`)
      }
      return ask({ kind: 'do', shortcut }, call)
    },
  })

  return { tools: [show, command], executors: [] }
}
