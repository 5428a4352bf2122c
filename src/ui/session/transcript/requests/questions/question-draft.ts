import { isRecord, parseJson } from '#common/json/read.ts'
import { isWithinLimits, readNumberAnswer } from '#common/session/answer-limits.ts'
import type { QuestionAnswers } from '#contract/requests/signatures.ts'
import { addToDraft } from '#ui/session/composer/drafts/session-drafts.ts'
import type { ElicitationQuestion } from '#ui/session/transcript/stream/entries.ts'

/** What a person has put into one question so far. */
export interface DraftAnswer {
  /** Values of the chosen options. */
  picked: readonly string[]
  /** Their own words. They count when `usesOther`, and stay there when an option is chosen instead. */
  other: string
  usesOther: boolean
}

/** By the question's text. */
export type QuestionDraft = Readonly<Record<string, DraftAnswer>>

const nothingYet: DraftAnswer = { picked: [], other: '', usesOther: false }

export const draftOf = (draft: QuestionDraft, { question }: ElicitationQuestion): DraftAnswer =>
  (Object.hasOwn(draft, question) && draft[question]) || nothingYet

/** Agents take words of one's own beside their options, but not in place of a plain yes or no. */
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

/** Nothing for a question without an answer. */
function answerOf(question: ElicitationQuestion, draft: QuestionDraft): string | string[] | undefined {
  const { picked, other, usesOther } = draftOf(draft, question)
  const { options, multiSelect } = question
  const chosen = options.filter(({ value }) => picked.includes(value)).map((option) => answerText(option, options))
  const own = usesOther ? other.trim() : ''
  const answers = own ? [...chosen, own] : chosen
  return multiSelect && answers.length > 0 ? answers : answers[0]
}

/** The words that the person chose, unless two options have the same. */
function answerText(
  { label, value }: { label: string; value: string },
  options: ElicitationQuestion['options'],
): string {
  return options.filter((option) => option.label === label).length > 1 ? value : label
}

export const isAnswered = (question: ElicitationQuestion, draft: QuestionDraft): boolean =>
  answerOf(question, draft) !== undefined && !isMisfit(question, draft)

/** Words where the agent asks for a number, or an answer beyond its limits. With one, it would get no answer at all. */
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

/** For a prompt: each question as a quotation, with its answer behind it. Empty without any answer. */
export function answersAsText(answers: QuestionAnswers): string {
  return Object.entries(answers)
    .map(([question, answer]) => `${question.replace(/^/gm, '> ')}\n\n${[answer].flat().join(', ')}`)
    .join('\n\n')
}

/** What the person wrote of their own so far. */
export const ownWords = (draft: QuestionDraft): string =>
  Object.values(draft)
    .flatMap(({ other, usesOther }) => (usesOther && other.trim()) || [])
    .join('\n\n')

/** For a prompt: what the person wrote of their own while another answer reached the agent. */
function unsentWords(draft: QuestionDraft, answers: Record<string, unknown> = {}): string {
  const words = Object.entries(draft).flatMap(([question, { other, usesOther }]): [string, string][] => {
    const isSent = [answers[question]].flat().includes(other.trim())
    return usesOther && other.trim() && !isSent ? [[question, other.trim()]] : []
  })
  return answersAsText(Object.fromEntries(words))
}

/**
 * Rows leave the page when they are scrolled away, and pages are loaded anew or closed: what was filled in is there again.
 * The session's storage keeps the words of this window apart from another one's, and the other storage outlives it.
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

/** Another answer has reached the agent, or nobody waits for one: what was written meanwhile goes on as a prompt. */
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
