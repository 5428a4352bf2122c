/*
 * Checks which port of the host an address names, and what then becomes of a link. Each row of the
 * second table sets the bridge's answer and expects either one opened address or one error toast.
 * The window, the native bridge and the toast are replaced, and the code between them is the real
 * one.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { portForwardCodes } from '#common/remote/port-forward-codes.ts'
import type { PortForwardAnswer } from '#common/remote/remote-bridge.ts'
import { CodedError, encodeErrorText } from '#common/server/coded-error.ts'
import { translateToEnglish as t } from '#contract/messages/translator.ts'
import { toast } from '#ui/components/toasts/toast.tsx'
import { toForwardRequest } from './forward-request.ts'
import { openLinkWithPortForward } from './forwarded-links.ts'

// Without a port in the address, the scheme gives it: 80 for `http:` and 443 for `https:`. Only
// `[::1]` yields a `remoteHost`, without its brackets.
test.each([
  ['http://localhost:5173/a?b#c', { remotePort: 5173 }],
  ['http://app.localhost', { remotePort: 80 }],
  ['https://127.0.0.1', { remotePort: 443 }],
  ['http://[::]:8000/', { remotePort: 8000 }],
  ['http://[::1]:3000/', { remotePort: 3000, remoteHost: '::1' }],
  ['https://example.com:3000', undefined],
  ['mailto:ada@localhost', undefined],
  ['no address', undefined],
])('%s names the port %s of the host', (address, request) => expect(toForwardRequest(address)).toEqual(request))

const forwarded = { status: 'forwarded', remotePort: 3000, localPort: 40001 } as const
/**
 * The code travels inside the text of a plain `Error`, so this row also covers the decoding.
 */
const limit = new Error(encodeErrorText(new CodedError(portForwardCodes.capReached, 'Too many')))
// After the name come the address, the bridge's answer or the error it throws, the address opened
// and the end of the message's key.
test.each<[string, string, PortForwardAnswer | Error, string | undefined, string | undefined]>([
  ['of the whole host', 'http://0.0.0.0:3000/a', forwarded, 'http://localhost:40001/a', undefined],
  ['to an IPv6 address of the host', 'http://[::]:3000/', forwarded, 'http://localhost:40001/', undefined],
  ['elsewhere', 'https://example.com/', forwarded, 'https://example.com/', undefined],
  ['of this computer', 'http://localhost:3000/', { status: 'not-applicable' }, 'http://localhost:3000/', undefined],
  ['of a host that is away', 'http://localhost:1/', { status: 'unavailable' }, undefined, 'unavailable'],
  ['without a port', 'http://localhost:1/', { ...forwarded, localPort: 0 }, undefined, 'unavailable'],
  ['that is one too many', 'http://localhost:1/', limit, undefined, 'capReached'],
  ['that fails otherwise', 'http://localhost:1/', new Error('no'), undefined, 'forwardFailed'],
])('a link %s', async (_name, address, answer, opened, message) => {
  const open = vi.fn<(address: string) => void>()
  const openPortForward = async () => {
    if (answer instanceof Error) throw answer
    return answer
  }
  vi.stubGlobal('window', { open })
  vi.stubGlobal('__native', { remote: { openPortForward } })
  const told = vi.spyOn(toast, 'error').mockReturnValue('')
  // Registered before the call, so that the stubs also go when an assertion fails.
  onTestFinished(() => {
    vi.unstubAllGlobals()
    vi.restoreAllMocks()
  })
  await openLinkWithPortForward(address, t)
  // The whole list of calls is compared, so an address opened by mistake or twice fails the row.
  expect(open.mock.calls.map(([url]) => url)).toEqual(opened ? [opened] : [])
  const expected = message && t(`remote.portForward.${message as 'unavailable'}`)
  expect(told.mock.calls.map(([shown]) => shown.message)).toEqual(expected ? [expected] : [])
})
