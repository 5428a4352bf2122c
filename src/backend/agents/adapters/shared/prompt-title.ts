import { stripInjectedContext } from '#common/prompts/injected-context.ts'
import { storedTitleOf } from './stored-files.ts'

/** A stored prompt as a title, without the context that Orvane put in front of it. */
export const promptTitleOf = (prompt: unknown) =>
  typeof prompt === 'string' ? storedTitleOf(stripInjectedContext(prompt)) : null
