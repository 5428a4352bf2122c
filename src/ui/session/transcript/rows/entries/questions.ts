/*
 * Reads questions out of a tool call's untyped input, and finds the tool calls whose questions an
 * elicitation request in the same entries asks too. A request with a tool call id is matched by
 * that id; one without is matched by the text of its first question, for which each call's input
 * has to be parsed.
 */
import { isRecord, recordOf, textOf } from '#common/json/read.ts'
import type { TranscriptEntry } from '#ui/session/transcript/stream/entries.ts'

export interface Question {
  question: string
  options: { label: string; description: string }[]
  multiSelect: boolean
}

/** The questions in a tool call's input; undefined when any of them is invalid. */
export function parseQuestions(rawInput: unknown): Question[] | undefined {
  const questions = recordOf(rawInput)?.questions
  if (!Array.isArray(questions) || questions.length === 0) return undefined
  const parsed = questions.map(parseQuestion)
  return parsed.every((question) => question !== undefined) ? parsed : undefined
}

function parseQuestion(input: unknown): Question | undefined {
  const record = recordOf(input)
  const question = textOf(record?.question)
  // Missing options become an empty list, but options of another type make the question invalid,
  // and with it the whole input.
  const options = record?.options ?? []
  if (!record || !question || !Array.isArray(options)) return undefined
  return {
    question,
    options: options
      .filter(isRecord)
      .map(({ label, description }) => ({ label: textOf(label) ?? '', description: textOf(description) ?? '' })),
    multiSelect: Boolean(record.multiSelect),
  }
}

/**
 * Shared, so that entries without such requests give the same object each time.
 */
const nothing: ReadonlySet<string> = new Set()

/** The ids of tool calls whose questions another row shows as a form. */
export function toolCallsShownAsQuestions(entries: readonly TranscriptEntry[]): ReadonlySet<string> {
  const asked = new Set<string>()
  const askedTexts = new Set<string>()
  for (const entry of entries) {
    if (entry.type !== 'elicitation_request') continue
    const text = entry.questions[0]?.question
    if (entry.toolCallId !== undefined) asked.add(entry.toolCallId)
    else if (text) askedTexts.add(text)
  }
  if (asked.size === 0 && askedTexts.size === 0) return nothing
  const shown = new Set<string>()
  for (const entry of entries) {
    if (entry.type !== 'tool_call') continue
    // A function, so that the input is parsed only when the id hasn't matched and there are texts
    // to compare.
    const isAsked = () => {
      const [first] = (askedTexts.size > 0 && parseQuestions(entry.rawInput)) || []
      return first !== undefined && askedTexts.has(first.question)
    }
    if (asked.has(entry.toolCallId) || isAsked()) shown.add(entry.toolCallId)
  }
  return shown
}
