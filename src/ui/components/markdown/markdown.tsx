import { toJsxRuntime, type Components } from 'hast-util-to-jsx-runtime'
import { fromMarkdown } from 'mdast-util-from-markdown'
import { gfmFromMarkdown } from 'mdast-util-gfm'
import { toHast } from 'mdast-util-to-hast'
import { gfm } from 'micromark-extension-gfm'
import { memo, useMemo } from 'react'
import { Fragment, jsx, jsxs } from 'react/jsx-runtime'

export type MarkdownComponents = Partial<Components>

export interface MarkdownProps {
  /** Markdown of any origin: nothing in it becomes live but links, images and code that the page draws itself. */
  source: string
  /** Draws elements in another way than usual: `{ code: InlineCode }`. Keep the object the same between renders. */
  components?: MarkdownComponents
  className?: string
}

/** `<Markdown source={message.text} />` */
export const Markdown = memo(function Markdown({ source, components, className }: MarkdownProps) {
  const content = useMemo(() => {
    const tree = toHast(fromMarkdown(source, { extensions: [gfm()], mdastExtensions: [gfmFromMarkdown()] }))
    return toJsxRuntime(tree, { Fragment, jsx, jsxs, components: components ?? {} })
  }, [source, components])
  return (
    <div data-slot="markdown" className={className}>
      {content}
    </div>
  )
})
