import type { ChannelHandlerMap } from '#contract/desktop-channels/contract-channels.ts'
import type { Page } from '#platform/page.ts'

/** Answers pages on some of the desktop's own channels; see the channel table for who may call them. */
export type NativeChannels = ChannelHandlerMap<Page>
