/*
 * Opens a link of a host's page, after a port of this computer has been forwarded where the link
 * needs one. The address becomes a request, the bridge answers with a local port, and the browser
 * gets the address with that port in it. Refused and thrown failures both end in a single error
 * toast.
 */
import { isPort } from '#common/remote/connection-config.ts'
import { portForwardCodes } from '#common/remote/port-forward-codes.ts'
import { CodedError, decodeErrorText } from '#common/server/coded-error.ts'
import { errorMessage } from '#common/text/error-message.ts'
import type { PlainMessageKey } from '#contract/messages/english.ts'
import type { Translator } from '#contract/messages/translator.ts'
import { toast } from '#ui/components/toasts/toast.tsx'
import { openInBrowser } from '#ui/foundation/links/external-address.ts'
import { getRemoteBridge } from '#ui/work/machines/remote-member.ts'
import { toForwardRequest, toLocalAddress } from './forward-request.ts'

const failureKeys: Readonly<Record<string, PlainMessageKey>> = {
  [portForwardCodes.invalidPort]: 'remote.portForward.invalidPort',
  [portForwardCodes.capReached]: 'remote.portForward.capReached',
  [portForwardCodes.noFreePort]: 'remote.portForward.noFreePort',
  [portForwardCodes.unavailable]: 'remote.portForward.unavailable',
}

export function portForwardFailureMessage(failure: unknown, t: Translator): string {
  const error = decodeErrorText(errorMessage(failure))
  // An error without a code, or with one that has no entry above, gets the general message.
  return t((error instanceof CodedError && failureKeys[error.code]) || 'remote.portForward.forwardFailed')
}

/** Follows a link of a host's page: one to the host itself needs its port on this computer first. */
export async function openLinkWithPortForward(address: string, t: Translator): Promise<void> {
  const request = toForwardRequest(address)
  const open = getRemoteBridge()?.openPortForward
  // An address that names no port of the host opens unchanged, as does every address where the
  // bridge can't forward.
  if (!request || !open) return openInBrowser(address)
  const refuse = (message: string, cause?: unknown) =>
    void toast.error({ title: t('remote.portForward.openFailed'), message, cause })
  try {
    const answer = await open(request)
    if (answer.status === 'not-applicable') return openInBrowser(address)
    if (answer.status !== 'forwarded' || !isPort(answer.localPort)) return refuse(t('remote.portForward.unavailable'))
    openInBrowser(toLocalAddress(address, answer.localPort))
  } catch (err) {
    refuse(portForwardFailureMessage(err, t), err)
  }
}
