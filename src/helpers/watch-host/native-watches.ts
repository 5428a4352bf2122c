import { existsSync } from 'node:fs'
import { realpath } from 'node:fs/promises'
import { relative, sep } from 'node:path'
import type { AsyncSubscription, Event } from '@parcel/watcher'
import type { SubscribeToFolder } from './subscription.ts'

const reasons = { create: 'create', update: 'change', delete: 'delete' } as const
const lostEvents = /must be re-scanned|buffer overflow/i

/**
 * Watches folders on macOS and Windows, whose systems watch a whole tree. The package finds its own binary: the
 * prebuilt one for this machine, else a release or debug build inside it. Fails when there is none.
 */
export async function loadNativeWatches(): Promise<SubscribeToFolder> {
  const { subscribe } = await import('@parcel/watcher')
  // Left to choose, it first tries to start a program of another project.
  const backend = process.platform === 'darwin' ? 'fs-events' : 'windows'

  return async (folder, excludes, listener) => {
    // Events name real paths.
    const root = await realpath(folder)
    const ignore = excludes.flatMap((exclude) => (exclude.includes('*') ? [exclude, `${exclude}/**`] : [exclude]))
    let closed = false
    let current: Promise<AsyncSubscription>

    const start = () => subscribe(root, onBatch, { backend, ignore })
    const stop = () => current.then((subscription) => subscription.unsubscribe()).catch(() => {})
    const close = () => {
      closed = true
      void stop()
    }
    const fail = (err: unknown) => {
      if (closed) return
      close()
      if (existsSync(root)) listener.onFailed(err)
      else listener.onRemoved()
    }

    function onBatch(err: Error | null, events: Event[] = []) {
      if (closed) return
      if (err && !lostEvents.test(err.message)) return fail(err)
      if (err) {
        // On Windows the subscription ends with the error.
        current = stop().then(start)
        return void current.then(() => !closed && listener.onOverflow(), fail)
      }
      const changes = events.map(({ path, type }) => ({
        path: relative(root, path).replaceAll(sep, '/'),
        reason: reasons[type],
      }))
      listener.onEvents(changes.filter(({ path }) => path !== ''))
      if (changes.some(({ path, reason }) => path === '' && reason === 'delete'))
        fail(new Error('The folder was replaced'))
    }

    await (current = start())
    return close
  }
}
