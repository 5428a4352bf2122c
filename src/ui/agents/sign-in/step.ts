import type { AuthMethodDescriptor } from '#common/agents/auth-methods.ts'

/** The agent and account that are signed in. */
export interface SignInTarget {
  adapterId: string
  adapterName: string
  /** Null for the program's own login. */
  accountId: string | null
}

/** The props of each sign-in step. A step that unmounts ends whatever it has started. */
export interface SignInStepProps<Method = AuthMethodDescriptor> {
  target: SignInTarget
  method: Method
  onBack: (() => void) | undefined
  onSignedIn: () => void
}

/** Sign-in methods whose program runs unseen, while the page shows its address. */
const browserFlows = ['remote-code', 'typed-code', 'device-code', 'browser', 'copilot-device'] as const
export type BrowserFlow = (typeof browserFlows)[number]

export const browserFlowOf = ({ flow }: AuthMethodDescriptor): BrowserFlow | undefined =>
  browserFlows.find((known) => known === flow)
