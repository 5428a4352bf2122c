/** What this folder uses of a page that a desktop window shows. */
export interface ChannelPage {
  readonly id: number
  readonly destroyed: boolean
  readonly window: object
  send(channel: string, ...args: unknown[]): void
  /** Length of what was sent and the page has not taken yet. */
  readonly unreadUnits: number
  on(event: 'destroyed', listener: () => void): () => void
}

export type ChannelHandler<Page> = (sender: Page, ...args: unknown[]) => unknown

/** What this folder uses of the desktop shell. The sender is the page whose connection brought the message. */
export interface ShellChannels<Page extends ChannelPage> {
  handle(channel: string, handler: ChannelHandler<Page>): void
  /** The page stands still until the answer is there. */
  handleSync(channel: string, handler: ChannelHandler<Page>): void
  on(channel: string, listener: (sender: Page, ...args: unknown[]) => void): () => void
  remove(channel: string): void
}

/** Whether a window shows the page of another computer's server. */
export type IsRemote<Page extends ChannelPage> = (window: Page['window']) => boolean
