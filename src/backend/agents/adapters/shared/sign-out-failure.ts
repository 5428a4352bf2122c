import { CodedError } from '#common/server/coded-error.ts'

/** The error for a program that has kept its login after it was told to sign out. */
export function signOutFailure(agentName: string, command: string): CodedError {
  const advice = `Run "${command}" in a terminal to see what is wrong.`
  return new CodedError('sign_out_failed', `${agentName} could not sign out. ${advice}`, { kind: 'conflict' })
}
