// Watches folders for the back end, in a process of its own: walking a large tree, or a crash of a native module, must
// not stop the back end's event loop. It ends when the back end does.
import type { WatcherHostMessage, WatcherHostRequest } from '#common/git/watch-host-messages.ts'
import { errorMessage } from '#common/text/error-message.ts'
import { batchMs, createFolderWatches } from './folder-watches.ts'
import { loadNativeWatches } from './native-watches.ts'
import { matcherOf, type SubscribeToFolder } from './subscription.ts'

const send = (message: WatcherHostMessage, sent = () => {}) => void process.send?.(message, sent)

function giveUp(reason: 'no-native-module' | 'crashed', err: unknown) {
  send({ type: 'fatal', reason, message: errorMessage(err) }, () => process.exit(1))
}

function serve(subscribeToFolder: SubscribeToFolder) {
  const subscriptions = new Map<number, Promise<(() => void) | undefined>>()

  async function subscribe(request: WatcherHostRequest & { type: 'subscribe' }) {
    const { id, path, pattern, excludes, namesOnly } = request
    const isReported = matcherOf([pattern])
    const onFailed = (err: unknown) => send({ type: 'subscribe-failed', id, message: errorMessage(err) })
    try {
      const close = await subscribeToFolder(path, excludes, {
        endsWhenLost: namesOnly,
        onEvents(events) {
          const reported = events.filter((event) => isReported(event.path) && !(namesOnly && event.reason === 'change'))
          if (reported.length > 0) send({ type: 'events', id, events: reported })
        },
        onOverflow: () => send({ type: 'overflow', id }),
        onRemoved: () => send({ type: 'removed', id }),
        onFailed,
      })
      send({ type: 'subscribed', id })
      return close
    } catch (err) {
      onFailed(err)
      return undefined
    }
  }

  process.on('message', (request: WatcherHostRequest) => {
    if (request.type === 'ping') {
      // What was seen before is told first: by now it waits in this turn of the event loop, and then in a batch.
      return void setImmediate(() => setTimeout(() => send({ type: 'pong', n: request.n }), batchMs))
    }
    if (request.type === 'subscribe') return void subscriptions.set(request.id, subscribe(request))
    void subscriptions.get(request.id)?.then((close) => close?.())
    subscriptions.delete(request.id)
  })
  send({ type: 'ready', pid: process.pid })
}

process.on('disconnect', () => process.exit(0))
process.on('uncaughtException', (err) => giveUp('crashed', err))
// The back end may have ended while this file was loading.
if (!process.connected) process.exit(0)

if (process.platform === 'linux') serve(createFolderWatches())
else loadNativeWatches().then(serve, (err: unknown) => giveUp('no-native-module', err))
