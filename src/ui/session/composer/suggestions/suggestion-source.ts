import { mentionQueryAt } from '../editor/markup/mention-query.ts'

export interface Suggestion {
  /** The text that is inserted into the prompt, such as `/plan` or `@src/main.ts`. */
  token: string
  label: string
  detail?: string
}

/** Suggests what can follow a sign: files after `@`, and the agent's commands after a `/` at the start. */
export interface SuggestionSource {
  trigger: '@' | '/'
  find(query: string, signal: AbortSignal): Promise<readonly Suggestion[]>
}

export interface SuggestionQuery {
  trigger: SuggestionSource['trigger']
  query: string
  /** The position of the sign. */
  from: number
  to: number
}

export function findSuggestionQuery(text: string, caret: number): SuggestionQuery | null {
  const command = /^\/(\S*)$/.exec(text.slice(0, caret))
  if (command) return { trigger: '/', query: command[1]!, from: 0, to: caret }
  const mention = mentionQueryAt(text, caret)
  return mention && { trigger: '@', query: mention.query, from: mention.start, to: caret }
}
