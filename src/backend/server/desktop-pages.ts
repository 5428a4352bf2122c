import { encodeErrorText } from '#common/server/coded-error.ts'
import { registerContractChannels, type ChannelHandlerMap } from '#contract/desktop-channels/contract-channels.ts'
import { timeInvoke, type InvokeOptions } from '#contract/desktop-channels/invoke-handler.ts'
import type { FrameCounter } from '#contract/desktop-channels/terminal-frames.ts'
import { createTerminalIpc } from '#contract/desktop-channels/terminal-ipc.ts'
import type { ChannelPage, IsRemote, ShellChannels } from '#contract/desktop-channels/shell-channels.ts'
import { eventNames } from '#contract/events.ts'
import { handleRequest, isOffered, requestMethods } from '#contract/requests/calls.ts'
import type { BackendRoot } from './backend-root.ts'
import { runInRequestContext } from './request-context.ts'

/** Called with what pages request and are sent. */
export interface PageTraffic extends Pick<InvokeOptions<ChannelPage>, 'onInvoke' | 'onSlowInvoke'> {
  frameCounterOf: (pageId: number) => FrameCounter
}

export interface DesktopPagesOptions<Page extends ChannelPage> {
  root: Pick<BackendRoot, 'db' | 'handlers' | 'events' | 'terminalChannel'>
  channels: ShellChannels<Page>
  /** Answers every page that a window shows now. */
  pages: () => Page[]
  isRemote: IsRemote<Page>
  hasRemoteSenders: () => boolean
  isShuttingDown: () => boolean
  traffic: PageTraffic
}

const callerIdOf = (page: ChannelPage): string => `window:${page.id}`

/**
 * Connects the desktop's windows with the back end in the same process. Requests come over the invoke channel, each on
 * the channel of its dotted name, and every event is sent on the channel of its name. Answers a function that
 * disconnects them.
 */
export function connectDesktopPages<Page extends ChannelPage>({
  root,
  channels,
  pages,
  isRemote,
  hasRemoteSenders,
  isShuttingDown,
  traffic,
}: DesktopPagesOptions<Page>): () => void {
  const { db, handlers, events, terminalChannel } = root
  const { onInvoke, onSlowInvoke, frameCounterOf } = traffic
  const invoke: InvokeOptions<Page> = {
    channels,
    isRemote,
    hasRemoteSenders,
    onInvoke,
    onSlowInvoke,
    get shuttingDown() {
      return isShuttingDown()
    },
  }
  const requests: ChannelHandlerMap<Page> = Object.fromEntries(
    requestMethods
      .filter(({ entry }) => isOffered(entry, 'ipc') && !entry.ownHandler?.includes('ipc'))
      .map((method) => [
        method.name,
        async (page, ...args) => {
          // Until then a page that closes can still store what the person did last.
          if (db.isClosed()) return undefined
          const connection = { connectionId: callerIdOf(page), principal: 'desktop' }
          const context = {
            role: 'owner',
            ownerAccountDeviceUserId: null,
            sessionId: null,
            callerId: callerIdOf(page),
            connection,
          } as const
          onInvoke(page.id)
          const reportTime = timeInvoke(invoke, method.name, page.id, args.length)
          try {
            return await runInRequestContext(context, () => handleRequest(handlers, method, args))
          } catch (err) {
            // Only a message crosses the channel; the page reads the code and the data out of it.
            throw new Error(encodeErrorText(err), { cause: err })
          } finally {
            reportTime()
          }
        },
      ]),
  )
  const unregister = registerContractChannels(channels, [requests, { 'backend:caller-id': callerIdOf }], isRemote)

  const terminals = createTerminalIpc({ terminals: terminalChannel, invoke, frameCounterOf })

  const unsubscribe = eventNames.map((name) => {
    const forward = (payload: unknown) => {
      for (const page of pages()) if (!page.destroyed && !isRemote(page.window)) terminals.send(page, name, payload)
    }
    events.on(name, forward)
    return () => events.off(name, forward)
  })

  return () => {
    unregister()
    terminals.dispose()
    for (const stop of unsubscribe) stop()
  }
}
