import { use, type ComponentProps, type ReactNode } from 'react'
import { MarkdownCode } from '#ui/components/markdown/markdown-elements.tsx'
import { RunnableCode } from './runnable-code.tsx'
import { safeLink } from '#ui/foundation/links/external-address.ts'
import { parseFileCandidate } from './files/file-candidate.ts'
import { InlineFileReference } from './files/file-link.tsx'
import { InsideLinkContext } from './inside-link.ts'
import { MessageLink } from './message-link.tsx'

/** Inline code in a message. When it names a page or a file, it is a link. */
export function InlineCode({ className, children, ...props }: ComponentProps<'code'>) {
  const isInsideLink = use(InsideLinkContext)
  const text = textOfChildren(children)
  const code = (
    <MarkdownCode {...props} className={className}>
      {children}
    </MarkdownCode>
  )
  if (text === undefined || isInsideLink) return code
  // Code with a language or a line break at its end is a block, and no name of a file or an object.
  const language = /(?:^|\s)language-(\S+)/.exec(className ?? '')?.[1]
  if (language !== undefined || text.endsWith('\n')) {
    return <RunnableCode code={text.replace(/\n$/, '')} language={language} />
  }
  const address = /^https?:\/\/\S+$/.test(text) ? safeLink(text) : undefined
  if (address) return <MessageLink href={address}>{code}</MessageLink>
  const file = parseFileCandidate(text)
  return file ? <InlineFileReference file={file}>{code}</InlineFileReference> : code
}

/** The text of the children, which the parser may have split. */
function textOfChildren(children: ReactNode): string | undefined {
  if (typeof children === 'string') return children
  return Array.isArray(children) && children.every((child) => typeof child === 'string') ? children.join('') : undefined
}
