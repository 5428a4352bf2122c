import type { AuthMethodDescriptor } from '#common/agents/auth-methods.ts'

/** Whose sign-in a dialog is about. */
export interface SignInTarget {
  adapterId: string
  adapterName: string
  /** Null: the program's own login. */
  accountId: string | null
}

/** What each way to sign in gets. When it leaves the screen, it ends whatever it has started. */
export interface SignInStepProps<Method = AuthMethodDescriptor> {
  target: SignInTarget
  method: Method
  onBack: (() => void) | undefined
  onSignedIn: () => void
}

/** The steps by which a program signs in unseen, while the page shows its address. */
const browserFlows = ['remote-code', 'typed-code', 'device-code', 'browser', 'copilot-device'] as const
export type BrowserFlow = (typeof browserFlows)[number]

export const browserFlowOf = ({ flow }: AuthMethodDescriptor): BrowserFlow | undefined =>
  browserFlows.find((known) => known === flow)
