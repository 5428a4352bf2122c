import type { ConnectionPrompt } from '#contract/desktop-channels/page-prompts.ts'

/** A server has another account than this computer, and the person says which one it is to work with. */
export interface AccountQuestion {
  /** The name of the saved connection. */
  connectionName: string
  serverEmail: string
  localEmail: string
}

/** The question as a page shows it. */
export interface AccountChoiceNotice extends ConnectionPrompt, AccountQuestion {}

const accountChoices = ['switch', 'keep', 'cancel'] as const

/** `switch`: the server takes the account of this computer. */
export type AccountChoice = (typeof accountChoices)[number]

export const parseAccountChoice = (value: unknown): AccountChoice | undefined =>
  accountChoices.find((choice) => choice === value)
