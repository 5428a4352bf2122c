import {
  answerRemotePage,
  desktopChannels,
  type DesktopChannelSpec,
  type DesktopChannelTable,
} from './channel-table.ts'
import type { ChannelHandler, ChannelPage, IsRemote, ShellChannels } from './shell-channels.ts'

export type ChannelHandlerMap<Page> = Readonly<Record<string, ChannelHandler<Page> | undefined>>

/**
 * Answers pages on the channels of these maps, each with the access that the channel table gives it. It answers a
 * function that removes all of them.
 */
export function registerContractChannels<Page extends ChannelPage>(
  channels: ShellChannels<Page>,
  maps: readonly ChannelHandlerMap<Page>[],
  isRemote?: IsRemote<Page>,
  table: DesktopChannelTable = desktopChannels,
): () => void {
  const registered: string[] = []

  for (const [channel, handler] of maps.flatMap((map) => Object.entries(map))) {
    const spec = Object.hasOwn(table, channel) ? table[channel] : undefined
    if (!spec) throw new Error(`'${channel}' is not a contract channel`)
    if (!handler) continue
    const answer = spec.access === 'open' ? handler : forLocalPages(channel, spec, handler, isRemote)
    if (spec.sync) channels.handleSync(channel, (sender) => attempt(() => answer(sender)))
    else channels.handle(channel, answer)
    registered.push(channel)
  }

  return () => registered.splice(0).forEach((channel) => channels.remove(channel))
}

function forLocalPages<Page extends ChannelPage>(
  channel: string,
  spec: DesktopChannelSpec,
  handler: ChannelHandler<Page>,
  isRemote: IsRemote<Page> | undefined,
): ChannelHandler<Page> {
  if (!isRemote) throw new Error(`'${channel}' is local-only and needs an isRemote check`)
  return (sender, ...args) => (isRemote(sender.window) ? answerRemotePage(channel, spec) : handler(sender, ...args))
}

/** Runs a handler and answers in any case, since the page stands still until then. */
function attempt(answer: () => unknown): unknown {
  try {
    return answer()
  } catch {
    return null
  }
}
