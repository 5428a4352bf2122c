import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Browser } from './browser.ts'
import type { DevtoolsSession } from './devtools.ts'

/** Shows notifications as a local page does, but needs no window. */
export interface NoticeWorker {
  /** Starts it when it does not run. */
  connect(): Promise<DevtoolsSession>
  /** Takes it out of the browser, and what it has shown off the screen. */
  end(): Promise<void>
}

const workerFile = 'orvane-notices.js'
const manifest = {
  manifest_version: 3,
  name: 'Orvane',
  version: '1',
  permissions: ['notifications'],
  background: { service_worker: workerFile },
}
const startTimeoutMs = 10_000

/** The browser opens no page without a window, but it runs the worker of an extension. Ours has nothing else. */
export function createNoticeWorker({ session: browser, attach }: Browser, folder: string): NoticeWorker {
  let extensionId: string | null = null
  let connecting: Promise<DevtoolsSession> | null = null

  const start = async () => {
    mkdirSync(folder, { recursive: true })
    writeFileSync(join(folder, 'manifest.json'), JSON.stringify(manifest))
    writeFileSync(join(folder, workerFile), '')
    const appeared = Promise.withResolvers<string>()
    const stop = browser.on<{ targetInfo: { url: string; targetId: string } }>(
      'Target.targetCreated',
      ({ targetInfo: { url, targetId } }) => {
        if (url.endsWith(`/${workerFile}`)) appeared.resolve(targetId)
      },
    )
    const timer = setTimeout(() => appeared.reject(new Error('The worker did not start.')), startTimeoutMs)
    try {
      const [{ id }, targetId] = await Promise.all([
        browser.send<{ id: string }>('Extensions.loadUnpacked', { path: folder }),
        appeared.promise,
      ])
      extensionId = id
      // The browser ends no worker to which somebody is attached.
      const worker = await attach(targetId)
      worker.on('Inspector.targetCrashed', () => (connecting = null))
      await worker.send('Runtime.evaluate', { expression: actAsPage, awaitPromise: true })
      return worker
    } finally {
      stop()
      clearTimeout(timer)
    }
  }

  return {
    connect() {
      connecting ??= start().catch((err: unknown) => {
        connecting = null
        throw err
      })
      return connecting
    },
    async end() {
      await connecting?.catch(() => {})
      if (extensionId) await browser.send('Extensions.uninstall', { id: extensionId }).catch(() => {})
    },
  }
}

/** Makes a worker act as a page: only pages can make a `Notification`. */
const actAsPage = `(async () => {
  const shown = new Map()
  addEventListener('notificationclick', ({ notification }) => shown.get(notification.tag)?.onclick())
  addEventListener('notificationclose', ({ notification }) => shown.get(notification.tag)?.onclose())
  Notification = class {
    constructor(title, options) {
      this.tag = crypto.randomUUID()
      shown.set(this.tag, this)
      registration.showNotification(title, { ...options, tag: this.tag }).then(() => this.onshow(), () => this.onerror())
    }
    async close() {
      for (const one of await registration.getNotifications({ tag: this.tag })) one.close()
      this.onclose()
    }
  }
  while (!registration.active) await new Promise((next) => setTimeout(next, 10))
})()`
