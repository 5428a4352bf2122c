import { argumentNames, type RequestGroupName, type RequestName } from '#contract/requests/calls.ts'
import type { RequestMethodSpec } from '#contract/requests/method.ts'
import { toSafeReportValue, type SafeValue } from './safe-value.ts'

/** Methods that carry a credential, or what somebody typed or wrote, under a name that doesn't say so. */
const privateCalls = new Set<RequestName>([
  'agent.addMcpServer',
  'agent.authenticateAdapter',
  'agent.completeAuthCallback',
  'agent.copyMcpServer',
  'agent.pushAdapterAuthCache',
  'agent.startAdapterAuthentication',
  'agent.startMcpLogin',
  'agent.submitAdapterSignInCode',
  'agent.submitMcpLoginCallback',
  'agent.answerRequest',
  'agent.dictateToTerminal',
  'agent.pasteReference',
  'agent.runSessionSnippet',
  'agent.saveTerminalSubmissionRecovery',
  'agent.sendPrompt',
  'agent.interruptAndSend',
  'agent.sendToSubagent',
  'app.answerBrowserRequest',
  'app.clearInMemoryAuth',
  'app.exchangeAuthCode',
  'app.putTaskDraft',
  'app.setAccessToken',
  'app.setEditorDraft',
  'app.setModelKey',
  'app.setSetting',
  'git.provideGpgPassphrase',
  'git.writeWorktreeFile',
  'provider.moveSelfHostedConnection',
  'provider.registerSelfHosted',
  'provider.resolveConnectReturn',
  'terminal.applyAction',
  'terminal.sendInput',
  'tunnel.subscribePush',
])

/**
 * The arguments of a failed call as they may be reported, each under the name that the contract gives it: only a name
 * tells that `hunter2` is a passphrase. Undefined for a call whose arguments are nobody's business.
 */
export function reportableArguments(
  group: RequestGroupName,
  method: string,
  entry: RequestMethodSpec,
  args: readonly unknown[],
): Record<string, SafeValue> | undefined {
  const calls: ReadonlySet<string> = privateCalls
  if (calls.has(`${group}.${method}`)) return undefined
  const names = argumentNames(entry)
  const named = args.map((value, index) => [names[index] ?? `argument ${index + 1}`, value])
  return toSafeReportValue(Object.fromEntries(named)) as Record<string, SafeValue>
}
