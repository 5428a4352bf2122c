import { isRecord, parseJson } from '#common/json/read.ts'
import { isWithinLimits, readNumberAnswer } from '#common/session/answer-limits.ts'
import type { QuestionAnswers } from '#contract/requests/signatures.ts'
import { addToDraft } from '#ui/session/composer/drafts/session-drafts.ts'
import type { ElicitationQuestion } from '#ui/session/transcript/stream/entries.ts'

/** A person's unsent answer to one question. */
export interface DraftAnswer {
  /** The values of the chosen options. */
  picked: readonly string[]
  /** The person's own text. It counts only while `usesOther` is set, and is kept when they choose an option instead. */
  other: string
  usesOther: boolean
}

/** The unsent answers, by the question's text. */
export type QuestionDraft = Readonly<Record<string, DraftAnswer>>

const nothingYet: DraftAnswer = { picked: [], other: '', usesOther: false }

export const draftOf = (draft: QuestionDraft, { question }: ElicitationQuestion): DraftAnswer =>
  (Object.hasOwn(draft, question) && draft[question]) || nothingYet

/** Whether a question takes a text besides its options. A plain yes-or-no question doesn't. */
export const takesOther = ({ options }: ElicitationQuestion): boolean =>
  options.length === 0 || options.some(({ value }) => value !== 'true' && value !== 'false')

export function pickOption({ multiSelect }: ElicitationQuestion, answer: DraftAnswer, value: string): DraftAnswer {
  if (!multiSelect) return { ...answer, picked: [value], usesOther: false }
  const isPicked = answer.picked.includes(value)
  return { ...answer, picked: isPicked ? answer.picked.filter((each) => each !== value) : [...answer.picked, value] }
}

export function writeOther({ multiSelect }: ElicitationQuestion, answer: DraftAnswer, other: string): DraftAnswer {
  return { other, usesOther: true, picked: multiSelect ? answer.picked : [] }
}

/** The answer to send; undefined for an unanswered question. */
function answerOf(question: ElicitationQuestion, draft: QuestionDraft): string | string[] | undefined {
  const { picked, other, usesOther } = draftOf(draft, question)
  const { options, multiSelect } = question
  const chosen = options.filter(({ value }) => picked.includes(value)).map((option) => answerText(option, options))
  const own = usesOther ? other.trim() : ''
  const answers = own ? [...chosen, own] : chosen
  return multiSelect && answers.length > 0 ? answers : answers[0]
}

/** The label of the chosen option. When two options have the same, it is the option's value. */
function answerText(
  { label, value }: { label: string; value: string },
  options: ElicitationQuestion['options'],
): string {
  return options.filter((option) => option.label === label).length > 1 ? value : label
}

export const isAnswered = (question: ElicitationQuestion, draft: QuestionDraft): boolean =>
  answerOf(question, draft) !== undefined && !isMisfit(question, draft)

/**
 * Whether the answer breaks the agent's limits, such as a text for a number. With one such answer, the agent would
 * reject all of them.
 */
export function isMisfit(question: ElicitationQuestion, draft: QuestionDraft): boolean {
  const answer = answerOf(question, draft)
  if (answer === undefined) return false
  return question.number !== undefined && typeof answer === 'string'
    ? readNumberAnswer(question.number, question, answer) === undefined
    : !isWithinLimits(question, answer)
}

export function answersOf(questions: readonly ElicitationQuestion[], draft: QuestionDraft): QuestionAnswers {
  const answers = questions.map((question) => [question.question, answerOf(question, draft)] as const)
  return Object.fromEntries(answers.filter((entry): entry is [string, string | string[]] => entry[1] !== undefined))
}

/** Writes the answers as a prompt: each question as a quote, followed by its answer. Empty without any answer. */
export function answersAsText(answers: QuestionAnswers): string {
  return Object.entries(answers)
    .map(([question, answer]) => `${question.replace(/^/gm, '> ')}\n\n${[answer].flat().join(', ')}`)
    .join('\n\n')
}

/** The texts that the person has typed so far. */
export const ownWords = (draft: QuestionDraft): string =>
  Object.values(draft)
    .flatMap(({ other, usesOther }) => (usesOther && other.trim()) || [])
    .join('\n\n')

/** The person's typed texts that the sent answers lack, written as a prompt. */
function unsentWords(draft: QuestionDraft, answers: Record<string, unknown> = {}): string {
  const words = Object.entries(draft).flatMap(([question, { other, usesOther }]): [string, string][] => {
    const isSent = [answers[question]].flat().includes(other.trim())
    return usesOther && other.trim() && !isSent ? [[question, other.trim()]] : []
  })
  return answersAsText(Object.fromEntries(words))
}

/**
 * Stores unsent answers, because rows leave the page when they are scrolled away, and pages are reloaded or closed. The
 * session storage keeps those of each window apart, and the local storage outlives the window.
 */
export const storedDrafts = {
  read(key: string): QuestionDraft {
    const stored = sessionStorage.getItem(storageKey(key)) ?? localStorage.getItem(storageKey(key))
    const draft = parseJson(stored ?? '')
    return isRecord(draft) ? (draft as QuestionDraft) : {}
  },
  isOfThisWindow: (key: string): boolean => sessionStorage.getItem(storageKey(key)) !== null,
  write: (key: string, draft: QuestionDraft) =>
    storages().forEach((storage) => storage.setItem(storageKey(key), JSON.stringify(draft))),
  clear: (key: string) => storages().forEach((storage) => storage.removeItem(storageKey(key))),
}

/** Moves typed texts into the composer when the question was answered elsewhere, or its agent is gone. */
export function moveWordsToComposer(
  sessionId: string,
  key: string,
  answers: Record<string, unknown> | undefined,
): void {
  const text = unsentWords(storedDrafts.read(key), answers)
  storedDrafts.clear(key)
  if (text) addToDraft(sessionId, text)
}

const storages = () => [sessionStorage, localStorage]
const storageKey = (key: string) => `question:${key}`
