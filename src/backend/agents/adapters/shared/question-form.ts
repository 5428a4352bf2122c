import type { ElicitationProperty, ElicitationValue } from '#backend/agents/sessions/content/elicitation.ts'
import type { ElicitationRequest } from '../members/chat.ts'

/** A question of an agent. The `value` of an option is what the agent wants to hear when it is chosen. */
export interface FormQuestion {
  text: string
  multiple: boolean
  options: { label: string; value: string; description?: string }[]
}

export interface QuestionForm {
  request: ElicitationRequest['request']
  /** The chosen values of each question; words of the user's own stay as they are. */
  chosenIn(content: Record<string, ElicitationValue>): string[][]
}

const fieldOf = (index: number) => `question_${index}`

/** Makes a form of multiple-choice questions for the user. */
export function createQuestionForm(
  questions: readonly FormQuestion[],
  { sessionId, toolCallId, message }: { sessionId: string; toolCallId: string | undefined; message: string },
): QuestionForm {
  const shown = questions.map(({ options }) => byUniqueLabel(options))
  const properties = questions.map((question, index) => [fieldOf(index), toProperty(question, shown[index]!)])
  const requestedSchema = { type: 'object', properties: Object.fromEntries(properties) }
  return {
    request: { mode: 'form', sessionId, ...(toolCallId && { toolCallId }), message, requestedSchema },
    chosenIn: (content) =>
      shown.map((options, index) => {
        const labels = [content[fieldOf(index)]].flat().filter((label) => typeof label === 'string')
        return labels.filter((label) => label.trim() !== '').map((label) => options.get(label)?.value ?? label)
      }),
  }
}

type ShownOptions = Map<string, FormQuestion['options'][number]>

function byUniqueLabel(options: FormQuestion['options']): ShownOptions {
  const shown: ShownOptions = new Map()
  for (const option of options) {
    let label = option.label
    for (let nth = 2; shown.has(label); nth++) label = `${option.label} (${nth})`
    shown.set(label, option)
  }
  return shown
}

function toProperty({ text, multiple }: FormQuestion, options: ShownOptions): ElicitationProperty {
  const choices = [...options].map(([label, { description }]) => {
    return { const: label, title: label, ...(description && { description }) }
  })
  if (choices.length === 0) return { type: 'string', description: text }
  return multiple
    ? { type: 'array', description: text, items: { anyOf: choices } }
    : { type: 'string', description: text, oneOf: choices }
}
