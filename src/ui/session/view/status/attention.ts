/*
 * Works out from a session record why the person is needed, and turns that into keys, labels and
 * notification texts. `attentionItem` picks what to notify about, and the title, hint and notice
 * functions word it. `sessionWaitKind` builds on the same choice for short state labels, while
 * `sessionWaitReason` reads the record itself and gives a `SessionWait` that carries the tool,
 * question or plan for `sessionWaitText`. All look at the first pending request only. Nothing is
 * stored here, so each result is as fresh as the record passed in.
 */
import { isRecord, recordOf, textOf } from '#common/json/read.ts'
import type { ExposedAttention } from '#common/session/attention.ts'
import type { SessionRecord } from '#common/session/record.ts'
import type { MessageKey, PlainMessageKey } from '#contract/messages/english.ts'
import type { Translator } from '#contract/messages/translator.ts'
import { hasUnreadReply, needsUser } from './session-facts.ts'

/** What the hooks of an agent in a terminal report about its request. */
interface HookDetails {
  toolName?: string
  toolInput?: unknown
  questions?: readonly { question: string }[]
}

/**
 * The intersection lets the hook fields be read on a request of any kind; they are optional, so
 * each reader has to cope with their absence.
 */
export type PendingRequest = ExposedAttention & HookDetails

/** The program in a terminal reports that it is blocked. */
export interface ProgramAttention {
  kind: 'program'
  reason?: 'permission' | 'question' | 'auth'
}

/** The request or problem of a session about which the person is notified. */
export type AttentionItem = PendingRequest | ProgramAttention

export type SessionWaitKind = 'plan-review' | 'permission' | 'question' | 'prompt-not-sent'

/** Chooses what to notify about. Requests come first, because they can be answered here. */
export function attentionItem({ blockedOn, pendingRequests = [] }: SessionRecord): AttentionItem | null {
  const [request] = pendingRequests
  if (request) return request
  if (!blockedOn) return null
  // The more specific `reason` wins over `kind`. A value outside `programReasons` finds nothing,
  // and the item then has no `reason` key, which the titles and hints below treat as `none`.
  const reason = programReasons.find((known) => known === (blockedOn.reason ?? blockedOn.kind))
  return { kind: 'program', ...(reason && { reason }) }
}

const programReasons = ['permission', 'question', 'auth'] as const

/**
 * Sorts the wait into the kinds that have a label of their own. Plans are tested first, because a
 * plan can also arrive as a permission request and would otherwise be labelled as a permission.
 * Null means that the caller has to use a general label.
 */
export function sessionWaitKind(session: SessionRecord): SessionWaitKind | null {
  const { pendingRequests: [first] = [], planSourceId } = session
  const item = attentionItem(session)
  if (item?.kind === 'plan') return 'plan-review'
  // A permission request for the very tool call that the session's plan came from is the approval
  // of that plan.
  const isPlanApproval = first?.kind === 'permission' && first.source === 'acp' && first.toolCallId === planSourceId
  if (isPlanApproval) return 'plan-review'
  const reason = item?.kind === 'program' ? item.reason : item?.kind
  // Other reasons, such as `auth`, don't return here and go on to the check of the prompt's
  // delivery.
  if (reason === 'permission' || reason === 'question') return reason

  const delivery = recordOf(session.terminalPromptDelivery)
  // A delivery that waits because the input line isn't empty doesn't count as stuck, so it gives
  // null.
  const isStuck = delivery?.status === 'waiting_for_user' && delivery.reason !== 'input_line_not_empty'
  return isStuck ? 'prompt-not-sent' : null
}

/** Why a session or terminal waits for the person, and since when. */
export type SessionWait =
  | { waiting: false }
  | ({ waiting: true; since: number | undefined } & (
      | { reason: 'permission'; tool: string; sessionId: string }
      | { reason: 'question'; question: string }
      | { reason: 'plan'; plan: string }
      | { reason: 'approval'; severity: string }
      | { reason: 'blocked' | 'unread' | 'terminal' }
    ))

/**
 * Goes from the most telling reason to the least: plan, tool, question, approval, then a bare
 * `blocked` or `unread`. A step whose text is missing or empty falls through to the next, so a
 * permission request without a tool name can still end as `blocked`. `since` is passed on
 * unchanged.
 */
export function sessionWaitReason(session: SessionRecord, since?: number): SessionWait {
  const { awaitingApproval: severity, id: sessionId } = session
  const needs = needsUser(session)
  if (!needs && !hasUnreadReply(session) && !severity) return { waiting: false }
  const waiting = { waiting: true, since } as const
  if (needs) {
    const request = session.pendingRequests?.[0] as PendingRequest | undefined
    const blocker = session.blockedOn as (NonNullable<SessionRecord['blockedOn']> & HookDetails) | undefined
    if (request?.kind === 'plan') return { ...waiting, reason: 'plan', plan: request.summary }
    // `||` rather than `??`, so that an empty title also falls back to what the blocker reports.
    const tool = askedTool(request) || (blocker?.kind === 'permission' && blocker.toolName)
    if (tool) return { ...waiting, reason: 'permission', tool, sessionId }
    const question = askedQuestion(request) || (blocker?.kind === 'question' && firstQuestion(blocker))
    if (question) return { ...waiting, reason: 'question', question }
  }
  if (severity) return { ...waiting, reason: 'approval', severity }
  // Without `needs` and a severity, the check at the top has left an unread reply as the one
  // possible cause.
  return { ...waiting, reason: needs ? 'blocked' : 'unread' }
}

const firstQuestion = ({ questions }: HookDetails) => questions?.[0]?.question

/**
 * The title "Run `ls`" gives "Run ls"; a request from another source gives the tool name from its
 * hook, which may be undefined.
 */
function askedTool(request: PendingRequest | undefined): string | undefined {
  if (request?.kind !== 'permission') return undefined
  // Agents set code in their titles between backquotes.
  return request.source === 'acp' ? request.title.replaceAll('`', '') : request.toolName
}

function askedQuestion(request: PendingRequest | undefined): string | undefined {
  if (request?.kind !== 'question') return undefined
  return request.source === 'acp' ? request.summary : firstQuestion(request)
}

/** Says why a session waits; empty when it doesn't. */
export function sessionWaitText(wait: SessionWait, t: Translator): string {
  if (!wait.waiting) return ''
  switch (wait.reason) {
    case 'permission':
      return t('session.wait.permission', { tool: wait.tool })
    case 'question':
      return t('session.wait.question', { question: wait.question })
    case 'plan':
      return wait.plan ? t('session.wait.plan', { plan: wait.plan }) : t('notification.plan.unnamed')
    case 'approval':
      return t(approvalLabel(wait.severity))
    default:
      // The remaining reasons complete the message key themselves, so a new reason without a case
      // here needs a message of the same name.
      return t(`session.wait.${wait.reason}`)
  }
}

/**
 * Any severity other than `destructive` gets the general label, including values not known here.
 */
export const approvalLabel = (severity: string) =>
  severity === 'destructive' ? 'agent.state.approvalNeededDestructive' : 'agent.state.approvalNeeded'

/** The text of a notification about a request, and the answers that it can offer. */
export interface AttentionNotice {
  kind: PendingRequest['kind']
  /** The request in one line. */
  body: string
  /** The line doesn't show everything that would be allowed, such as the change of a file. */
  isPartial?: true
  description?: string
  command?: string
  /** The ids of the options that allow or reject it only once. */
  answer?: { allow?: string; reject?: string }
}

/**
 * Builds the notice for each kind of request. Only permissions carry `answer`; plans and questions
 * have just a body.
 */
export function attentionNotice(request: PendingRequest, t: Translator): AttentionNotice {
  const { kind } = request
  switch (kind) {
    case 'plan':
      return { kind, body: request.summary || t('notification.plan.unnamed') }
    case 'question':
      return { kind, body: request.source === 'acp' ? request.summary : listQuestions(request) }
    case 'permission': {
      const isOwn = request.source === 'acp'
      // An edit returns early with its title alone, and `isPartial` marks that the change itself
      // isn't shown.
      if (request.toolKind === 'edit') {
        return { kind, body: request.title.replaceAll('`', ''), isPartial: true, answer: answersOf(request) }
      }
      const description = isOwn ? request.description : textOf(recordOf(request.toolInput)?.description)
      // An empty detail falls back to the title, so the command isn't blank when there is a title.
      const command = isOwn ? request.detail || request.title : commandOf(request.toolInput)
      // Many titles already contain the detail, such as the name of the file.
      const parts = isOwn
        ? [request.title, request.title.includes(request.detail) ? '' : request.detail]
        : [request.toolName, command]
      // With the description "List files" and the command "ls", the body is "List files · ls".
      // Without a description, the title "Read a.ts" with the detail "a.ts" gives "Read a.ts", as
      // the detail was dropped above.
      return {
        kind,
        body: joinParts(description ? [description, command] : parts),
        ...(description && { description, command }),
        answer: answersOf(request),
      }
    }
  }
}

/**
 * The set removes repeats and the filter removes empty parts: "Bash", "ls", "ls" and "" become
 * "Bash · ls".
 */
const joinParts = (parts: readonly (string | undefined)[]) => [...new Set(parts)].filter(Boolean).join(' · ')
const listQuestions = ({ questions = [] }: HookDetails) => joinParts(questions.map(({ question }) => question))

/** The line that says what a tool will do. */
function commandOf(input: unknown): string {
  if (!isRecord(input)) return ''
  // The order of this list decides, not that of the input: with both `file_path` and `pattern`,
  // the path is shown. Empty values are skipped.
  return ['command', 'file_path', 'path', 'url', 'pattern'].map((name) => textOf(input[name])).find(Boolean) ?? ''
}

function answersOf({
  options,
}: Extract<PendingRequest, { kind: 'permission' }>): NonNullable<AttentionNotice['answer']> {
  // Options of other kinds are left out, so a notification can't grant more than this one request.
  // If neither kind is offered, the answer is an empty object.
  const allow = options.find(({ kind }) => kind === 'allow_once')?.optionId
  const reject = options.find(({ kind }) => kind === 'reject_once')?.optionId
  return { ...(allow && { allow }), ...(reject && { reject }) }
}

const programTitles = {
  permission: 'notification.permission.title',
  question: 'notification.question.title',
  auth: 'notification.program.title.auth',
  none: 'notification.program.title.waiting',
} as const satisfies Record<string, MessageKey>

const programHints = {
  permission: 'notification.program.hint.permission',
  question: 'notification.answerInTerminal',
  auth: 'notification.program.hint.auth',
  none: 'notification.program.hint.waiting',
} as const satisfies Record<string, PlainMessageKey>

/**
 * `none` stands in for a program that gave no known reason. Requests build their key from their
 * kind, so each kind needs a title message.
 */
export const attentionTitle = (item: AttentionItem, t: Translator): string =>
  t(item.kind === 'program' ? programTitles[item.reason ?? 'none'] : `notification.${item.kind}.title`)

export const attentionHint = (item: AttentionItem, t: Translator): string =>
  t(item.kind === 'program' ? programHints[item.reason ?? 'none'] : 'notification.answerInTerminal')
