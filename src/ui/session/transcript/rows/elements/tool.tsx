/*
 * Draws a tool call as a collapsible section with its input and output. The input is first split
 * into a command and the rest, and each becomes a code block under its own label. The output is
 * one section, in which an error takes the place of the result. Input and output draw nothing at
 * all when they are empty, so the caller can place both without checking.
 */
import { ChevronRight } from 'lucide-react'
import type { ComponentProps, ReactNode } from 'react'
import { mergeClassNames } from '#ui/components/primitives/class-names.ts'
import {
  Collapsible,
  CollapsibleContent,
  CollapsibleTrigger,
} from '#ui/components/primitives/collapsible/collapsible.tsx'
import { iconClass } from '#ui/components/primitives/icons/icon-class.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { CodeBlock } from '#ui/components/code-blocks/code-block.tsx'
import { printToolInput } from './tool-input.ts'
import styles from './tool.module.css'

/**
 * <Tool>
 *   <ToolTrigger>Read file</ToolTrigger>
 *   <ToolContent><ToolInput input={call.rawInput} /><ToolOutput output={…} /></ToolContent>
 * </Tool>
 */
export const Tool = ({ className, ...props }: ComponentProps<typeof Collapsible>) => (
  <Collapsible data-slot="tool" {...props} className={mergeClassNames(styles.tool, className)} />
)

/**
 * A disabled trigger has no chevron, since a click on it wouldn't open anything.
 */
export const ToolTrigger = ({ className, children, ...props }: ComponentProps<typeof CollapsibleTrigger>) => (
  <CollapsibleTrigger data-slot="tool-trigger" {...props} className={mergeClassNames(styles.trigger, className)}>
    {children}
    {!props.disabled && <ChevronRight aria-hidden className={iconClass('sm', styles.chevron)} />}
  </CollapsibleTrigger>
)

/** The content of an open tool section. */
export const ToolContent = ({ children, ...props }: ComponentProps<typeof CollapsibleContent>) => (
  <CollapsibleContent {...props}>
    <div className={styles.body}>{children}</div>
  </CollapsibleContent>
)

/**
 * Input and output both go through this, which keeps their labels alike.
 */
const ToolSection = ({ label, children }: { label: ReactNode; children: ReactNode }) => (
  <div className={styles.section}>
    <h4 data-chat-search-skip>{label}</h4>
    {children}
  </div>
)

/**
 * What remains after the label is just the code and its language, and both go on to the block.
 */
export const ToolCodeSection = ({ label, ...code }: { label: ReactNode; code: string; language: string }) => (
  <ToolSection label={label}>
    <CodeBlock {...code} />
  </ToolSection>
)

export function ToolInput({ input, className, ...props }: ComponentProps<'div'> & { input: unknown }) {
  const t = useTranslation()
  // For { command: ['ls', '-l'], timeout: 5 } the command is "ls -l", and the rest is the JSON of
  // the timeout alone. An empty object gives neither.
  const { command, rest } = printToolInput(input)
  if (command === undefined && rest === undefined) return null
  return (
    <div data-slot="tool-input" {...props} className={mergeClassNames(styles.sections, className)}>
      {command !== undefined && <ToolCodeSection label={t('aiElements.tool.command')} code={command} language="bash" />}
      {rest !== undefined && <ToolCodeSection label={t('aiElements.tool.input')} code={rest} language="json" />}
    </div>
  )
}

interface ToolOutputProps extends ComponentProps<'div'> {
  /** A text is drawn as code, and elements as they are. */
  output?: ReactNode
  /**
   * An empty text counts as no error.
   */
  errorText?: string | undefined
}

export function ToolOutput({ output, errorText, className, ...props }: ToolOutputProps) {
  const t = useTranslation()
  // The empty values are listed one by one instead of testing for truth, so an output of 0 is
  // still drawn. An error is shown even without any output.
  if (!errorText && (output === undefined || output === null || output === '' || output === false)) return null
  return (
    <div data-slot="tool-output" {...props} className={mergeClassNames(styles.sections, className)}>
      <ToolSection label={t(errorText ? 'aiElements.tool.error' : 'aiElements.tool.output')}>
        {errorText || typeof output === 'string' ? (
          <pre className={mergeClassNames(styles.text, errorText && styles.error)}>{errorText || output}</pre>
        ) : (
          <div className={styles.block}>{output}</div>
        )}
      </ToolSection>
    </div>
  )
}
