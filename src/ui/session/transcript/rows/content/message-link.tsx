import type { ComponentProps } from 'react'

/** Only these leave the application: anything else could start a program on the person's computer. */
const safeProtocols = new Set(['http:', 'https:', 'mailto:'])

export function safeLink(href: string | undefined): string | undefined {
  if (!href || !URL.canParse(href)) return undefined
  return safeProtocols.has(new URL(href).protocol) ? href : undefined
}

/** A link in a message. It opens beside the application, which stays where it is. */
export function MessageLink({ href, children, ...props }: ComponentProps<'a'>) {
  const address = safeLink(href)
  if (!address) return children
  return (
    <a {...props} href={address} target="_blank" rel="noopener noreferrer">
      {children}
    </a>
  )
}
