/*
 * Drives port forwards through their channels over a host from `openHost`, and checks them with
 * plain TCP connections. The steps share one `forwards` and the window key 1, so their order
 * matters: each builds on what the earlier ones closed or left behind.
 */
import { createServer, connect, type AddressInfo } from 'node:net'
import { text } from 'node:stream/consumers'
import { afterEach, expect, test, vi } from 'vitest'
import type { PortForward, PortForwardAnswer } from '#common/remote/remote-bridge.ts'
import { openHost } from '#backend/remote/ssh/testing/signing-in.ts'
import type { Page } from '#platform/page.ts'
import { missingSshHost } from '#test/kit/ssh-host.ts'
import { createForwardChannels, type ForwardChannelPorts } from './forward-channels.ts'
import { createPortForwards } from './port-forwards.ts'

afterEach(() => void vi.unstubAllEnvs())

test.skipIf(missingSshHost())('a port of the host is open here until it is stopped, or the host goes', async () => {
  await using host = await openHost()
  // Whoever only looks whether the port answers hangs up without reading.
  const program = createServer((socket) => socket.on('error', () => {}).end('hello'))
  await new Promise<void>((resolve) => program.listen(0, '127.0.0.1', resolve))
  const { port: remotePort } = program.address() as AddressInfo
  const onChanged = vi.fn<(windowKey: number, forwards: PortForward[]) => void>()
  const forwards = createPortForwards({ onChanged })
  // `linkOf` reads this variable at each call, so that later steps can change the state of the
  // window without new channels.
  let link: ReturnType<ForwardChannelPorts['linkOf']> = { config: host.config, password: host.password }
  const channels = createForwardChannels({ forwards, linkOf: () => link })
  const ask = async (name: string, request?: object) =>
    channels[`native:remote:${name}`]!({ window: { id: 1 } } as Page, request)
  const open = (request: object) => ask('open-port-forward', request) as Promise<PortForwardAnswer>

  // Both requests start before the forward is open. The second finds the entry of the first under
  // the same key and gets its promise, so one forward serves both and `onChanged` runs once.
  const [first, again] = await Promise.all([open({ remotePort }), open({ remotePort })])
  expect(again).toEqual(first)
  const { localPort } = first as PortForward
  expect(await text(connect(localPort, '127.0.0.1'))).toBe('hello')
  expect(await ask('list-port-forwards')).toEqual([{ remotePort, localPort }])
  await ask('close-port-forward', { remotePort })
  await expect(text(connect(localPort, '127.0.0.1'))).rejects.toThrow('ECONNREFUSED')

  const other = createServer((socket) => socket.end('hello there'))
  await new Promise<void>((resolve) => other.listen(0, '::1', resolve))
  const onSix = { remotePort: (other.address() as AddressInfo).port, remoteHost: '::1' }
  expect(await text(connect(((await open(onSix)) as PortForward).localPort, '127.0.0.1'))).toBe('hello there')
  // The remote host is a part of the entry's key: with the port alone, `close` would look for
  // `localhost` and find nothing.
  await ask('close-port-forward', onSix)
  other.close()

  const lost = (await open({ remotePort })) as PortForward
  await host.drop()
  // The loss arrives through `onExit` some time after the drop, hence the poll. The entry stays,
  // marked as lost: `list` leaves it out, but `closeAll` still answers it.
  await expect.poll(() => forwards.list(1)).toEqual([])
  // For the host's next connection.
  expect(await forwards.closeAll(1)).toEqual([{ remotePort, localPort: lost.localPort }])
  // One pair of 1 and 0 for each of the three forwards. `closeAll` adds no call, since `forget` is
  // silent about a lost entry.
  expect(onChanged.mock.calls.map(([, shown]) => shown.length)).toEqual([1, 0, 1, 0, 1, 0])

  await expect(open({ remotePort: 0 })).rejects.toThrow('port_forward_invalid')
  // ssh could take a name with a leading dash for an option, so parsing refuses it before `linkOf`
  // is asked.
  await expect(open({ remotePort, remoteHost: '-oProxyCommand=x' })).rejects.toThrow('port_forward_invalid')
  link = 'away'
  expect(await open({ remotePort })).toEqual({ status: 'unavailable' })
  link = undefined
  expect(await open({ remotePort })).toEqual({ status: 'not-applicable' })
  program.close()
})
