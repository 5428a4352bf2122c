import { recordOf, textOf } from '#common/json/read.ts'
import { isPort } from '#common/remote/connection-config.ts'
import { portForwardCodes } from '#common/remote/port-forward-codes.ts'
import type { PortForwardAnswer, PortForwardRequest } from '#common/remote/remote-bridge.ts'
import { CodedError, encodeErrorText } from '#common/server/coded-error.ts'
import type { ShellWindow } from '#platform/window.ts'
import type { NativeChannels } from '#main/native/channels.ts'
import type { ForwardLink, PortForwards } from './port-forwards.ts'

export interface ForwardChannelPorts {
  forwards: PortForwards
  /** `away`: the window's host could be reached over SSH, and isn't now. Nothing for a window without such a host. */
  linkOf: (window: ShellWindow) => ForwardLink | 'away' | undefined
}

/** A window forwards ports of its own host alone. */
export const createForwardChannels = ({ forwards, linkOf }: ForwardChannelPorts): NativeChannels => ({
  'native:remote:open-port-forward': async ({ window }, value): Promise<PortForwardAnswer> => {
    try {
      const request = parseForwardRequest(value)
      const link = linkOf(window)
      if (!link) return { status: 'not-applicable' }
      if (link === 'away') return { status: 'unavailable' }
      const { remotePort, localPort } = await forwards.open(window.id, link, request)
      return { status: 'forwarded', remotePort, localPort }
    } catch (err) {
      throw new Error(encodeErrorText(err), { cause: err })
    }
  },
  'native:remote:close-port-forward': ({ window }, value) => forwards.close(window.id, parseForwardRequest(value)),
  'native:remote:list-port-forwards': ({ window }) => forwards.list(window.id),
})

/** The host's name becomes a part of an argument of ssh. */
function parseForwardRequest(value: unknown): PortForwardRequest {
  const { remotePort, remoteHost } = recordOf(value) ?? {}
  const host = textOf(remoteHost)
  if (!isPort(remotePort) || (host !== undefined && !/^[a-z\d][\w.:-]*$|^::\w*$/i.test(host))) {
    throw new CodedError(portForwardCodes.invalidPort, 'This is no port that can be forwarded.', { kind: 'invalid' })
  }
  return { remotePort, ...(host && { remoteHost: host }) }
}
