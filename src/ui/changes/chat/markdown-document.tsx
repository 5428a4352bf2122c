import { use, useState, type ComponentProps } from 'react'
import { Markdown, type MarkdownComponents } from '#ui/components/markdown/markdown.tsx'
import { MarkdownLink } from '#ui/components/markdown/markdown-elements.tsx'
import { openFilePreview } from '#ui/work/files/file-preview.ts'
import { DocumentImage, MarkdownImages } from './document-image.tsx'
import { createImageBudget } from './image-budget.ts'
import { resolveLocalAddress } from './local-paths.ts'
import styles from './markdown-document.module.css'

interface MarkdownDocumentProps {
  source: string
  /** The document's path: its pictures and links begin there. Without one it names no files. */
  path?: string | undefined
  className?: string
}

/** A markdown file as it reads, with the pictures beside it. */
export const MarkdownDocument = ({ path, ...props }: MarkdownDocumentProps) =>
  path === undefined ? <Markdown {...props} /> : <PlacedDocument key={path} {...props} path={path} />

function PlacedDocument({ path, ...props }: MarkdownDocumentProps & { path: string }) {
  const [budget] = useState(createImageBudget)
  const [context] = useState({ path, budget })
  return (
    <MarkdownImages value={context}>
      <Markdown {...props} keepsLocal components={components} />
    </MarkdownImages>
  )
}

/** A link to a file beside the document opens it in its place. */
function DocumentLink({
  'data-local': address,
  ...props
}: ComponentProps<typeof MarkdownLink> & { 'data-local'?: string }) {
  const context = use(MarkdownImages)
  const target = context && address !== undefined ? resolveLocalAddress(context.path, address) : undefined
  if (!target) return <MarkdownLink {...props} />
  const line = /^#L(\d+)/.exec(target.fragment)?.[1]
  return (
    <button
      type="button"
      title={props.title}
      className={styles.link}
      onClick={() => openFilePreview({ path: target.path, ...(line && { line: Number(line) }) })}
    >
      {props.children}
    </button>
  )
}

const components = { img: DocumentImage, a: DocumentLink } as MarkdownComponents
