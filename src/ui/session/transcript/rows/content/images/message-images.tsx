import { useState, type ReactNode } from 'react'
import type { ContentBlock } from '#common/session/acp.ts'
import { ToolOutput } from '#ui/session/transcript/rows/elements/tool.tsx'
import { blockSource, isTextBlock } from '../assistant-content.ts'
import { MessageMarkdown } from '../message-markdown.tsx'
import { ImageViewer } from './image-viewer.tsx'
import { MessageImage } from './message-image.tsx'
import styles from './message-images.module.css'

interface ImagesOptions {
  /** The class of each thumbnail. */
  className?: string | undefined
  /** Draws blocks that are neither text nor pictures. */
  renderOther?: (block: ContentBlock) => ReactNode
}

type ImageAlt = (index: number, count: number) => string

/** Draws the blocks of a message. Clicking a picture opens all of the message's pictures in the viewer. */
export function useMessageImages(
  blocks: readonly ContentBlock[],
  altOf: ImageAlt,
  { className, renderOther }: ImagesOptions = {},
): { rendered: ReactNode; viewer: ReactNode } {
  const [shown, setShown] = useState<number | null>(null)
  const imageBlocks = blocks.filter((block) => block.type === 'image')
  const images = imageBlocks.map((block, index) => ({
    src: blockSource(block),
    alt: altOf(index, imageBlocks.length),
  }))

  const draw = (block: ContentBlock) => {
    if (isTextBlock(block)) return <MessageMarkdown source={block.text} />
    if (block.type !== 'image') return renderOther?.(block)
    const index = imageBlocks.indexOf(block)
    return (
      <MessageImage {...images[index]!} className={className} position={index + 1} onClick={() => setShown(index)} />
    )
  }
  return {
    rendered: blocks.map((block, index) => (
      // An index is a lasting key here, since blocks are only ever added at the end of a message.
      <div key={index} className={styles.block}>
        {draw(block)}
      </div>
    )),
    viewer: images.length > 0 && <ImageViewer images={images} index={shown} onIndexChange={setShown} />,
  }
}

/** Shows a tool's answer when it contains pictures. */
export function ToolOutputImages({ blocks, title }: { blocks: readonly ContentBlock[]; title: string }) {
  const altOf: ImageAlt = (index, count) => (count === 1 ? title : `${title} (${index + 1}/${count})`)
  const { rendered, viewer } = useMessageImages(blocks, altOf, { className: styles.toolImage })
  return (
    <>
      <ToolOutput output={<div className={styles.column}>{rendered}</div>} />
      {viewer}
    </>
  )
}
