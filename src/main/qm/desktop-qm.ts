import { dirname, join } from 'node:path'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import { readMakerServices } from '#backend/foundation/maker-services.ts'
import { createFetchOpener } from '#backend/providers/clients/core/open-fetch.ts'
import { desktopFolder } from '#platform/folders.ts'
import { findQm, provisionQmCli, type QmCli, type QmOptions } from './provision-qm.ts'
import { qmExecutable } from './qm-release.ts'

const environment = 'production'

/** The maker's command-line tool, for this start and the next. */
export interface DesktopQm {
  /** Undefined where the person has none. */
  path: string | undefined
  /** Fetches a missing tool where the maker publishes one. The next start finds it. */
  prepare(): Promise<QmCli | null>
}

export function openDesktopQm(parent: ScopedLogger, env: NodeJS.ProcessEnv = process.env): DesktopQm {
  const logger = parent.child('qm')
  const manifestAddress = readMakerServices(env).qmReleases
  const options: QmOptions = {
    manifestAddress,
    // All profiles share it.
    folder: join(desktopFolder('appData', env), 'Orvane'),
    // A release may bring one.
    siblingPath: (platform) => join(dirname(process.execPath), qmExecutable(platform)),
    openFetch: createFetchOpener(env, 30 * 60_000),
    processEnv: env,
    log: (line) => logger.info(line),
  }
  const path = findQm(environment, options)?.path
  return {
    path,
    async prepare() {
      if (path || !manifestAddress) return null
      try {
        return await provisionQmCli(environment, options)
      } catch (err) {
        logger.warn('the qm tool could not be installed', { err })
        return null
      }
    },
  }
}
