import { toJsxRuntime, type Components } from 'hast-util-to-jsx-runtime'
import { memo, useEffect, useMemo, useRef, type ReactNode } from 'react'
import { Fragment, jsx, jsxs } from 'react/jsx-runtime'
import { LruMap } from '#common/collections/lru-map.ts'
import { pageLog } from '#ui/foundation/diagnostics/page-log.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { mergeClassNames } from '../primitives/class-names.ts'
import { markdownElements } from './markdown-elements.tsx'
import styles from './markdown.module.css'
import { parseBudgetedMarkdown, type MarkdownTreeOptions } from './tree/parse-markdown.ts'
import { createWorkBudget, WorkBudgetExceeded } from './tree/work-budget.ts'

export type MarkdownComponents = Partial<Components>

export interface MarkdownProps {
  /** Markdown of any origin: nothing in it becomes live but links, images and code that the page draws itself. */
  source: string
  /** Draws elements in another way than usual: `{ code: InlineCode }`. Keep the object the same between renders. */
  components?: MarkdownComponents
  /** `components` get the images and links that name files beside the text, as `data-local`. */
  keepsLocal?: boolean
  /** Lines end where they do in the text, as whoever types a message means it. */
  keepsLines?: boolean
  className?: string
}

/** `<Markdown source={message.text} />` */
export const Markdown = memo(function Markdown({
  source,
  components,
  keepsLocal = false,
  keepsLines = false,
  className,
}: MarkdownProps) {
  const t = useTranslation()
  const key = [t.locale, keepsLocal, keepsLines, source].join()
  const content = useMemo(
    () =>
      leftTextsOf(components).get(key) ??
      renderMarkdown(source, components, {
        keepsLocal,
        keepsLines,
        footnoteLabel: t('markdown.footnotes'),
        footnoteBackLabel: (number) => t('markdown.footnoteBack', { number }),
      }),
    [key, source, components, keepsLocal, keepsLines, t],
  )
  const shown = useRef({ key, content })
  useEffect(() => {
    shown.current = { key, content }
  })
  useEffect(
    () => () => {
      if (shown.current.key.length <= longestKept) leftTextsOf(components).set(shown.current.key, shown.current.content)
    },
    [components],
  )
  return (
    <div data-slot="markdown" className={mergeClassNames(styles.markdown, className)}>
      {content}
    </div>
  )
})

const maxKept = 500
/** In letters. */
const longestKept = 5000

/** Texts that have left the page, by who draws their elements: whoever comes back to a conversation waits for no reading. */
const leftTexts = new WeakMap<MarkdownComponents, LruMap<string, ReactNode>>()

const leftTextsOf = (components: MarkdownComponents = markdownElements) =>
  leftTexts.getOrInsertComputed(components, () => new LruMap(maxKept))

function renderMarkdown(
  source: string,
  components: MarkdownComponents | undefined,
  options: MarkdownTreeOptions,
): ReactNode {
  try {
    const tree = parseBudgetedMarkdown(source, createWorkBudget(), options)
    return toJsxRuntime(tree, { Fragment, jsx, jsxs, components: { ...markdownElements, ...components } })
  } catch (err) {
    if (!(err instanceof WorkBudgetExceeded)) throw err
    pageLog('markdown', 'text shown as it is', { length: source.length, reason: err.message })
    return <PlainText text={source} />
  }
}

const linesPerPart = 100

/** In parts, of which the browser lays out those in sight: megabytes at once would hold up the page for minutes. */
function PlainText({ text }: { text: string }) {
  const lines = text.split(/(?<=\n)/)
  return (
    <div className={styles.plain}>
      {Array.from({ length: Math.ceil(lines.length / linesPerPart) }, (_, index) => {
        const part = lines.slice(index * linesPerPart, (index + 1) * linesPerPart)
        return (
          <div key={index} className={styles.part} style={{ containIntrinsicBlockSize: `auto ${part.length}lh` }}>
            {part.join('')}
          </div>
        )
      })}
    </div>
  )
}
