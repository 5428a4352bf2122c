/** Signing GitHub Copilot in by a code that the person enters at GitHub. */
export interface CopilotDeviceAuthSignatures {
  /** `expiresIn` is in seconds. The event `copilot-device-auth-state` tells how the sign-in ends. */
  'agent.startCopilotDeviceAuth': (accountId?: string | null) => {
    flowId: string
    verificationUrl: string
    userCode: string
    expiresIn: number
  }
  'agent.cancelCopilotDeviceAuth': (flowId: string) => void
}
