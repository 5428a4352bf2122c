import { isCodedError } from '#common/server/coded-error.ts'
import { answerRemotePage, desktopChannels, type DesktopChannelTable } from './channel-table.ts'
import type { ChannelHandler, ChannelPage, IsRemote, ShellChannels } from './shell-channels.ts'

/** A call that takes at least this long is reported. */
export const slowInvokeMs = 500

/** Shared by all handlers of one set of windows. */
export interface InvokeOptions<Page extends ChannelPage> {
  channels: ShellChannels<Page>
  /** Read at each call. */
  readonly shuttingDown: boolean
  onInvoke: (senderId: number) => void
  isRemote: IsRemote<Page>
  /** Saves the look at the window while no window shows another computer's page. */
  hasRemoteSenders: () => boolean
  onSlowInvoke: (channel: string, elapsedMs: number, senderId: number, argumentCount: number) => void
}

/** Answers pages on one channel. For a request to the back end the arguments are those of the method, as they are. */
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

/** A page that has gone can't be told apart any more, and counts as another computer's. */
export function isRemotePage<Page extends ChannelPage>(options: InvokeOptions<Page>, sender: Page): boolean {
  if (!options.hasRemoteSenders()) return false
  return sender.destroyed || options.isRemote(sender.window)
}

/** Starts the clock; the answer stops it. */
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
