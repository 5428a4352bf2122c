import { createPageValue } from '../page-value.ts'

/** Only these leave the application: anything else could start a program on the person's computer. */
const safeProtocols = new Set(['http:', 'https:', 'mailto:'])

/** For addresses that agents or hosts wrote. */
export function safeLink(href: string | undefined): string | undefined {
  if (!href || !URL.canParse(href)) return undefined
  return safeProtocols.has(new URL(href).protocol) ? href : undefined
}

/** Whether the address is a web page's, which nothing but a browser opens. */
export const isWebAddress = (address: string): boolean => /^https?:$/.test(URL.parse(address.trim())?.protocol ?? '')

export const openInBrowser = (address: string): void => void window.open(address, '_blank', 'noopener')

/** How an address leaves the application. Some of another machine lead nowhere from here, until its window has seen to it. */
export const addressOpener = createPageValue(openInBrowser)

/** Opens an address in the person's browser, unless it is none that may leave the application. */
export function openExternalAddress(address: string): void {
  const link = safeLink(address)
  if (link) addressOpener.read()(link)
}
