import { join } from 'node:path'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { Shell } from '#platform/shell.ts'
import { judgeFirstPaint } from './first-paint.ts'
import { checkGpuMode, type GpuOutcome } from './gpu-mode.ts'
import { changeOwnPendingRecord, claimGpuRoute, type GpuVerdict } from './gpu-verdict.ts'
import type { Relaunch } from './watchdog.ts'

export interface GpuLaunchGuardOptions extends Pick<Shell, 'app' | 'gpu' | 'onWindowCreated'> {
  userDataDir: string
  /** Nobody looks at the windows of this launch. */
  hiddenDriver: boolean
}

export interface GpuLaunchGuard {
  settled: Promise<GpuOutcome>
  /** Judges how the launch went. To be called before the first window is created. */
  reportAndJudge(options: { log: ScopedLogger; outcome: Promise<GpuOutcome>; relaunch?: Relaunch }): void
  /** The launch counts as good though nobody judged it. @uncalled */
  adoptUnverifiedLaunch(): void
  endJudging(): void
}

/**
 * Linux browsers offer pages WebGPU only by way of Vulkan, with which some machines paint nothing or hang. So a launch that
 * wants it (`--webgpu=on`) tries it under guard, and later ones know how it went.
 */
export function runGpuLaunchGuard(options: GpuLaunchGuardOptions): GpuLaunchGuard {
  const { app, gpu, onWindowCreated, userDataDir, hiddenDriver } = options
  const isWanted = gpu !== null && process.platform === 'linux' && app.switchValue('webgpu') === 'on'
  const verdict: GpuVerdict = { file: join(userDataDir, 'gpu-verdict.json'), route: 'vulkan' }
  const version = isWanted ? app.runtimeVersion : ''
  const claim = isWanted ? claimGpuRoute(verdict, version) : undefined
  const isUnverified = claim?.status === 'claimed' && !claim.verified

  let settled = Promise.resolve<GpuOutcome>('ok')
  if (gpu && claim?.status === 'claimed') {
    app.appendSwitch('enable-features', 'Vulkan')
    app.appendSwitch('enable-unsafe-webgpu')
    settled = checkGpuMode(gpu)
  }

  let stopJudge: (() => void) | undefined
  let hasEnded = false
  const settleClaim = () => {
    if (isUnverified) changeOwnPendingRecord(verdict, ({ opening: _opening, ...record }) => record)
  }
  const endJudging = () => {
    if (hasEnded) return
    hasEnded = true
    stopJudge?.()
    settleClaim()
  }
  app.onBeforeQuit((event) => !event.defaultPrevented && endJudging())

  return {
    settled,
    reportAndJudge({ log, outcome, relaunch }) {
      if (claim?.status === 'off') {
        const { reason, discovered } = claim
        log.info('WebGPU left off by an earlier launch', { reason, discovered, verdict })
      }
      if (claim?.status === 'unrecorded')
        log.warn('WebGPU left off: the profile cannot record how this launch goes', { verdict })
      if (claim?.status === 'claimed' && claim.discardedHang)
        log.info('previous launch died opening its first window; one strike against WebGPU', {
          route: verdict.route,
          verified: claim.verified,
        })
      void outcome.then((mode) => {
        if (mode !== 'ok') log.warn('GPU mode at startup was not hardware compositing', { outcome: mode })
      })
      if (gpu && isUnverified && !hiddenDriver)
        stopJudge = judgeFirstPaint({ app, gpu, onWindowCreated, verdict, version, outcome, relaunch, log })
    },
    adoptUnverifiedLaunch: settleClaim,
    endJudging,
  }
}
