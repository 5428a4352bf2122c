/** The members of a desktop window's page that this folder uses. */
export interface ChannelPage {
  readonly id: number
  readonly destroyed: boolean
  readonly window: object
  send(channel: string, ...args: unknown[]): void
  /** The length of what was sent and not yet taken by the page. */
  readonly unreadUnits: number
  on(event: 'destroyed', listener: () => void): () => void
}

export type ChannelHandler<Page> = (sender: Page, ...args: unknown[]) => unknown

/**
 * The members of the desktop shell that this folder uses. The sender is the page whose connection brought the message.
 */
export interface ShellChannels<Page extends ChannelPage> {
  handle(channel: string, handler: ChannelHandler<Page>): void
  /** Answers on a channel. The page stands still until the answer is there. */
  handleSync(channel: string, handler: ChannelHandler<Page>): void
  on(channel: string, listener: (sender: Page, ...args: unknown[]) => void): () => void
  remove(channel: string): void
}

/** Whether a window shows the page of another computer's server. */
export type IsRemote<Page extends ChannelPage> = (window: Page['window']) => boolean
