/*
 * Highlighted code is drawn in a figure, under a bar of controls. `CodeBlock` owns the wrap state
 * and puts it into a context together with the code; the buttons read that context, so they work
 * in any view that provides the same value. A press on the wrap toggle comes back twice: through
 * the context as another label, and as another class on the `pre`. A press on the copy button ends
 * in a flag that lasts for a while and in one of two callbacks.
 */
import { Check, Copy, WrapText } from 'lucide-react'
import { useMemo, useState, type ComponentProps, type ReactNode } from 'react'
import { IconButton, type IconButtonProps } from '#ui/components/primitives/button/icon-button.tsx'
import { mergeClassNames } from '#ui/components/primitives/class-names.ts'
import { useCopiedFlag } from '#ui/components/primitives/clipboard/use-copied-flag.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { CodeBlockContext, useCodeBlock } from './code-block-context.ts'
import styles from './code-block.module.css'
import { HighlightedCode } from './highlighted-code.tsx'

interface CodeBlockProps extends Omit<ComponentProps<'figure'>, 'title'> {
  code: string
  /** A name or a file ending. Other code stays plain. */
  language?: string | undefined
  /** The language, when there is none. */
  title?: ReactNode
  /** Further controls, before the block's own. */
  actions?: ReactNode
}

export function CodeBlock({ code, language, title = language, actions, className, ...props }: CodeBlockProps) {
  // While this is false the `pre` can be reached with the Tab key, to be scrolled sideways.
  // Wrapped lines need no such stop.
  const [wrapped, setWrapped] = useState(false)
  // The value keeps its identity until `code` or `wrapped` changes, so a new `title` or `actions`
  // does not by itself draw the readers of the context again. `toggleWrap` works from the latest
  // state and needs no dependency.
  const state = useMemo(
    () => ({ code, wrapped, toggleWrap: () => setWrapped((isWrapped) => !isWrapped) }),
    [code, wrapped],
  )
  return (
    <CodeBlockContext value={state}>
      <figure {...props} data-slot="code-block" className={mergeClassNames(styles.block, className)}>
        <figcaption data-chat-search-skip className={styles.bar}>
          <CodeBlockTitle>{title}</CodeBlockTitle>
          {actions}
          <CodeBlockWrapToggle />
          <CodeBlockCopyButton />
        </figcaption>
        {/* oxlint-disable-next-line jsx-a11y/no-noninteractive-tabindex -- long lines are scrolled with the keys */}
        <pre className={mergeClassNames(styles.code, wrapped && styles.wrapped)} tabIndex={wrapped ? undefined : 0}>
          <code>
            <HighlightedCode code={code} language={language} />
          </code>
        </pre>
      </figure>
    </CodeBlockContext>
  )
}

export function CodeBlockTitle({ className, ...props }: ComponentProps<'span'>) {
  return <span {...props} data-slot="code-block-title" className={mergeClassNames(styles.title, className)} />
}

interface CodeBlockCopyButtonProps extends Omit<IconButtonProps, 'label' | 'onCopy' | 'onError'> {
  /** Copied instead of the block's own code. */
  code?: string
  onCopy?: () => void
  onError?: (error: Error) => void
  /** Milliseconds for which the button says that it copied. */
  timeout?: number
}

/**
 * Has to stand below a `CodeBlockContext` provider even when it is given a `code` of its own,
 * because `useCodeBlock` throws without one. Props after the spread win: a caller can change the
 * size, but not the label or what a press does.
 */
export function CodeBlockCopyButton({
  code,
  onCopy,
  onError,
  timeout = 2_000,
  className,
  children,
  disabled,
  ...props
}: CodeBlockCopyButtonProps) {
  const t = useTranslation()
  const block = useCodeBlock()
  const clipboard = useCopiedFlag(timeout)
  const copyCode = async () => {
    // Only a missing `code` falls back to the block's; an empty string is copied as it is.
    if (await clipboard.copy(code ?? block.code)) onCopy?.()
    else onError?.(new Error('Copy failed'))
  }
  return (
    <IconButton
      size="xs"
      {...props}
      label={t(clipboard.copied ? 'codeBlock.copied' : 'codeBlock.copy')}
      disabled={disabled || !clipboard.available}
      onClick={() => void copyCode()}
      className={mergeClassNames(styles.control, className)}
    >
      {children ?? (clipboard.copied ? <Check aria-hidden /> : <Copy aria-hidden />)}
    </IconButton>
  )
}

/**
 * Shares its state with the block, so that several toggles in one block would agree. The label
 * names what the next press does, while `aria-pressed` tells what holds now.
 */
export function CodeBlockWrapToggle({ className, children, ...props }: Omit<IconButtonProps, 'label'>) {
  const t = useTranslation()
  const { wrapped, toggleWrap } = useCodeBlock()
  return (
    <IconButton
      size="xs"
      {...props}
      label={t(wrapped ? 'codeBlock.unwrap' : 'codeBlock.wrap')}
      aria-pressed={wrapped}
      onClick={toggleWrap}
      className={mergeClassNames(styles.control, className)}
    >
      {children ?? <WrapText aria-hidden />}
    </IconButton>
  )
}
