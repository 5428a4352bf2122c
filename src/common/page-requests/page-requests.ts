/** What the back end asks of one window, and what the window answers. */

/** A request as its event carries it. Every window hears it; only that of `callerId` may answer. */
export type PageRequest<Payload> = Payload & { requestId: string; callerId: string }

export type UiTarget =
  | { kind: 'task'; taskId: string }
  | { kind: 'session'; taskId: string; sessionId: string }
  | { kind: 'note'; taskId: string; noteId: string; section?: string }
  | { kind: 'view'; viewId: string }
  | { kind: 'setting'; settingId: string }

/** `shortcut` is the id of a keyboard command. */
export type UiAction = { kind: 'show'; target: UiTarget; label?: string } | { kind: 'do'; shortcut: string }

export type UiRequest = PageRequest<{ action: UiAction }>

export const uiDecisions = ['act', 'refuse-typing', 'refuse-dialog', 'unchanged', 'unavailable'] as const
export type UiDecision = (typeof uiDecisions)[number]

/** `value` is in its stored form: JSON text. */
export type SettingApplyRequest = PageRequest<{ settingId: string; value: string }>

/** `previous` is the text that undoes the change. */
export type SettingApplyOutcome = { applied: true; previous: string } | { applied: false; reason: string }

/** Whether an answer was accepted. It isn't when the request ran out, was answered already, or is another window's. */
export interface AnswerReceipt {
  accepted: boolean
}
