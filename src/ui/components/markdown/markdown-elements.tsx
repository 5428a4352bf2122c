import type { ComponentProps, MouseEvent, ReactNode } from 'react'
import { percentDecode } from '#common/links/file-url.ts'
import { parseAppUrl } from '#common/links/link-route.ts'
import { openAppLink } from '#ui/foundation/links/open-app-link.ts'
import { CodeBlock } from '../code-blocks/code-block.tsx'
import { Formula } from './formula.tsx'
import { MarkdownHeading } from './headings.tsx'
import { MarkdownImage } from './markdown-image.tsx'
import styles from './markdown.module.css'
import { MarkdownListItem, TaskCheckbox } from './task-list.tsx'

/** Code that is fenced or ends with a line break is a block. */
export function MarkdownCode({ className, children, ...props }: ComponentProps<'code'>) {
  const text = textOf(children)
  const language = /(?:^|\s)language-(\S+)/.exec(className ?? '')?.[1]
  if (language !== undefined || text.endsWith('\n'))
    return <CodeBlock code={text.replace(/\n$/, '')} language={language} />
  return (
    <code {...props} className={className}>
      {children}
    </code>
  )
}

const textOf = (children: ReactNode): string =>
  Array.isArray(children) ? children.map(textOf).join('') : typeof children === 'string' ? children : ''

type LinkProps = ComponentProps<'a'> & { 'data-reference-number'?: string }

/** Opens beside the application. Links inside the text scroll to their place, and leave the page's address alone. */
export function MarkdownLink({ href, children, 'data-reference-number': number, ...props }: LinkProps) {
  if (!href || number !== undefined) return <span title={props.title}>{children}</span>
  if (href.startsWith('#')) {
    return (
      <a {...props} href={href} onClick={scrollToTarget}>
        {children}
      </a>
    )
  }
  if (parseAppUrl(href)) {
    return (
      <a {...props} href={href} onClick={followAppLink}>
        {children}
      </a>
    )
  }
  return (
    <a {...props} href={href} target="_blank" rel="noopener noreferrer">
      {children}
    </a>
  )
}

function followAppLink(event: MouseEvent<HTMLAnchorElement>) {
  event.preventDefault()
  openAppLink(event.currentTarget.href)
}

function scrollToTarget(event: MouseEvent<HTMLAnchorElement>) {
  event.preventDefault()
  const { currentTarget: link } = event
  const name = link.hash.slice(1)
  const id = percentDecode(name) ?? name
  // Other texts on the page have footnotes of the same name.
  const target = link.closest('[data-slot="markdown"]')?.querySelector<HTMLElement>(`[id="${CSS.escape(id)}"]`)
  if (!target) return
  target.scrollIntoView({ block: 'nearest', behavior: 'smooth' })
  target.tabIndex = -1
  target.focus({ preventScroll: true })
}

const MarkdownTable = (props: ComponentProps<'table'>) => (
  // oxlint-disable-next-line jsx-a11y/no-noninteractive-tabindex -- wide tables are scrolled with the keys
  <div className={styles.table} tabIndex={0}>
    <table {...props} />
  </div>
)

type HeadingProps = ComponentProps<'h1'> & { 'data-heading-slug'?: string }

const drawHeading =
  (as: 'h1' | 'h2' | 'h3' | 'h4' | 'h5' | 'h6') =>
  ({ 'data-heading-slug': slug, ...props }: HeadingProps) => <MarkdownHeading {...props} as={as} slug={slug} />

type MathProps = { 'data-display'?: boolean; children?: ReactNode }

/** How each element of a text is drawn, unless the page has its own way. */
export const markdownElements = {
  a: MarkdownLink,
  code: MarkdownCode,
  // The block of code brings its own frame.
  pre: ({ children }: ComponentProps<'pre'>) => children,
  img: MarkdownImage,
  input: TaskCheckbox,
  li: MarkdownListItem,
  table: MarkdownTable,
  math: ({ 'data-display': display = false, children }: MathProps) => (
    <Formula source={textOf(children)} isDisplayed={display} />
  ),
  h1: drawHeading('h1'),
  h2: drawHeading('h2'),
  h3: drawHeading('h3'),
  h4: drawHeading('h4'),
  h5: drawHeading('h5'),
  h6: drawHeading('h6'),
}
