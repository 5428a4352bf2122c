import { isCodedError } from '#common/server/coded-error.ts'
import { answerRemotePage, desktopChannels, type DesktopChannelTable } from './channel-table.ts'
import type { ChannelHandler, ChannelPage, IsRemote, ShellChannels } from './shell-channels.ts'

/** A call that takes at least this long is reported. */
export const slowInvokeMs = 500

/** The options that all handlers of one set of windows share. */
export interface InvokeOptions<Page extends ChannelPage> {
  channels: ShellChannels<Page>
  /** Whether the application is closing. It is read at each call. */
  readonly shuttingDown: boolean
  onInvoke: (senderId: number) => void
  isRemote: IsRemote<Page>
  /** Whether any window shows another computer's page. While none does, no window needs to be checked. */
  hasRemoteSenders: () => boolean
  onSlowInvoke: (channel: string, elapsedMs: number, senderId: number, argumentCount: number) => void
}

/** Answers pages on one channel. For a request to the back end, the arguments are those of the method as they are. */
export function registerInvokeHandler<Page extends ChannelPage>(
  options: InvokeOptions<Page>,
  channel: string,
  handler: ChannelHandler<Page>,
  table: DesktopChannelTable = desktopChannels,
): () => void {
  const spec = table[channel]

  options.channels.handle(channel, async (sender, ...args) => {
    if (options.shuttingDown) return undefined
    options.onInvoke(sender.id)
    if (spec?.access === 'local-only' && isRemotePage(options, sender)) return answerRemotePage(channel, spec)
    const reportTime = timeInvoke(options, channel, sender.id, args.length)
    try {
      return await handler(sender, ...args)
    } catch (err) {
      // Only a message crosses the channel, so it must be the one that is meant for people.
      throw isCodedError(err) ? new Error(err.toWire().message) : err
    } finally {
      reportTime()
    }
  })
  return () => options.channels.remove(channel)
}

/** Whether a page belongs to another computer. A page that has gone counts as one, since nobody can tell any more. */
export function isRemotePage<Page extends ChannelPage>(options: InvokeOptions<Page>, sender: Page): boolean {
  if (!options.hasRemoteSenders()) return false
  return sender.destroyed || options.isRemote(sender.window)
}

/** Measures a call, and answers a function to be called with its end. */
export function timeInvoke<Page extends ChannelPage>(
  options: InvokeOptions<Page>,
  channel: string,
  senderId: number,
  argumentCount: number,
): () => void {
  const startedAt = performance.now()
  return () => {
    const elapsedMs = performance.now() - startedAt
    if (elapsedMs >= slowInvokeMs) options.onSlowInvoke(channel, elapsedMs, senderId, argumentCount)
  }
}
