import type { ComponentProps, ReactNode } from 'react'
import { CodeBlock } from '#ui/shell/theme/code-blocks/code-block.tsx'
import { mergeClassNames } from '#ui/components/primitives/class-names.ts'
import { parseFileCandidate } from './files/file-candidate.ts'
import { InlineFileReference } from './files/file-link.tsx'
import styles from './inline-code.module.css'
import { MessageLink, safeLink } from './message-link.tsx'

/** Code in messages: a block when it is fenced, else a part of its line, with links where it names something. */
export function InlineCode({ className, children, ...props }: ComponentProps<'code'>) {
  const text = textOfChildren(children)
  const language = /(?:^|\s)language-(\S+)/.exec(className ?? '')?.[1]
  if (language !== undefined || text?.endsWith('\n')) {
    return <CodeBlock code={(text ?? '').replace(/\n$/, '')} language={language} />
  }
  const code = (
    <code {...props} className={mergeClassNames(styles.code, className)}>
      {children}
    </code>
  )
  if (text === undefined) return code
  const address = /^https?:\/\/\S+$/.test(text) ? safeLink(text) : undefined
  if (address) return <MessageLink href={address}>{code}</MessageLink>
  const file = parseFileCandidate(text)
  return file ? <InlineFileReference file={file}>{code}</InlineFileReference> : code
}

/** Code is one text, however the parser has cut it. */
function textOfChildren(children: ReactNode): string | undefined {
  if (typeof children === 'string') return children
  return Array.isArray(children) && children.every((child) => typeof child === 'string') ? children.join('') : undefined
}
