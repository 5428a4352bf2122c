import { CodedError } from '#common/server/coded-error.ts'

/** The program has kept its login. */
export function signOutFailure(agentName: string, command: string): CodedError {
  const advice = `Run "${command}" in a terminal to see what is wrong.`
  return new CodedError('sign_out_failed', `${agentName} could not sign out. ${advice}`, { kind: 'conflict' })
}
