import { errorMessage } from '#common/text/error-message.ts'
import { TarballUnavailableError } from '../install/layers/layer-errors.ts'
import { StallDeadlineError } from '../install/stall-deadline.ts'
import {
  isAuthNeeded,
  SshBinaryMissingError,
  SshOneTimeCodeUnsupportedError,
  SshPasswordChangeError,
  SshPromptTimeoutError,
} from '../ssh/ssh-errors.ts'
import {
  MissingLocalAuthTokenError,
  RemoteServerStoppedError,
  saysForwardingRefused,
  saysNotResponding,
  saysWslRelayUnreachable,
} from './connect-errors.ts'

type Kind = new (...args: never[]) => Error
const isA = (kind: Kind) => (failure: unknown) => failure instanceof kind
const says = (test: (message: string) => boolean) => (failure: unknown) => test(errorMessage(failure))

/** Tests for the failures of a connect, in this order: the first one that holds gives the code. */
const tests = {
  ceiling: (failure) => failure instanceof StallDeadlineError && failure.reason === 'ceiling',
  stall: isA(StallDeadlineError),
  'tarball-unavailable': isA(TarballUnavailableError),
  'ssh-binary-missing': isA(SshBinaryMissingError),
  'missing-auth-token': isA(MissingLocalAuthTokenError),
  'server-stopped': isA(RemoteServerStoppedError),
  'auth-needed': isAuthNeeded,
  'prompt-timeout': isA(SshPromptTimeoutError),
  'otp-unsupported': isA(SshOneTimeCodeUnsupportedError),
  'password-change': isA(SshPasswordChangeError),
  'server-not-responding': says(saysNotResponding),
  'forwarding-refused': says(saysForwardingRefused),
  'wsl-relay-unreachable': says(saysWslRelayUnreachable),
} satisfies Record<string, (failure: unknown) => boolean>

/** Why a connect failed, for its record and for choosing what the person is told. */
export type RemoteFailureCode = keyof typeof tests | 'other'

export const remoteFailureCode = (failure: unknown): RemoteFailureCode =>
  (Object.keys(tests) as (keyof typeof tests)[]).find((code) => tests[code](failure)) ?? 'other'
