import { join } from 'node:path'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import { openBackendRoot, type BackendRoot } from '#backend/server/backend-root.ts'
import { withoutDesktop } from '#backend/server/host/host-ports.ts'
import { buildServerRuntimeOptions } from '#backend/server/lifecycle/runtime-options.ts'
import { createSecrets } from '#platform/secrets.ts'

/** A back end in this process that keeps everything in the folder: its data lies in `data`, and no keyring is asked. */
export function openScratchBackend(
  folder: string,
  logger: ScopedLogger,
  { runtimeRoot = join(folder, 'runtime'), settles = true } = {},
): BackendRoot {
  const options = buildServerRuntimeOptions({
    ...withoutDesktop,
    ...(!settles && { afterStart: () => new Promise(() => {}) }),
    logPackageHost: { role: 'server' },
    runtimeRoot,
    dataDir: join(folder, 'data'),
    channel: 'test',
    packaged: false,
    getLocalServerPort: () => null,
    logger,
    appInfo: { version: '1.0.0' },
    secrets: createSecrets({ folder, openKeyring: () => ({ getPassword: () => null, setPassword() {} }) }),
  })
  return openBackendRoot({
    ...options,
    // Most tests need none.
    orbiterRuntime: { ...options.orbiterRuntime, runtimeRoot: join(folder, 'runtimes'), terminalPool: false },
  })
}
