import { memo, useMemo } from 'react'
import { withoutTerminalEscapes } from '#common/text/terminal-escapes.ts'
import { Markdown, type MarkdownComponents } from '#ui/components/markdown/markdown.tsx'
import { mergeClassNames } from '#ui/components/primitives/class-names.ts'
import { InlineCode } from './inline-code.tsx'
import styles from './message-markdown.module.css'
import { MessageLink } from './message-link.tsx'
import { splitMarkdownBlocks } from './markdown-blocks.ts'

const components = { code: InlineCode, a: MessageLink } as MarkdownComponents

interface MessageMarkdownProps {
  source: string
  keepsLines?: boolean
  className?: string | undefined
}

/**
 * Renders the markdown of a message. Finished parts aren't parsed again while the agent writes on. Terminal escapes are
 * removed: the browser searches all fonts for each one, and a pasted log with thousands would block the page.
 */
export const MessageMarkdown = memo(function MessageMarkdown({
  source,
  keepsLines = false,
  className,
}: MessageMarkdownProps) {
  const blocks = useMemo(() => splitMarkdownBlocks(withoutTerminalEscapes(source)), [source])
  return (
    <div className={mergeClassNames(styles.text, className)}>
      {blocks.map((block, index) => (
        <Markdown
          key={index}
          className={styles.block}
          source={block}
          components={components}
          keepsLocal
          keepsLines={keepsLines}
        />
      ))}
    </div>
  )
})
