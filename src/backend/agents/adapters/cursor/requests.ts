/*
 * Translates Cursor's own requests and updates into forms, plan reviews and subagent signals that
 * a chat understands. `acpExtensions` is the table by which the host picks a reader for a method.
 * A reader returns null for what it cannot use; otherwise its result carries a `wire` function
 * that turns the person's response into Cursor's format. Parameters arrive as unknown values, so
 * each field is checked before use.
 */
import { isText } from '#common/json/checks.ts'
import { recordOf, recordsOf, textOf, type JsonRecord } from '#common/json/read.ts'
import type { SubagentEnd } from '#backend/agents/sessions/acp/session-announcement.ts'
import type { AcpExtensions, ElicitationRequest, HostBeat, PlanReviewRequest } from '../members/chat.ts'
import { createQuestionForm } from '../shared/question-form.ts'
import { methods } from './layout.ts'

/** What Cursor says to a chat beyond the protocol. */
export const acpExtensions: AcpExtensions = {
  notifications: {},
  requests: {
    [methods.question]: { kind: 'elicitation', unreadable: 'The questions cannot be read', read: readQuestions },
    [methods.plan]: { kind: 'plan-review', unreadable: 'The plan names no tool call', read: readPlan },
  },
  readChildUpdate,
}

/**
 * Returns a list of one or none, to suit `flatMap`. A malformed question vanishes here, and
 * `readQuestions` notices it by the count.
 */
function readQuestion({ id, prompt, options, allowMultiple }: JsonRecord) {
  if (!isText(id) || !isText(prompt)) return []
  const offered = recordsOf(options).flatMap((option) =>
    isText(option.id)
      ? [{ value: option.id, label: isText(option.label) && option.label.trim() ? option.label : option.id }]
      : [],
  )
  return [{ id, text: prompt, multiple: allowMultiple === true, options: offered }]
}

function readQuestions(params: unknown, sessionId: string): ElicitationRequest | null {
  const { questions: asked, toolCallId, title } = recordOf(params) ?? {}
  const questions = recordsOf(asked).flatMap(readQuestion)
  // One comparison catches both dropped and repeated questions: two with the id `q` leave one id
  // against a length of 2. Answering only some of what was asked is thus ruled out.
  if (!Array.isArray(asked) || new Set(questions.map(({ id }) => id)).size !== asked.length) return null
  const message = textOf(title) ?? questions[0]?.text ?? ''
  const form = createQuestionForm(questions, { sessionId, toolCallId: textOf(toolCallId), message })
  return {
    request: form.request,
    wire(response) {
      if (response.action === 'cancel') return { outcome: { outcome: 'cancelled' } }
      // The answers are matched to questions by index, so the empty ones may be filtered out only
      // after the ids are attached.
      const answers = (response.action === 'accept' ? form.chosenIn(response.content) : [])
        .map((selectedOptionIds, index) => ({ questionId: questions[index]!.id, selectedOptionIds }))
        .filter(({ selectedOptionIds }) => selectedOptionIds.length > 0)
      // Any response other than a cancel ends up here, and without a single choice it is reported
      // as skipped.
      return { outcome: answers.length > 0 ? { outcome: 'answered', answers } : { outcome: 'skipped' } }
    },
  }
}

/**
 * Either `done` or the status `completed` ticks the box. An entry without text is dropped.
 */
const todoLines = (todos: unknown) =>
  recordsOf(todos).flatMap(({ content, status, done }) =>
    isText(content) ? [`- [${done === true || status === 'completed' ? 'x' : ' '}] ${content}`] : [],
  )

const heading = (marks: string, name: unknown) => (textOf(name) ? [`${marks} ${name as string}`] : [])

function planMarkdown({ plan, name, overview, todos, phases }: JsonRecord): string {
  if (isText(plan) && plan.trim()) return plan
  const blocks = [
    heading('#', name),
    [textOf(overview) ?? ''],
    todoLines(todos),
    ...recordsOf(phases).map((phase) => [...heading('##', phase.name), ...todoLines(phase.todos)]),
  ]
  return (
    blocks
      .map((lines) => lines.join('\n'))
      .filter(Boolean)
      .join('\n\n') || '# Plan'
  )
}

function readPlan(params: unknown): PlanReviewRequest | null {
  const request = recordOf(params) ?? {}
  const toolCallId = textOf(request.toolCallId)
  // The review hangs on a tool call, so a plan that names none cannot be shown.
  if (!toolCallId) return null
  return {
    toolCallId,
    title: textOf(request.name) ?? 'Plan',
    markdown: planMarkdown(request),
    wire(decision) {
      // Only a rejection carries the person's feedback back; any decision but `accept` or `reject`
      // is sent as cancelled.
      if (decision.kind === 'reject') return { outcome: { outcome: 'rejected', reason: decision.feedback } }
      return { outcome: { outcome: decision.kind === 'accept' ? 'accepted' : 'cancelled' } }
    },
  }
}

/**
 * Serves as type and check in one: looking up a state here yields a `SubagentEnd` or undefined.
 */
const ends: SubagentEnd[] = ['completed', 'failed', 'cancelled']

function readChildUpdate(params: unknown): HostBeat[] {
  const { sessionId, update } = recordOf(params) ?? {}
  const { sessionUpdate, subagentSessionId, state, _meta } = recordOf(update) ?? {}
  const childSessionId = textOf(subagentSessionId)
  if (!isText(sessionId) || !childSessionId) return []
  if (sessionUpdate === 'subagent_spawned') {
    const toolCallId = textOf(recordOf(recordOf(_meta)?.cursor)?.toolCallId)
    // The tool call's id is left out entirely when absent, not set to undefined.
    const spawned = { parentSessionId: sessionId, childSessionId, ...(toolCallId && { toolCallId }) }
    return [{ type: 'subagent-link', sessionId, signal: { kind: 'session-spawned', ...spawned } }]
  }
  const end = ends.find((known) => known === state)
  // A state outside the list, such as one of a subagent still at work, produces no signal.
  return end ? [{ type: 'subagent-link', sessionId, signal: { kind: 'session-ended', childSessionId, end } }] : []
}
