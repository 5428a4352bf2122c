/*
 * Handles what Grok asks beyond the protocol: questions, approval of a plan and trust in a folder.
 * Each entry reads the raw parameters, with null for those it can't use, and has a `wire` function
 * that turns the person's decision into the reply for Grok. For questions, `wire` is made together
 * with the request, because it needs the questions to match the answers to them.
 */
import { isText } from '#common/json/checks.ts'
import { recordOf, recordsOf, textOf } from '#common/json/read.ts'
import type { AcpExtensions, ElicitationRequest, PlanReviewRequest } from '../members/chat.ts'
import { createQuestionForm } from '../shared/question-form.ts'
import { readFolderTrust } from './folder-trust.ts'

/** What Grok asks of a chat beyond the protocol. */
export const requests: AcpExtensions['requests'] = {
  '_x.ai/ask_user_question': { kind: 'elicitation', unreadable: 'The questions cannot be read', read: readQuestions },
  '_x.ai/exit_plan_mode': { kind: 'plan-review', unreadable: 'The plan cannot be read', read: readPlan },
  '_x.ai/folder_trust/request': {
    kind: 'folder-trust',
    unreadable: 'The request names no folder',
    read(params) {
      const { workspace, cwd, configKinds } = recordOf(params) ?? {}
      return isText(workspace) && isText(cwd) ? { workspace, cwd, configKinds } : null
    },
    // Only a recorded no refuses; a folder without an answer doesn't count as refused.
    refused: (env, workspace) => readFolderTrust(env, workspace) === false,
    wire: (trusted) => ({ outcome: trusted ? 'trust' : 'reject' }),
  },
}

function readQuestions(params: unknown, sessionId: string): ElicitationRequest | null {
  const { questions: asked, toolCallId } = recordOf(params) ?? {}
  // One question without text makes the whole request unreadable. The cast to string below rests
  // on this check, and so does the match of indexes, since no question drops out later.
  if (!Array.isArray(asked) || !asked.every((question) => isText(recordOf(question)?.question))) return null
  const questions = recordsOf(asked).map(({ question, options, multiSelect }) => ({
    text: question as string,
    multiple: multiSelect === true,
    options: recordsOf(options).flatMap(({ label, description }) =>
      isText(label) ? [{ label, value: label, description: textOf(description) }] : [],
    ),
  }))
  const message = questions[0]?.text ?? ''
  const form = createQuestionForm(questions, { sessionId, toolCallId: textOf(toolCallId), message })
  return {
    request: form.request,
    wire(response) {
      if (response.action !== 'accept') return { outcome: 'cancelled' }
      const answers = new Map<string, string[]>()
      // The index leads from the chosen labels back to their question. The reply is keyed by the
      // question's text, so equal texts have their labels joined: `['A']` and `['mine']` become `{
      // Q: ['A', 'mine'] }`.
      for (const [index, labels] of form.chosenIn(response.content).entries()) {
        const { text } = questions[index]!
        if (labels.length > 0) answers.set(text, [...(answers.get(text) ?? []), ...labels])
      }
      return { outcome: 'accepted', answers: Object.fromEntries(answers) }
    },
  }
}

function readPlan(params: unknown): PlanReviewRequest | null {
  const { toolCallId, planContent } = recordOf(params) ?? {}
  // The id is required, while a missing plan text is replaced by a bare heading.
  if (!isText(toolCallId)) return null
  return {
    toolCallId,
    title: 'Plan',
    markdown: textOf(planContent) ?? '# Plan',
    wire: (decision) =>
      decision.kind === 'accept'
        ? { outcome: 'approved' }
        : { outcome: 'cancelled', ...(decision.feedback && { feedback: decision.feedback }) },
  }
}
