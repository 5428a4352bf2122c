/*
 * Keeps `kokoroStatus` in step with the cached Kokoro files, and installs or removes them. A
 * download runs in a worker of its own, which reports progress until the files are cached.
 * Installing and removing both end in `refreshKokoro`, which looks at the cache again instead of
 * assuming the outcome.
 */
import { kokoroVoiceIds, type KokoroVoiceId } from '#contract/voice-models/kokoro.ts'
import { pageLog } from '#ui/foundation/diagnostics/page-log.ts'
import { createPageValue } from '#ui/foundation/page-value.ts'
import { VoiceCancelledError } from '#ui/voice/engine/engine-client.ts'
import { createWorkerClient } from '#ui/voice/engine/worker-client.ts'
import { keepStorage } from '#ui/voice/models/download-files.ts'
import {
  deleteKokoro,
  isKokoroModelCached,
  isKokoroVoiceCached,
  probeKokoroPrecision,
} from '#ui/voice/models/kokoro/kokoro-files.ts'
import type { KokoroReply, KokoroRequest } from '#ui/voice/workers/messages.ts'

export interface KokoroStatus {
  /** Missing until the state is known. */
  state?: 'unsupported' | 'absent' | 'ready'
  /** The installed voices. */
  voices: readonly KokoroVoiceId[]
  /** The progress of the running download; null when there is none. */
  percent: number | null
}

/** The neural voice's state on this page, for all components that show it. */
export const kokoroStatus = createPageValue<KokoroStatus>({ voices: [], percent: null })

/**
 * The worker of the latest install. A newer install or a cancellation disposes it, and comparing
 * with it tells an install whether it may still write the progress.
 */
let running: { dispose: () => void } | undefined

export async function refreshKokoro(): Promise<void> {
  const precision = await probeKokoroPrecision()
  if (!precision) return kokoroStatus.set({ state: 'unsupported', voices: [], percent: null })
  const cached = await Promise.all(kokoroVoiceIds.map(isKokoroVoiceCached))
  // `Promise.all` keeps the order of the ids, so the index fits both lists.
  const voices = kokoroVoiceIds.filter((_, index) => cached[index])
  // The model without a voice, or a voice without the model, still counts as absent, though
  // `voices` then lists what is cached.
  const isThere = (await isKokoroModelCached('fp32')) && voices.length > 0
  // The status is read after the waiting, so progress that was shown meanwhile isn't overwritten.
  kokoroStatus.set({ ...kokoroStatus.read(), state: isThere ? 'ready' : 'absent', voices })
}

/** Downloads the model and these voices, as far as they aren't installed yet. */
export async function installKokoro(
  voiceIds: readonly KokoroVoiceId[],
  onFailed: (error: Error) => void,
): Promise<boolean> {
  running?.dispose()
  const worker = createWorkerClient<KokoroRequest, KokoroReply>('kokoro')
  running = worker
  const show = (percent: number | null) => {
    if (running === worker) kokoroStatus.set({ ...kokoroStatus.read(), percent })
  }
  show(0)
  try {
    keepStorage()
    await worker.ask({ type: 'cache', precision: 'fp32', voiceIds }, 'cached', {
      onNews(reply) {
        if (reply.type === 'progress') show(reply.percent)
      },
    }).result
    return true
  } catch (err) {
    // A cancelled install answers false like a failed one, but is neither logged nor reported.
    if (!(err instanceof VoiceCancelledError)) {
      pageLog('voice', 'installing Kokoro failed', { err }, 'warn')
      onFailed(err as Error)
    }
    return false
  } finally {
    worker.dispose()
    // This must come before `running` is cleared, because `show` ignores a worker that isn't the
    // running one.
    show(null)
    if (running === worker) running = undefined
    await refreshKokoro()
  }
}

export const cancelKokoroInstall = (): void => running?.dispose()

export async function removeKokoro(): Promise<void> {
  await deleteKokoro()
  await refreshKokoro()
}
