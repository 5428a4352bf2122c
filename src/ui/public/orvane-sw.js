// The service worker of served pages, at the root of their origin. No build step touches it, so it imports nothing. What it
// shares with the pages is copied from `common/remote-access` (`service-worker.ts`, `web-push.ts`), and a test compares it.
// @ts-nocheck

const CACHE_NAME = 'orvane-voice-runtime'
const CACHE_ORIGIN = 'https://voice-runtime.orvane.local'
const VAD_PREFIX = '/voice-runtime/vad/'
const VAD_FILES = [
  'vad.worklet.bundle.min.js',
  'silero_vad_legacy.onnx',
  'ort-wasm-simd-threaded.wasm',
  'ort-wasm-simd-threaded.mjs',
  'ort-wasm-simd-threaded.jsep.wasm',
  'ort-wasm-simd-threaded.jsep.mjs',
]
const NOTIFICATION_ICON = '/pwa-icon-192.png'
const NOTIFICATION_BADGE = '/pwa-badge-96.png'
const PUSH_ICONS = ['check', 'question', 'shield', 'shield-alert', 'plan', 'cross', 'key', 'prompt']
/** Of a machine behind the relay. */
const MACHINE_HOST = /^[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12}\.m(?:\.|$)/i
const GENERIC_TAG = 'orvane-generic'
const NOTICES_LOCK = 'orvane-notices'
const PENDING_DB = 'orvane-sw'
const PENDING_STORE = 'kv'
const PENDING_KEY = 'pending-navigation'
const PUSH_ANSWER_PATH = '/api/push/answer'

const { origin } = self.location
const look = { icon: NOTIFICATION_ICON, badge: NOTIFICATION_BADGE }

self.addEventListener('install', (event) => event.waitUntil(self.skipWaiting()))
self.addEventListener('activate', (event) => event.waitUntil(self.clients.claim()))
self.addEventListener('message', (event) => {
  // Of a page that was loaded before this worker, whose requests would pass it by.
  if (event.data?.type === 'orvane-voice-runtime-claim') event.waitUntil(self.clients.claim())
})

// Files of the voice detector

self.addEventListener('fetch', (event) => {
  const { request } = event
  const { pathname } = new URL(request.url)
  const name = request.method === 'GET' ? runtimeFileName(pathname) : undefined
  if (name) event.respondWith(answerRuntimeFile(request, pathname, name))
})

function runtimeFileName(pathname) {
  if (!pathname.startsWith(VAD_PREFIX)) return undefined
  try {
    const [, name] = /^[^/]+\/(.+)$/.exec(decodeURIComponent(pathname.slice(VAD_PREFIX.length))) ?? []
    return VAD_FILES.includes(name) ? name : undefined
  } catch {
    return undefined
  }
}

async function answerRuntimeFile(request, pathname, name) {
  const cache = await caches.open(CACHE_NAME)
  const kept = await cache.match(CACHE_ORIGIN + pathname)
  if (!kept) return fetch(request).catch(() => new Response('Not Found', { status: 404 }))
  const headers = new Headers(kept.headers)
  headers.set('content-type', contentType(name))
  headers.set('cache-control', 'public, max-age=31536000, immutable')
  return new Response(kept.body, { status: 200, headers })
}

function contentType(name) {
  if (name.endsWith('.wasm')) return 'application/wasm'
  return /\.m?js$/.test(name) ? 'text/javascript' : 'application/octet-stream'
}

// Notices that the back end pushes

self.addEventListener('push', (event) => event.waitUntil(handlePush(event.data)))

/**
 * A device that comes back online gets a notice and its withdrawal at once, and what isn't shown yet can't be withdrawn.
 * Chromium also forgets a notice that is being shown while others are listed.
 */
const changeNotices = (change) => self.navigator.locks.request(NOTICES_LOCK, change)

function handlePush(data) {
  return changeNotices(async () => {
    const message = parsePushMessage(data)
    if (!message) return showGeneric()
    if (message.kind === 'withdraw') await withdraw(message)
    else await show(message)
    await setBadge(message.badge)
  })
}

function parsePushMessage(data) {
  try {
    const message = data?.json()
    return message?.v === 1 && ['show', 'withdraw'].includes(message.kind) ? message : undefined
  } catch {
    return undefined
  }
}

/** Browsers take the subscription from a page whose pushes show nothing. */
const showGeneric = () =>
  self.registration.showNotification('Orvane needs you', {
    body: 'Open Orvane to see what is waiting.',
    tag: GENERIC_TAG,
    ...look,
    data: { target: { url: `${origin}/`, appOrigin: origin } },
  })

async function show(message) {
  const { title, body, tag, target, icon, silent, at, showWhileOpen, answerKey, answerText, actions } = message
  const isHidden = (await isOrvaneOnScreen()) && showWhileOpen !== true
  // Apple ends a subscription whose pushes show nothing, whatever is on screen.
  const mustShow = isHidden && (await isAppleSubscription())
  if (isHidden && !mustShow) return
  const isAnswerable = typeof answerKey === 'string' && Array.isArray(actions)
  await self.registration.showNotification(title, {
    body,
    tag,
    ...look,
    ...(PUSH_ICONS.includes(icon) && { icon: `/notification-icons/${icon}.png` }),
    silent: mustShow || silent === true,
    data: { target, ...(isAnswerable && { answerKey, answerText }) },
    ...(isAnswerable && { actions }),
    ...(Number.isFinite(at) && { timestamp: at }),
  })
}

async function isOrvaneOnScreen() {
  const windows = await self.clients.matchAll({ type: 'window', includeUncontrolled: true })
  return windows.some(({ focused, visibilityState }) => focused && visibilityState === 'visible')
}

async function isAppleSubscription() {
  try {
    const subscription = await self.registration.pushManager.getSubscription()
    return subscription !== null && /(?:^|\.)push\.apple\.com$/.test(new URL(subscription.endpoint).hostname)
  } catch {
    return false
  }
}

/** Takes a notice away. What the person has answered stays, as the mark that their answer counted. */
async function withdraw({ tag, replacement }) {
  const shown = await self.registration.getNotifications({ tag })
  const confirmation = shown.find(({ data }) => data?.answered === true)
  for (const notification of shown) if (notification !== confirmation) notification.close()
  if (!replacement) return
  const quiet = { tag, ...look, silent: true }
  if (confirmation) await self.registration.showNotification(confirmation.title, { ...quiet, data: confirmation.data })
  else
    await self.registration.showNotification(replacement.title, {
      ...quiet,
      body: replacement.body,
      data: shown[0]?.data,
    })
}

async function setBadge(count) {
  if (typeof count !== 'number') return
  await self.navigator.setAppBadge?.(count).catch(() => {})
}

// What the person does with them

self.addEventListener('notificationclick', (event) => {
  const { notification, action } = event
  notification.close()
  const isAnswer = ['approve', 'deny'].includes(action) && notification.data?.answerKey
  event.waitUntil(isAnswer ? handleAnswerClick(notification, action) : handleNotificationClick(notification))
})

async function handleNotificationClick({ data }) {
  const url = chooseTargetUrl(data?.target)
  await savePendingNavigation({ url, at: Date.now() })
  const windows = await self.clients.matchAll({ type: 'window', includeUncontrolled: true })
  const open = windows.find((client) => new URL(client.url).origin === origin)
  if (!open) return self.clients.openWindow(url)
  open.postMessage({ type: 'orvane-navigate', url })
  return open.focus()
}

/** The relay may serve the machine under another address by now. */
function chooseTargetUrl({ url, appOrigin, fallbackUrlWhenOriginMoved } = {}) {
  const home = `${origin}/`
  if (appOrigin === origin) return url ?? home
  if (!MACHINE_HOST.test(self.location.hostname)) return fallbackUrlWhenOriginMoved ?? url ?? home
  const hash = URL.parse(url)?.hash
  return hash === undefined ? (fallbackUrlWhenOriginMoved ?? home) : home + hash
}

/** Some systems open the new window without its address; the page then looks here. */
async function savePendingNavigation(entry) {
  try {
    const database = await openPendingDb()
    try {
      const transaction = database.transaction(PENDING_STORE, 'readwrite')
      transaction.objectStore(PENDING_STORE).put(entry, PENDING_KEY)
      await new Promise((resolve, reject) => {
        transaction.oncomplete = resolve
        transaction.onabort = () => reject(transaction.error)
      })
    } finally {
      database.close()
    }
  } catch {
    // The click leads there all the same.
  }
}

const openPendingDb = () =>
  new Promise((resolve, reject) => {
    const request = indexedDB.open(PENDING_DB, 1)
    request.onupgradeneeded = () => request.result.createObjectStore(PENDING_STORE)
    request.onsuccess = () => resolve(request.result)
    request.onerror = () => reject(request.error)
  })

async function handleAnswerClick({ tag, data: { answerKey, answerText, target } }, action) {
  const outcome = await postAnswer(answerKey, action)
  const line = answerLine(answerText, action, outcome)
  if (typeof line !== 'string') return
  const data = { target, ...(outcome === 'answered' && { answered: true }) }
  await changeNotices(() => self.registration.showNotification(line, { tag, ...look, silent: true, data }))
}

async function postAnswer(key, action) {
  try {
    const response = await fetch(PUSH_ANSWER_PATH, {
      method: 'POST',
      headers: { 'Content-Type': 'application/json' },
      body: JSON.stringify({ key, action }),
    })
    const { outcome } = response.ok ? await response.json() : {}
    return typeof outcome === 'string' ? outcome : 'failed'
  } catch {
    return 'failed'
  }
}

function answerLine(texts, action, outcome) {
  if (outcome === 'answered') return action === 'approve' ? texts?.approved : texts?.denied
  return outcome === 'already-decided' ? texts?.alreadyDecided : texts?.failed
}
