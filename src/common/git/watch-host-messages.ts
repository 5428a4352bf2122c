import { z } from 'zod'

/** What the back end asks of the watcher host. An id is never used twice. */
export type WatcherHostRequest =
  | {
      type: 'subscribe'
      id: number
      path: string
      pattern: string
      excludes: readonly string[]
      /** Nothing is told of changed files, and the subscription ends once events were lost. */
      namesOnly: boolean
    }
  | { type: 'unsubscribe'; id: number }
  | { type: 'ping'; n: number }

/** `path` is relative to the watched folder, with forward slashes. */
const fileEvent = z.object({ path: z.string(), reason: z.enum(['create', 'change', 'delete']) })
const id = z.number()
const message = z.string()

const hostMessage = z.discriminatedUnion('type', [
  z.object({ type: z.literal('ready'), pid: z.number() }),
  z.object({ type: z.literal('subscribed'), id }),
  /** Events were lost: everything in the folder may have changed. */
  z.object({ type: z.literal('overflow'), id }),
  z.object({ type: z.literal('removed'), id }),
  z.object({ type: z.literal('subscribe-failed'), id, message }),
  z.object({ type: z.literal('events'), id, events: z.array(fileEvent) }),
  z.object({
    type: z.literal('log'),
    level: z.enum(['error', 'warn', 'info', 'debug']),
    message,
    fields: z.record(z.string(), z.unknown()).optional(),
  }),
  z.object({ type: z.literal('pong'), n: z.number() }),
  z.object({ type: z.literal('fatal'), reason: z.enum(['no-native-module', 'crashed']), message }),
])

export type HostFileEvent = z.infer<typeof fileEvent>
export type WatcherHostMessage = z.infer<typeof hostMessage>

/** A message is taken whole or not at all, and without the fields that are not its own. */
export const parseWatcherHostMessage = (value: unknown): WatcherHostMessage | undefined =>
  hostMessage.safeParse(value).data
