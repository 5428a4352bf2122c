/*
 * Defines the ways in which bringing a server build to a host can fail: a copy whose content
 * differs, a copy that ran out of time, and a build that cannot be had. Each error carries its
 * facts both in the message and in readonly fields, so callers can tell the cases apart by class,
 * as `uploadLayersByCopy` does with the timeout. The function at the end picks the wording for a
 * missing build by how this desktop was set up.
 */
import type { PlatformKey } from '#common/remote/platform-key.ts'
import { errorMessage } from '#common/text/error-message.ts'

interface FileFacts {
  size: number | undefined
  sha256?: string | undefined
}

export class RemoteCopyMismatchError extends Error {
  override readonly name = 'RemoteCopyMismatchError'
  readonly code = 'REMOTE_COPY_MISMATCH'
  readonly remotePath: string
  readonly expected: FileFacts
  readonly actual: FileFacts

  constructor(remotePath: string, expected: FileFacts, actual: FileFacts) {
    // The digest part appears on both sides only when a digest was expected. A check of sizes
    // alone, like that of `copyVerified`, reads "expected 10 bytes; found unknown bytes" when the
    // host's count could not be read.
    const describe = ({ size, sha256 }: FileFacts) =>
      `${size ?? 'unknown'} bytes${expected.sha256 ? `, sha256 ${sha256 ?? 'not checked'}` : ''}`
    super(
      `the copy of ${remotePath} does not match the local file (expected ${describe(expected)}; found ${describe(actual)})`,
    )
    this.remotePath = remotePath
    this.expected = expected
    this.actual = actual
  }
}

export class RemoteCopyTimeoutError extends Error {
  override readonly name = 'RemoteCopyTimeoutError'
  readonly timeoutMs: number

  constructor(timeoutMs: number) {
    super(`The copy did not complete within ${timeoutMs}ms.`)
    this.timeoutMs = timeoutMs
  }
}

/** The server's build for a host isn't available. */
export class TarballUnavailableError extends Error {
  override readonly name = 'TarballUnavailableError'
  readonly platformKey: PlatformKey
  /** Where the build was looked for. */
  readonly address: string

  constructor(message: string, platformKey: PlatformKey, address: string, cause: unknown) {
    super(message, { cause })
    this.platformKey = platformKey
    this.address = address
  }
}

/**
 * `installed`: this desktop is a release without a store of layers, and has only the builds that it was packed with.
 */
export function makeTarballUnavailableError(
  mode: 'development' | 'installed' | 'release',
  platformKey: PlatformKey,
  version: string | undefined,
  address: string,
  cause?: unknown,
): TarballUnavailableError {
  // All texts are built on each call, so `errorMessage` runs whenever a cause is given, whatever
  // the mode. In `installed` mode a cause comes before the check for a Mac.
  const messages = {
    development: `The orvane-server tarball for ${platformKey} is not built yet. Run \`npm run layers -- ${platformKey}\`, then retry the connection.`,
    // Only a Mac can build that one, see `prepareTarget`.
    installed: cause
      ? `Orvane could not pack its server for ${platformKey} in ${address}: ${errorMessage(cause)}`
      : platformKey.startsWith('darwin-')
        ? 'This host is a Mac, which Orvane can only set up from another Mac with the same kind of processor.'
        : `Orvane was installed here without its server for ${platformKey}, which this host needs. Start Orvane from its source code to connect: that builds the server.`,
    release: `Unable to download the remote-server${version ? ` ${version}` : ''} for ${platformKey}. Check your internet connection.`,
  }
  return new TarballUnavailableError(messages[mode], platformKey, address, cause)
}
