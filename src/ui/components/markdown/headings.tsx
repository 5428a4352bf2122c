/*
 * Draws a heading of a Markdown text with up to two additions after its words: a button that
 * copies a link to it, and something of the page's own. Both come from contexts that are null by
 * default, so a heading without their providers stays plain. The slug joins the parts: it marks
 * the element, and both context functions are called with it.
 */
import { Check, Link } from 'lucide-react'
import { createContext, use, type ComponentProps, type ReactNode } from 'react'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { toast } from '../toasts/toast.tsx'
import { IconButton } from '../primitives/button/icon-button.tsx'
import { mergeClassNames } from '../primitives/class-names.ts'
import { useCopiedFlag } from '../primitives/clipboard/use-copied-flag.ts'
import styles from './markdown.module.css'
import type { SourceLines } from './task-list.tsx'

/** Makes the link that leads to a heading; its button copies it. */
export const HeadingLinkContext = createContext<((slug: string) => string) | null>(null)

/** Draws something of the page's own behind a heading. */
export const HeadingExtraContext = createContext<((slug: string, line: number) => ReactNode) | null>(null)

export interface MarkdownHeadingProps extends ComponentProps<'h1'>, SourceLines {
  as: 'h1' | 'h2' | 'h3' | 'h4' | 'h5' | 'h6'
  slug?: string | undefined
}

export function MarkdownHeading({ as: Heading, slug, className, children, ...props }: MarkdownHeadingProps) {
  const buildLink = use(HeadingLinkContext)
  const renderExtra = use(HeadingExtraContext)
  const line = props['data-source-start']
  // The line is compared with undefined so that a 0 would count too.
  const extra = slug && line !== undefined && renderExtra ? renderExtra(slug, line) : null
  // Both additions need a slug; without one the heading is drawn alone, even inside the providers.
  const hasCompany = slug !== undefined && (buildLink !== null || Boolean(extra))
  return (
    <Heading {...props} data-heading-slug={slug} className={mergeClassNames(styles.heading, className)}>
      {children}
      {hasCompany && buildLink && <HeadingCopyLinkButton link={buildLink(slug)} />}
      {hasCompany && extra}
    </Heading>
  )
}

export function HeadingCopyLinkButton({ link }: { link: string }) {
  const t = useTranslation()
  const flag = useCopiedFlag()
  const copy = async () => {
    // The message waits for the copy and appears only if it succeeded.
    if (await flag.copy(link)) toast.success({ title: t('toast.copied') })
  }
  return (
    <IconButton
      label={t('markdown.heading.copyLink')}
      size="xs"
      className={styles.headingLink}
      onClick={() => void copy()}
    >
      {flag.copied ? <Check aria-hidden /> : <Link aria-hidden />}
    </IconButton>
  )
}
