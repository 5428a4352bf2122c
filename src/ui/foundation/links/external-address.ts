/** Only these leave the application: anything else could start a program on the person's computer. */
const safeProtocols = new Set(['http:', 'https:', 'mailto:'])

/** For addresses that agents or hosts wrote. */
export function safeLink(href: string | undefined): string | undefined {
  if (!href || !URL.canParse(href)) return undefined
  return safeProtocols.has(new URL(href).protocol) ? href : undefined
}

/** Of a page, which nothing but a browser opens. */
export const isWebAddress = (address: string): boolean => /^https?:$/.test(URL.parse(address.trim())?.protocol ?? '')

/** Opens an address in the person's browser, unless it is none that may leave the application. */
export function openExternalAddress(address: string): void {
  const link = safeLink(address)
  if (link) window.open(link, '_blank', 'noopener')
}
