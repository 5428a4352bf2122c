import type { Gpu, GpuStatus } from '../services.ts'
import type { DevtoolsSession } from './devtools.ts'

/** How often to look for a restart of the GPU process, which nothing reports. */
const lookEveryMs = 250

export function createGpu(browser: () => Promise<DevtoolsSession>): Gpu {
  const processes = async () => {
    const session = await browser()
    const { processInfo } = await session.send<{ processInfo: { id: number; type: string }[] }>(
      'SystemInfo.getProcessInfo',
    )
    return processInfo.map(({ id, type }) => ({ pid: id, type }))
  }

  return {
    processes,
    async status() {
      const { gpu } = await (await browser()).send<{ gpu: { featureStatus: GpuStatus } }>('SystemInfo.getInfo')
      return gpu.featureStatus
    },
    onInfo(listener) {
      let known: number | undefined
      const look = async () => {
        const pid = (await processes()).find(({ type }) => type === 'GPU')?.pid
        if (!pid || pid === known || timer === null) return
        known = pid
        listener()
      }
      // An answer that fails means that the browser is gone, and its GPU process too.
      const lookQuietly = () => void look().catch(() => {})
      let timer: NodeJS.Timeout | null = setInterval(lookQuietly, lookEveryMs).unref()
      lookQuietly()
      return () => {
        if (timer) clearInterval(timer)
        timer = null
      }
    },
  }
}
