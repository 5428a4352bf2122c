/*
 * Shows a commit message as paragraphs, lists, preformatted code and trailers. The message is
 * parsed into blocks, the kind of a block picks its element, and a list renders itself again for
 * the list below an item.
 */
import { useMemo } from 'react'
import styles from './commit-message.module.css'
import { parseCommitMessage, type MessageBlock, type MessageList } from './parse-commit-message.ts'

/** `<CommitMessage message={commit.message} />` */
export function CommitMessage({ message }: { message: string }) {
  const blocks = useMemo(() => parseCommitMessage(message), [message])
  return (
    <div className={styles.message}>
      {blocks.map((block, index) => (
        <Block key={index} block={block} />
      ))}
    </div>
  )
}

function Block({ block }: { block: MessageBlock }) {
  switch (block.kind) {
    case 'paragraph':
      return <p>{block.text}</p>
    case 'list':
      return <List list={block} />
    case 'code':
      return <pre>{block.text}</pre>
    case 'trailers':
      // The lines become one string with line breaks in it, so whether they show below each other
      // is up to the trailers style.
      return <p className={styles.trailers}>{block.lines.join('\n')}</p>
  }
}

function List({ list: { ordered, items } }: { list: MessageList }) {
  const Element = ordered ? 'ol' : 'ul'
  return (
    <Element>
      {items.map(({ text, children }, index) => (
        <li key={index}>
          {text}
          {children && <List list={children} />}
        </li>
      ))}
    </Element>
  )
}
